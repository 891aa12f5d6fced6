"""Builds print tickets. Each function answers entries, and a ticket is any number of them:

    document.ticket = ticket(n_up(2), duplex(), text_watermark("DRAFT", font_bytes, Angle=45))

Names without a prefix are standard keywords, those with "kel:" the filter's own. Lengths are in
micrometres.
"""
import base64
import itertools
from xml.sax.saxutils import escape

NAMESPACES = {
    "psf": "http://schemas.microsoft.com/windows/2003/08/printing/printschemaframework",
    "psk": "http://schemas.microsoft.com/windows/2003/08/printing/printschemakeywords",
    "kel": "http://schemas.lumidrax.example/ptpc/2006/1",
    "xsi": "http://www.w3.org/2001/XMLSchema-instance",
    "xsd": "http://www.w3.org/2001/XMLSchema",
}
_numbers = itertools.count(1)


class Markup(str):
    """Elements, with the parameters that they refer to: those stand at the top of the ticket."""

    parameters = ()


def element(tag, name, *content):
    name = name if not name or ":" in name else "psk:" + name
    attribute = f' name="{name}"' if name else ""
    made = Markup(f'<psf:{tag}{attribute}>{"".join(content)}</psf:{tag}>')
    made.parameters = _parameters(content)
    return made


def _parameters(content):
    return [parameter for part in content for parameter in getattr(part, "parameters", ())]


def ticket(*entries):
    declared = " ".join(f'xmlns:{prefix}="{uri}"' for prefix, uri in NAMESPACES.items())
    content = "".join(entries) + "".join(_parameters(entries))
    return f'<psf:PrintTicket {declared} version="1">{content}</psf:PrintTicket>'


def value(content):
    kind = "integer" if isinstance(content, int) else "string"
    return f'<psf:Value xsi:type="xsd:{kind}">{escape(str(content))}</psf:Value>'


def feature(name, option, *properties, inner=()):
    """A feature with its selected option; `inner` are the features inside it."""
    return element("Feature", name, element("Option", option, *properties), *inner)


def scored(name, content, *more):
    return element("ScoredProperty", name, value(content), *more)


def parameter(name, content, *more):
    """A scored property whose value is a parameter of the ticket; nothing for None."""
    if content is None:
        return ""
    # Names begin with "Page", so that they count in the tickets of all levels.
    own = f"kel:PageParameter{next(_numbers)}"
    reference = element("ParameterRef", own)
    reference.parameters = [element("ParameterInit", own, value(content))]
    return element("ScoredProperty", name, reference, *more)


def embedded(data):
    """A file's bytes, in lines of Base64; nothing for None."""
    if data is None:
        return ""
    return element("Property", "kel:Embedded", value(base64.encodebytes(data).decode()))


# --- sheets ---


def media_size(width, height):
    return feature("PageMediaSize", "CustomMediaSize", scored("MediaSizeWidth", width),
                   scored("MediaSizeHeight", height))


def orientation(option):
    return feature("PageOrientation", option)


def duplex(option="TwoSidedLongEdge"):
    return feature("DocumentDuplex", option)


def reverse():
    return feature("JobPageOrder", "Reverse")


def copies(count):
    return element("ParameterInit", "DocumentCopiesAllPages", value(count))


def collate():
    return feature("DocumentCollate", "Collated")


def page_ranges(text):
    return element("ParameterInit", "DocumentPageRanges", value(text))


def media(tray, kind="Plain", size=None):
    """The sheets of a cover, an interleave or an exception; `tray` is the device's number."""
    index = element("Property", "kel:SelectionIndex", value(tray))
    made = [feature("kel:MediaType", kind), feature("kel:InputBin", "Manual", index)]
    if size:
        made.append(feature("kel:MediaSize", "kel:Custom", scored("kel:MediaSizeWidth", size[0]),
                            scored("kel:MediaSizeHeight", size[1])))
    return made


# --- layout ---


def n_up(pages, direction="RightBottom", borders=None, width=0, length=0, dash=None):
    inner = [feature("PresentationDirection", direction)]
    if borders:
        inner.append(feature("kel:NUpBorders", "kel:" + borders,
                             parameter("kel:BorderWidth", width),
                             parameter("kel:BorderLength", length),
                             parameter("kel:BorderDashLength", dash)))
    return feature("DocumentNUp", "", scored("PagesPerSheet", pages), inner=inner)


