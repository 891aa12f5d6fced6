"""Watermarks, overlays, and the page that lists a job's errors."""
import io
import os
import resource
import time
import zipfile

import numpy
from fontTools.ttLib import TTFont
from PIL import Image

import harness
from harness import Job, rectangle
from sheets import HEIGHT, WIDTH, SheetsTest, box, color, micrometres, numbered, pages_on
from tickets import (binding, collate, copies, create_overlay, duplex, feature, image_watermark,
                     mark_exception, n_up, orientation, overlay, page_ranges, scaling,
                     text_watermark, ticket)
from xps import XPS, subset

SANS = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"
BEYOND = "\U0001D538"  # needs two units of UTF-16
FONT = subset(SANS, "DRAFT Finalj TOP SECRET" + BEYOND, drop_tables=["FFTM", "MATH"])
RED = (255, 0, 0)


def empty(count, *entries):
    document = numbered(count, *entries)
    for page in document.pages:
        page.content = []
    return document


def png(size, fill=RED):
    data = io.BytesIO()
    Image.new("RGB", size, fill).save(data, "PNG")
    return data.getvalue()


def packed(document):
    data = io.BytesIO()
    document.save(data)
    return data.getvalue()


def ink(side):
    return (255 - numpy.asarray(side.convert("L"), dtype=float)).sum() / 255


def measured(text, points):
    """Width and height of the text's ink, by the font's own tables."""
    font = TTFont(SANS)
    pen, boxes = 0, []
    for name in (font.getBestCmap()[ord(character)] for character in text):
        glyph = font["glyf"][name]
        if glyph.numberOfContours:
            boxes.append((pen + glyph.xMin, glyph.yMin, pen + glyph.xMax, glyph.yMax))
        pen += font["hmtx"][name][0]
    x0, y0, x1, y1 = zip(*boxes)
    scale = points * 96 / 72 / font["head"].unitsPerEm
    return (max(x1) - min(x0)) * scale, (max(y1) - min(y0)) * scale


