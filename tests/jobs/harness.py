"""What the tests of whole jobs share. Each NAME_test.py beside this file is run as

    NAME_test.py BUILD_FOLDER [TEST...]
"""
import concurrent.futures
import os
import pathlib
import subprocess
import sys
import tempfile
import unittest

from PIL import Image

ROOT = pathlib.Path(__file__).resolve().parents[2]
BUILD = pathlib.Path(sys.argv[1]).resolve()
PROGRAM = BUILD / "src/lumidrax-print"
RECORDER = BUILD / "tests/recorder_o.dll"  # the tests' device module

sys.path.insert(0, str(ROOT / "samples"))
from xps import Document  # noqa: E402, F401

PSK = "http://schemas.microsoft.com/windows/2003/08/printing/printschemakeywords"
PSF = "http://schemas.microsoft.com/windows/2003/08/printing/printschemaframework"
INCH = 96
RED = "#FFFF0000"


def rectangle(x0, y0, x1, y1, fill=RED, more=""):
    return f'<Path Data="M {x0},{y0} L {x1},{y0} {x1},{y1} {x0},{y1} Z" Fill="{fill}" {more}/>'


def ticket(features="", parameters=""):
    return (
        f'<psf:PrintTicket xmlns:psf="{PSF}" xmlns:psk="{PSK}" '
        'xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" '
        'xmlns:xsd="http://www.w3.org/2001/XMLSchema" version="1">'
        f"{features}{parameters}</psf:PrintTicket>"
    )


def feature(name, option, content=""):
    return (
        f'<psf:Feature name="psk:{name}"><psf:Option name="psk:{option}">{content}'
        "</psf:Option></psf:Feature>"
    )


def number(name, value):
    return (
        f'<psf:ScoredProperty name="psk:{name}"><psf:Value xsi:type="xsd:integer">{value}'
        "</psf:Value></psf:ScoredProperty>"
    )


class Job:
    """One run of the program; the document may be bytes."""

    def __init__(self, document, printer="samples/printer", timeout=300, **environment):
        with tempfile.TemporaryDirectory() as name:
            folder = pathlib.Path(name)
            source = folder / "job.xps"
            if isinstance(document, bytes):
                source.write_bytes(document)
            else:
                document.save(source)
            out = folder / "out"
            run = subprocess.run(
                [PROGRAM, "--printer", str(ROOT / printer), "--out", str(out), str(source)],
                capture_output=True, timeout=timeout, env={**os.environ, **environment},
            )
            self.status = run.returncode
            self.report = run.stdout.decode()
            self.errors = run.stderr.decode()
            assert "Sanitizer" not in self.errors, self.errors
            assert "runtime error" not in self.errors, self.errors
            self.names = sorted(os.listdir(out)) if out.exists() else []
            self.sides = [
                Image.open(out / name).convert("RGB") for name in self.names
                if name.endswith(".bmp")
            ]


class JobsTest(unittest.TestCase):
    def each(self, check, cases):
        """Checks all cases, each with its own arguments; some jobs run beside each other."""
        with concurrent.futures.ThreadPoolExecutor(4) as pool:
            for case, checked in [(case, pool.submit(check, *case)) for case in cases]:
                with self.subTest([str(argument)[:300] for argument in case]):
                    checked.result()


def main():
    unittest.main(argv=sys.argv[:1] + sys.argv[2:])
