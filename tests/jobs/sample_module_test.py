"""Whole jobs through the sample module: halftoned by the imaging services, sent as JBIG, decoded."""
import io
import pathlib
import shutil
import subprocess
import tempfile
import unittest

import mono_printer
import numpy as np
from harness import BUILD, INCH, PROGRAM, ROOT, Document, Job, feature, main, number, rectangle
from PIL import Image
from tickets import collate, copies, duplex, ticket

MODULE = BUILD / mono_printer.MODULE
SAMPLE = ROOT / "samples/module"
SPECIMEN = (ROOT / "samples/specimen.xps").read_bytes()


def run(document, description=SAMPLE / "mono_cfg.xml", output=None):
    """The run of the program, on a printer of the module and one description, and its data."""
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        printer, source, data = folder / "printer", folder / "job.xps", folder / "data"
        printer.mkdir()
        for file in MODULE, description:
            shutil.copy(file, printer)
        if isinstance(document, bytes):
            source.write_bytes(document)
        else:
            document.save(source)
        job = subprocess.run(
            [PROGRAM, "--printer", printer, "--out", folder, "--output", output or data, source],
            capture_output=True, timeout=300)
        return job, data.read_bytes() if data.exists() else None


def sheets(*arguments):
    job, data = run(*arguments)
    assert job.returncode == 0 and not job.stderr, job.stderr
    return mono_printer.sheets(data)


def picture(page, image, data, width, height):
    """A path that shows a part of an image, whose size on the page is given."""
    png = io.BytesIO()
    image.save(png, "png", dpi=(96, 96))
    page.add(
        f'<Path Data="{data}"><Path.Fill><ImageBrush Viewbox="0,0,{image.width},{image.height}" '
        f'ImageSource="{page.resource("/a.png", png.getvalue())}" Viewport="0,0,{width},{height}" '
        'ViewboxUnits="Absolute" ViewportUnits="Absolute"/></Path.Fill></Path>'
    )


def tones(side):
    """The mean gray of every square of the screen's size."""
    return np.asarray(side.convert("L").reduce(16), dtype=int)