class TextWatermarks(SheetsTest):
    def side(self, text, *options, margins=None, dpi=384, **more):
        printer = self.printer(*options, margins=margins, dpi=dpi)
        return self.sides(empty(1, text_watermark(text, FONT, **more)), printer)[0]

    def assertAt(self, side, x, y, size):
        self.assertNear([edge / 4 for edge in box(side)], (x, y, x + size[0], y + size[1]), 0.5)

    def test_placements(self):
        size = measured("Final", 36)
        xs = {"Left": 10, "Right": WIDTH - 30 - size[0], "": (WIDTH - size[0]) / 2}
        ys = {"Top": 20, "Bottom": HEIGHT - 40 - size[1], "": (HEIGHT - size[1]) / 2}
        for name, x, y in [(v + h or "Center", xs[h], ys[v]) for h in xs for v in ys]:
            with self.subTest(name):
                side = self.side("Final", margins=(10, 20, 30, 40), FontSize=36, placement=name)
                self.assertAt(side, x, y, size)

    def test_the_box_is_that_of_the_ink(self):
        for text, points, angle in (("DRAFT", 48, 0), (" TOP SECRET ", 0, 90),
                                    (BEYOND + "j", 30, -270), ("Final", 20, -2**31 + 128)):
            with self.subTest(text):
                size = measured(text, points or 24)[::-1 if angle % 180 else 1]
                side = self.side(text, FontSize=points, Angle=angle, placement="BottomRight",
                                 OriginWidth=99999, OriginHeight=micrometres(-8),
                                 offset=(micrometres(-6), None))
                self.assertAt(side, WIDTH - 5 - size[0], HEIGHT - 7 - size[1], size)

    def test_text_is_whole_at_the_edges_and_in_tiles(self):
        def check(more):
            whole = self.side("Final", FontSize=48, **more)
            for corner in ("TopLeft", "BottomRight"):
                side = self.side("Final", FontSize=48, placement=corner, **more)
                self.assertAlmostEqual(ink(side) / ink(whole), 1, delta=0.01)
            tiles = self.side("Final", FontSize=48, placement="Tiled", **more)
            first = self.side("Final", FontSize=48, placement="TopLeft", **more)
            self.assertAlmostEqual(ink(tiles.crop(box(first))) / ink(whole), 1, delta=0.03)
            self.assertGreater(ink(tiles), 2 * ink(whole))

        self.each(check, [({},), ({"Italic": 1, "Bold": 1},), ({"Outline": 1},), ({"Angle": 30},),
                          ({"family": "@F"},)])

    def test_text_is_whole_between_unequal_margins_however_the_page_is_turned(self):
        printer = self.printer(margins=(2, 4, 22, 36), dpi=300)
        office = "samples/ppd_printer"  # turns the backs for the short edge

        def check(printer, *turn):
            def printed(placement):
                mark = text_watermark("DRAFT", FONT, placement=placement)
                return [ink(side) for side in self.sides(empty(2, mark, *turn), printer)]

            whole = printed("Center")
            for corner in ("TopLeft", "BottomRight"):
                self.assertNear(printed(corner), whole, 0.02 * whole[0])

        mirror = feature("PageMirrorImage", "MirrorImageHeight")
        left, top = (binding("Bind" + edge, micrometres(20)) for edge in ("Left", "Top"))
        self.each(check, [
            (printer, orientation("Landscape")),
            (printer, orientation("ReverseLandscape")),
            (printer, orientation("ReversePortrait")),
            (printer, feature("PageMirrorImage", "MirrorImageWidth")),
            (printer, mirror),
            (printer, feature("kel:PageRotate180", "kel:Rotate180")),
            (office, duplex("TwoSidedShortEdge")),
            (printer, top),
            (office, binding("BindLeft", micrometres(WIDTH))),
            (printer, top, mirror),
            (printer, left, duplex(), orientation("Landscape")),
            (office, top, duplex("TwoSidedShortEdge")),
        ])

    def test_colour_layer_and_usage(self):
        def marked(**more):
            mark = text_watermark("T", FONT, FontSize=100, FontColor=" #FF0000 ", **more)
            sides = self.sides(numbered(2, mark))
            return [{found for _, found in side.getcolors()} for side in sides]

        self.assertEqual([RED in side for side in marked(usage="FirstPageOnly")], [True, False])
        self.assertEqual([RED in side for side in marked(usage="AllExceptFirstPage")],
                         [False, True])
        self.assertEqual(marked(layering="Underlay"), [{color(1)}, {color(2)}])
        self.assertEqual(marked(Transparency=500), [{color(1)}, {color(2)}])
        self.assertNear(max(marked(Transparency=50)[0]), (128, 0, 38))

    def test_a_text_without_end_fails_the_job(self):
        job = Job(empty(1, text_watermark("T" * 2_000_000, FONT)), self.printer())
        self.assertIn("Page is too complex", job.errors)

    def test_marks_without_ink_leave_the_page_as_it_is(self):
        for mark in (text_watermark(" ", FONT, placement="Tiled"), text_watermark("", FONT),
                     text_watermark("DRAFT", None),
                     image_watermark("i", png((9, 9)), ScaleWidth=0, placement="ScaleToPage")):
            self.assertIsNone(box(self.sides(empty(1, mark))[0]))


