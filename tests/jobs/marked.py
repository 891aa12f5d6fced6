"""A page with a watermark and an overlay whose images are a TIFF and a JPEG. Written to the standard
output."""
import io
import sys

from PIL import Image

from archives import archive_of, members_of
from everything import IMAGE_MARK, OVERLAY, PAGE, color  # which finds the modules below
from tickets import image_watermark, overlay, ticket
from xps import Document

SIZE = 80, 112


def picture(rgb, kind):
    data = io.BytesIO()
    Image.new("RGB", (40, 40), rgb).save(data, kind)
    return data.getvalue()


def stamp():
    document = Document()
    page = document.page(*SIZE)
    page.add('<Path Data="M 8,8 h 20 v 20 h -20 Z"><Path.Fill><ImageBrush '
             f'ImageSource="{page.resource("/stamp.jpg", picture(OVERLAY, "JPEG"))}" '
             'Viewbox="0,0,40,40" Viewport="8,8,20,20" ViewboxUnits="Absolute" '
             'ViewportUnits="Absolute"/></Path.Fill></Path>')
    return archive_of(members_of(document))


if __name__ == "__main__":
    marked = Document()
    marked.page(*SIZE).add(f'<Path Data="M 40,80 h 20 v 20 h -20 Z" Fill="{color(PAGE)}"/>')
    marked.ticket = ticket(image_watermark("square", picture(IMAGE_MARK, "TIFF")),
                           overlay(stamp()))
    sys.stdout.buffer.write(archive_of(members_of(marked)))
