"""Jobs that bring colour profiles with WCS models."""
import unittest

from PIL import Image

from harness import INCH, Document, Job, main, rectangle
from colors import EXCHANGED, encoded, with_model


class Models(unittest.TestCase):
    def test_a_profile_prints_through_its_model_and_else_through_its_tags(self):
        cases = [
            (EXCHANGED, (0, 0, 255)),
            (EXCHANGED.replace("MeasurementData", "Other"), (255, 0, 0)),
            (EXCHANGED.replace("cdm:GreenPrimary", "cdm:Other"), (255, 0, 0)),
            ("<a>" * 100000, (255, 0, 0)),
        ]
        document = Document()
        for number, (model, _) in enumerate(cases):
            page = document.page(INCH, INCH)
            name = page.resource(f"/Resources/{number}.icc", with_model(model))
            page.add(rectangle(0, 0, INCH, INCH, f"ContextColor {name} 1,1,0,0"))
        job = Job(document)
        self.assertEqual((job.status, job.errors, len(job.sides)), (0, "", len(cases)))
        for side, (_, expected) in zip(job.sides, cases):
            color = next(color for _, color in side.getcolors() if color != (255, 255, 255))
            self.assertLessEqual(max(abs(a - b) for a, b in zip(color, expected)), 1, color)

    def test_a_picture_with_a_broken_profile_prints_as_if_it_had_none(self):
        broken = with_model("").replace(b"MS00", b"none").replace(b"rXYZ", b"none")
        document = Document()
        for name, profile in (("/plain.png", None), ("/broken.png", broken)):
            picture = encoded(Image.new("RGB", (8, 8), (200, 60, 40)), "PNG", icc_profile=profile)
            page = document.page(INCH, INCH)
            for top, size in ((0, 96), (48, 0.1)):  # the second has tiles smaller than a pixel
                page.add(f'<Path Data="M 0,{top} h 96 v 48 h -96 Z"><Path.Fill><ImageBrush '
                         f'ImageSource="{page.resource(name, picture)}" Viewbox="0,0,8,8" '
                         f'Viewport="0,0,{size},{size}" TileMode="Tile" ViewportUnits="Absolute" '
                         'ViewboxUnits="Absolute"/></Path.Fill></Path>')
        job = Job(document)
        self.assertEqual(job.status, 0, job.errors)
        self.assertIn("Failed to construct color world", job.errors)
        plain, broken = [side.getcolors() for side in job.sides]
        self.assertEqual(plain, broken)
        self.assertEqual(len(plain), 1)


if __name__ == "__main__":
    main()
