/*
 * Reads an ImageBrush element into a brush that holds an image part and perhaps a colour profile,
 * measures what the brush covers, and writes the element again. Parse runs the attributes through
 * a table of rows into one record, from which the brush is built. Constructors take a reference on
 * each part, which the destructor gives back; the use counts are kept apart from these. Measuring
 * leaves its results in bounds_ and isMixed_, and since featureBits reads the latter, it has to
 * come after localBounds.
 */
#include "markup/brushes/image.h"

#include "config/config.h"
#include "foundation/xml_writer.h"
#include "markup/brushes/profile_use.h"
#include "package/package.h"
#include "raster/image.h"
#include "raster/resample.h"
#include "tree/attributes.h"

namespace {

// The key is only a view of characters held elsewhere, so a record isn't kept beyond Parse.
struct ImageRecord : xamlTiledBrush::Properties {
    xamlImageBrush::Source source;
    std::u16string_view key;
    bool units = false;
};

// The bool merely gives the rows a field to name: the value goes to ParseViewUnits and nothing is
// stored.
void parseUnits(xamlStParse& walker, std::u16string_view value, bool&) {
    xamlTiledBrush::ParseViewUnits(walker, value);
}

// The ImageSource row does more than fill its field: reading it counts uses of parts and may
// relate them to the part being read.
constexpr xmlAttributeRow kRows[] = {
    xamlRow<&ImageRecord::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    xamlRow<&ImageRecord::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey),
    xamlRow<&ImageRecord::transform, xamlMatrix::ParseRscRefMatrix>(u"Transform"),
    xamlRow<&ImageRecord::viewbox, xamlAttribute_t::ParseBox>(u"Viewbox", xmlNsNone, xmlRequired),
    xamlRow<&ImageRecord::viewport, xamlAttribute_t::ParseBox>(u"Viewport", xmlNsNone, xmlRequired),
    xamlRow<&ImageRecord::tileMode, xamlTiledBrush::ParseTileMode>(u"TileMode"),
    xamlRow<&ImageRecord::units, parseUnits>(u"ViewboxUnits", xmlNsNone, xmlRequired),
    xamlRow<&ImageRecord::units, parseUnits>(u"ViewportUnits", xmlNsNone, xmlRequired),
    xamlRow<&ImageRecord::source, xamlImageBrush::ParseImageUri>(u"ImageSource", xmlNsNone,
                                                                 xmlRequired),
};
constexpr xamlAttributes_t kSchema(kRows);

constexpr const char* kUriLocation = "xamlImageBrush::ParseImageUri";

// The messages about one of the parts that an image source names.
struct PartMessages {
    // Each text opens with two places, %ls[%u], that findPart gives no arguments for. After them
    // wrongType takes a name and a kind, the others a name alone.
    const char* unresolved;
    const char* missing;
    const char* wrongType;
    const char* unrelated;
    const char* relationFailed;
};
constexpr PartMessages kImageMessages{
    "%ls[%u]: Failed to resolve image part name; uri: %ls",
    "%ls[%u]: Failed to find referenced image part; uri: %ls",
    "%ls[%u]: Referenced part is not an image; uri: %ls, type: %u",
    "%ls[%u]: Referenced image does not have relation to page; uri: %ls",
    "%ls[%u]: Failed to add image relationship to dictionary; uri: %ls",
};
constexpr PartMessages kProfileMessages{
    "%ls[%u]: Failed to resolve profile part name; uri: %ls",
    "%ls[%u]: Failed to find referenced profile part; uri: %ls",
    "%ls[%u]: Referenced part is not a profile; uri: %ls, type: %u",
    "%ls[%u]: Referenced profile does not have relation to page; uri: %ls",
    "%ls[%u]: Failed to add profile relationship to dictionary; uri: %ls",
};

