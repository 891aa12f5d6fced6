// Runs of text as nodes: how they are made, copied, read and written. glyphs_draw.cpp places and
// draws their glyphs.
//
// A text that begins with "{" is escaped in markup by a leading "{}", since braces also mark
// references to resources. Runs hold the text itself.

#include "markup/elements/glyphs.h"

#include "foundation/parse.h"
#include "foundation/xml_writer.h"
#include "markup/brushes/solid.h"
#include "opentype/font_file.h"
#include "package/package.h"
#include "resource_parts/font.h"
#include "tree/attributes.h"

namespace {

constexpr const char* kParseLocation = "xamlGlyphs::Parse";
constexpr std::u16string_view kEscape = u"{}";

// Derives from the visual properties so that one table can fill these and the run alike, and Parse
// can move them on as a whole. The text is a view with null data if the attribute is missing,
// which takeText tells from an empty one.
struct GlyphsRecord : xamlVisualProperties {
    xamlGlyphsRun run;
    std::u16string_view text;  // as it stands in the markup
    cmnRef<xamlBrush> fill;
};

// Lets a parser for a single value serve a row whose target is the whole run: the row hands over
// the run, and this picks the field.
template <auto Field, auto Parse>
void runField(xamlStParse& walker, std::u16string_view value, xamlGlyphsRun& run) {
    Parse(walker, value, run.*Field);
}
template <auto Field, auto Parse>
constexpr xmlAttributeRow runRow(const char16_t* name, uint8_t flags = 0) {
    return xamlRow<&GlyphsRecord::run, runField<Field, Parse>>(name, xmlNsNone, flags);
}
// One step further down than runField: OriginX and OriginY are two rows that each fill one half of
// the same point.
template <auto Coordinate>
void parseCoordinate(xamlStParse& walker, std::u16string_view value, cmnVec2& point) {
    xamlAttribute_t::ParseDouble(walker, value, point.*Coordinate);
}

// The bit of the first row in kRows, so "Name" has to stay there.
constexpr uint32_t kNameSeen = 1;
// Rows with a null parser accept an attribute without storing a value.
constexpr xmlAttributeRow kRows[] = {
    {u"Name", xmlNsNone, 0, nullptr},
    runRow<&xamlGlyphsRun::bidiLevel, xamlAttribute_t::ParseInteger>(u"BidiLevel"),
    runRow<&xamlGlyphsRun::emSize, xamlAttribute_t::ParseGEZero>(u"FontRenderingEmSize",
                                                                 xmlRequired),
    xamlRow<&GlyphsRecord::run, xamlGlyphs::ParseFontUri>(u"FontUri", xmlNsNone, xmlRequired),
    runRow<&xamlGlyphsRun::origin, parseCoordinate<&cmnVec2::x>>(u"OriginX", xmlRequired),
    runRow<&xamlGlyphsRun::origin, parseCoordinate<&cmnVec2::y>>(u"OriginY", xmlRequired),
    runRow<&xamlGlyphsRun::sideways, xamlAttribute_t::ParseBoolean>(u"IsSideways"),
    runRow<&xamlGlyphsRun::indices, xamlGlyphs::ParseIndices>(u"Indices"),
    runRow<&xamlGlyphsRun::style, xamlGlyphs::ParseStyleSimulations>(u"StyleSimulations"),
    xamlRow<&GlyphsRecord::text, xamlAttribute_t::ParseString>(u"UnicodeString"),
    xamlRow<&GlyphsRecord::fill, xamlSolidColorBrush::ParseRscRefColor>(u"Fill"),
    xamlRow<&GlyphsRecord::renderTransform, xamlMatrix::ParseRscRefMatrix>(u"RenderTransform"),
    xamlRow<&GlyphsRecord::clip, xamlGeometry::ParseRscRefAbbrGeomF>(u"Clip"),
    xamlRow<&GlyphsRecord::opacity, xamlAttribute_t::ParseZeroOne>(u"Opacity"),
    xamlRow<&GlyphsRecord::opacityMask, xamlParseRscRef<xamlBrush, xamlResourceClass::Brush>>(
        u"OpacityMask"),
    xamlRow<&GlyphsRecord::key, xamlAttribute_t::ParseString>(u"Key", xmlNsResourceKey),
    xamlRow<&GlyphsRecord::language, xamlAttribute_t::ParseLang>(u"lang", xmlNsXml),
    {u"DeviceFontName", xmlNsNone, 0, nullptr},
    {u"CaretStops", xmlNsNone, xmlIgnored, nullptr},
    {u"FixedPage.NavigateUri", xmlNsNone, xmlIgnored, nullptr},
};
constexpr xamlAttributes_t kSchema(kRows);

// The place of a name is the number kept in the run's style: ParseStyleSimulations stores the
// index and writeAttributes looks the name up by it, so "BoldItalicSimulation" is 2. The order
// must not change.
constexpr std::u16string_view kStyles[] = {u"None", u"BoldSimulation", u"BoldItalicSimulation",
                                           u"ItalicSimulation"};

// As xamlStParse::fail, for events about parts.
template <class... Args>
[[noreturn]] void failPart(const xamlStParse& walker, cmnEventCategory category, cmnEventCode code,
                           const char* location, const char* format, const Args&... args) {
    // Each format has to begin with "%ls[%u]" for the part's name and the line, which are put
    // ahead of the caller's arguments.
    cmnErrorLog::Add(category, code, cmnRecord, location, format, walker.part.name(), walker.line(),
                     args...);
    throw cmnException(location, format, walker.part.name(), walker.line(), args...);
}

// Reads the value of "Indices": entries between semicolons, each
//   [(units[:glyphs])] [glyph] [, advance [, offset u [, offset v]]]
class IndicesParser {
  public:
    IndicesParser(xamlStParse& walker, std::u16string_view value) : walker_(walker), text_(value) {}

