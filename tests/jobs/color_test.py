"""Jobs that bring colour profiles with WCS models."""
import unittest

from PIL import Image

from harness import INCH, ROOT, Document, Job, main, rectangle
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

    def test_a_picture_has_the_colours_of_the_profile_that_its_brush_names(self):
        exchanged = "/exchanged.icc", with_model(EXCHANGED)
        inks = "/inks.icc", (ROOT / "resources/Profiles/swop.icm").read_bytes()
        red, red_ink, blue, white = (255, 0, 0), (231, 23, 33), (0, 0, 255), (255, 255, 255)
        cases = [
            ("RGB", exchanged, "0,0,8,8", blue),
            ("RGB", inks, "0,0,8,8", red),  # one that doesn't fit the pixels counts as none
            ("CMYK", exchanged, "0,0,8,8", red_ink),
            ("CMYK", exchanged, "9,9,8,8", white),  # outside the picture
        ]
        document = Document()
        for mode, profile, viewbox, _ in cases:
            picture = encoded(Image.new("RGB", (8, 8), red).convert(mode), "TIFF")
            for size in 0.1, 96:  # the first is smaller than a pixel
                page = document.page(INCH, INCH)
                source = f"{page.resource(f'/{mode}.tif', picture)} {page.resource(*profile)}"
                page.add('<Path Data="M 0,0 h 96 v 96 h -96 Z"><Path.Fill><ImageBrush '
                         f'ImageSource="{{ColorConvertedBitmap {source}}}" Viewbox="{viewbox}" '
                         f'Viewport="0,0,{size},{size}" TileMode="Tile" ViewportUnits="Absolute" '
                         'ViewboxUnits="Absolute"/></Path.Fill></Path>')
        job = Job(document)
        self.assertEqual((job.status, job.errors), (0, ""))
        self.assertEqual([side.getpixel((48, 48)) for side in job.sides],
                         [color for *_, color in cases for _ in range(2)])


if __name__ == "__main__":
    main()