class SampleModule(unittest.TestCase):
    def test_its_folder_leads_to_the_module_that_print_builds(self):
        self.assertEqual((SAMPLE / MODULE.name).resolve(),
                         (ROOT / "build/release" / mono_printer.MODULE).resolve())

    def test_the_specimen_has_the_tones_of_its_bitmap(self):
        [sheet] = sheets(SPECIMEN)
        [side], [bitmap] = sheet.sides, Job(SPECIMEN).sides
        self.assertLessEqual(abs(np.subtract(side.size, bitmap.size)).max(), 1)
        gaps = abs(tones(side.crop((0, 0, *bitmap.size))) - tones(bitmap))
        self.assertLess(gaps[tones(bitmap) < 255].mean(), 2)
        self.assertLess(gaps.max(), 32)

    def test_a_gray_has_the_same_dots_as_a_colour_and_as_an_image(self):
        image = Image.new("RGB", (64, 64), (90, 90, 90))
        image.putpixel((0, 0), (0, 0, 0))  # outside the shape
        document = Document()
        document.page(INCH, INCH).add(rectangle(16, 24, 88, 80, "#5A5A5A"))
        picture(document.page(INCH, INCH), image, "M 16,24 H 88 V 80 H 16 z", INCH, INCH)
        solid, image = (sheet.sides[0] for sheet in sheets(document))
        self.assertEqual(set(tones(solid)[6:15, 4:16].flat), {90})
        self.assertEqual(solid.tobytes(), image.tobytes())

    def test_rules_are_even_circles_round_and_sharp_edges_in_place(self):
        """Also on the printer without a module."""
        document = Document()
        page = document.page(3 * INCH, 3 * INCH)
        for i in range(12):
            page.add(f'<Path Data="M 8,{8 + i * 6.7:.1f} h 72" Stroke="#000000" '
                     'StrokeThickness="0.5"/>')
        page.add('<Path Data="M 104,48 A 40,40 0 0 1 184,48 A 40,40 0 0 1 104,48 Z" '
                 'Fill="#000000"/>')
        page.add('<Path Data="M 8,104 h 272 v 80 h -272 Z"><Path.Fill><LinearGradientBrush '
                 'MappingMode="Absolute" SpreadMethod="Repeat" StartPoint="8,0" EndPoint="25,0">'
                 '<LinearGradientBrush.GradientStops><GradientStop Offset="0" Color="#FFFFFF"/>'
                 '<GradientStop Offset="1" Color="#000000"/></LinearGradientBrush.GradientStops>'
                 '</LinearGradientBrush></Path.Fill></Path>')
        document.ticket = ticket(feature("PageResolution", "Fine",
                                         number("ResolutionX", 600) + number("ResolutionY", 600)))
        unit = 600 / INCH
        for side in sheets(document)[0].sides[0], Job(document).sides[0]:
            pixels = np.asarray(side.convert("L"), dtype=int)
            dark = pixels < 128
            rules = np.flatnonzero(np.diff(dark[:round(96 * unit), round(40 * unit)]))
            self.assertEqual(list(np.diff(rules)[::2]), [3] * 12)
            y, x = np.indices(dark.shape) + 0.5
            beyond = np.hypot(x - 144 * unit, y - 48 * unit) - 40 * unit
            wrong = (dark != (beyond < 0)) & (abs(beyond) < 20)
            self.assertLess(abs(beyond[wrong]).max(), 0.3)
            columns = pixels[round(108 * unit):round(180 * unit)].mean(axis=0)
            for repeat in range(1, 16):
                edge = round((8 + 17 * repeat) * unit)
                self.assertLess(columns[edge - 8:edge].mean(), 50)
                self.assertGreater(columns[edge:edge + 8].mean(), 205)

    def test_light_gray_rules_of_one_pixel_leave_dots_wherever_they_lie(self):
        document = Document()
        page = document.page(2 * INCH, 2 * INCH)
        pixel = INCH / 300
        for i in range(16):
            place = 17 * i * pixel  # each in another row or column of the screen
            for rule in f"M 0,{8 + place:.2f} h 96", f"M {100 + place:.2f},100 v 90":
                page.add(f'<Path Data="{rule}" Stroke="#EEEEEE" StrokeThickness="{pixel}"/>')
        dots = np.asarray(sheets(document)[0].sides[0].convert("L")) == 0
        for marked in dots[:300].any(axis=1), dots[300:].any(axis=0):
            self.assertEqual({place % 16 for place in np.flatnonzero(marked)}, set(range(16)))

    def test_without_a_module_reduced_pictures_keep_lines_and_enlarged_ones_sharp_edges(self):
        image = Image.new("RGB", (64, 64), "white")
        for x in range(3, 64, 7):
            image.paste("black", (x, 0, x + 1, 64))
        for width in 12, INCH:
            document = Document()
            picture(document.page(INCH, INCH), image, f"M 0,0 H {width} V 12 H 0 z", width, 12)
            row = np.asarray(Job(document).sides[0].convert("L"), dtype=int)[10]
            self.assertEqual(np.count_nonzero(np.diff(row < 255)), 2 * 9, width)
            if width == INCH:
                self.assertEqual(set(row), {0, 255})

    def test_both_sides_copies_and_another_resolution_also_on_a_ppd_printer(self):
        document = Document()
        for width in 1, 2, 3:
            document.page().add(rectangle(INCH, INCH, (1 + width) * INCH, 2 * INCH, "#000000"))
        fine = feature("PageResolution", "Fine",
                       number("ResolutionX", 600) + number("ResolutionY", 600))
        document.ticket = ticket(duplex(), collate(), copies(2), fine)
        for description in SAMPLE / "mono_cfg.xml", ROOT / "samples/ppd_printer/office.ppd":
            found = sheets(document, description)
            self.assertEqual({(one.resolution, one.duplex) for one in found}, {((600, 600), 2)})
            square_inches = [
                [round(side.histogram()[0] / 600**2, 1) for side in one.sides] for one in found
            ]
            self.assertEqual(square_inches, [[1, 2], [3, 0]] * 2, description)

    def test_a_printer_that_takes_no_data_fails_the_job(self):
        job, _ = run(SPECIMEN, output="/dev/full")
        self.assertEqual(job.returncode, 1, job.stderr)


if __name__ == "__main__":
    main()