    // An entry may be empty and consume nothing, but then a semicolon has to follow or parsing
    // fails, so the loop always moves on. A semicolon at the very end opens no further entry:
    // "36;" is one entry, and "36;;" is two, the second of them empty.
    xamlGlyphIndices parse() {
        xamlGlyphIndices all;
        while (at_ < text_.size()) {
            all.push_back(entry());
            if (at_ < text_.size() && !take(u';'))
                fail("expected semicolon", at_, " ");
        }
        return all;
    }

  private:
    // Never returns, which the callers rely on: they go on as if the value were there. The gap
    // only puts a space into the message.
    [[noreturn]] void fail(const char* what, size_t offset, const char* gap = "") {
        walker_.fail("xamlGlyphs::ParseIndices",
                     "%ls[%u]: Parse error: %hs; offset: %d; %hsindices: %ls", what,
                     static_cast<uint32_t>(offset), gap, text_);
    }

    bool take(char16_t c) {
        const bool there = at_ < text_.size() && text_[at_] == c;
        at_ += there;
        return there;
    }
    // Keeps the low 16 bits.
    bool digits(uint16_t& out) {
        const size_t first = at_;
        uint32_t value = 0;
        for (; at_ < text_.size() && text_[at_] >= u'0' && text_[at_] <= u'9'; ++at_)
            value = value * 10 + (text_[at_] - u'0');
        // Set to 0 if there are no digits. The sum may wrap at 32 bits without harm to its low 16,
        // so 65537 gives 1 and 4294967298 gives 2.
        out = static_cast<uint16_t>(value);
        return at_ > first;
    }
    // Consumes nothing if no number stands here, so a caller can go on to look for a comma.
    bool number(float& out) {
        size_t used = 0;
        const bool there = xamlParseFloat(text_.substr(at_), out, used);
        at_ += there ? used : 0;
        return there;
    }