class ImageWatermarks(SheetsTest):
    def test_sizes(self):
        file = self.folder / "mark.png"
        file.write_bytes(png((40, 20)))
        half = scaling("CustomSquare", Scale=50)
        for options, entries, wanted in (
            ([], [image_watermark(file, ScaleWidth=50, ScaleHeight=-200)], (110, 148, 130, 188)),
            ([], [image_watermark("x", png((40, 20)), placement="ScaleToPage")],
             (0, 108, 240, 228)),
            ([], [image_watermark(file, placement="Tiled")], (0, 0, WIDTH, HEIGHT)),
            ([], [image_watermark(file), half], (100, 158, 140, 178)),
            (["WmZoom"], [image_watermark(file), half], (50, 79, 70, 89)),
        ):
            self.assertEqual(box(self.sides(empty(1, *entries), self.printer(*options))[0]), wanted)

    def test_files_that_are_no_images(self):
        names = ["/proc/self/pagemap"]
        for head in (b"", png((4, 4))[:33], b"\xFF\xD8\xFF\xE0\0\x10JFIF"):
            names.append(self.folder / f"vast{len(names)}")
            names[-1].write_bytes(head)
            os.truncate(names[-1], 1 << 40)
        for name in names:
            for mark in (image_watermark(name), overlay(name)):
                job = Job(numbered(1, mark), self.printer(), timeout=60)
                self.assertEqual((job.status, pages_on(job.sides[0])), (0, [1]))
        missing = numbered(1, image_watermark(self.folder / "none"))
        self.assertIn("Open failed", Job(missing, self.printer()).errors)
        self.assertEqual(len(self.sides(missing, self.printer(without=["Watermarks"]))), 1)


def stamp(x, *entries):
    """An overlay with a red square at x."""
    document = empty(2, *entries)
    document.pages[0].add(rectangle(x, 0, x + 10, 10))
    document.pages[1].add(rectangle(0, 0, WIDTH, HEIGHT))
    return packed(document)


