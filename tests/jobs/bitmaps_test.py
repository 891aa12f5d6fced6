"""Prints whole documents through ./print's program and looks at the bitmaps that come out."""
import io
import os
import pathlib
import resource
import signal
import subprocess
import tempfile
import time
import unittest
import zipfile

from fontTools.ttLib import TTFont
from PIL import Image, ImageChops, ImageDraw, ImageFilter, ImageFont, ImageStat

from harness import (
    INCH, PROGRAM, RED, ROOT, Document, Job, feature, main, number, rectangle, ticket,
)


class BitmapJobs(unittest.TestCase):
    """On the small printer of the samples: 300 dpi, a bitmap a side."""

    def test_rectangle(self):
        document = Document()
        document.page().add(rectangle(INCH, INCH, 2 * INCH, 2 * INCH))
        job = Job(document)
        self.assertEqual((job.status, job.errors), (0, ""))
        self.assertEqual(job.names, ["job000.sht00.0.00.bmp"])
        [side] = job.sides
        self.assertEqual(side.size, (2480, 3508))  # A4
        self.assertEqual(
            sorted(side.getcolors()),
            [(300 * 300, (255, 0, 0)), (2480 * 3508 - 300 * 300, (255, 255, 255))],
        )
        self.assertEqual(side.crop((300, 300, 600, 600)).getcolors(), [(90000, (255, 0, 0))])

    def test_sheets(self):
        """One-sided pages, then the same with two sides a sheet; a blank page stays a page."""
        for two_sided, names in (
            (False, ["sht00.0.00", "sht01.0.01", "sht02.0.02"]),
            (True, ["sht00.0.00", "sht00.1.01", "sht01.0.02", "sht01.1.03"]),
        ):
            document = Document()
            for fill in (RED, None, "#FF0000FF"):
                page = document.page(2 * INCH, INCH)
                if fill:
                    page.add(rectangle(0, 0, 2 * INCH, INCH, fill))
            if two_sided:
                document.ticket = ticket(
                    feature("JobDuplexAllDocumentsContiguously", "TwoSidedLongEdge")
                )
            with self.subTest(two_sided=two_sided):
                job = Job(document)
                self.assertEqual((job.status, job.errors), (0, ""))
                self.assertEqual(job.names, [f"job000.{name}.bmp" for name in names])
                colors = [side.getpixel((150, 150)) for side in job.sides]
                white = (255, 255, 255)
                self.assertEqual(colors[:3], [(255, 0, 0), white, (0, 0, 255)])
                self.assertEqual(colors[3:], [white] * two_sided)

    def test_landscape(self):
        document = Document()
        document.page(3 * INCH, 2 * INCH).add(rectangle(0, 0, INCH, INCH))
        [side] = Job(document).sides
        self.assertEqual(side.size, (900, 600))
        self.assertEqual(side.crop((0, 0, 300, 300)).getcolors(), [(90000, (255, 0, 0))])

    def test_pages_lie_along_their_sheet(self):
        """However the ticket gives the sheet's size, a page as large as the sheet is on it whole."""
        for width, height in ((2, 3), (3, 2)):
            for across, down in ((2, 3), (3, 2)):
                document = Document()
                page = document.page(width * INCH, height * INCH)
                page.add(rectangle(0, 0, width * INCH, height * INCH))
                size = number("MediaSizeWidth", across * 25400)
                size += number("MediaSizeHeight", down * 25400)
                document.ticket = ticket(feature("PageMediaSize", "CustomMediaSize", size))
                with self.subTest(page=(width, height), sheet=(across, down)):
                    [side] = Job(document).sides
                    self.assertEqual(side.size, (width * 300, height * 300))
                    self.assertEqual(side.getcolors(), [(6 * 90000, (255, 0, 0))])

    def test_resolution(self):
        document = Document()
        document.page(INCH, INCH).add(rectangle(0, 0, INCH / 2, INCH))
        document.ticket = ticket(
            feature("PageResolution", "x", number("ResolutionX", 600) + number("ResolutionY", 150))
        )
        [side] = Job(document).sides
        self.assertEqual(side.size, (600, 150))
        self.assertEqual(side.crop((0, 0, 300, 150)).getcolors(), [(300 * 150, (255, 0, 0))])
        self.assertEqual(side.crop((300, 0, 600, 150)).getcolors(), [(300 * 150, (255,) * 3)])

    def test_output_color(self):
        """A ticket that wants no colour gets greys, in which light colours stay lighter."""
        for option in ("Grayscale", "Monochrome"):
            document = Document()
            page = document.page(INCH, INCH)
            for i, fill in enumerate(("#FF0000", "#00FF00", "#0000FF", "#808080")):
                page.add(rectangle(i * INCH / 4, 0, (i + 1) * INCH / 4, INCH, fill))
            document.ticket = ticket(feature("PageOutputColor", option))
            with self.subTest(option):
                [side] = Job(document).sides
                colors = [side.getpixel((37 + 75 * i, 299)) for i in range(4)]
                self.assertTrue(all(r == g == b for r, g, b in colors), colors)
                red, green, blue, gray = (color[0] for color in colors)
                self.assertEqual(gray, 128)
                self.assertLess(blue, red)
                self.assertLess(red, green)


