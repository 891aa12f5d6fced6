"""One job that uses everything together: a signed package, two pages a side, both sides of the
sheet, watermarks and an overlay, through the sample module to JBIG."""
import unittest

import numpy as np
from archives import archive_of
from harness import ROOT, Job, main
from PIL import Image
from sample_module_test import run, sheets, tones
from everything import IMAGE_MARK, OVERLAY, PAGE, TEXT_MARK, changed, signed_members
from sheets import box

PPD_PRINTER, XML_PRINTER = ROOT / "samples/ppd_printer", ROOT / "samples/printer"
A5 = (560, 793.33)
MARGINS = (16, 16, 16, 32)  # of the PPD printer
WHITE = (255, 255, 255)


def inked(side):
    return side.crop(box(side))


class Together(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.members = signed_members(A5, MARGINS)

    def check(self, description):
        package = archive_of(self.members)
        job = Job(package, description.parent)
        self.assertEqual((job.status, job.errors), (0, ""))
        [sheet] = sheets(package, description)
        self.assertEqual((sheet.duplex, len(sheet.sides), len(job.sides)), (2, 2, 2))

        # Pages 1 and 2 are on the front, page 3 on the back; only page 2 has the image.
        front, back = ({rgb: count for count, rgb in side.getcolors()} for side in job.sides)
        self.assertEqual(set(front), {WHITE, PAGE, TEXT_MARK, IMAGE_MARK, OVERLAY})
        self.assertEqual(set(back), {WHITE, PAGE, TEXT_MARK, OVERLAY})
        for rgb, ratio in ((PAGE, 2), (TEXT_MARK, 2), (OVERLAY, 1)):
            self.assertAlmostEqual(front[rgb] / back[rgb], ratio, delta=0.03)

        # The module's paper is fed upright, that of bitmaps as it lies: so their backs are turned.
        for side, bitmap, angle in zip(sheet.sides, job.sides, (90, 270)):
            side, bitmap = inked(side.convert("RGB")), inked(bitmap.rotate(angle, expand=True))
            self.assertLessEqual(abs(np.subtract(side.size, bitmap.size)).max(), 2)
            gaps = abs(tones(side.resize(bitmap.size, Image.NEAREST)) - tones(bitmap))
            self.assertLess(gaps[tones(bitmap) < 255].mean(), 4)
            self.assertLess(gaps.max(), 40)

    def test_on_a_ppd_printer(self):
        self.check(PPD_PRINTER / "office.ppd")

    def test_on_a_printer_that_validates_signatures(self):
        """Only a description in XML can ask for that."""
        description = XML_PRINTER / "bitmap_cfg.xml"
        self.check(description)
        job, data = run(archive_of(changed(self.members)), description)
        self.assertEqual((job.returncode, data), (1, None))
        self.assertIn(b"/Documents/1/Pages/3.fpage", job.stderr)


if __name__ == "__main__":
    main()