def binding(option, gutter=None, signature=None):
    return feature("DocumentBinding", option, parameter("BindingGutter", gutter),
                   parameter("kel:SignaturePages", signature))


def booklet(signature=None, gutter=None):
    return binding("Booklet", gutter, signature)


def cover(end, option, sheets):
    """`end` is "Front" or "Back"; `option` BlankCover, PrintFront, PrintBack or PrintBoth."""
    return feature("kel:DocumentCover" + end, "kel:" + option, inner=sheets)


def interleaves(option, sheets):
    """`option` is BlankInterleaves or DuplicateInterleaves."""
    return feature("kel:DocumentInterleaves", "kel:" + option, inner=sheets)


def poster(sheets):
    return feature("PagePoster", "", scored("SheetsPerPage", sheets))


def scaling(option, alignment="TopLeft", **numbers):
    """`numbers`: Scale or ScaleWidth and ScaleHeight, OffsetWidth, OffsetHeight."""
    return feature("PageScaling", option, *(parameter(*item) for item in numbers.items()),
                   inner=[feature("ScaleOffsetAlignment", alignment)])


# --- marks ---


def _watermark(option, properties, placement="Center", offset=(None, None), layering="Overlay",
               usage="AllPages"):
    return feature("PageWatermark", option, *properties, inner=[
        feature("Layering", layering),
        feature("kel:Placement", "kel:" + placement, parameter("kel:OffsetWidth", offset[0]),
                parameter("kel:OffsetHeight", offset[1])),
        feature("kel:Usage", "kel:" + usage),
    ])


def text_watermark(text, font, family="Watermark", **more):
    """`font` is a font file's bytes. `more`: FontSize, Angle, FontColor, Transparency, Outline,
    Bold, Italic; placement, offset, layering, usage."""
    properties = [parameter("Text", text), parameter("kel:Font", family, embedded(font))]
    for name in ("FontSize", "Angle", "FontColor", "Transparency", "OriginWidth", "OriginHeight",
                 "kel:Outline", "kel:Bold", "kel:Italic"):
        properties.append(parameter(name, more.pop(name.removeprefix("kel:"), None)))
    return _watermark("Text", properties, **more)


def image_watermark(file, data=None, **more):
    """With `data` the file is only a name. `more`: ScaleWidth, ScaleHeight, Transparency;
    placement, offset, layering, usage."""
    properties = [parameter("kel:File", str(file), embedded(data))]
    for name in ("ScaleWidth", "ScaleHeight", "Transparency"):
        properties.append(parameter("kel:" + name, more.pop(name, None)))
    return _watermark("kel:Image", properties, **more)


def overlay(source, even=None, layering="Overlay"):
    """A source is the path of an overlay package, or its bytes."""

    def package(name, source):
        if isinstance(source, bytes):
            return feature(name, "", scored("kel:File", "embedded", embedded(source)))
        return feature(name, "", scored("kel:File", str(source)))

    inner = [package("kel:Overlay", source), feature("kel:Layering", "kel:" + layering)]
    if even:
        inner.append(package("kel:Overlay2", even))
    return feature("kel:DocumentOverlay", "kel:IncludeOddEven" if even else "kel:Include",
                   inner=inner)


def create_overlay(directory, extension="xps", name=""):
    """The job is not printed: its first page is stored as an overlay."""
    return feature("kel:DocumentOverlay", "kel:Create", scored("kel:Directory", str(directory)),
                   scored("kel:FileExtension", extension), parameter("kel:Name", name))


# --- exceptions: `pages` is "OddPages", "EvenPages" or a list such as "2, 5" ---


def _exception(kind, pages, *content):
    usage = (feature("kel:ExceptionUsage", "kel:" + pages) if pages.endswith("Pages") else
             feature("kel:ExceptionUsage", "kel:SpecifiedPages", parameter("kel:Pages", pages)))
    return element("Feature", f"kel:Document{kind}Exception{next(_numbers)}", *content, usage)


def media_exception(pages, sheets):
    return _exception("Media", pages, *sheets)


def blank_exception(pages, place, sheets):
    """`place` is "Before" or "After"."""
    return _exception("BlankSheet", pages, element("Option", f"kel:{place}ExceptionPages"), *sheets)


def mark_exception(pages, mark):
    """`mark` is a watermark or an overlay."""
    start, _, rest = mark.partition(">")
    content = Markup(rest.removesuffix("</psf:Feature>"))
    content.parameters = mark.parameters
    return _exception("Overlay" if "Overlay" in start else "Watermark", pages, content)
