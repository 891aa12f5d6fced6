"""Jobs that bring colour profiles with WCS models."""
import struct
import unittest

from harness import INCH, ROOT, Document, Job, main, rectangle

SRGB = (ROOT / "resources/Profiles/sRGB.icm").read_bytes()

# The primaries of sRGB with red and blue exchanged.
EXCHANGED = """<?xml version="1.0" encoding="utf-16"?>
<cdm:ColorDeviceModel
    xmlns:cdm="http://schemas.microsoft.com/windows/2005/02/color/ColorDeviceModel">
  <cdm:RGBVirtualDevice>
    <cdm:MeasurementData TimeStamp="2020-01-01T00:00:00">
      <cdm:MaxColorantUsed>255</cdm:MaxColorantUsed>
      <cdm:WhitePrimary X="96.42" Y="100" Z="82.49"/>
      <cdm:RedPrimary X="14.307" Y=" 6.061" Z="71.410"/>
      <cdm:GreenPrimary X="38.515" Y="71.687" Z=" 9.708"/>
      <cdm:BluePrimary X="43.607" Y="22.249" Z=" 1.392"/>
      <cdm:BlackPrimary X="0" Y="0" Z="0"/>
      <cdm:Gamma Gamma="2.2"/>
    </cdm:MeasurementData>
  </cdm:RGBVirtualDevice>
</cdm:ColorDeviceModel>"""


def with_model(document):
    """The tags of sRGB under no maker's name, and a device model in place of the copyright."""
    text = document.encode("utf-16")
    tag = struct.pack(">4s4x2I32x", b"MS10", 48, len(text)) + text
    profile = bytearray(SRGB + tag)
    entry = profile.index(b"cprt")
    profile[entry:entry + 12] = struct.pack(">4s2I", b"MS00", len(SRGB), len(tag))
    profile[0:4] = struct.pack(">I", len(profile))
    profile[48:56] = bytes(8)
    return bytes(profile)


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
