"""Jobs of ./print's program on a printer whose device module is the recording one."""
import io
import pathlib
import re
import subprocess
import tempfile
import unittest

from colors import encoded, with_model
from harness import INCH, PROGRAM, RECORDER, Document, Job, feature, main, rectangle, ticket
from PIL import Image, ImageChops


def record(document, settings):
    """The job, with the planes of its sides in order, each as a picture, and the calls."""
    with tempfile.TemporaryDirectory() as printer, tempfile.TemporaryDirectory() as out:
        (pathlib.Path(printer) / RECORDER.name).symlink_to(RECORDER)
        job = Job(document, printer, LUMIDRAX_RECORDER=f"out={out};{settings}")
        job.planes = [Image.open(path).copy() for path in sorted(pathlib.Path(out).glob("*.p?m"))]
        job.calls = (pathlib.Path(out) / "calls.txt").read_text()
        return job


def black_pages(count):
    document = Document()
    for _ in range(count):
        document.page(INCH, INCH).add(rectangle(0, 0, INCH, INCH, "#000000"))
    return document


class Colours(unittest.TestCase):
    def test_a_palette_image_has_the_colours_of_the_same_in_rgb(self):
        for mode in "RGB", "P":
            picture = Image.new("RGB", (64, 64), (255, 0, 0))
            picture.paste((0, 0, 255), (32, 0, 64, 64))
            data = io.BytesIO()
            picture.convert(mode).save(data, "png", dpi=(96, 96))
            document = Document()
            page = document.page(INCH, INCH)
            page.add(
                '<Path Data="M 0,0 h 96 v 96 h -96 z"><Path.Fill><ImageBrush Viewbox="0,0,64,64" '
                f'ImageSource="{page.resource("/a.png", data.getvalue())}" Viewport="0,0,96,96" '
                'ViewboxUnits="Absolute" ViewportUnits="Absolute"/></Path.Fill></Path>'
            )
            job = record(document, "format=cmyk32+gray8")
            inks = [[plane.getpixel((x, 48)) for plane in job.planes] for x in (30, 66)]
            self.assertEqual(inks, [[0, 255, 255, 0], [255, 255, 0, 0]], mode)

    def test_a_picture_whose_profile_the_device_refuses_prints_without(self):
        picture = encoded(Image.new("RGB", (8, 8), (255, 0, 0)), "PNG", icc_profile=with_model(""))

        def tiles(size):
            document = Document()
            page = document.page(INCH, INCH)
            page.add('<Path Data="M 0,0 h 96 v 96 h -96 z"><Path.Fill><ImageBrush ImageSource="'
                     f'{page.resource("/a.png", picture)}" Viewport="0,0,{size},{size}" '
                     'ViewportUnits="Absolute" ViewboxUnits="Absolute" Viewbox="0,0,8,8" '
                     'TileMode="Tile"/></Path.Fill></Path>')
            return document

        document = tiles(96)
        refused, noMemory = -132, -3
        for call, code, status in [(1, refused, 0), (0, refused, 1), (1, noMemory, 1)]:
            job = record(document, f"format=cmyk32;with=colors;fail=convertImageEx:{call}:{code}")
            inks = [plane.getpixel((48, 48)) for plane in job.planes]
            self.assertEqual((job.status, inks), (status, [] if status else [0, 255, 255, 0]))
        # Smaller than a pixel: one colour, which keeps its profile when that is not to blame.
        for code, keeps in [(refused, False), (noMemory, True)]:
            job = record(tiles(0.1), f"format=cmyk32;with=colors;fail=convertColorEx:1:{code}")
            first, second = re.findall(r"convertColorEx from=(\d+)", job.calls)
            self.assertEqual((job.status, first == second), (0, keeps))

    def test_a_flush_of_the_caches_acts_at_the_next_band(self):
        full, half = (255, 255), (127, 127)
        for call, expected in [
            ("sheetBeginEx:2", [full, half, half]),
            ("sideBeginEx:2", [full, half, half]),
            ("band:1", [(255, 127), half, half]),
        ]:
            bands = "answer.CAPS=0x8000;answer.BAND_HEIGHT=0,48"
            job = record(black_pages(3), f"format=cmyk32;{bands};lighten={call}")
            found = [(key.getpixel((48, 47)), key.getpixel((48, 48))) for key in job.planes[3::4]]
            self.assertEqual(found, expected, call)