// Counts a use of the part. A page has to be related to it; a dictionary becomes so.
template <class Part>
Part* findPart(xamlStParse& walker, std::u16string_view uri, const PartMessages& messages) {
    cmnString name;
    try {
        // The exception tells nothing of the element, so it is exchanged for a failure that names
        // the uri.
        name = walker.part.resolvePartUri(uri);
    } catch (const cmnException&) {
        walker.fail(kUriLocation, messages.unresolved, uri);
    }
    opcPackage* const package = walker.part.package();
    // Without a package the part counts as missing. The steps below use the pointers unchecked, so
    // they rely on fail not returning.
    opcPartManaged* const found = package ? package->parts.find(name.view()) : nullptr;
    if (!found)
        walker.fail(kUriLocation, messages.missing, uri);
    auto* const part = dynamic_cast<Part*>(found);
    if (!part)
        walker.fail(kUriLocation, messages.wrongType, found->name(), found->kind());
    // A count of 0 is taken as having no relation yet. Once a dictionary has related the part and
    // counted its use, the next brush with the same part skips this block.
    if (part->uses() == 0) {
        if (walker.pageMode)
            walker.fail(kUriLocation, messages.unrelated, part->name());
        if (!walker.part.relate(part))
            walker.fail(kUriLocation, messages.relationFailed, part->name());
    }
    // Counted only after all checks, so a part that is refused keeps its count. The result is
    // never null.
    part->addUse();
    return part;
}

size_t spacesIn(std::u16string_view text) {
    size_t count = 0;
    while (count < text.size() && cmnIsSpace(text[count]))
        ++count;
    return count;
}

}  // namespace

// Assigns out only at the very end of either form, so a failure leaves it as it was.
// "{ColorConvertedBitmap /a.png /b.icc}" is taken apart from the left: brace, keyword, "/a.png",
// "/b.icc", closing brace.
void xamlImageBrush::ParseImageUri(xamlStParse& walker, std::u16string_view value, Source& out) {
    constexpr std::u16string_view keyword = u"ColorConvertedBitmap";
    const std::u16string_view text = cmnTrim(value);
    Source source;
    if (!text.starts_with(u'{')) {
        source.image = findPart<xpsImage>(walker, text, kImageMessages);
        out = source;
        return;
    }
    std::u16string_view rest = cmnTrim(text.substr(1));
    if (!rest.starts_with(keyword)) {
        walker.fail(kUriLocation, "%ls[%u]: Expecting ColorConvertedBitmap keyword; val: %ls",
                    rest);
    }
    // Up to white space or one of the given characters.
    const auto word = [&](std::u16string_view ends) {
        // Each call takes its word off the front of rest, so the next one goes on from there.
        rest.remove_prefix(spacesIn(rest));
        size_t length = 0;
        while (length < rest.size() && !cmnIsSpace(rest[length]) &&
               ends.find(rest[length]) == ends.npos)
            ++length;
        const std::u16string_view found = rest.substr(0, length);
        rest.remove_prefix(length);
        return found;
    };
    rest.remove_prefix(keyword.size());
    // Only white space ends the image's name. In "{ColorConvertedBitmap /a.png}" the word is
    // therefore "/a.png}", nothing is left, and the missing profile shows as an unexpected end.
    const std::u16string_view image = word(u"");
    if (rest.empty())
        walker.fail(kUriLocation, "%ls[%u]: Unexpected end of value");
    // Here the brace ends the word too, as it may follow the name directly.
    const std::u16string_view profile = word(u"}");
    rest.remove_prefix(spacesIn(rest));
    if (!rest.starts_with(u'}'))
        walker.fail(kUriLocation, "%ls[%u]: Missing closing brace");
    source.profile = findPart<xpsProfile>(walker, profile, kProfileMessages);
    source.image = findPart<xpsImage>(walker, image, kImageMessages);
    // All that are the standard profile go by one, so that colours are converted alike.
    if (source.profile->_query() && source.profile->signature() == xpsSignature("sRGB")) {
        // The named profile stays when there is no built-in one or it can't be related, so this
        // form always yields a profile.
        xpsProfile* const builtIn = xpsBuiltInProfile(walker.part.package(), pntSpaceSrgb);
        if (builtIn && walker.part.relate(builtIn))
            source.profile = builtIn;
    }
    out = source;
}

