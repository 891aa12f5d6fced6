"""Prints text in the rarer kinds of font: Type 1 programs and stroke fonts."""
import io
import pathlib
import unittest

from fontTools.fontBuilder import FontBuilder
from fontTools.misc import eexec
from fontTools.pens.ttGlyphPen import TTGlyphPen
from fontTools.ttLib import TTFont
from fontTools.ttLib.tables.DefaultTable import DefaultTable
from PIL import ImageChops, ImageFilter

from harness import Document, Job, main

FONTS = pathlib.Path("/usr/share/fonts")


def truetype(paths, names, characters, advances):
    """A font of 1000 units an em; a path is a list of strokes, with a third value off the curve."""
    builder = FontBuilder(1000)
    builder.setupGlyphOrder(names)
    builder.setupCharacterMap(characters)
    glyphs = {}
    for name in names:
        pen = TTGlyphPen(None)
        for stroke in paths.get(name, []):
            pen.points += [point[:2] for point in stroke]
            pen.types += [int(len(point) == 2) for point in stroke]
            pen.endPts.append(len(pen.points) - 1)
        glyphs[name] = pen.glyph()
    builder.setupGlyf(glyphs)
    builder.setupHorizontalMetrics(
        {name: (advances.get(name, 500), getattr(glyphs[name], "xMin", 0)) for name in names}
    )
    builder.setupHorizontalHeader(ascent=800, descent=-200)
    builder.setupNameTable({"familyName": "Test", "styleName": "Regular"})
    builder.setupOS2()
    builder.setupPost()
    return builder.font


def saved(font):
    data = io.BytesIO()
    font.save(data)
    return data.getvalue()


class FontJobs(unittest.TestCase):
    """At 300 dpi."""

    def printed(self, font, text, sizes):
        """The ink of one line for each size, in pixels an em; the lines are 200 pixels apart."""
        document = Document()
        document.parts["/font.ttf"] = font
        page = document.page()
        for line, size in enumerate(sizes):
            page.text("/font.ttf", size * 0.32, 32, 64 * (line + 1), text)
        job = Job(document)
        self.assertEqual((job.status, job.errors), (0, ""))
        return ImageChops.invert(job.sides[0].convert("L").crop((0, 0, 1600, 900)))

    def test_type1_program(self):
        """In the 'CFF ' table of a font file it prints as its OpenType twin does."""
        twin = FONTS / "opentype/urw-base35/NimbusRoman-Regular.otf"
        program = (FONTS / "type1/urw-base35/NimbusRoman-Regular.t1").read_bytes()
        secret, _ = eexec.decrypt(program[program.index(b"eexec") + 6:], 55665)
        tables = TTFont(twin)
        glyphs = secret[secret.index(b"/CharStrings"):]
        names = sorted(tables.getGlyphOrder(), key=lambda name: glyphs.index(f"/{name} ".encode()))
        characters = {code: name for code, name in tables.getBestCmap().items() if code < 128}
        advances = {name: advance for name, (advance, _) in tables["hmtx"].metrics.items()}
        boxes = dict.fromkeys(names, [[(0, -300), (1000, 900)]])  # all that 'glyf' is asked for
        font = truetype(boxes, names, characters, advances)
        font["CFF "] = DefaultTable("CFF ")
        font["CFF "].data = program
        font.recalcBBoxes = False

        text, sizes = "Hamburgefonstiv & 123", (25, 42, 80, 150)
        ours = self.printed(saved(font), text, sizes)
        theirs = self.printed(twin.read_bytes(), text, sizes)
        self.assertAlmostEqual(ours.histogram()[255] / theirs.histogram()[255], 1, delta=0.05)
        self.assertIsNone(
            ImageChops.difference(ours, theirs).filter(ImageFilter.MinFilter(3)).getbbox()
        )

    def test_stroke_font(self):
        """The pen is a twentieth of the em, from a pixel up to outlines of strokes."""
        off = "off"
        paths = {
            "H": [[(100, 0), (100, 700)], [(500, 0), (500, 700)], [(100, 350), (500, 350)]],
            "S": [[(500, 600), (450, 700, off), (100, 700, off), (100, 400, off), (500, 300, off),
                   (500, 0, off), (150, 0, off), (100, 100)]],
            "V": [[(50, 700), (300, 0), (550, 700)]],
        }
        font = truetype(paths, [".notdef", *paths], {ord(name): name for name in paths},
                        dict.fromkeys(paths, 600))
        font["head"].glyphDataFormat = 0x9655 - 0x10000
        sizes = (20, 40, 80, 160)
        ink = self.printed(saved(font), "HSV", sizes)
        for line, size in enumerate(sizes):
            y = 200 * (line + 1) - size // 6
            across = ink.crop((100, y, 100 + size * 6 // 10, y + 1))
            self.assertEqual(across.histogram()[255], 2 * size // 20)  # both stems of the H


if __name__ == "__main__":
    main()
