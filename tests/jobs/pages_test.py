"""What pages may hold: pictures that need every pass, and small files that ask for endless work."""
import pathlib
import re
import tempfile
import unittest

from PIL import ImageChops

from harness import INCH, RECORDER, Document, Job, main, rectangle
from tickets import feature, ticket

FONT = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"

UNITS = "ViewboxUnits='Absolute' ViewportUnits='Absolute'"
TEXT, GRAPHICS, LARGE = 0x1, 0x2, 0x40000  # hints


def visual_brush(attributes, visual):
    return (
        f"<VisualBrush {UNITS} {attributes}>"
        f"<VisualBrush.Visual>{visual}</VisualBrush.Visual></VisualBrush>"
    )


def gradient(attributes, colors=("#000000", "#FFFFFF")):
    stops = "".join(
        f"<GradientStop Color='{color}' Offset='{i / (len(colors) - 1):.2}'/>"
        for i, color in enumerate(colors)
    )
    return (
        f"<LinearGradientBrush MappingMode='Absolute' {attributes}>"
        f"<LinearGradientBrush.GradientStops>{stops}</LinearGradientBrush.GradientStops>"
        "</LinearGradientBrush>"
    )


def filled(brush, width=800, height=1100):
    return f"<Path Data='M 0,0 H {width} V {height} H 0 Z'><Path.Fill>{brush}</Path.Fill></Path>"


def resources(content):
    return (
        f"<FixedPage.Resources><ResourceDictionary>{content}</ResourceDictionary>"
        "</FixedPage.Resources>"
    )


def document_of(markup):
    document = Document()
    page = document.page()
    if "FONT" in markup:
        markup = markup.replace("FONT", page.resource(document.font(FONT, "O")))
    page.add(markup)
    return document


def letter(size, more="Fill='#000000'/>"):
    return (
        f"<Glyphs FontUri='FONT' FontRenderingEmSize='{size}' OriginX='0' OriginY='{size * 0.75}' "
        f"UnicodeString='O' {more}"
    )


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


class SmallFiles(unittest.TestCase):
    def test_what_uses_multiply_is_refused_before_it_is_made(self):
        def keyed(markup, key):
            return markup.replace(" ", f" x:Key='{key}' ", 1)

        def uses(attribute, key, count):
            return f"<Path {attribute}='{{StaticResource {key}}}'/>" * count

        box = "Viewbox='0,0,9,9' Viewport='0,0,9,9'"
        brushes = keyed(visual_brush(box, "<Path/>"), 0) + "".join(
            keyed(visual_brush(box, f"<Canvas>{uses('Fill', i, 10)}</Canvas>"), i + 1)
            for i in range(5)
        )
        shape = f"<PathGeometry x:Key='g' Figures='M 0,0 L {'1,1 9,2 ' * 100_000}'/>"
        stops = gradient("StartPoint='0,0' EndPoint='9,9'", ["#000000"] * 20_000)
        text = letter(9).replace("'O'", f"'{'O' * 100_000}'")
        for name, markup in {
            "brushes": resources(brushes) + uses("Fill", 5, 1000),
            "data": resources(shape) + uses("Data", "g", 1000),
            "clips": resources(shape) + uses("Clip", "g", 1000),
            "stops": resources(keyed(stops, "s")) + uses("Fill", "s", 3000),
            "glyphs": resources(keyed(visual_brush(box, text), "t")) + uses("Fill", "t", 1000),
        }.items():
            with self.subTest(name):
                job = Job(document_of(markup))
                self.assertEqual(job.status, 1)
                self.assertIn("more memory than a page may", job.errors)