    // A cluster's first entry stands for all its code units, so the entries after it map none. In
    // "(2:3)10;11;12" the first sets codeUnits to 2 and owed_ to 3; each glyph then takes one off
    // owed_, and 11 and 12 get 0 code units. The three entries together map 2, which is the sum
    // that takeText checks.
    xamlGlyphIndex entry() {
        xamlGlyphIndex entry;
        if (take(u'('))
            cluster(entry);
        else if (owed_)
            entry.codeUnits = 0;
        if (digits(entry.glyph)) {
            entry.given |= xamlGlyphIndex::Glyph;
            // Outside a cluster owed_ is 0 and stays so; being unsigned, it would wrap if it were
            // lowered further.
            owed_ -= owed_ > 0;
        } else if (owed_) {
            // Only outside a cluster may the glyph index be left out.
            fail("missing glyph index", at_);
        }
        if (take(u','))
            metrics(entry);
        return entry;
    }
    // Called with the opening parenthesis already taken, hence the offset less one in the first
    // error. A cluster may not begin while glyphs of the one before are owed.
    void cluster(xamlGlyphIndex& entry) {
        if (owed_)
            fail("nested cluster map", at_ - 1);
        if (!digits(entry.codeUnits))
            fail("missing code unit count", at_);
        entry.given |= xamlGlyphIndex::Cluster;
        if (take(u':')) {
            if (!digits(entry.glyphCount))
                fail("missing glyph count", at_);
            entry.given |= xamlGlyphIndex::GlyphCount;
        }
        // Without ":glyphs" this is the count that a new entry starts with.
        owed_ = entry.glyphCount;
        if (!take(u')'))
            fail("missing close-paren", at_);
    }
    // Called behind the first comma. Advance and u may each be left empty, so ",,5" gives only an
    // offset u of 5, but a comma ahead of v demands a number. Another comma after v is left for
    // parse, which then misses its semicolon.
    void metrics(xamlGlyphIndex& entry) {
        // Kept because number moves at_ past the value, while the error has to point at its start.
        const size_t first = at_;
        if (number(entry.advance)) {
            if (entry.advance < 0)
                fail("negative advance", first);
            entry.given |= xamlGlyphIndex::Advance;
        }
        if (!take(u','))
            return;
        if (number(entry.offsetU))
            entry.given |= xamlGlyphIndex::OffsetU;
        if (!take(u','))
            return;
        if (!number(entry.offsetV))
            fail("missing v-offset", at_, " ");
        entry.given |= xamlGlyphIndex::OffsetV;
    }

