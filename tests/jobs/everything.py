"""A signed package whose ticket asks for two pages a side, both sides of the sheet, watermarks and
an overlay. As a program it writes a small one to the standard output; with an argument, one that
was changed after it was signed."""
import io
import logging
import pathlib
import sys

from PIL import Image

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[2] / "samples"))
from archives import archive_of, members_of, replaced  # noqa: E402
from signing import policy, sign  # noqa: E402
from tickets import (duplex, image_watermark, mark_exception, n_up, overlay,  # noqa: E402
                     text_watermark, ticket)
from xps import Document, subset  # noqa: E402

FONT = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"
PAGE, TEXT_MARK, IMAGE_MARK, OVERLAY = (0, 0, 128), (255, 0, 0), (200, 0, 200), (0, 160, 0)

logging.getLogger("fontTools").setLevel(logging.ERROR)


def color(rgb):
    return "#%02X%02X%02X" % rgb


def png(rgb):
    data = io.BytesIO()
    Image.new("RGB", (4, 4), rgb).save(data, "PNG")
    return data.getvalue()


def stamp(size):
    """An overlay package: a square image near the upper left corner of a wide sheet."""
    document, unit = Document(), size[0] / 10
    page = document.page(size[1], size[0])
    page.add(f'<Path Data="M {unit},{unit} h {unit} v {unit} h -{unit} Z"><Path.Fill><ImageBrush '
             f'ImageSource="{page.resource("/stamp.png", png(OVERLAY))}" Viewbox="0,0,4,4" '
             f'Viewport="{unit},{unit},{unit},{unit}" ViewboxUnits="Absolute" '
             'ViewportUnits="Absolute"/></Path.Fill></Path>')
    return archive_of(members_of(document))


def signed_members(size, margins=(0, 0, 0, 0)):
    """Each of three pages has its number, and a frame along the inside of the margins."""
    width, height = size
    left, top, right, bottom = margins
    pen = width / 40
    document = Document()
    font = document.font(FONT, "0123456789")
    for number in (1, 2, 3):
        page = document.page(width, height)
        page.add(f'<Path Data="M {left + pen},{top + pen} H {width - right - pen} '
                 f'V {height - bottom - pen} H {left + pen} Z" Stroke="{color(PAGE)}" '
                 f'StrokeThickness="{2 * pen}"/>')
        page.text(font, width / 4, width / 2, height / 4, str(number), color(PAGE))
    mark = text_watermark("DRAFT", subset(FONT, "DRAFT"), FontSize=round(width / 8), Angle=45,
                          FontColor=color(TEXT_MARK))
    percent = round(width * 5)
    second = image_watermark("square", png(IMAGE_MARK), ScaleWidth=percent, ScaleHeight=percent,
                             layering="Underlay")
    document.ticket = ticket(policy("PrintOnlyValidSignatures"), n_up(2), duplex(), mark,
                             mark_exception("2", second), overlay(stamp(size)))
    return sign(members_of(document))


def changed(members):
    """With one other byte in the last page."""
    return replaced(members, "Documents/1/Pages/3.fpage", b'String="3"', b'String="8"')


if __name__ == "__main__":
    signed = signed_members((80, 112))
    sys.stdout.buffer.write(archive_of(changed(signed) if sys.argv[1:] else signed))
