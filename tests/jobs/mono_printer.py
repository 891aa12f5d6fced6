#!/usr/bin/python3
"""The printer of the sample module, samples/module/mono.c: reads its language and decodes the sides.

    mono_printer.py FILE FOLDER

writes them as FOLDER/side-1.png and so on. Needs the packages jbigkit-bin and python3-pil.
"""
import dataclasses
import io
import pathlib
import subprocess
import sys

from PIL import Image

MODULE = "samples/module/mono_o.dll"  # within a build folder


@dataclasses.dataclass
class Sheet:
    job: int  # from 0; a page that lists errors is a job of its own
    resolution: tuple
    duplex: int  # 0 none, 1 short edge, 2 long edge
    sides: list  # pictures of mode "1"


def decode(jbig):
    run = subprocess.run(["jbgtopbm"], input=bytes(jbig), stdout=subprocess.PIPE, check=True)
    return Image.open(io.BytesIO(run.stdout))


def sheets(data):
    """The sheets in a module's output. ValueError unless it is one or more complete jobs."""
    stream, found, job, word = io.BytesIO(data), [], 0, None
    while line := stream.readline():
        word, *numbers = line.decode().split()
        numbers = [int(number) for number in numbers]
        if word == "SHEET":
            x, y, duplex = numbers
            found.append(Sheet(job, (x, y), duplex, []))
        elif word == "SIDE":
            found[-1].sides.append(bytearray())
        elif word == "DATA":
            found[-1].sides[-1] += stream.read(numbers[0])
        elif word == "END":
            job += 1
        else:
            raise ValueError(f"not the printer's language: {line[:40]}")
    if word != "END":
        raise ValueError("the job is not complete")
    for sheet in found:
        sheet.sides = [decode(side) for side in sheet.sides]
    return found


def sides(data):
    """The pictures of all sides, in order."""
    return [side for sheet in sheets(data) for side in sheet.sides]


if __name__ == "__main__":
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    folder = pathlib.Path(sys.argv[2])
    folder.mkdir(parents=True, exist_ok=True)
    for number, side in enumerate(sides(pathlib.Path(sys.argv[1]).read_bytes()), 1):
        side.save(folder / f"side-{number}.png")
        print(folder / f"side-{number}.png")
