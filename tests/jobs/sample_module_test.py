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
        png = io.BytesIO()
        picture = Image.new("RGB", (64, 64), (90, 90, 90))
        picture.putpixel((0, 0), (0, 0, 0))  # outside the shape
        picture.save(png, "png", dpi=(96, 96))
        document = Document()
        document.page(INCH, INCH).add(rectangle(16, 24, 88, 80, "#5A5A5A"))
        page = document.page(INCH, INCH)
        page.add(
            '<Path Data="M 16,24 H 88 V 80 H 16 z"><Path.Fill><ImageBrush Viewbox="0,0,64,64" '
            f'ImageSource="{page.resource("/a.png", png.getvalue())}" Viewport="0,0,96,96" '
            'ViewboxUnits="Absolute" ViewportUnits="Absolute"/></Path.Fill></Path>'
        )
        solid, image = (sheet.sides[0] for sheet in sheets(document))
        self.assertEqual(set(tones(solid)[6:15, 4:16].flat), {90})
        self.assertEqual(solid.tobytes(), image.tobytes())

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