class Interrupted(unittest.TestCase):
    def test_signal(self):
        """A signal ends a long job between two pages or bands."""
        document = Document()
        for _ in range(2000):
            document.page().add(rectangle(0, 0, INCH, INCH))
        with tempfile.TemporaryDirectory() as folder:
            document.save(f"{folder}/long.xps")
            job = subprocess.Popen(
                [PROGRAM, "--out", f"{folder}/out", f"{folder}/long.xps"], stderr=subprocess.PIPE
            )
            while not os.path.exists(f"{folder}/out/job000.sht01.0.01.bmp"):
                self.assertIsNone(job.poll())
                time.sleep(0.01)
            job.send_signal(signal.SIGTERM)
            _, errors = job.communicate(timeout=60)
            self.assertEqual((job.returncode, errors), (1, b"print: stopped\n"))
            self.assertLess(len(os.listdir(f"{folder}/out")), 2000)


class Specimen(unittest.TestCase):
    """The sample with text, shapes, gradients, pictures and transparency."""

    SCALE = 300 / 96

    @classmethod
    def setUpClass(cls):
        cls.source = (ROOT / "samples/specimen.xps").read_bytes()
        job = Job(cls.source)
        assert (job.status, job.errors) == (0, ""), job.errors
        [cls.side] = job.sides

    def crop(self, *box):
        return self.side.crop([round(value * self.SCALE) for value in box])

    def test_colors(self):
        white = (255, 255, 255)

        def over(below, color):  # at half opacity
            return tuple((a + b) / 2 for a, b in zip(below, color))

        red = over(white, (0xD0, 0x20, 0x20))
        both = over(red, (0x20, 0xA0, 0x40))
        for what, point, expected, tolerance in (
            ("linear gradient", (160, 435), (197, 110, 70), 5),
            ("its end", (258, 498), (255, 239, 178), 5),
            ("radial gradient", (345, 410), white, 6),
            ("one layer", (165, 625), red, 1),
            ("three layers", (165, 725), over(both, (0x20, 0x40, 0xD0)), 2),
            ("beside the shapes", (20, 20), white, 0),
        ):
            with self.subTest(what):
                color = self.side.getpixel(tuple(round(value * self.SCALE) for value in point))
                for got, wanted in zip(color, expected):
                    self.assertAlmostEqual(got, wanted, delta=tolerance)

    def test_picture(self):
        ours = self.crop(470, 370, 732, 545)
        with zipfile.ZipFile(io.BytesIO(self.source)) as package:
            photo = Image.open(io.BytesIO(package.read("Resources/evening.jpg")))
        difference = ImageChops.difference(ours, photo.resize(ours.size, Image.BILINEAR))
        self.assertLess(max(ImageStat.Stat(difference).mean), 4)

    def test_text(self):
        """Against another rasterizer: no difference as thick as a stem."""
        ours = self.crop(0, 60, 794, 100).convert("L")
        path = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"
        font, file = ImageFont.truetype(path, 75), TTFont(path)
        theirs = Image.new("L", ours.size, 255)
        x = 60 * self.SCALE
        for character in "Text, shapes, gradients, pictures and transparency":
            ImageDraw.Draw(theirs).text((round(x), 30 * self.SCALE), character, 0, font, "ls")
            x += 75 * file["hmtx"][file.getBestCmap()[ord(character)]][0] / 2048
        self.assertGreater(ours.histogram()[0], 10000)
        differs = ImageChops.difference(ours, theirs).point(lambda value: 255 * (value > 127))
        self.assertLess(differs.filter(ImageFilter.MinFilter(3)).histogram()[255], 200)


DRAWING = b"""%!PS
<< /PageSize [300 225] >> setpagedevice
/Times-Roman findfont 40 scalefont setfont
1 0 0 setrgbcolor 20 150 moveto (Hamburg & 42) show
0 0.5 0 setrgbcolor 6 setlinewidth [14 5] 0 setdash
20 130 moveto 120 60 180 140 280 120 curveto stroke
[] 0 setdash 0 0 1 setrgbcolor 10 setlinewidth 20 20 moveto 60 90 lineto 100 20 lineto closepath stroke
1 0.7 0 setrgbcolor 150 20 70 60 rectfill
0.5 setgray newpath 240 50 30 0 360 arc 240 50 15 360 0 arcn fill
0 setgray 2 setlinewidth 5 5 290 215 rectstroke
showpage
"""


