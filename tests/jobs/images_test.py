"""Images of every layout that is accepted, and planes of unusual depth and resolution."""
import io
import itertools
import pathlib
import struct
import subprocess
import tempfile
import unittest
import zlib

from harness import INCH, RECORDER, Document, Job, main, rectangle
from PIL import Image

WIDTH, HEIGHT = 37, 20  # pixels of an image: colour, another colour, transparent, in three parts
CELL = 48
WHITE_IS_ZERO, GRAY, RGB, PALETTE, CMYK = 0, 1, 2, 3, 5
DARK, LIGHT, RED, BLUE = (0, 0, 0), (255, 255, 255), (255, 0, 0), (0, 0, 255)
LUMA = -1  # colour pixels of which a JPEG XR file keeps the luma alone
PAPER = (0, 255, 0)

# Two pixels of each colour model, and the colours that they stand for.
PIXELS = {
    WHITE_IS_ZERO: ([1], [0], DARK, LIGHT),
    GRAY: ([0], [1], DARK, LIGHT),
    RGB: ([1, 0, 0], [0, 0, 1], RED, BLUE),
    PALETTE: ([0], [1], RED, BLUE),
    CMYK: ([1, 1, 1, 1], [0, 0, 0, 0], DARK, LIGHT),
    LUMA: ([0, 0, 0], [1, 1, 1], DARK, LIGHT),
}


def samples(model, alpha):
    """Those of a row, each 0 or 1 for the lowest and the highest value."""
    first, second = PIXELS[model][:2]
    row = [first + [1] * bool(alpha)] * 12 + [second + [1] * bool(alpha)] * 12
    return row + [[0] * (len(first) + 1) if alpha else first] * (WIDTH - 24)


def pack(values, bits, real=False):
    if real:
        return struct.pack(f"<{len(values)}{'e' if bits == 16 else 'f'}", *values)
    text = "".join(str(value) * bits for value in values)
    size = (len(text) + 7) // 8
    return int(text.ljust(8 * size, "0"), 2).to_bytes(size, "big")


def tiff(model, bits, alpha=0, planar=False, real=False):
    """`alpha` is 1 for premultiplied colours, 2 for others."""
    row = samples(model, alpha)
    count = len(row[0])
    planes = list(zip(*row)) if planar else [sum(row, [])]
    strips = [pack(plane, bits, real) * HEIGHT for plane in planes]
    tags = {
        256: [WIDTH], 257: [HEIGHT], 258: [bits] * count, 259: [1], 262: [RGB if model == LUMA else model],
        273: [8 + i * len(strips[0]) for i in range(len(strips))], 277: [count], 278: [HEIGHT],
        279: [len(strip) for strip in strips], 284: [2 if planar else 1],
        339: [3 if real else 1] * count,
    }
    if alpha:
        tags[338] = [alpha]
    if model == PALETTE:
        rest = [0] * (2**bits - 1)
        tags[320] = [65535] + rest + [0] + rest + rest + [65535]
    data, entries = b"".join(strips), b""
    for tag, values in sorted(tags.items()):
        value = struct.pack(f"<{len(values)}H", *values).ljust(4, b"\0")
        if len(value) > 4:
            value, data = struct.pack("<I", 8 + len(data)), data + value
        entries += struct.pack("<HHI", tag, 3, len(values)) + value
    directory = struct.pack("<H", len(tags)) + entries + bytes(4)
    return b"II*\0" + struct.pack("<I", 8 + len(data)) + data + directory


def png(model, bits, alpha):
    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))

    kind = {GRAY: 0, RGB: 2, PALETTE: 3}[model] + (4 if alpha else 0)
    rows = (b"\0" + pack(sum(samples(model, alpha), []), bits)) * HEIGHT
    palette = chunk(b"PLTE", bytes(RED + BLUE * (2**bits - 1))) if model == PALETTE else b""
    return (
        b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", struct.pack(">II5B", WIDTH, HEIGHT, bits, kind, 0, 0, 0))
        + palette + chunk(b"IDAT", zlib.compress(rows)) + chunk(b"IEND", b"")
    )


def jpeg_xr(source, options):
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        (folder / "a.tif").write_bytes(source)
        command = ["JxrEncApp", "-i", "a.tif", "-o", "a.jxr", *options.split()]
        subprocess.run(command, cwd=folder, check=True, capture_output=True)
        return (folder / "a.jxr").read_bytes()