class BlackText(unittest.TestCase):
    def test_text_that_cannot_be_seen_stays_so(self):
        dot = "<Path Fill='#0000FF' Data='M 0,0 h 5 v 5 h -5 z'/>"  # else the side is blank
        inside = "><Glyphs.Fill>{}</Glyphs.Fill></Glyphs>"
        cases = [
            ("Fill='#FF0000'/>", True),
            (inside.format("<SolidColorBrush Color='#FF0000' Opacity='0.1'/>"), True),
            ("/>", False),
            ("Fill='#00FF0000'/>", False),
            (inside.format("<SolidColorBrush Color='#FF0000' Opacity='0'/>"), False),
            (inside.format(visual_brush("Viewbox='0,0,9,9' Viewport='0,0,9,9'",
                                        rectangle(0, 0, 9, 9, "#00FF0000"))), False),
        ]
        document = Document()
        document.ticket = ticket(feature("kel:PageBlackText", "kel:BlackText"))
        font = document.font(FONT, "O")
        for text, _ in cases:
            page = document.page(INCH, INCH)
            page.add(dot + letter(96, text).replace("FONT", page.resource(font)))
        for side, (text, shows) in zip(Job(document).sides, cases, strict=True):
            colors = {color for _, color in side.getcolors()}
            self.assertEqual((0, 0, 0) in colors, shows, text)
            self.assertLessEqual(colors, {(0, 0, 0), (0, 0, 255), (255, 255, 255)}, text)


class DeviceModule(unittest.TestCase):
    def calls(self, markup, settings=""):
        with tempfile.TemporaryDirectory() as printer, tempfile.TemporaryDirectory() as out:
            (pathlib.Path(printer) / RECORDER.name).symlink_to(RECORDER)
            job = Job(
                document_of(markup), printer,
                LUMIDRAX_RECORDER=f"out={out};files=none;with=colors;format=cmyk32;{settings}",
            )
            self.assertEqual((job.status, job.errors), (0, ""))
            return (pathlib.Path(out) / "calls.txt").read_text()

    def textures(self, markup, settings=""):
        """What the module is asked for: a kind and the hints of each."""
        found = re.findall(r"^(solid|image)TextureEx .*?hints=(\w+)", self.calls(markup, settings),
                           re.MULTILINE)
        return [(kind, int(hints, 16)) for kind, hints in found]

    def test_a_side_says_whether_it_has_text_and_graphics(self):
        ends = "StartPoint='0,0' EndPoint='0,9'"
        for markup, kinds in [
            (letter(20), TEXT),
            (letter(20, f"><Glyphs.Fill>{gradient(ends)}</Glyphs.Fill></Glyphs>"), TEXT),
            (rectangle(0, 0, 9, 9), GRAPHICS),
            (filled(gradient(ends)), GRAPHICS),
            (filled(gradient(ends, ("#FF0000", "#FF0000"))), GRAPHICS),
        ]:
            hints = re.search(r"^sideBegin.* hints=(\w+)", self.calls(markup), re.MULTILINE)[1]
            self.assertEqual(int(hints, 16) & (TEXT | GRAPHICS), kinds, markup)

    def test_large_objects_stay_marked_when_they_become_outlines(self):
        stroke = "<Path Stroke='#000000' StrokeThickness='12' Data='M 9,9 L 99,19'/>"
        for markup in letter(1500), stroke:
            asked = self.textures(markup, "answer.OPTIONS=0x2000;answer.LARGEOBJ_LIMITS=20,4")
            self.assertEqual({hints & LARGE for _, hints in asked}, {LARGE})

    def test_a_band_asks_for_its_own_strips_only(self):
        asked = self.textures(
            filled(gradient("StartPoint='0,0' EndPoint='0,1100'"), width=50),
            "answer.BAND_HEIGHT=64",
        )
        self.assertLess(len(asked), 2 * 256)

    def test_a_single_strip_is_graphics(self):
        fill = gradient("StartPoint='0,0' EndPoint='0,9'", ("#FF0000", "#FF0000"))
        asked = self.textures(letter(20, f"><Glyphs.Fill>{fill}</Glyphs.Fill></Glyphs>"))
        self.assertEqual({hints & (TEXT | GRAPHICS) for _, hints in asked}, {GRAPHICS})

    def test_large_tiles_arrive_as_their_objects(self):
        brush = visual_brush(
            "Viewbox='0,0,150,150' Viewport='0,0,150,150' TileMode='Tile'", rectangle(0, 0, 99, 99)
        )
        self.assertEqual({kind for kind, _ in self.textures(filled(brush, 160, 160))}, {"solid"})


if __name__ == "__main__":
    main()
