#!/usr/bin/python3
"""Makes the sample documents beside this file."""
import io
import math
import os

from PIL import Image

from tickets import n_up, text_watermark, ticket
from xps import Document, subset

FONTS = "/usr/share/fonts/truetype/dejavu/"
HERE = os.path.dirname(os.path.abspath(__file__))

LETTER = [
    (16, "Agreement on the delivery of paper"),
    (0, ""),
    (11, "between the printing house “Three Herons”, hereafter the buyer, and the paper mill"),
    (11, "on the river, hereafter the seller."),
    (0, ""),
    (11, "§ 1  The seller delivers 4,000 sheets of wove paper, 90 g/m², on the first working day"),
    (11, "of every month. Sheets are cut to 210 × 297 mm, with a tolerance of ±0.5 mm."),
    (0, ""),
    (11, "§ 2  The price is 38.50 € a thousand sheets. It falls due fourteen days after delivery."),
    (0, ""),
    (11, "§ 3  Either side may end this agreement in writing, with three months’ notice."),
    (0, ""),
    (11, "Цена — 38,50 € за тысячу листов. Срок оплаты — четырнадцать дней после поставки."),
    (11, "Η τιμή είναι 38,50 € ανά χίλια φύλλα και καταβάλλεται εντός δεκατεσσάρων ημερών."),
]


def letter():
    document = Document()
    everything = "".join(text for _, text in LETTER) + "0123456789 Page of"
    serif = document.font(FONTS + "DejaVuSerif.ttf", everything)
    for number in (1, 2):
        page = document.page()
        y = 120
        if number == 1:
            for size, text in LETTER:
                if text:
                    page.text(serif, round(size * 96 / 72, 3), 76, y, text)
                y += 22
        else:
            page.text(serif, 14.667, 76, y, "of the seller")
            page.text(serif, 14.667, 460, y, "of the buyer")
            for x in (76, 460):
                page.add(
                    f'<Path Data="M {x},220 L {x + 250},220" Stroke="#000000" '
                    'StrokeThickness="0.75" />'
                )
        page.text(serif, 10.667, 370, 1060, f"Page {number} of 2")
    return document


def photograph(width=600, height=400):
    """An evening by the sea, as a JPEG."""
    image = Image.new("RGB", (width, height))
    pixels = image.load()
    horizon = height * 0.62
    for y in range(height):
        for x in range(width):
            sun = math.hypot(x - width * 0.68, y - horizon * 0.8) / height
            glow = math.exp(-5 * sun)
            if y < horizon:
                t = y / horizon
                color = (40 + 190 * t + 60 * glow, 60 + 90 * t + 110 * glow, 120 + 10 * t)
                if sun < 0.07:
                    color = (255, 240, 200)
            else:
                t = (y - horizon) / (height - horizon)
                wave = 14 * math.sin(x / (5 + 16 * t) + 3 * math.sin(y / (2 + 5 * t)))
                glint = 150 * math.exp(-abs(x - width * 0.68) / (25 + 70 * t)) * (1 - 0.5 * t)
                color = (60 - 30 * t + wave + glint, 80 - 30 * t + wave + 0.75 * glint,
                         110 - 30 * t + wave + 0.4 * glint)
            pixels[x, y] = tuple(max(0, min(255, int(c))) for c in color)
    data = io.BytesIO()
    image.save(data, "JPEG", quality=88)
    return data.getvalue()


