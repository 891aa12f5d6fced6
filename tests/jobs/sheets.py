"""Pages that tell their number by their colour, and printers for them. At 96 dpi a pixel is a unit
of the page."""
import pathlib
import shutil
import subprocess
import tempfile

import numpy

from harness import BUILD, PROGRAM, RECORDER, ROOT, Document, Job, JobsTest, rectangle
from tickets import ticket

WIDTH, HEIGHT = 240, 336
BLUE = 77  # of all numbered pages


def micrometres(units):
    return round(units * 25400 / 96)


def color(number):
    return (number % 256, number // 256, BLUE)


def numbered(count, *entries, size=(WIDTH, HEIGHT)):
    """A document whose pages are filled with the colours of their numbers."""
    document = Document()
    for number in range(1, count + 1):
        document.page(*size).add(rectangle(0, 0, *size, "#%02X%02X%02X" % color(number)))
    if entries:
        document.ticket = ticket(*entries)
    return document


def box(side, wanted=None):
    """Left, top, right and bottom of the pixels of a colour, or of all that are not white."""
    pixels = numpy.asarray(side)
    found = (pixels == wanted).all(axis=2) if wanted else (pixels != 255).any(axis=2)
    rows, columns = numpy.flatnonzero(found.any(axis=1)), numpy.flatnonzero(found.any(axis=0))
    return (columns[0], rows[0], columns[-1] + 1, rows[-1] + 1) if rows.size else None


def pages_on(side):
    """The numbers of the pages on a side, from the upper left one by rows."""
    numbers = [r + 256 * g for _, (r, g, b) in side.getcolors(1024) if b == BLUE]
    return sorted(numbers, key=lambda number: box(side, color(number))[1::-1])


class SheetsTest(JobsTest):
    def setUp(self):
        self.folder = pathlib.Path(tempfile.mkdtemp())
        self.addCleanup(shutil.rmtree, self.folder)

    def printer(self, *options, margins=None, without=(), job="", module=False, dpi=96):
        """The samples' printer with further options, each an element or the name of a switch."""
        folder = pathlib.Path(tempfile.mkdtemp(dir=self.folder))
        text = (ROOT / "samples/printer/bitmap_cfg.xml").read_text()
        added = "".join(o if o.startswith("<") else f'<{o} Enable="true"/>' for o in options)
        if margins:
            added += '<DefaultPaperOffsets Left="%g" Top="%g" Right="%g" Bottom="%g"/>' % margins
        for name in without:
            text = text.replace(f'<{name} Enable="true"/>', "")
        text = text.replace("<Options>", "<Options>" + added).replace("300x300", f"{dpi}x{dpi}")
        text = text.replace("<PageOrder", '<DocCollate Enable="true"/><PageOrder')
        (folder / "test_cfg.xml").write_text(text)
        (folder / "printer.txt").write_text("[job]\n" + job)
        if module:
            shutil.copy(RECORDER, folder)
        return folder

    def sides(self, document, printer=None):
        job = Job(document, printer or self.printer())
        self.assertEqual((job.status, job.errors), (0, ""))
        return job.sides

    def record(self, document, settings="", *options, printer=None, **more):
        """Prints to the recording module; answers its calls and the folder of its files."""
        out = pathlib.Path(tempfile.mkdtemp(dir=self.folder))
        job = Job(document, printer or self.printer(*options, module=True, **more),
                  LUMIDRAX_RECORDER=f"out={out};{settings}")
        self.assertEqual(job.status, 0, job.errors)
        return (out / "calls.txt").read_text(), out

    def peak_memory(self, document):
        """In MB, of a job that prints."""
        if "LUMIDRAX_SANITIZE:BOOL=ON" in (BUILD / "CMakeCache.txt").read_text():
            self.skipTest("the sanitizers keep what is freed")
        document.save(self.folder / "job.xps")
        run = subprocess.run(
            ["/usr/bin/time", "--format=%M", PROGRAM, "--printer", self.printer(module=True),
             "--out", self.folder / "out", self.folder / "job.xps"], capture_output=True)
        self.assertEqual(run.returncode, 0, run.stderr)
        return int(run.stderr) / 1024

    def assertNear(self, found, wanted, tolerance=1):
        self.assertIsNotNone(found)
        self.assertLessEqual(max(abs(a - b) for a, b in zip(found, wanted)), tolerance,
                             f"{found} is not {wanted}")
