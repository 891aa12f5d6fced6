"""Profiles with WCS models. As a program it writes a page to the standard output whose colours and
images all have to be converted."""
import io
import pathlib
import struct
import sys

from PIL import Image

ROOT = pathlib.Path(__file__).resolve().parents[2]
sys.path.insert(0, str(ROOT / "samples"))
from archives import archive_of, members_of  # noqa: E402
from xps import Document  # noqa: E402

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


def encoded(image, form, **options):
    data = io.BytesIO()
    image.save(data, form, **options)
    return data.getvalue()


def page_of_images():
    gradient = Image.linear_gradient("L").resize((16, 16))
    rgb = Image.merge("RGB", (gradient, gradient.rotate(90), gradient.rotate(180)))
    images = {
        "/inks.tif": encoded(rgb.convert("CMYK"), "TIFF"),
        "/model.png": encoded(rgb, "PNG", icc_profile=with_model(EXCHANGED)),
        "/palette.png": encoded(rgb.quantize(4), "PNG"),
        "/plain.jpg": encoded(rgb, "JPEG"),
    }
    document = Document()
    page = document.page(24 * len(images), 24)
    for number, (name, data) in enumerate(images.items()):
        left = 24 * number
        page.add(f'<Path Data="M {left},0 h 20 v 20 h -20 Z"><Path.Fill><ImageBrush '
                 f'ImageSource="{page.resource(name, data)}" Viewbox="0,0,16,16" '
                 f'Viewport="{left},0,20,20" ViewportUnits="Absolute" '
                 'ViewboxUnits="Absolute"/></Path.Fill></Path>')
    page.add('<Path Data="M 0,21 h 20 v 3 h -20 Z"><Path.Fill><ImageBrush TileMode="Tile" '
             'ImageSource="/model.png" Viewbox="0,0,16,16" Viewport="0,0,0.1,0.1" '
             'ViewportUnits="Absolute" ViewboxUnits="Absolute"/></Path.Fill></Path>')
    return document


if __name__ == "__main__":
    sys.stdout.buffer.write(archive_of(members_of(page_of_images())))
