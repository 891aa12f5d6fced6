"""Builds small XPS documents: pages of markup with their fonts, images and print tickets.

    document = Document()
    page = document.page(793.76, 1122.56)          # A4 in 1/96 inch
    page.text(FONT, 12, 96, 96, "Hello")
    page.add('<Path Data="M 0,0 L 96,0 96,96 Z" Fill="#FF0000" />')
    document.save("hello.xps")
"""
import io
import os
import zipfile
from xml.sax.saxutils import quoteattr

XPS = "http://schemas.microsoft.com/xps/2005/06"
RELATIONSHIPS = "http://schemas.openxmlformats.org/package/2006/relationships"
CONTENT_TYPES = "http://schemas.openxmlformats.org/package/2006/content-types"
REQUIRED = XPS + "/required-resource"
TICKET = XPS + "/printticket"
DISCARD = XPS + "/discard-control"

TYPES = {
    "rels": "application/vnd.openxmlformats-package.relationships+xml",
    "fdseq": "application/vnd.ms-package.xps-fixeddocumentsequence+xml",
    "fdoc": "application/vnd.ms-package.xps-fixeddocument+xml",
    "fpage": "application/vnd.ms-package.xps-fixedpage+xml",
    "dict": "application/vnd.ms-package.xps-resourcedictionary+xml",
    "ttf": "application/vnd.ms-opentype",
    "otf": "application/vnd.ms-opentype",
    "xml": "application/vnd.ms-printing.printticket+xml",
    "icc": "application/vnd.ms-color.iccprofile",
    "dc": "application/vnd.ms-package.xps-discard-control+xml",
    "png": "image/png",
    "jpg": "image/jpeg",
    "tif": "image/tiff",
    "wdp": "image/vnd.ms-photo",
}

A4 = (793.76, 1122.56)


def subset(path, characters, face=0, **more):
    """The font with only the glyphs of these characters; hints are kept. `more` are further
    options of the subsetter."""
    from fontTools import subset as tool

    options = tool.Options(hinting=True, notdef_outline=True, font_number=face, **more)
    options.drop_tables += ["FFTM"]  # dates, which the subsetter would drop with a warning
    font = tool.load_font(path, options)
    subsetter = tool.Subsetter(options)
    subsetter.populate(text=characters)
    subsetter.subset(font)
    data = io.BytesIO()
    font.save(data)
    return data.getvalue()


class Page:
    def __init__(self, document, name, width, height):
        self.document, self.name = document, name
        self.width, self.height = width, height
        self.content = []
        self.related = []
        self.ticket = None
        self.attributes = ""

    def add(self, markup):
        self.content.append(markup)

    def resource(self, name, data=None):
        """Relates the page to a part of the document and answers its name. A part given with data
        joins the document."""
        if data is not None:
            self.document.parts[name] = data
        if name not in self.related:
            self.related.append(name)
        return name

    def text(self, font, size, x, y, text, fill="#FF000000", more=""):
        """One line with its baseline at y; font is a part name."""
        self.resource(font)
        self.add(
            f'<Glyphs FontUri="{font}" FontRenderingEmSize="{size}" OriginX="{x}" OriginY="{y}" '
            f'UnicodeString={quoteattr(text)} Fill="{fill}" {more}/>'
        )

    def markup(self):
        return (
            f'<FixedPage xmlns="{XPS}" xmlns:x="{XPS}/resourcedictionary-key" '
            f'Width="{self.width}" Height="{self.height}" xml:lang="en-US" {self.attributes}>\n'
            + "\n".join(self.content)
            + "\n</FixedPage>\n"
        )


class Document:
    def __init__(self):
        self.parts = {}
        self.pages = []
        self.ticket = None  # the job's
        self.discards = []  # pairs of a page and a part that it and the pages behind it don't need

    def font(self, path, characters=None, face=0, **more):
        """Puts a font, or the glyphs needed of it, into the document."""
        name = "/Resources/" + os.path.splitext(os.path.basename(path))[0] + ".ttf"
        if characters is None:
            with open(path, "rb") as file:
                self.parts[name] = file.read()
        else:
            self.parts[name] = subset(path, characters, face, **more)
        return name

    def page(self, width=A4[0], height=A4[1]):
        self.pages.append(
            Page(self, f"/Documents/1/Pages/{len(self.pages) + 1}.fpage", width, height)
        )
        return self.pages[-1]

    def save(self, target, **options):
        """Writes the package to a path or a file; options go to the zip archive."""
        date = (2020, 1, 1, 0, 0, 0)  # the same document gives the same bytes
        with zipfile.ZipFile(target, "w", zipfile.ZIP_DEFLATED, **options) as archive:

            def write(name, data):
                entry = zipfile.ZipInfo(name.lstrip("/"), date)
                entry.compress_type = zipfile.ZIP_DEFLATED
                archive.writestr(entry, data)

            def relate(source, targets):
                if not targets:
                    return
                folder, name = source.rsplit("/", 1)
                lines = [
                    f'<Relationship Id="R{i}" Type="{kind}" Target="{part}" />'
                    for i, (kind, part) in enumerate(targets)
                ]
                write(
                    f"{folder}/_rels/{name}.rels",
                    f'<Relationships xmlns="{RELATIONSHIPS}">{"".join(lines)}</Relationships>',
                )

            defaults = "".join(
                f'<Default Extension="{ending}" ContentType="{kind}" />'
                for ending, kind in TYPES.items()
            )
            write("[Content_Types].xml", f'<Types xmlns="{CONTENT_TYPES}">{defaults}</Types>')
            root = [(XPS + "/fixedrepresentation", "/job.fdseq")]
            relate("/", root + [(DISCARD, "/job.dc")] if self.discards else root)
            if self.discards:
                entries = "".join(
                    f'<Discard SentinelPage="{page.name}" Target="{part}" />'
                    for page, part in self.discards
                )
                write("/job.dc", f'<DiscardControl xmlns="{DISCARD}">{entries}</DiscardControl>')
            write(
                "/job.fdseq",
                f'<FixedDocumentSequence xmlns="{XPS}">'
                '<DocumentReference Source="/Documents/1/1.fdoc" /></FixedDocumentSequence>',
            )
            if self.ticket:
                write("/job.xml", self.ticket)
                relate("/job.fdseq", [(TICKET, "/job.xml")])
            pages = "".join(f'<PageContent Source="{page.name}" />' for page in self.pages)
            write("/Documents/1/1.fdoc", f'<FixedDocument xmlns="{XPS}">{pages}</FixedDocument>')
            for page in self.pages:
                targets = [(REQUIRED, part) for part in page.related]
                if page.ticket:
                    write(page.name + ".xml", page.ticket)
                    targets.append((TICKET, page.name + ".xml"))
                relate(page.name, targets)
                write(page.name, page.markup())
            for name, data in self.parts.items():
                write(name, data)
