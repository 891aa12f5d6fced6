"""Jobs that bring colour profiles with WCS models."""
import unittest

from harness import INCH, Document, Job, main, rectangle
from colors import EXCHANGED, with_model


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


if __name__ == "__main__":
    main()