    xamlStParse& walker_;
    const std::u16string_view text_;
    size_t at_ = 0;
    uint32_t owed_ = 0;  // glyphs of the open cluster that are still to come
};

// There is at least one.
cmnString writeIndices(const xamlGlyphIndices& indices) {
    cmnString text;
    for (const xamlGlyphIndex& entry : indices) {
        if (&entry != indices.data())
            text.appendChar(u';');
        if (entry.has(xamlGlyphIndex::Cluster)) {
            text.appendChar(u'(');
            text.appendUnsigned(entry.codeUnits);
            if (entry.has(xamlGlyphIndex::GlyphCount)) {
                text.appendChar(u':');
                text.appendUnsigned(entry.glyphCount);
            }
            text.appendChar(u')');
        }
        if (entry.has(xamlGlyphIndex::Glyph))
            text.appendUnsigned(entry.glyph);
        uint32_t commas = 0;
        // Commas are held back until a value needs them, so none trail behind the last one. With
        // glyph 36 and only an offset u of 5, the advance leaves one comma waiting, u makes it
        // two, and the entry becomes "36,,5".
        const auto metric = [&](uint16_t what, float value) {
            ++commas;
            if (!entry.has(what))
                return;
            for (; commas; --commas)
                text.appendChar(u',');
            text.appendFloat(value);
        };
        metric(xamlGlyphIndex::Advance, entry.advance);
        metric(xamlGlyphIndex::OffsetU, entry.offsetU);
        metric(xamlGlyphIndex::OffsetV, entry.offsetV);
    }
    // Behind the last semicolon nothing begins.
    if (!indices.back().given)
        text.appendChar(u';');
    return text;
}

// The rules for text and indices; takes the text into the run.
void takeText(xamlStParse& walker, GlyphsRecord& record) {
    constexpr std::u16string_view element = u"Glyphs";
    const auto fail = [&](const char* format, auto... args) {
        walker.fail(kParseLocation, format, element, args...);
    };
    const xamlGlyphIndices& indices = record.run.indices;
    // Only one "{}" is taken off: "{}{a}" stands for the text "{a}", and "{}" alone for an empty
    // text.
    const bool escaped = record.text.starts_with(kEscape);
    const std::u16string_view text = record.text.substr(escaped ? kEscape.size() : 0);
    // Indices without text are enough, and so is text without indices. Null data means that the
    // attribute is missing, which only changes the message.
    if (text.empty() && indices.empty()) {
        fail(record.text.data()
                 ? "%ls[%u]: %ls: [M5.2]: UnicodeString is empty, but Indices are not present"
                 : "%ls[%u]: %ls: [M5.2]: Neither UnicodeString nor Indices are present");
    }
    // In 64 bits the sum of 16-bit counts cannot overflow; it is cut to 32 bits only for the
    // message. Fewer mapped units than the text has are allowed, and without text there is nothing
    // to compare with.
    uint64_t mapped = 0;
    for (const xamlGlyphIndex& entry : indices)
        mapped += entry.codeUnits;
    if (!text.empty() && mapped > text.size()) {
        fail(
            "%ls[%u]: %ls: [M5.4]: Indices map %u code units but UnicodeString only has %u code "
            "units",
            cmnSaturate<uint32_t>(mapped), static_cast<uint32_t>(text.size()));
    }
    // An unescaped brace would mean a reference to a resource, which text cannot be.
    if (!escaped && text.starts_with(u'{'))
        fail("%ls[%u]: %ls UnicodeString has un-escaped { character");
    // Odd levels run from right to left.
    if (record.run.bidiLevel % 2 != 0 && record.run.sideways)
        fail("%ls[%u]: %ls: [M5.15]: cannot be both right-to-left and sideways");
    // The run gets the text without the escape; writeAttributes puts it back.
    record.run.text = text;
}

// A key belongs to resources and only to them, and a name never to a resource. Presence is judged
// by the data pointer, not the length, so an empty key that points into the markup counts as one.
void checkKey(xamlStParse& walker, const GlyphsRecord& record, bool asResource, bool hasName) {
    constexpr std::u16string_view element = u"Glyphs";
    const bool hasKey = record.key.data();
    if (!asResource && hasKey) {
        walker.fail(kParseLocation,
                    "%ls[%u]: %ls: cannot have a Key outside a resource dictionary [M5.3]",
                    element);
    }
    if (asResource && !hasKey)
        walker.fail(kParseLocation, "%ls[%u]: %ls: [M5.3]: missing resource Key attribute",
                    element);
    if (asResource && hasName) {
        walker.fail(kParseLocation, "%ls[%u]: %ls resource may not have a Name attribute [M9.10]",
                    element);
    }
}

// Counts a run's use of a font. A dictionary gets a relationship to what its resources use.
void countUse(xamlStParse& walker, opcPart& font) {
    // Each call counts a use, but only the first use of the part makes a relationship.
    if (font.addUse() < 2 && !walker.part.relate(&font)) {
        failPart(walker, cmnAboutParts, cmnNoMemory, "xamlGlyphs::xamlGlyphs",
                 "%ls[%u]: Failed to add font relationship to dictionary; uri: %ls", font.name());
    }
}

}  // namespace

// font_ is made from run_ and not from the argument, which has been moved from by then; so run_
// has to be declared ahead of font_.
xamlGlyphs::xamlGlyphs(xamlGlyphsRun run, cmnRef<xamlBrush> fill, xamlVisualProperties properties)
    : xamlVisualOf(xamlKindGlyphs, std::move(properties)),
      run_(std::move(run)),
      font_(cmnRef<xpsFont>::share(run_.font)) {
    // The parameter hides the method of the same name, hence "this".
    this->fill() = std::move(fill);
}