class OtherPrograms(unittest.TestCase):
    """Documents that other programs made look as in a PDF viewer."""

    @staticmethod
    def edges(side):
        """Where a pixel differs from one of its neighbours."""
        return ImageChops.difference(
            side.filter(ImageFilter.MaxFilter(3)), side.filter(ImageFilter.MinFilter(3))
        ).point(lambda value: 255 * (value > 8))

    def test_ghostscript(self):
        with tempfile.TemporaryDirectory() as folder:
            def convert(device, source, target):
                subprocess.run(
                    ["gs", "-q", "-r600", "-dNEWPDF=false", "-dNOCACHE", "-dNOPAUSE", "-dBATCH",
                     f"-sDEVICE={device}", f"-sOutputFile={folder}/{target}", f"{folder}/{source}"],
                    check=True, capture_output=True,
                )

            pathlib.Path(folder, "drawing.ps").write_bytes(DRAWING)
            convert("pdfwrite", "drawing.ps", "drawing.pdf")
            convert("xpswrite", "drawing.pdf", "drawing.xps")
            subprocess.run(
                ["pdftoppm", "-r", "300", "-aa", "no", "-aaVector", "no", "-singlefile",
                 f"{folder}/drawing.pdf", f"{folder}/expected"], check=True,
            )
            expected = Image.open(f"{folder}/expected.ppm").convert("RGB")
            job = Job(pathlib.Path(folder, "drawing.xps").read_bytes())
        self.assertEqual((job.status, job.errors), (0, ""))
        [side] = job.sides
        width, height = (min(a, b) for a, b in zip(side.size, expected.size))
        self.assertGreater(width * height, 1200 * 900)
        side, expected = (i.crop((0, 0, width, height)) for i in (side, expected))
        for ours, theirs in zip(side.split(), expected.split()):
            differs = ImageChops.difference(ours, theirs).point(lambda value: 255 * (value > 8))
            flat = ImageChops.invert(ImageChops.lighter(self.edges(ours), self.edges(theirs)))
            self.assertEqual(ImageChops.multiply(differs, flat).getbbox(), None)
            thick = differs.filter(ImageFilter.MinFilter(3))
            self.assertLess(thick.histogram()[255], 20)


class BitmapFiles(unittest.TestCase):
    """What stands in the folder is the job's pages, whole."""

    def run_in(self, folder, document, **options):
        document.save(f"{folder}/job.xps")
        run = subprocess.run(
            [PROGRAM, "--out", f"{folder}/out", f"{folder}/job.xps"], capture_output=True, **options
        )
        return run.returncode, len(os.listdir(f"{folder}/out"))

    def test_earlier_jobs(self):
        with tempfile.TemporaryDirectory() as folder:
            for pages in (3, 1):
                document = Document()
                for _ in range(pages):
                    document.page(INCH, INCH)
                self.assertEqual(self.run_in(folder, document), (0, pages))

    def test_full_disk(self):
        def limit():
            resource.setrlimit(resource.RLIMIT_FSIZE, (2000000, 2000000))

        for content in ("", rectangle(0, 0, INCH, INCH)):
            document = Document()
            document.page(INCH, INCH)
            document.page().add(content)
            with self.subTest(content), tempfile.TemporaryDirectory() as folder:
                status = self.run_in(folder, document, preexec_fn=limit)
                self.assertEqual(status, (1, 1))


class BadInput(unittest.TestCase):
    """Any file gives a printed page, or a line that tells why not and a failure."""

    def test_files(self):
        good = io.BytesIO()
        document = Document()
        document.page().add(rectangle(0, 0, INCH, INCH))
        document.save(good)
        empty = io.BytesIO()
        zipfile.ZipFile(empty, "w").close()
        for name, data in {
            "nothing": b"",
            "text": b"%PDF-1.4 is something else",
            "empty archive": empty.getvalue(),
            "signature alone": b"PK\3\4",
            "half a document": good.getvalue()[: len(good.getvalue()) // 2],
            "noise in an archive": good.getvalue()[:40] + bytes(range(256)) * 8,
        }.items():
            with self.subTest(name):
                job = Job(data)
                self.assertEqual(job.status, 1)
                self.assertNotEqual(job.errors.strip(), "print: the job failed")
                self.assertEqual(job.sides, [])


if __name__ == "__main__":
    main()