def specimen():
    document = Document()
    page = document.page()
    labels = ("Text, shapes, gradients, pictures and transparency", "Hamburgefonstiv", "linear",
              "radial", "image", "opacity", "dashes and joins", "tiles")
    sans = document.font(FONTS + "DejaVuSans.ttf", "".join(labels))
    photo = page.resource("/Resources/evening.jpg", photograph())

    def label(x, y, text):
        page.text(sans, 12, x, y, text, "#FF505050")

    page.text(sans, 24, 60, 90, labels[0])
    for y, size in ((122, 9), (142, 12), (170, 18), (210, 28), (268, 44)):
        page.text(sans, size, 60, y, labels[1], "#FF102A56")

    label(60, 355, "linear")
    page.add(
        """<Path Data="M 60,370 L 260,370 260,500 60,500 Z"><Path.Fill>
<LinearGradientBrush MappingMode="Absolute" StartPoint="60,370" EndPoint="260,500">
<LinearGradientBrush.GradientStops><GradientStop Color="#FF1E3C78" Offset="0" />
<GradientStop Color="#FFE6783C" Offset="0.6" /><GradientStop Color="#FFFFF0B4" Offset="1" />
</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill></Path>"""
    )
    label(300, 355, "radial")
    page.add(
        """<Path Data="M 300,435 A 65,65 0 1 1 430,435 A 65,65 0 1 1 300,435 Z"><Path.Fill>
<RadialGradientBrush MappingMode="Absolute" Center="365,435" GradientOrigin="345,410" RadiusX="65"
 RadiusY="65"><RadialGradientBrush.GradientStops><GradientStop Color="#FFFFFFFF" Offset="0" />
<GradientStop Color="#FFC81E1E" Offset="0.7" /><GradientStop Color="#FF500A0A" Offset="1" />
</RadialGradientBrush.GradientStops></RadialGradientBrush></Path.Fill></Path>"""
    )
    label(470, 355, "image")
    page.add(
        f"""<Path Data="M 470,370 L 732,370 732,545 470,545 Z"><Path.Fill>
<ImageBrush ImageSource="{photo}" Viewbox="0,0,600,400" ViewboxUnits="Absolute"
 Viewport="470,370,262,175" ViewportUnits="Absolute" TileMode="None" /></Path.Fill></Path>"""
    )
    label(60, 580, "opacity")
    for i, color in enumerate(("#FFD02020", "#FF20A040", "#FF2040D0")):
        x, y = 165 + 50 * math.cos(i * 2.094 - 1.571), 725 + 50 * math.sin(i * 2.094 - 1.571)
        page.add(
            f'<Path Opacity="0.5" Fill="{color}" '
            f'Data="M {x - 60:.2f},{y:.2f} A 60,60 0 1 1 {x + 60:.2f},{y:.2f} '
            f'A 60,60 0 1 1 {x - 60:.2f},{y:.2f} Z" />'
        )
    label(300, 580, "dashes and joins")
    for i, join in enumerate(("Miter", "Round", "Bevel")):
        y = 640 + i * 50
        page.add(
            f'<Path Data="M 300,{y} L 340,{y + 30} 380,{y} 420,{y + 30}" Stroke="#FF303030" '
            f'StrokeThickness="9" StrokeLineJoin="{join}" '
            f'StrokeStartLineCap="{("Flat", "Round", "Square")[i]}" />'
        )
    page.add(
        '<Path Data="M 300,800 L 430,800" Stroke="#FFB04000" StrokeThickness="4" '
        'StrokeDashArray="3 1.5" StrokeDashCap="Round" />'
    )
    label(470, 580, "tiles")
    page.add(
        """<Path Data="M 470,620 C 560,560 700,640 730,700 S 640,850 560,800 S 440,700 470,620 Z"
 Stroke="#FF205060" StrokeThickness="2"><Path.Fill>
<VisualBrush Viewbox="0,0,24,24" ViewboxUnits="Absolute" Viewport="470,620,24,24"
 ViewportUnits="Absolute" TileMode="Tile" Transform="0.866,0.5,-0.5,0.866,0,0"><VisualBrush.Visual>
<Canvas><Path Data="M 0,0 L 24,0 24,24 0,24 Z" Fill="#FFE0F0F4" />
<Path Data="M 12,2 L 22,12 12,22 2,12 Z" Fill="#FF40A0B0" /></Canvas></VisualBrush.Visual>
</VisualBrush></Path.Fill></Path>"""
    )
    return document


def draft():
    """The letter again, with a ticket that asks for two pages a side and a watermark."""
    document = letter()
    mark = text_watermark("DRAFT", subset(FONTS + "DejaVuSans-Bold.ttf", "DRAFT"), FontSize=130,
                          Angle=55, FontColor="#C02020", Transparency=75)
    document.ticket = ticket(n_up(2, borders="On"), mark)
    return document


if __name__ == "__main__":
    letter().save(os.path.join(HERE, "letter.xps"))
    specimen().save(os.path.join(HERE, "specimen.xps"))
    draft().save(os.path.join(HERE, "draft.xps"))