def layouts():
    """Name, file, colour model, whether it has alpha."""
    models = WHITE_IS_ZERO, GRAY, RGB, PALETTE, CMYK
    for model, bits, alpha, planar in itertools.product(models, (1, 2, 4, 8, 16), (0, 1, 2), (0, 1)):
        yield f"{model}-{bits}-{alpha}-{planar}.tif", tiff(model, bits, alpha, planar), model, alpha
    for case in itertools.product((GRAY, RGB), (16, 32), (0, 1, 2), (0, 1)):
        yield f"real-{'-'.join(map(str, case))}.tif", tiff(*case, real=True), case[0], case[2]
    for model, depths, alpha in [
        (GRAY, (1, 2, 4, 8, 16), 0), (PALETTE, (1, 2, 4, 8), 0), (RGB, (8, 16), 0),
        (GRAY, (8, 16), 2), (RGB, (8, 16), 2),
    ]:
        for bits in depths:
            yield f"{model}-{bits}-{alpha}.png", png(model, bits, alpha), model, alpha
    for options, model, bits, alpha, real in [
        ("-c 1", GRAY, 1, 0, 0), ("-c 2", GRAY, 8, 0, 0), ("-c 3", GRAY, 16, 0, 0),
        ("-c 5", GRAY, 16, 0, 1), ("-c 8", GRAY, 32, 0, 1), ("-c 9", RGB, 8, 0, 0),
        ("-c 10", RGB, 16, 0, 0), ("-c 12", RGB, 16, 0, 1),
        ("-c 23 -a 2", RGB, 16, 2, 0), ("-c 25 -a 3", RGB, 16, 2, 1),
        ("-c 28 -a 2", RGB, 32, 2, 1), ("-c 32 -a 2", CMYK, 8, 2, 0),
        ("-c 22 -d 0 -a 2", LUMA, 8, 2, 0), ("-c 22 -d 0 -a 3", LUMA, 8, 2, 0),
    ]:
        source = tiff(model, bits, alpha, real=real)
        yield options.replace(" ", "") + ".wdp", jpeg_xr(source, options), model, alpha


def place(page, name, data, x, y):
    page.add(
        f'<Path Data="M {x},{y} h {WIDTH} v {HEIGHT} h -{WIDTH} z"><Path.Fill><ImageBrush '
        f'ImageSource="{page.resource("/" + name, data)}" Viewbox="0,0,{WIDTH},{HEIGHT}" '
        f'Viewport="{x},{y},{WIDTH},{HEIGHT}" ViewboxUnits="Absolute" ViewportUnits="Absolute"/>'
        "</Path.Fill></Path>"
    )


class Layouts(unittest.TestCase):
    def test_every_layout_that_is_accepted_is_drawn(self):
        cases = [(*case, i % 16 * CELL, i // 16 * CELL) for i, case in enumerate(layouts())]
        document = Document()
        page = document.page(16 * CELL, 16 * CELL)
        page.add(rectangle(0, 0, 16 * CELL, 16 * CELL, "#00FF00"))
        for name, data, _, _, x, y in cases:
            place(page, name, data, x, y)
        job = Job(document)
        self.assertEqual((job.status, job.errors), (0, ""))
        scale = job.sides[0].width / (16 * CELL)
        wrong = {}
        for name, _, model, alpha, x, y in cases:
            first, second = PIXELS[model][2:]
            found = [job.sides[0].getpixel(((x + at) * scale, (y + 15) * scale)) for at in (6, 18, 33)]
            wanted = first + second + (PAPER if alpha else first)
            if max(abs(a - b) for a, b in zip(sum(found, ()), wanted)) > 40:  # inks are not pure
                wrong[name] = found
        self.assertEqual(wrong, {})

    def test_what_cannot_be_drawn_is_refused_once(self):
        document = Document()
        place(document.page(INCH, INCH), "a.tif", tiff(CMYK, 32, real=True), 0, 0)
        job = Job(document)
        self.assertEqual((job.status, job.errors.count("TIFF has samples of 32 bits")), (1, 1))


def record(markup, settings):
    """The planes of a page of one inch at 600 dpi."""
    document = Document()
    document.page(INCH, INCH).add(markup)
    with tempfile.TemporaryDirectory() as printer, tempfile.TemporaryDirectory() as out:
        (pathlib.Path(printer) / RECORDER.name).symlink_to(RECORDER)
        job = Job(document, printer, LUMIDRAX_RECORDER=f"out={out};resolution=600;{settings}")
        assert (job.status, job.errors) == (0, ""), job.errors
        return [Image.open(io.BytesIO(p.read_bytes())) for p in sorted(pathlib.Path(out).glob("*.pgm"))]


class Planes(unittest.TestCase):
    def test_planes_of_half_the_resolution_have_no_holes(self):
        def gradient(kind, attributes):
            return (
                f'<Path Data="M 0,0 h 96 v 96 h -96 z"><Path.Fill><{kind} MappingMode="Absolute" '
                f'{attributes}><{kind}.GradientStops><GradientStop Color="#00A0FF" Offset="0"/>'
                f'<GradientStop Color="#0020FF" Offset="1"/></{kind}.GradientStops></{kind}>'
                "</Path.Fill></Path>"
            )

        for markup in [
            rectangle(0, 0, INCH, INCH, "#00A0FF"),
            rectangle(0, 0, INCH, INCH, "#00A0FF") + rectangle(9, 9, 50, 50, "#800020FF"),
            gradient("LinearGradientBrush", 'StartPoint="3,7" EndPoint="90,50"'),
            gradient(
                "RadialGradientBrush", 'Center="48,48" GradientOrigin="40,45" RadiusX="50" RadiusY="41"'
            ),
        ]:
            bands = "answer.CAPS=0x8000;answer.BAND_HEIGHT=0,157"
            cyan = record(markup, f"format=cmyk32half;{bands}")[0]
            self.assertEqual((cyan.size, cyan.getextrema()), ((300, 300), (255, 255)), markup)

    def test_a_constant_of_three_bits_is_every_pixel(self):
        key = record(rectangle(0, 0, INCH, INCH, "#505050"), "format=cmyk12")[3]
        self.assertTrue(key.tobytes() == bytes([0b10110110, 0b11011011, 0b01101101]) * 75 * 600)


main()