cmnRef<xamlImageBrush> xamlImageBrush::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                             bool asResource) {
    constexpr const char* location = "xamlImageBrush::Parse";
    ImageRecord record;
    kSchema.read(walker, attributes, &record, location);
    xamlCheckKey(walker, location, u"ImageBrush", asResource, record.key, false, "");
    // Only the base part of the record is moved from. The key and the source are fields of
    // ImageRecord itself and remain valid for the other arguments.
    Properties& properties = record;
    if (asResource)
        return cmnMake<xamlImageBrushRsc>(record.key, std::move(properties), *record.source.image,
                                          record.source.profile);
    return cmnMake<xamlImageBrush>(std::move(properties), *record.source.image,
                                   record.source.profile);
}

xamlImageBrush::xamlImageBrush(Properties properties, xpsImage& image, xpsProfile* profile)
    : xamlTiledBrush(xamlKindImageBrush, std::move(properties)), image_(&image), profile_(profile) {
    // Names its class, as virtual calls don't reach overrides of derived classes during
    // construction anyway.
    xamlImageBrush::addRefParts();
}

xamlImageBrush::xamlImageBrush(const xamlImageBrush& other)
    : xamlTiledBrush(other),
      image_(other.image_),
      profile_(other.profile_),
      isMixed_(other.isMixed_) {
    xamlImageBrush::addRefParts();
}

xamlImageBrush::xamlImageBrush(const xamlImageBrush& other, xamlStClone& walker)
    : xamlTiledBrush(other, walker),
      image_(other.image_),
      profile_(other.profile_),
      isMixed_(other.isMixed_) {
    xamlImageBrush::addRefParts();
}

xamlImageBrush::~xamlImageBrush() {
    xamlImageBrush::releaseParts();
}

// Has to mirror releaseParts: one reference on the image and, if there is one, on the profile.
void xamlImageBrush::addRefParts() {
    image_->addRef();
    xamlHoldProfile(profile_);
}

void xamlImageBrush::releaseParts() {
    image_->release();
    xamlDropProfile(profile_);
}

bool xamlImageBrush::collectPendingParts(std::vector<opcPart*>& parts) {
    // A result below 2 marks the first use, so a part shared by several brushes is put on the list
    // once.
    if (image_->addUse() < 2)
        parts.push_back(image_);
    xamlCollectPending(profile_, parts);
    return true;
}

void xamlImageBrush::collectParts(xamlStWrite& walker) {
    walker.countUse(image_);
    xamlCountProfile(profile_, walker);
}

// Worked out anew at each call, whatever the argument. Holes in the image matter only where pixels
// are mixed with their neighbours.
uint32_t xamlImageBrush::featureBits(bool) {
    uint32_t bits = xamlFeatureImage;
    if (opacity_ != 1.0f || image_->isAlpha() || (isMixed_ && drawable().hasHoles()))
        bits |= xamlFeatureTransparency;
    xpsPixelFormat format;
    // An image whose format can't be told counts as coloured.
    if (!image_->pixelFormat(format))
        return bits | xamlFeatureColor;
    return bits | (format.has(xpsPixelGray)      ? xamlFeatureGray
                   : format.has(xpsPixelBilevel) ? xamlFeatureBw
                                                 : xamlFeatureColor);
}

pntImage& xamlImageBrush::drawable() const {
    // The cast can fail, since the brush accepts any xpsImage. Measuring and featureBits come
    // through here as well as drawing, and get the same exception.
    auto* const image = dynamic_cast<pntImage*>(image_);
    if (!image)
        throw cmnException("xamlImageBrush::draw", "Could not reference image");
    return *image;
}