class Overlays(SheetsTest):
    def stamps(self, document):
        return [(box(side, RED) or [None])[0] for side in self.sides(document)]

    def test_pages_and_layers(self):
        both = overlay(stamp(10), stamp(20))
        self.assertEqual(self.stamps(numbered(3, both, collate(), copies(2))), [10, 20, 10] * 2)
        self.assertEqual(self.stamps(numbered(3, both, duplex())), [10, 20, 10, None])
        self.assertEqual(self.stamps(empty(4, both, n_up(2))), [10, 20])
        under = overlay(stamp(10), layering="Underlay")
        self.assertEqual(self.stamps(numbered(1, under)) + self.stamps(empty(1, under)), [None, 10])

    def test_exceptions(self):
        image = image_watermark("i", png((10, 10)), placement="TopRight")
        document = numbered(4, mark_exception("2, 3", overlay(stamp(10), stamp(20))),
                            mark_exception("4", image))
        self.assertEqual(self.stamps(document), [None, 20, 10, 230])

    def test_a_job_names_more_files_than_a_process_may_open(self):
        entries = []
        for page in range(1, 81):
            file = self.folder / f"mark{page}"
            file.write_bytes(stamp(page) if page % 2 else png((10, 10)))
            entries.append(mark_exception(str(page), overlay(file) if page % 2 else image_watermark(
                file, placement="TopLeft", offset=(micrometres(page), None))))
        limits = resource.getrlimit(resource.RLIMIT_NOFILE)
        self.addCleanup(resource.setrlimit, resource.RLIMIT_NOFILE, limits)
        resource.setrlimit(resource.RLIMIT_NOFILE, (40, limits[1]))
        self.assertEqual(self.stamps(numbered(80, *entries)), list(range(1, 81)))

    def test_overlays_are_held_by_their_pages_and_share_what_a_page_may_take(self):
        def vast(count, paths, pages):
            entries = []
            for i in range(count):
                source = empty(1)
                source.pages[0].add(rectangle(i, 0, i + 9, 9) * paths)
                entries.append(mark_exception(pages or str(i + 1), overlay(packed(source))))
            return numbered(count, *entries)

        self.assertLess(self.peak_memory(vast(12, 60_000, "")), 150)
        job = Job(vast(7, 300_000, "1"), self.printer())
        self.assertEqual((job.status, job.sides), (1, []))
        self.assertIn("Page is too complex", job.errors)

    def test_an_overlay_that_names_itself_is_drawn_once(self):
        file = self.folder / "self.xps"
        document = empty(1, overlay(file), mark_exception("1", overlay(file)),
                         image_watermark(self.folder / "none"))
        document.pages[0].add(rectangle(0, 0, 10, 10, "#80000000"))
        document.save(file)
        self.assertNear(self.sides(empty(1, overlay(file)))[0].getpixel((5, 5)), (127,) * 3)

    def create(self, document, directory, **more):
        document.ticket = ticket(create_overlay(directory, **more))
        return Job(document, self.printer(job=f'OverlayFolder = "{self.folder}/kept"'))

    def test_one_job_makes_it_and_another_shows_it(self):
        source = empty(2)
        page = source.pages[0]
        page.ticket = ticket(duplex())
        page.resource("/r/sans.ttf", FONT)
        page.resource("/r/green.png", png((4, 4), (0, 200, 0)))
        tile = 'Viewport="0,0,50,50" ViewboxUnits="Absolute" ViewportUnits="Absolute"'
        page.resource("/r/d.dict", f"""<ResourceDictionary xmlns="{XPS}"
            xmlns:x="{XPS}/resourcedictionary-key">
            <ImageBrush x:Key="a" ImageSource="green.png" Viewbox="0,0,4,4" {tile}/>
            <VisualBrush x:Key="b" Viewbox="0,0,50,50" {tile}><VisualBrush.Visual>
            <Glyphs FontUri="sans.ttf" FontRenderingEmSize="40" OriginX="9" OriginY="40"
            UnicodeString="T" Fill="#000000"/></VisualBrush.Visual></VisualBrush>
            </ResourceDictionary>""")
        page.add('<FixedPage.Resources><ResourceDictionary Source="/r/d.dict"/>'
                 '</FixedPage.Resources>')
        page.add(rectangle(0, 0, 50, 50, "{StaticResource a}"))
        page.add(rectangle(0, 0, 50, 50, "{StaticResource b}"))
        page.text(page.resource("/Font_0.ttf", FONT), 40, 20, 100, "DRAFT", "#FF2040C0")
        wanted = self.sides(source)[0]

        kept = self.folder / "kept/sub"
        kept.mkdir(parents=True)
        job = self.create(source, kept, extension="ovl", name="Form ä")
        self.assertEqual((job.status, job.errors, job.sides), (0, "", []))
        file, = kept.iterdir()
        self.assertIn(file.name, job.report)
        self.assertRegex(file.name, r"^[0-9A-F]{8}\.ovl$")
        with zipfile.ZipFile(file) as archive:
            self.assertEqual(archive.comment, "Form ä".encode("utf-16le").ljust(256, b"\0"))
            self.assertEqual({name for name in archive.namelist() if "_rels" not in name},
                             {"[Content_Types].xml", "DocumentSequence_0.fdseq",
                              "FixedDocument_0.fdoc", "FixedPage_0.fpage", "Font_0.ttf",
                              "Image_1.png", "ResourceDict_2.rd", "Font_3.ttf"})
        for named in (file, file.read_bytes()):
            for side in self.sides(empty(2, overlay(named))):
                self.assertEqual(side.tobytes(), wanted.tobytes())

    def test_files_are_made_only_in_their_folder_and_replace_nothing(self):
        kept, other = self.folder / "kept", self.folder / "kept-not"
        kept.mkdir()
        other.mkdir()
        (kept / "link").symlink_to(other)
        broken = numbered(1)
        broken.pages[0].add("<Nonsense/>")
        for document, directory, more in (
            [(numbered(1), d, {}) for d in ("", other, kept / "link", kept / "..", kept / "none")] +
            [(numbered(1), kept, {"extension": "/../../x"}),
             (numbered(1), kept, {"extension": "x\x9b1m"}),
             (numbered(1), kept, {"name": "x" * 40000}), (broken, kept, {})]
        ):
            job = self.create(document, directory, **more)
            self.assertEqual(job.status, 1, directory)
            self.assertRegex(job.errors, "Failed to create overlay|Malformed print ticket entry")
            self.assertEqual(os.listdir(kept) + os.listdir(other), ["link"])

        now = int(time.time())
        for second in range(now - 1, now + 600):
            (kept / f"{second:08X}.xps").symlink_to(other / "target")
        self.assertEqual(self.create(numbered(1), kept).status, 0)
        self.assertTrue(zipfile.is_zipfile(kept / f"{now + 600:08X}.xps"))
        self.assertEqual(os.listdir(other), [])

        printed = numbered(1, create_overlay(kept))
        self.assertEqual(len(self.sides(printed, self.printer(without=["Overlays"]))), 1)


