"""What pages may hold: pictures that need every pass, and small files that ask for endless work."""
import unittest

from PIL import ImageChops

from harness import Document, Job, main

FONT = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"


class Pictures(unittest.TestCase):
    def test_large_text_in_canvas(self):
        """It is drawn from outlines, whose curves are the only ones on the page."""
        document = Document()
        font = document.font(FONT, "O")
        for before, after in (("", ""), ("<Canvas Opacity='1'>", "</Canvas>")):
            page = document.page(800, 600)
            page.add(before)
            page.text(font, 1500, 0, 1150, "O")
            page.add(after)
        alone, inside = Job(document).sides
        self.assertIsNone(ImageChops.difference(alone, inside).getbbox())


if __name__ == "__main__":
    main()