// The part of the viewbox that the image fills, of which the whole is (0, 0, 1, 1).
cmnRect xamlImageBrush::contentShare() const {
    cmnRect pixels, inside;
    if (drawable().viewboxPixels(viewbox_, pixels, inside))
        return {0, 0, 1, 1};
    // With pixels from 0 to 200 and inside from 50 to 150, the share runs from 0.25 to 0.75 along
    // x.
    const float width = cmnRectWidth(pixels), height = cmnRectHeight(pixels);
    return {(inside.x0 - pixels.x0) / width, (inside.y0 - pixels.y0) / height,
            (inside.x1 - pixels.x0) / width, (inside.y1 - pixels.y0) / height};
}

cmnRect xamlImageBrush::localBounds(const cmnMatrix& transform, const cmnRect& clip) {
    if (!hasArea())
        return bounds_ = cmnRectEmpty;
    const bool isTiled = tileMode_ != xamlTileNone;
    const cmnRect share = contentShare();
    // Tiles are given the whole clip even here; a single image has nothing to show.
    if (cmnRectIsEmpty(share))
        return bounds_ = isTiled ? clip : cmnRectEmpty;
    const float width = cmnRectWidth(viewport_), height = cmnRectHeight(viewport_);
    cmnRect content = viewport_;
    if (share != cmnRect{0, 0, 1, 1}) {
        // A viewport from 100 to 300 with a share from 0.25 to 0.75 leaves 150 to 250.
        content = {viewport_.x0 + share.x0 * width, viewport_.y0 + share.y0 * height,
                   viewport_.x0 + share.x1 * width, viewport_.y0 + share.y1 * height};
    }
    transformUnder(transform).transformRect(&content);
    const auto mixes = [&](float growth) {
        const cmnRect box = cmnRectInflate(content, growth);
        return drawable().filterFor(viewbox_, box) != pntFilter::Nearest;
    };
    // Tiles are stretched to whole pixels, and what a visual repeats grows by a trifle. A shared
    // brush is measured for all its uses before each gets its own.
    const float smaller = isTiled ? 0.5f : 0, larger = smaller + 1.0f / 32;
    // Both ends of the range are tried, as either may need a filter: 0.5 smaller to 0.53125 larger
    // for tiles, 0 to 0.03125 for a single image. A shared brush that has once been mixed stays
    // so.
    isMixed_ = mixes(-smaller) || mixes(larger) || (isShared() && isMixed_);
    return bounds_ = isTiled ? clip : cmnRectIntersectTo(content, clip);
}

// Any standard exception on the way, from building the names to writing, turns into false.
bool xamlImageBrush::writeAttributes(xamlStWrite& walker) try {
    xmlAttributes attributes;
    writeTileAttributes(walker, attributes);
    cmnString source(image_->name());
    if (profile_) {
        source.clear();
        // The same form that ParseImageUri takes apart, image first and profile second.
        source.appendFormat("{ColorConvertedBitmap %ls %ls}", image_->name(), profile_->name());
    }
    attributes.add(u"ImageSource", nullptr, source.view(), true);
    // Uses are counted only while a page is written.
    if (walker.pageMode)
        collectParts(walker);
    if (walker.configuration && walker.configuration->rutLastRefEnabled())
        walker.writeLastRef(attributes);
    // The element has no content, so it is closed at once, but only if it could be opened.
    return walker.writer.beginElement(u"ImageBrush", walker.xps(), &attributes) &&
           walker.writer.endElement(u"ImageBrush", walker.xps());
} catch (const std::exception&) {
    return false;
}

bool xamlImageNeedsConversion(xpsImage& image, const cfgBase& configuration) {
    if (!configuration.convertImagesEnabled())
        return false;
    const uint32_t kind = image.kind();
    // Kinds other than these four are looked up as cfgNoImageFormat.
    const uint8_t source = kind == opcKindJpeg     ? cfgJpeg
                           : kind == opcKindPng    ? cfgPng
                           : kind == opcKindTiff   ? cfgTiff
                           : kind == opcKindJpegXr ? cfgWdp
                                                   : cfgNoImageFormat;
    // Having no target format means that the image stays as it is.
    return configuration.imageConversionTarget(source, 0) != cfgNoImageFormat;
}
