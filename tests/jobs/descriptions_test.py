"""Prints on printers that a PPD or a GPD file describes: the ink ends at the file's margins."""
import pathlib
import tempfile
import unittest

from PIL import ImageChops

from harness import INCH, Document, Job, feature, main, number, rectangle, ticket

GPD = {
    "printer.txt": '[job]\nDataFile = "Printer.gpd"\n',
    "Printer.gpd": """*% A printer of the usual make.
*GPDSpecVersion: "1.0"
*Include: "StdNames.gpd"
*Include: "family.gpd"
*ModelName: "Example Laser"
*MasterUnits: PAIR(1200, 1200)
*TTFSEnabled?: =TTFS_ENABLED
*ResourceDLL: "example.dll"
*DeviceFonts: LIST(1, 2,
+    3)

*Feature: Orientation
{
    *rcNameID: =ORIENTATION_DISPLAY
    *DefaultOption: PORTRAIT
    *Option: PORTRAIT { *Name: =PORTRAIT_DISPLAY }
    *Option: LANDSCAPE_CC90
    {
        *Command: CmdSelect
        {
            *Order: DOC_SETUP.6
            *Cmd: =ESCAPE "&l1O"
        }
    }
}
*Feature: Resolution
{
    *Option: Normal
    {
        *DPI: =RESOLUTION
        *TextDPI: =RESOLUTION
        EXTERN_GLOBAL: *StripBlanks: LIST(ENCLOSED, TRAILING)
        *Command: CmdSendBlockData { *Cmd: =ESCAPE "*b" %d{NumOfDataBytes} "W" }
    }
}
*Feature: PaperSize
{
    *DefaultOption: LETTER
    *Option: LETTER
    {
        *switch: Orientation
        {
            *case: LANDSCAPE_CC90
            {
                *PrintableOrigin: PAIR(120, 240)
                *PrintableArea: PAIR(9720, 12480)
            }
            *default
            {
                *PrintableOrigin: PAIR(300, 200)
                *PrintableArea: PAIR(9600, 12600)
            }
        }
    }
    *Option: CUSTOMSIZE
    {
        *InsertBlock: =AnySize
        *Command: CmdSelect
        {
            *Order: DOC_SETUP.12
            *Cmd: =ESCAPE "&f" %d[0,9600]{PhysPaperWidth / 2}
        }
    }
}
""",
    "FAMILY.GPD": """\ufeff*Macros: Family
{
    ESCAPE: "<1B>"
    *Ifdef: WINNT_51
        RESOLUTION: PAIR(120, 120)
    *Else:
        RESOLUTION: PAIR(75, 75)
    *Endif:
}
*BlockMacro: AnySize
{
    *MinSize: PAIR(1200, 1200)
    *CustPrintableOriginX: %d{100}
    *CustPrintableOriginY: %d{200}
    *CustPrintableSizeX: %d{PhysPaperWidth - 400}
    *CustPrintableSizeY: %d{(PhysPaperLength - 600)}
}
\x1a""",
}


def inked(sizes):
    """A document of pages that are red to their edges; sizes in inches."""
    document = Document()
    for width, height in sizes:
        document.page(width * INCH, height * INCH).add(rectangle(0, 0, width * INCH, height * INCH))
    return document


def on_files(files, document):
    with tempfile.TemporaryDirectory() as folder:
        for name, text in files.items():
            (pathlib.Path(folder) / name).write_bytes(text.replace("\n", "\r\n").encode())
        return Job(document, folder)


class DescribedPrinters(unittest.TestCase):
    def margins(self, job):
        """Of each side, in pixels: its size, and the white at left, top, right and bottom."""
        self.assertEqual((job.status, job.errors), (0, ""))
        found = []
        for side in job.sides:
            left, top, right, bottom = ImageChops.invert(side).getbbox()
            found.append((side.size, (left, top, side.width - right, side.height - bottom)))
        return found

    def test_ppd(self):
        """A listed paper, the same in landscape, and one that takes the default's margins."""
        job = Job(inked([(8.5, 11), (11, 8.5), (4, 6)]), "samples/ppd_printer")
        self.assertEqual(self.margins(job), [
            ((2550, 3300), (50, 50, 50, 100)),
            ((3300, 2550), (50, 50, 100, 50)),
            ((1200, 1800), (50, 50, 50, 100)),
        ])

    def test_gpd(self):
        """A paper whose area hangs on the orientation, and custom sizes both ways."""
        job = on_files(GPD, inked([(8.5, 11), (6, 4), (11, 8.5), (3, 5)]))
        self.assertEqual(self.margins(job), [
            ((1020, 1320), (30, 20, 30, 40)),
            ((720, 480), (20, 30, 40, 10)),
            ((1320, 1020), (24, 36, 48, 12)),
            ((360, 600), (10, 20, 30, 40)),
        ])

    def test_gpd_with_a_ticket(self):
        document = inked([(6, 4)])
        size = number("MediaSizeWidth", 101600) + number("MediaSizeHeight", 152400)
        document.ticket = ticket(
            feature("PageMediaSize", "CustomMediaSize", size)
            + feature("PageOrientation", "Landscape")
        )
        self.assertEqual(self.margins(on_files(GPD, document)), [((720, 480), (20, 30, 40, 10))])

    def test_a_bad_description_fails_the_job(self):
        for name, text, reason in (
            ("a.PPD", '*Include: "a.ppd"\n', "Failed parsing PPD file"),
            ("a.gpd", "*MasterUnits: 600\n", "a.gpd[1]: Entry not accepted; nm: *MasterUnits"),
        ):
            job = on_files({name: text}, inked([(1, 1)]))
            self.assertEqual((job.status, job.sides), (1, []))
            self.assertIn(reason, job.errors)


if __name__ == "__main__":
    main()