// This copy and the next differ only in how the base is copied: the next one hands it the walker.
// Both list their fields by hand, so a new field has to be added to both.
xamlGlyphs::xamlGlyphs(const xamlGlyphs& other)
    : xamlVisualOf(other),
      run_(other.run_),
      font_(other.font_),
      deviceFont_(other.deviceFont_),
      glyphs_(other.glyphs_),
      placed_(other.placed_),
      toDevice_(other.toDevice_) {}

xamlGlyphs::xamlGlyphs(const xamlGlyphs& other, xamlStClone& walker)
    : xamlVisualOf(other, walker, "xamlGlyphs::xamlGlyphs"),
      run_(other.run_),
      font_(other.font_),
      deviceFont_(other.deviceFont_),
      glyphs_(other.glyphs_),
      placed_(other.placed_),
      toDevice_(other.toDevice_) {}

xamlGlyphs::~xamlGlyphs() = default;

// --------------------------------------------------------------------------------------- reading

cmnRef<xamlGlyphs> xamlGlyphs::Parse(xamlStParse& walker, const xmlAttributes& attributes,
                                     bool asResource) {
    GlyphsRecord record;
    const uint32_t seen = kSchema.read(walker, attributes, &record, kParseLocation);
    takeText(walker, record);
    checkKey(walker, record, asResource, seen & kNameSeen);
    // Has to come before countUse, which would raise the count that is tested here.
    if (walker.pageMode && record.run.font->uses() == 0) {
        failPart(walker, cmnAboutParts, cmnNotFound, "xamlGlyphs::xamlGlyphs",
                 "%ls[%u]: Referenced font does not have relation to page; uri: %ls",
                 record.run.font->name());
    }
    // Taken out before the properties are moved. It is only a view, so the move does not disturb
    // it.
    const std::u16string_view key = record.key;
    // Seen as its base, the record gives away just the visual properties; run and fill are moved
    // separately.
    xamlVisualProperties& properties = record;
    cmnRef<xamlGlyphs> glyphs;
    if (asResource)
        glyphs = cmnMake<xamlGlyphsRsc>(key, std::move(record.run), std::move(record.fill),
                                        std::move(properties));
    else
        glyphs = cmnMake<xamlGlyphs>(std::move(record.run), std::move(record.fill),
                                     std::move(properties));
    // The device font has to be settled before the use is counted, since writtenFont depends on it
    // and the count must go to the part that will be written.
    glyphs->useDeviceFont(walker);
    countUse(walker, glyphs->writtenFont());
    return glyphs;
}

// Whether the printer's own font, which maps the text by itself, gives the glyphs that the run asks
// for.
bool xamlGlyphs::_deviceFontMatches() const {
    // The comparison below pairs entry i with code unit i, so there may not be more entries than
    // code units. Without text the printer would have nothing to map.
    if (run_.face != 0 || run_.text.empty() || run_.indices.size() > run_.text.size())
        return false;
    // Without indices the run leaves the mapping to the font anyway, and the font file need not be
    // opened.
    if (run_.indices.empty())
        return true;
    const cmnOtf font(run_.font->name(), run_.font->openStream(opcOpenRead | opcOpenForward).get());
    for (uint32_t i = 0; i < run_.indices.size(); ++i) {
        const xamlGlyphIndex& entry = run_.indices[i];
        // A cluster of "(2:2)" keeps later entries level with their code units, whereas "(1:2)"
        // would shift them by one.
        if (entry.has(xamlGlyphIndex::GlyphCount) && entry.glyphCount != entry.codeUnits)
            return false;
        // The run's own font does the mapping here: an explicit index passes only if it is the one
        // that the text would give by itself. Entries without an index pass.
        if (entry.has(xamlGlyphIndex::Glyph) && font.charToGlyph(run_.text[i]) != entry.glyph)
            return false;
    }
    return true;
}

