"""N-up, booklets, covers, scaling, posters, interleaves, exceptions, discards."""
import collections
import io
import itertools
import re
import subprocess

import numpy
from PIL import Image, ImageOps

import harness
from harness import Job, rectangle
from paper import Sheet, folded, printed
from sheets import (HEIGHT, WIDTH, SheetsTest, box, color, micrometres, numbered, pages_on)
from tickets import (binding, blank_exception, booklet, collate, copies, cover, duplex, feature,
                     element, interleaves, media, media_exception, media_size, n_up, orientation,
                     page_ranges, poster, reverse, scaling, scored, ticket, value)

WIDE = (HEIGHT, WIDTH)
FONT = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"
BLACK = (0, 0, 0)


def fitted(size, cell):
    x, y, width, height = cell
    scale = min(width / size[0], height / size[1])
    x, y = x + (width - size[0] * scale) / 2, y + (height - size[1] * scale) / 2
    return (x, y, x + size[0] * scale, y + size[1] * scale)


def printed_sides(text):
    return feature("kel:DocumentPageRanges", "kel:SpecifiedPages", scored("kel:Pages", text),
                   inner=[feature("kel:Stage", "kel:PrinterImpression")])


class SeveralPages(SheetsTest):
    # Rows and columns for upright pages.
    GRIDS = {2: (1, 2), 4: (2, 2), 6: (2, 3), 8: (2, 4), 9: (3, 3), 12: (3, 4), 16: (4, 4),
             25: (5, 5), 32: (4, 8)}

    def check_grid(self, pages, direction, lies):
        wide = lies.endswith("Landscape")
        size = WIDE if wide else (WIDTH, HEIGHT)
        rows, columns = self.GRIDS[pages][::-1] if wide else self.GRIDS[pages]
        sheet = size if rows == columns else size[::-1]
        xs = range(columns)[::-1 if "Left" in direction else 1]
        ys = range(rows)[::-1 if "Top" in direction else 1]
        cells = ([(x, y) for y in ys for x in xs] if direction.startswith(("Left", "Right"))
                 else [(x, y) for x in xs for y in ys])
        width, height = (sheet[0] + 6) / columns - 6, (sheet[1] + 6) / rows - 6
        document = numbered(pages + 1, n_up(pages, direction), orientation(lies), size=size)
        sides = self.sides(document)
        if lies.startswith("Reverse"):
            sides = [side.rotate(180) for side in sides]
        self.assertEqual([side.size for side in sides], [sheet] * 2)
        self.assertEqual(pages_on(sides[1]), [pages + 1])
        for i in range(pages + 1):
            x, y = cells[i % pages]
            self.assertNear(box(sides[i // pages], color(i + 1)),
                            fitted(size, (x * (width + 6), y * (height + 6), width, height)))

    def test_every_order_and_orientation(self):
        directions = ("RightBottom BottomRight LeftBottom BottomLeft RightTop TopRight LeftTop "
                      "TopLeft").split()
        ways = ("Portrait", "Landscape", "ReversePortrait", "ReverseLandscape")
        cases = list(itertools.product([6], directions, ways))
        cases += itertools.product(self.GRIDS, ["RightBottom"], ways[:2])
        self.each(self.check_grid, cases)

    def test_sheets_whose_size_is_given_wide(self):
        """They are the same sheets."""
        for count, size in itertools.product((2, 4, 6), ((WIDTH, HEIGHT), WIDE)):
            with self.subTest(pages=count, size=size):
                upright, wide = (
                    self.sides(numbered(count, n_up(count), paper, size=size))[0]
                    for paper in (media_size(micrometres(WIDTH), micrometres(HEIGHT)),
                                  media_size(micrometres(HEIGHT), micrometres(WIDTH)))
                )
                self.assertEqual(wide, upright)

    def test_counts_without_a_grid_pass_pages_on(self):
        for count in (3, 260):
            self.assertEqual([box(side) for side in self.sides(numbered(2, n_up(count)))],
                             [(0, 0, WIDTH, HEIGHT)] * 2)

    def test_borders(self):
        def side(kind, **more):
            return self.sides(numbered(4, n_up(4, borders=kind, width=micrometres(2), **more)))[0]

        def runs(side, y):
            black = (numpy.asarray(side)[y] == BLACK).all(axis=1)
            return [len(list(run)) for is_black, run in itertools.groupby(black) if is_black]

        self.assertEqual(runs(side("Grid"), 1), [239])
        self.assertEqual(len(runs(side("Grid"), 80)), 3)
        self.assertEqual(len(runs(side("On"), 80)), 4)
        corners = side("Corner", length=micrometres(20), dash=500)
        self.assertNear(runs(corners, box(corners, BLACK)[1]), [21] * 4)
        self.assertEqual(runs(corners, 80), [])
        self.assertEqual(runs(side("Grid", dash=micrometres(10)), 1)[1:5], [10] * 4)
        self.assertEqual(runs(side("Grid", dash=100), 1), [239])

        job = Job(numbered(4, n_up(4, borders="On", width=micrometres(200))), self.printer())
        self.assertEqual((job.status, job.sides), (1, []))
        self.assertIn("no room for the pages", job.errors)

    def test_pages_of_other_sizes(self):
        document = numbered(3, n_up(4))
        document.pages[1].width, document.pages[1].height = WIDE
        document.pages[1].content = [rectangle(0, 0, 168, 240, "#02004D")]  # its left half
        side, = self.sides(document, self.printer('<NUpMismatchRotate Angle="90"/>'))
        self.assertNear(box(side, color(2)), (123, 0.6, 240, 82.5))

        document = numbered(4, n_up(4))
        document.pages[2].width = 200
        for options, wanted in (([], [[1, 2, 3, 4]]), (["NUpEjectOnNewSize"], [[1, 2], [3], [4]])):
            sides = self.sides(document, self.printer(*options))
            self.assertEqual([sorted(pages_on(side)) for side in sides], wanted)

    def test_pages_keep_their_own_resources(self):
        document = numbered(2, n_up(2))
        for number, page in enumerate(document.pages, 1):
            page.content = [
                '<FixedPage.Resources><ResourceDictionary><SolidColorBrush x:Key="b" '
                'Color="#%02X%02X%02X"/></ResourceDictionary></FixedPage.Resources>'
                % color(number),
                rectangle(0, 0, WIDTH, HEIGHT, "{StaticResource b}")]
        self.assertEqual(pages_on(self.sides(document)[0]), [1, 2])


class Booklets(SheetsTest):
    def order(self, document):
        """The pages of all half sides; 0 for a blank one."""
        halves = [side.crop((x, 0, x + HEIGHT // 2, WIDTH)) for side in self.sides(document)
                  for x in (0, HEIGHT // 2)]
        return [(pages_on(half) or [0])[0] for half in halves]

    def test_equal_psbook(self):
        for count, signature in ((1, 0), (5, 0), (8, 0), (12, 4), (15, 8), (23, 12)):
            pages = "".join(f"%%Page: {n} {n}\n(page {n}) showpage\n" for n in range(1, count + 1))
            book = subprocess.run(
                ["psbook", "-q"] + [f"-s{signature}"] * bool(signature), capture_output=True,
                input=f"%!PS-Adobe-3.0\n%%EndComments\n{pages}%%Trailer\n%%EOF\n", text=True).stdout
            wanted = [int((re.findall(r"\(page (\d+)\)", page) or [0])[0])
                      for page in book.split("%%Page:")[1:]]
            self.assertEqual(self.order(numbered(count, booklet(signature))), wanted)

    def test_signatures_and_sides(self):
        one = [8, 1, 2, 7, 6, 3, 4, 5]
        for count, entry, wanted in ((12, booklet(6), one + [12, 9, 10, 11]),
                                     (8, booklet(-4), one), (8, booklet(2**31 - 1), one),
                                     (8, binding("kel:JapaneseBooklet"), [1, 8, 7, 2, 3, 6, 5, 4])):
            self.assertEqual(self.order(numbered(count, entry)), wanted)

    def test_padding_is_like_the_last_page(self):
        sides = self.sides(numbered(3, booklet(gutter=micrometres(20)), size=WIDE))
        self.assertEqual([side.size for side in sides], [(WIDTH, HEIGHT)] * 2)
        self.assertNear(box(sides[0], color(1)), fitted(WIDE, (0, 178, WIDTH, 158)))

    def test_waiting_pages_take_little_memory(self):
        document = numbered(2000, booklet())
        for page in document.pages:
            page.add(rectangle(1, 1, 2, 2) * 200)  # as trees, more than 200 MB
        self.assertLess(self.peak_memory(document), 60)


class Sheets(SheetsTest):
    # One that turns sheets itself, one that is asked for the order of the sides and leaves it as it
    # is, and four whose stack is turned by hand. Some leave out the back of a lone page.
    DEVICES = (
        ("", None),
        ("answer.CAPS=0x100000;answer.OPTIONS=0x10", None),
        ("answer.CAPS=0x200", ()),
        ("answer.CAPS=0x100200;answer.MANUAL_DUPLEX=1,0", ("backs",)),
        ("answer.CAPS=0x200;answer.MANUAL_DUPLEX=4,0;without=blankSheetEx", ("fronts",)),
        ("answer.CAPS=0x200;answer.MANUAL_DUPLEX=5,0", ("fronts", "backs")),
    )

    def paper(self, document, settings="", by_hand=None):
        _, out = self.record(document, settings)
        return printed(out, by_hand=by_hand)

    def sheets(self, document, settings=""):
        return " ".join(map(str, self.paper(document, settings)))

    def check(self, cases, settings=""):
        def check(count, entries, wanted):
            self.assertEqual(self.sheets(numbered(count, *entries), settings), wanted)

        self.each(check, cases)

    def test_front_covers(self):
        def front(option):
            return cover("Front", option, media(1))

        self.check([
            (3, [front("PrintFront")], "1@1 2 3"),
            (3, [front("PrintBack")], "1@1 2 3"),
            (3, [front("PrintBoth")], "1@1 2 3"),
            (2, [front("BlankCover")], "-@1 1 2"),
            (3, [front("PrintFront"), duplex()], "1/-@1 2/3"),
            (3, [front("PrintBack"), duplex()], "-/1@1 2/3"),
            (3, [front("PrintBoth"), duplex()], "1/2@1 3/-"),
            (1, [front("PrintBoth"), duplex()], "1/-@1"),
            (2, [front("BlankCover"), duplex()], "-/-@1 1/2"),
            (4, [front("PrintFront"), n_up(2)], "1@1 3+2 4"),
            (8, [front("PrintBoth"), booklet(), duplex()], "1+8/7+2@1 3+6/5+4"),
        ])

    def test_second_page_of_a_cover_keeps_its_orientation(self):
        document = numbered(2, cover("Front", "PrintBoth", media(1)), duplex(),
                            orientation("Portrait"))
        page = document.pages[1]
        page.width, page.height = WIDE
        page.content, page.ticket = [rectangle(0, 0, *WIDE)], ticket(orientation("Landscape"))
        self.assertEqual(box(self.sides(document)[1]), (0, 0, WIDTH, HEIGHT))

    def test_back_covers(self):
        def back(option):
            return cover("Back", option, media(2))

        blank = blank_exception("2", "After", media(4))
        self.check([
            (3, [back("PrintFront")], "1 2 3@2"),
            (3, [back("PrintBoth")], "1 2@2 3"),
            (2, [back("BlankCover")], "1 2 -@2"),
            (3, [back("PrintFront"), duplex()], "1/2 3/-@2"),
            (3, [back("PrintBack"), duplex()], "1/2 -/3@2"),
            (4, [back("PrintFront"), duplex()], "1/2 3/- 4/-@2"),
            (4, [back("PrintBoth"), duplex()], "1/2 3/4@2"),
            (3, [back("BlankCover"), duplex()], "1/2 3/- -/-@2"),
            (4, [back("PrintBack"), duplex(), reverse()], "4/-@2 -/3 2/1"),
            (2, [back("PrintFront"), blank], "1 2@2 -@4"),
            (2, [back("PrintFront"), blank, duplex()], "1/- 2/-@2 -/-@4"),
            (2, [back("BlankCover"), blank], "1 2 -@4 -@2"),
        ])

    def test_interleaves(self):
        blank, copy = (interleaves(kind + "Interleaves", media(3))
                       for kind in ("Blank", "Duplicate"))
        self.check([
            (2, [blank], "1 -@3 2 -@3"),
            (2, [copy], "1@3 1 2@3 2"),
            (3, [blank, duplex()], "1/2 -/-@3 3/- -/-@3"),
            (3, [copy, duplex()], "1/2@3 1/2 3/-@3 3/-"),
            (3, [copy, duplex(), cover("Front", "PrintFront", media(1)),
                 cover("Back", "PrintFront", media(2))], "1/-@1 2/-@3 2/- 3/-@2"),
        ])

    def test_a_lone_side_gets_its_back_only_where_a_stack_is_turned_by_hand(self):
        entries = [duplex(), interleaves("DuplicateInterleaves", media(3))]
        lone, by_hand = 0x100000, 0x200  # IMO_CAPS_BIT20, IMO_CAPS_MANUAL_DUPLEX
        for order in ("", ";answer.OPTIONS=0x10"):  # IMO_OPTION_SIDE_ORDER
            self.check([(1, [duplex()], "1"), (1, entries, "1@3 1")], f"answer.CAPS={lone}{order}")
        sheets = self.paper(numbered(1, *entries), f"answer.CAPS={lone | by_hand}", ())
        self.assertEqual(list(map(str, sheets)), ["1/-@3", "1/-"])

    def test_exceptions(self):
        def blank(pages, place, tray):
            return blank_exception(pages, place, media(tray))

        self.check([
            (4, [media_exception("2, 3", media(4)), media_exception("OddPages", media(5))],
             "1@5 2@4 3@5 4"),
            (3, [media_exception("2", media(4)), duplex()], "1/- 2/-@4 3/-"),
            (2, [blank("EvenPages", place, tray) for tray, place in
                 enumerate(("Before", "After", "Before", "After"), 1)], "1 -@1 -@3 2 -@4 -@2"),
            (3, [blank("1", "After", 4), duplex()], "1/- -/-@4 2/3"),
            (2, [blank("1", "After", 4), reverse()], "2 1 -@4"),
            (2, [blank("EvenPages", "Before", 4), blank("1", "After", 5), duplex(),
                 cover("Front", "PrintFront", media(1))], "1/-@1 -/-@5 -/-@4 2/-"),
            (2, [media_exception("9", media(4)[:1]) for _ in range(20000)], "1 2"),
        ])

    def test_nothing_parts_the_sides_of_a_booklets_sheet(self):
        short, front = duplex("TwoSidedShortEdge"), feature("PageForceFrontSide", "ForceFrontSide")
        cases = [[cover(end, option, media(1))] for end in ("Front", "Back")
                 for option in ("PrintFront", "PrintBack", "PrintBoth", "BlankCover")]
        cases += [[blank_exception("5", place, media(4))] for place in ("Before", "After")]
        for entries in cases + [[], [front], [reverse()]]:
            with self.subTest(entries):
                document = numbered(8, booklet(), short, *entries)
                document.pages[7].ticket = ticket(front)
                sheets = [sheet for sheet in self.paper(document) if any(sheet.sides)]
                self.assertEqual(len(sheets), 2)
                if reverse() in entries:  # they lie turned by half
                    sheets = [Sheet(tuple(side[::-1] for side in sheet.sides[::-1]))
                              for sheet in sheets[::-1]]
                self.assertEqual(folded(sheets), list(range(1, 9)))

    def test_the_paper_is_the_same_whoever_orders_and_turns_the_sides(self):
        front = feature("PageForceFrontSide", "ForceFrontSide")
        twice = element("ParameterInit", "PageCopies", value(2))

        cases = [  # entries of the document and of its second page
            (1, [], [], "1"),
            (5, [], [], "1/2 3/4 5"),
            (6, [printed_sides("1-5")], [], "1/2 3/4 5"),
            (6, [printed_sides("2-5")], [], "2/3 4/5"),
            (6, [printed_sides("1-5"), reverse()], [], "-/5 4/3 2/1"),
            (4, [printed_sides("1, 3-5")], [front], "1 2/3 4"),
            (3, [front, reverse()], [], "-/3 -/2 -/1"),
            (3, [reverse()], [front], "3/2 -/1"),
            (4, [twice], [], "1/2 1/2 3/4 3/4"),
            (4, [], [twice], "1/2 3/4"),
            (4, [], [front, twice], "1 2/3 2/3 4"),
            (3, [blank_exception("1", "After", media(4))], [], "1 -@4 2/3"),
            (2, [cover("Front", "PrintBack", media(1)), cover("Back", "BlankCover", media(2)),
                 interleaves("BlankInterleaves", media(3))], [], "-/1@1 2 -@3 -@2"),
            (5, [], [poster(4)], "1 2 2 2 2 3/4 5"),
        ]

        def check(device, case):
            count, entries, second, wanted = case
            document = numbered(count, duplex(), *entries)
            if second:
                document.pages[1].ticket = ticket(*second)
            found = " ".join(map(str, self.paper(document, *device)))
            self.assertEqual(found.replace("/-", ""), wanted)

        self.each(check, itertools.product(self.DEVICES, cases))

    def test_all_together(self):
        self.check([
            (9, [n_up(2), duplex(), page_ranges("2-8"), reverse(), collate(), copies(2),
                 cover("Front", "PrintFront", media(1))],
             "-/8+7 6+5/4+3 -/2@1 -/8+7 6+5/4+3 -/2@1"),
            (6, [booklet(), duplex(), page_ranges("1-3, 6"), collate(), copies(2)],
             "1+6/3+2 1+6/3+2"),
        ])


class Scaling(SheetsTest):
    def test_options(self):
        paper = media_size(micrometres(400), micrometres(500))
        printer = self.printer(margins=(10, 20, 30, 40))  # leaves 360 x 440
        fit = "FitApplication%sSizeToPageImageableSize"
        # Where the square from 40, 60 to 140, 160 of the page comes to lie: left, top, scales.
        for entry, (x, y, sx, sy) in (
            (scaling("Custom", ScaleWidth=50, ScaleHeight=200, OffsetWidth=micrometres(7),
                     OffsetHeight=micrometres(-9)), (10 + 15 + 7, 20 + 80 - 9, 0.5, 2)),
            (scaling("CustomSquare", "BottomRight", Scale=50), (190 + 15, 240 + 20, 0.5, 0.5)),
            (scaling("Custom", ScaleWidth=0, ScaleHeight=-5), (40, 60, 1, 1)),
            (scaling(fit % "Content", "Center"), (10, 60, 3.6, 3.6)),
            (scaling(fit % "Content", "BottomLeft"), (10, 100, 3.6, 3.6)),
            (scaling(fit % "Bleed", "TopRight"), (10 + 60 + 70, 20 + 80, 1, 1)),
            (scaling(fit % "Media"), (10 + 40 * 440 / 336, 20 + 60 * 440 / 336) + (440 / 336,) * 2),
            (scaling("kel:" + fit % "Imageable"),
             (10 + 30 * 440 / 276, 20 + 40 * 440 / 276) + (440 / 276,) * 2),
            (scaling("FitApplicationMediaSizeToPageMediaSize", "TopCenter"),
             (200 - 80 * 500 / 336, 60 * 500 / 336) + (500 / 336,) * 2),
        ):
            with self.subTest(entry):
                document = numbered(1, paper, entry)
                page = document.pages[0]
                page.content = [rectangle(40, 60, 140, 160)]
                page.attributes = 'ContentBox="40,60,100,100" BleedBox="-30,-20,300,440"'
                side, = self.sides(document, printer)
                self.assertEqual(side.size, (400, 500))
                self.assertNear(box(side), (x, y, x + 100 * sx, y + 100 * sy))

    def test_an_empty_box_leaves_the_page_as_it_is(self):
        document = numbered(1, scaling("FitApplicationContentSizeToPageImageableSize"))
        document.pages[0].attributes = 'ContentBox="40,60,0.2,100"'
        self.assertEqual(box(self.sides(document)[0]), (0, 0, WIDTH, HEIGHT))


def framed(count, *entries, inset=0):
    """Pages with a black frame, 12 units wide, along the inside of their margins."""
    document = numbered(count, *entries)
    for number, page in enumerate(document.pages, 1):
        page.content = [rectangle(inset, inset, WIDTH - inset, HEIGHT - inset, "#000000"),
                        rectangle(inset + 12, inset + 12, WIDTH - inset - 12, HEIGHT - inset - 12,
                                  "#%02X%02X%02X" % color(number))]
    return document


class Strips(SheetsTest):
    def test_poster(self):
        for n in (2, 5):
            sides = self.sides(framed(1, poster(n * n), inset=16), self.printer(margins=(16,) * 4))
            self.assertEqual(len(sides), n * n)
            whole = Image.new("RGB", (208 * n, 304 * n))
            for i, side in enumerate(sides):
                whole.paste(side.crop((16, 16, 224, 320)), (i % n * 208, i // n * 304))
            self.assertEqual(box(whole, color(1)), (12 * n, 12 * n, 196 * n, 292 * n))
            self.assertEqual(len(whole.getcolors()), 2)
        self.assertEqual(len(self.sides(numbered(1, poster(6)))), 1)

    def test_poster_between_margins_of_no_whole_units(self):
        document = numbered(1, poster(4))
        document.pages[0].content = [rectangle(100, 100, 140, 200)]  # across both seams
        sides = self.sides(document, self.printer(margins=(16.5,) * 4, dpi=192))
        widths, heights = zip(*((x1 - x0, y1 - y0) for x0, y0, x1, y1 in map(box, sides)))
        self.assertEqual((sum(widths), sum(heights)), (2 * 160, 2 * 400))

    FIT = scaling("FitApplicationMediaSizeToPageImageableSize")

    def assertFramesWhole(self, sides):
        counts = collections.Counter()
        for side in sides:
            counts.update({found: count for count, found in side.getcolors()})
        counts.pop((255, 255, 255))
        self.assertAlmostEqual(counts[BLACK] / counts.total(), 1 - 216 * 312 / (240 * 336),
                               delta=0.006)

    def assertGutterAt(self, edge, sides):
        """30 units at that edge of the paper, which is turned about its vertical middle."""
        for number, side in enumerate(sides):
            if place := box(ImageOps.mirror(side) if number % 2 else side):
                x0, y0, x1, y1 = place
                room = {"Left": x0, "Top": y0, "Right": side.width - x1, "Bottom": side.height - y1}
                self.assertGreaterEqual(room[edge], 30 * 300 // 96, (edge, number))

    EDGES = ("Left", "Top", "Right", "Bottom")

    def bound(self, edge, wide=False):
        """At that edge of a front as it is read; backs are turned to fit it."""
        turned = "TwoSidedShortEdge" if wide == (edge in ("Left", "Right")) else "TwoSidedLongEdge"
        return binding("Bind" + edge, micrometres(30)), duplex(turned)

    def test_the_gutter_cuts_nothing_off_fitted_pages(self):
        printer = self.printer(dpi=300)
        mirror = feature("PageMirrorImage", "MirrorImageWidth")

        def check(edge, case):
            count, *entries = case
            bound = self.bound(edge, wide=n_up(2) in entries)
            sides = self.sides(framed(count, *bound, *entries), printer)
            self.assertFramesWhole(sides)
            self.assertGutterAt(edge, sides)

        self.each(check, itertools.product(self.EDGES, (
            (4, n_up(2)), (8, n_up(4)), (8, n_up(4), mirror), (2, self.FIT),
            (1, self.FIT, poster(4)))))

    def test_the_gutter_of_wide_pages(self):
        printer = self.printer(dpi=300)
        for edge in self.EDGES:
            document = numbered(2, *self.bound(edge, wide=True), size=WIDE)
            self.assertGutterAt(edge, self.sides(document, printer))

    def test_the_gutter_of_chosen_sides(self):
        """A page that comes on a front though it was a back is bound as a front."""
        for edge in self.EDGES:
            document = numbered(5, *self.bound(edge), printed_sides("2-5"))
            self.assertGutterAt(edge, self.sides(document, self.printer(dpi=300)))

    def test_unequal_margins_cut_nothing_off_fitted_pages_however_they_are_turned(self):
        printer = self.printer("NUpScaleMedia", margins=(2, 4, 32, 46), dpi=300)
        for count, *entries in (
            (4, n_up(2), duplex()),
            (8, n_up(4), duplex("TwoSidedShortEdge")),
            (1, self.FIT, orientation("ReversePortrait")),
            (1, self.FIT, orientation("ReversePortrait"), poster(4)),
            (1, self.FIT, feature("PageMirrorImage", "MirrorImageHeight")),
        ):
            with self.subTest(entries):
                self.assertFramesWhole(self.sides(framed(count, *entries), printer))


class Discards(SheetsTest):
    def document(self, count, *entries, font):
        """Each page has its own font, image and dictionary, which the next one discards."""
        document = numbered(count, *entries)
        former = []
        for number, page in enumerate(document.pages, 1):
            document.discards += [(page, part) for part in former]
            image = io.BytesIO()
            Image.new("RGB", (500, 500), color(number)).save(image, "PNG")
            brush = (f'<ImageBrush x:Key="b" ImageSource="/{number}.png" Viewbox="0,0,500,500" '
                     'Viewport="0,0,99,99" ViewboxUnits="Absolute" ViewportUnits="Absolute"/>')
            xps = "http://schemas.microsoft.com/xps/2005/06"
            former = [page.resource(f"/{number}.ttf", font),
                      page.resource(f"/{number}.png", image.getvalue()),
                      page.resource(f"/{number}.dict", f'<ResourceDictionary xmlns="{xps}" xmlns:x='
                                    f'"{xps}/resourcedictionary-key">{brush}</ResourceDictionary>')]
            page.content = [f'<FixedPage.Resources><ResourceDictionary Source="{former[2]}"/>'
                            "</FixedPage.Resources>", rectangle(0, 0, 99, 99, "{StaticResource b}")]
            page.text(former[0], 60, 10, 200, str(number))
        return document

    def test_what_is_needed_after_all_is_loaded_again(self):
        def pixels(document, settings=""):
            _, out = self.record(document, settings)
            return [file.read_bytes() for file in sorted(out.glob("*.ppm"))]

        with open(FONT, "rb") as file:
            document = self.document(4, n_up(2), cover("Back", "PrintFront", media(2)),
                                     font=file.read())
        first, last = document.pages[0], document.pages[-1]
        last.content, last.related = first.content, first.related
        redriven = pixels(document, "fail=jobEnd:1:-13")  # IMO_ERR_REDRIVE
        document.discards = []
        self.assertTrue(redriven == pixels(document) * 2)

    def test_a_long_job_does_not_grow(self):
        with open(FONT, "rb") as file:
            font = file.read()
        short, long = (self.peak_memory(self.document(count, font=font)) for count in (5, 60))
        self.assertLess(long, short + 10)


if __name__ == "__main__":
    harness.main()