class Text(unittest.TestCase):
    def test_the_device_says_with_each_document_how_wide_bold_letters_are(self):
        document = Document()
        font = document.font("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf")
        bold = 'StyleSimulations="BoldSimulation"'
        document.page(INCH, INCH).text(font, INCH, 24, 84, "l", more=bold)
        document.ticket = ticket(
            feature("DocumentCollate", "Collated"),
            '<psf:ParameterInit name="psk:DocumentCopiesAllPages"><psf:Value '
            'xsi:type="xsd:integer">3</psf:Value></psf:ParameterInit>',
        )
        # In thousandths of the em. The second copy leaves it to the system, which takes 20.
        answers = "answer.OVERSTRIKE_PCT=100;fail=query.OVERSTRIKE_PCT:2:-2"
        job = record(document, f"resolution=1000;format=gray8;{answers}")
        boxes = [ImageChops.invert(side).getbbox() for side in job.planes]
        widths = [right - left for left, _, right, _ in boxes]
        self.assertEqual(widths[0], widths[2])
        self.assertAlmostEqual(widths[0] - widths[1], 80, delta=1)


class Formats(unittest.TestCase):
    def test_transparent_black_comes_in_the_format_for_gray(self):
        black = "#000000"
        fade = (
            '<Path.OpacityMask><LinearGradientBrush MappingMode="Absolute" StartPoint="0,0" '
            'EndPoint="96,0"><LinearGradientBrush.GradientStops><GradientStop Color="#FF000000" '
            'Offset="0"/><GradientStop Color="#00000000" Offset="1"/>'
            "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.OpacityMask>"
        )
        cases = [
            (rectangle(0, 0, INCH, INCH, black), 0),
            (rectangle(0, 0, INCH, INCH, "#80000000"), 127),
            (rectangle(0, 0, INCH, INCH, black, 'Opacity="0.5"'), 127),
            (f'<Canvas Opacity="0.5">{rectangle(0, 0, INCH, INCH, black)}</Canvas>', 127),
            (rectangle(0, 0, INCH, INCH, black).replace("/>", f">{fade}</Path>"), 127),
        ]
        document = Document()
        for markup, _ in cases:
            document.page(INCH, INCH).add(markup)
        job = record(document, "format=rgb24+gray1;answer.CAPS=0x40")  # in 1 bit what is pure
        self.assertEqual([side.mode for side in job.planes], ["1"] + 4 * ["RGB"])
        hints = [int(hint, 16) & 0x7000 for hint in re.findall("sideBegin.* hints=(\\w+)", job.calls)]
        self.assertEqual(hints, [0x1000] + 4 * [0x2000])
        for (markup, gray), side in zip(cases, job.planes):
            self.assertAlmostEqual(side.convert("L").getpixel((48, 48)), gray, delta=2, msg=markup)
        # The same band by band, beside colour.
        document = Document()
        page = document.page(INCH, 3 * INCH)
        page.add(rectangle(0, 0, INCH, INCH))
        for top, (markup, _) in zip((INCH, 2 * INCH), (cases[0], cases[4])):
            page.add(f'<Canvas RenderTransform="1,0,0,1,0,{top}">{markup}</Canvas>')
        bands = "answer.CAPS=0x8050;answer.BAND_HEIGHT=0,96;files=bands"
        job = record(document, f"format=rgb24+gray1;{bands}")
        self.assertEqual([band.mode for band in job.planes], ["RGB", "1", "RGB"])


    def test_a_side_is_coloured_by_tiles_below_a_pixel(self):
        for blue in b"P6 1 1 255 \0\0\xff", b"P6 1 1 65535 \0\0\0\0\xff\xff":
            png = subprocess.run(["pnmtopng", "-force"], input=blue, capture_output=True, check=True)
            document = Document()
            page = document.page(INCH, INCH)
            page.add('<Path Data="M 0,0 h 96 v 96 h -96 z"><Path.Fill><ImageBrush ImageSource="'
                     f'{page.resource("/a.png", png.stdout)}" Viewport="0,0,0.1,0.1" '
                     'ViewportUnits="Absolute" ViewboxUnits="Absolute" Viewbox="0,0,1,1" '
                     'TileMode="Tile"/></Path.Fill></Path>')
            job = record(document, "format=rgb24+gray1;answer.CAPS=0x40")
            self.assertEqual([side.getpixel((48, 48)) for side in job.planes], [(0, 0, 255)], blue)

    def test_what_cannot_be_seen_beside_black_text_changes_nothing(self):
        red = rectangle(0, 0, INCH, INCH)
        clear = rectangle(0, 0, INCH, INCH, "#00FFFFFF", 'FixedPage.NavigateUri="http://a/"')
        fade = (
            '<LinearGradientBrush MappingMode="Absolute" StartPoint="0,0" EndPoint="96,0">'
            '<LinearGradientBrush.GradientStops><GradientStop Color="#00FF0000" Offset="0"/>'
            '<GradientStop Color="#000000FF" Offset="1"/></LinearGradientBrush.GradientStops>'
            "</LinearGradientBrush>"
        )
        unseen = [
            "",
            clear,
            f"<Canvas>{clear}</Canvas>",
            rectangle(0, 0, INCH, INCH, "{StaticResource clear}"),
            f'<Path Data="M 0,0 h 96 v 96 z"><Path.Fill>{fade}</Path.Fill></Path>',
            red.replace("/>", ' Opacity="0"/>'),
            red.replace("/>", ' OpacityMask="{StaticResource clear}"/>'),
            red.replace("/>", f"><Path.OpacityMask>{fade}</Path.OpacityMask></Path>"),
            red.replace("/>", ' Clip="M 200,0 h 9 v 9 z"/>'),
            f'<Canvas Opacity="0">{red}</Canvas>',
            rectangle(2 * INCH, 0, 3 * INCH, INCH),
        ]
        document = Document()
        font = document.font("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", "A")
        for markup in unseen:
            page = document.page(INCH, INCH)
            page.add('<FixedPage.Resources><ResourceDictionary><SolidColorBrush x:Key="clear" '
                     'Color="#FF0000" Opacity="0"/></ResourceDictionary></FixedPage.Resources>')
            page.text(font, 40, 20, 60, "A")
            page.add(markup)
        job = record(document, "format=rgb24+gray1;answer.CAPS=0x40")
        announced = re.findall(r"sideBegin.* color=(\d).* hints=(\w+)", job.calls)
        sides = [(side.mode, side.tobytes()) for side in job.planes]
        for markup, *found in zip(unseen, announced, sides, strict=True):
            self.assertEqual(found, [announced[0], sides[0]], markup)
        self.assertNotIn("imageTexture", job.calls)

    def test_the_spare_byte_of_32_bit_pixels_is_0_wherever_something_is_drawn(self):
        shade = Image.linear_gradient("L").resize((INCH, INCH))
        pictures = [
            encoded(Image.merge(mode, [shade, shade.rotate(90), shade, shade][:len(mode)]), kind)
            for mode, kind in (("L", "PNG"), ("RGB", "PNG"), ("RGBA", "PNG"), ("CMYK", "TIFF"))
        ]
        document = Document()
        page = document.page(INCH, (len(pictures) + 2) * INCH)
        page.add(rectangle(0, 0, INCH, INCH) + rectangle(0, INCH, INCH, 2 * INCH, "#80FF0000"))
        for i, picture in enumerate(pictures):
            name = page.resource(f"/{i}.{'tif' if picture[:2] == b'II' else 'png'}", picture)
            page.add(f'<Path Data="M 0,{(i + 2) * INCH} h 96 v 96 h -96 z"><Path.Fill><ImageBrush '
                     f'ImageSource="{name}" Viewport="0,{(i + 2) * INCH},96,96" Viewbox="0,0,96,96" '
                     'ViewportUnits="Absolute" ViewboxUnits="Absolute"/></Path.Fill></Path>')
        pixels = record(document, "format=rgb32").planes[0].tobytes()
        self.assertEqual(pixels[:4], bytes([0, 0, 0, 255]))
        spare = pixels[::4]
        rows = [max(spare[at:at + INCH * INCH]) for at in range(0, len(spare), INCH * INCH)]
        self.assertEqual(rows, [0] * (len(pictures) + 2))


class Outcome(unittest.TestCase):
    def test_a_good_job_says_what_it_wrote(self):
        self.assertRegex(Job(black_pages(2)).report, r"^2 sides written to /.*/out\n$")
        job = record(black_pages(1), "data=pixels")
        self.assertRegex(job.report, rf"^{96 * 96 * 3} bytes of printer data .*/printer.data\n$")
        self.assertEqual((job.status, job.errors), (0, ""))

    def test_a_job_that_the_device_cancels_is_not_printed(self):
        job = record(black_pages(1), "fail=band:1:-12")
        self.assertEqual((job.status, job.report), (1, ""))
        self.assertIn("The device has cancelled the job", job.errors)

    def test_help_is_no_failure(self):
        run = subprocess.run([PROGRAM, "--help"], capture_output=True)
        self.assertEqual((run.returncode, run.stdout[:6], run.stderr), (0, b"usage:", b""))


main()