// Takes the device font only if the run's font names one, the package holds the part for it and
// the glyphs agree. Otherwise the run stays as it was read.
void xamlGlyphs::useDeviceFont(xamlStParse& walker) {
    if (!font_->deviceFontName())
        return;
    opcPartManaged* const part = walker.part.package()->parts.find(u"/devFont.otf");
    if (!part || !_deviceFontMatches())
        return;
    deviceFont_ = cmnRef<opcPartManaged>::share(part);
    // Glyphs now follow from the text, so only advances and offsets are still written: an entry
    // read as "36,50" goes out as ",50". The numbers themselves stay in the entries; only the
    // marks that they were given go.
    for (xamlGlyphIndex& entry : run_.indices)
        entry.given &= static_cast<uint16_t>(
            ~(xamlGlyphIndex::Cluster | xamlGlyphIndex::GlyphCount | xamlGlyphIndex::Glyph));
}

void xamlGlyphs::ParseFontUri(xamlStParse& walker, std::u16string_view value, xamlGlyphsRun& out) {
    constexpr const char* location = "xamlGlyphs::ParseFontUri";
    std::u16string_view uri = cmnTrim(value);
    uint32_t face = 0;
    // What follows "#" picks a face in the font file: "a.ttc#2" gives face 2, and no mark gives
    // face 0. The number has to reach to the end of the value, so "#2x" is an error.
    if (const size_t mark = uri.find(u'#'); mark != uri.npos) {
        const std::u16string_view number = uri.substr(mark + 1);
        size_t used = 0;
        face = parseU32(number, 0, &used);
        if (used != number.size() || face == UINT32_MAX)
            walker.fail(location, "%ls[%u]: Invalid face number; val: %ls", number);
        uri = uri.substr(0, mark);
    }
    cmnString name;
    // A name that cannot be resolved is reported again with the part and line of the markup.
    try {
        name = walker.part.resolvePartUri(uri);
    } catch (const cmnException&) {
        failPart(walker, cmnAboutParts, cmnNotFound, location,
                 "%ls[%u]: Failed to resolve font part name; uri: %ls", uri);
    }
    opcPartManaged* const part = walker.part.package()->parts.find(name);
    if (!part) {
        failPart(walker, cmnAboutParts, cmnNotFound, location,
                 "%ls[%u]: Failed to find referenced font part; uri: %ls", name.view());
    }
    // The URI may lead to any kind of part, so the type has to be checked before the part is used
    // as a font.
    auto* const font = dynamic_cast<xpsFont*>(part);
    if (!font) {
        failPart(walker, cmnAboutContent, cmnInvalid, location,
                 "%ls[%u]: Referenced part is not a font; uri: %ls, type: %u", part->name(),
                 part->kind());
    }
    // From here on the run's font is not null. Parse relies on this without a check, as the
    // attribute is required.
    out.font = font;
    out.face = face;
}

void xamlGlyphs::ParseIndices(xamlStParse& walker, std::u16string_view value,
                              xamlGlyphIndices& out) {
    // A failure throws before the assignment and leaves the target unchanged.
    out = IndicesParser(walker, value).parse();
}

void xamlGlyphs::ParseStyleSimulations(xamlStParse& walker, std::u16string_view value,
                                       uint32_t& out) {
    // Names have to match exactly, in case as well, and without spaces around them.
    const auto* const style = std::find(std::begin(kStyles), std::end(kStyles), value);
    if (style == std::end(kStyles)) {
        walker.fail("xamlGlyphs::ParseStyleSimulations",
                    "%ls[%u]: Unrecognized simulation style; val: %ls", value);
    }
    out = static_cast<uint32_t>(style - kStyles);
}

// --------------------------------------------------------------------------------------- writing