def text_lines(side):
    """Left, top, right and bottom of each band of rows with ink."""
    rows = numpy.flatnonzero((numpy.asarray(side) != 255).any(axis=(1, 2)))
    bands = numpy.split(rows, numpy.flatnonzero(numpy.diff(rows) > 3) + 1)
    found = [(box(side.crop((0, band[0], side.width, band[-1] + 1))), band) for band in bands]
    return [(edges[0], band[0], edges[2], band[-1] + 1) for edges, band in found]


class ErrorPages(SheetsTest):
    def failing(self, name="/none.ttf"):
        document = numbered(2)
        document.pages[1].resource(name)
        return document

    def test_a_failed_job_keeps_its_pages_and_gets_one_more(self):
        job = Job(self.failing("/" + "long_name" * 20), self.printer("ErrorPages"))
        self.assertEqual(job.status, 0)
        self.assertEqual(job.names, ["job000.sht00.0.00.bmp", "job001.sht00.0.00.bmp"])
        self.assertEqual(pages_on(job.sides[0]), [1])
        rule, heading, first, *more = text_lines(job.sides[1])
        self.assertNear([first[0]] + [line[0] for line in more], [96] + [118] * 3, 2)
        self.assertLessEqual(max(line[2] for line in more), 720)

        self.assertEqual(len(self.sides(numbered(1), self.printer("ErrorPages"))), 1)
        job = Job(numbered(1, image_watermark("i", b"no image")), self.printer("ErrorPages"))
        self.assertEqual((job.status, len(job.sides)), (0, 2))

    def test_the_newest_events_have_room(self):
        def lines(others):
            document = numbered(40)
            for page in document.pages[:others]:
                page.ticket = ticket(image_watermark("word " * 80, b"no image" * 9))
            document.pages[-1].add(rectangle(0, 0, 9, 9, "#zz"))
            return text_lines(Job(document, self.printer("ErrorPages")).sides[-1])

        reason, crowded = lines(0)[2:], lines(39)
        self.assertTrue(900 < crowded[-1][3] <= 984, crowded[-1])
        self.assertNear(crowded[2][::2], (96, 260), 8)  # "… more before these:"
        for found, wanted in zip(crowded[-len(reason):], reason):
            self.assertNear(found[::2], wanted[::2])

    def test_the_users_default_ticket_does_not_keep_it_away(self):
        def last_sides(default):
            printer = self.printer("ErrorPages", job='PerUserPrintTicket = "user.pt"\n'
                                   f'OverlayFolder = "{self.folder}"')
            (printer / "user.pt").write_text(default)
            job = Job(b"PK\3\4 and no more", printer)
            self.assertEqual(job.status, 0, job.errors)
            return [text_lines(side)[2] for side in job.sides]

        once = last_sides(ticket())
        self.assertEqual(len(once), 1)
        for default in (ticket(create_overlay(self.folder)), ticket(page_ranges("2-3"))):
            self.assertEqual(last_sides(default), once)
        self.assertEqual(len(last_sides("no ticket")), 1)
        self.assertEqual(last_sides(ticket(collate(), copies(2))), once * 2)


if __name__ == "__main__":
    harness.main()