// The part that stands for the font in the package.
opcPartManaged& xamlGlyphs::writtenFont() const {
    // Use counts and the written URI both go by this, so that the part counted is the one that the
    // markup names.
    return deviceFont_ ? *deviceFont_ : *font_;
}

// Values equal to what a missing attribute means are left out, such as level 0, upright glyphs and
// no style. An exception on the way gives false.
bool xamlGlyphs::writeAttributes(xamlStWrite& walker) try {
    xmlAttributes attributes;
    xamlPropertyWriter out(walker, attributes);
    const auto add = [&](std::u16string_view name, std::u16string_view value) {
        attributes.add(name, nullptr, value, true);
    };
    addVisual(out);
    out.add(u"Fill", fill().get());
    if (run_.bidiLevel) {
        cmnString level;
        level.appendInt(run_.bidiLevel);
        add(u"BidiLevel", level);
    }
    xamlAttribute_t::writeFloat(attributes, u"FontRenderingEmSize", run_.emSize);
    xamlAttribute_t::writeFloat(attributes, u"OriginX", run_.origin.x);
    xamlAttribute_t::writeFloat(attributes, u"OriginY", run_.origin.y);
    if (run_.sideways)
        add(u"IsSideways", u"true");
    if (!run_.indices.empty())
        add(u"Indices", writeIndices(run_.indices));
    if (!run_.text.empty()) {
        cmnString text;
        // Without the escape a text such as "{a" would be refused when it is read again; it goes
        // out as "{}{a".
        if (run_.text[0] == u'{')
            text.append(kEscape);
        text.append(run_.text.view());
        add(u"UnicodeString", text);
    }
    if (run_.style != xamlStyleNone)
        add(u"StyleSimulations", kStyles[run_.style]);
    // The name comes from the run's own font, while the URI below leads to the device font's part.
    if (deviceFont_)
        add(u"DeviceFontName", font_->deviceFontName());
    cmnString uri(writtenFont().name());
    // Face 0 needs no number, as reading takes it for granted.
    if (run_.face != 0 && !deviceFont_)
        uri.appendFormat("#%u", run_.face);
    add(u"FontUri", uri);
    if (walker.pageMode)
        walker.countUse(&writtenFont());
    // The element begins last because its attributes have to be complete by then.
    return out.begin(u"Glyphs") && walker.writer.endElement(u"Glyphs", walker.xps());
} catch (const std::exception&) {
    return false;
}

// ----------------------------------------------------------------------------------------- parts

void xamlGlyphs::addRefParts() {
    // Both fonts are held, not only the one that is written, as the device font's name still comes
    // from the other. releaseParts has to mirror this exactly.
    font_->addRef();
    if (deviceFont_)
        deviceFont_->addRef();
    xamlVisualOf::addRefParts();
}

void xamlGlyphs::releaseParts() {
    font_->release();
    if (deviceFont_)
        deviceFont_->release();
    xamlVisualOf::releaseParts();
}

bool xamlGlyphs::collectPendingParts(std::vector<opcPart*>& parts) {
    // If the base fails, the font is not counted.
    if (!xamlVisualOf::collectPendingParts(parts))
        return false;
    // Every run adds a use, but the part joins the list only on its first, so it is listed once
    // however many runs share it.
    if (writtenFont().addUse() < 2)
        parts.push_back(&writtenFont());
    return true;
}

void xamlGlyphs::collectParts(xamlStWrite& walker) {
    walker.countUse(&writtenFont());
    xamlVisualOf::collectParts(walker);
}

uint32_t xamlGlyphs::computeFeatureBits() {
    const uint32_t bits = visualFeatureBits() | xamlFeatureText;
    // Text counts as content of the application unless the run is marked as an overlay.
    return has(xamlOverlay) ? bits : bits | xamlFeatureAppContent;
}

bool xamlGlyphs::isInvisible(const cmnMatrix& transform) const {
    // Glyphs are painted with the fill alone, so a missing or clear one leaves nothing to see.
    return xamlElement::isInvisible(transform) || !fill() || fill()->isClear();
}
