/*
 * Tells the content type of a part from the package's [Content_Types].xml, and writes that part.
 * Two maps hold the answers, overrides by part name and defaults by extension, filled by the add
 * methods, which the parser calls too. find() looks in the maps and, on a miss, has digest() parse
 * one more piece before it looks again, so a type can be known before the whole part has been
 * read. Between those calls the unfinished parse waits in reading_, while failed_ keeps a failed
 * one from being repeated.
 */
#include "package/content_types.h"

#include <algorithm>

#include "foundation/attempt.h"
#include "foundation/xml_reader.h"
#include "package/package.h"
#include "package/xml_part.h"

namespace {

// By kind.
constexpr const char16_t* knownTypes[] = {
    u"application/vnd.openxmlformats-package.core-properties+xml",
    u"application/vnd.openxmlformats-package.digital-signature-certificate",
    u"application/vnd.openxmlformats-package.digital-signature-origin",
    u"application/vnd.openxmlformats-package.digital-signature-xmlsignature+xml",
    u"application/vnd.openxmlformats-package.relationships+xml",
    u"application/vnd.ms-package.xps-fixeddocument+xml",
    u"application/vnd.ms-package.xps-fixeddocumentsequence+xml",
    u"application/vnd.ms-package.xps-fixedpage+xml",
    u"application/vnd.ms-package.xps-discard-control+xml",
    u"application/vnd.ms-package.xps-documentstructure+xml",
    u"application/vnd.ms-opentype",
    u"application/vnd.ms-color.iccprofile",
    u"image/jpeg",
    u"application/vnd.ms-package.obfuscated-opentype",
    u"image/png",
    u"application/vnd.ms-printing.printticket+xml",
    u"application/vnd.ms-package.xps-storefragments+xml",
    u"image/tiff",
    u"image/vnd.ms-photo",
    u"application/vnd.ms-package.xps-resourcedictionary+xml",
};
// kindOf() gives the array's size for a type it does not find, so that size has to be
// opcKindUnknown. The position of a row is its kind: a new kind needs its row at the same place.
static_assert(std::size(knownTypes) == opcKindUnknown);

// An extension may stand here only once, since addDefault() refuses a second entry and
// addDefaults() then stops.
constexpr struct {
    const char16_t* extension;
    uint32_t kind;
} customary[] = {
    {u"rels", opcKindRelationships},
    {u"fdoc", opcKindFixedDocument},
    {u"fdseq", opcKindDocumentSequence},
    {u"fpage", opcKindFixedPage},
    {u"dc", opcKindDiscardControl},
    {u"ttf", opcKindFont},
    {u"icc", opcKindProfile},
    {u"jpg", opcKindJpeg},
    {u"odttf", opcKindObfuscatedFont},
    {u"png", opcKindPng},
    {u"tkt", opcKindTicket},
    {u"tif", opcKindTiff},
    {u"wmp", opcKindJpegXr},
    {u"rd", opcKindDictionary},
};

// Takes printable ASCII without spaces and separators, and at least one character. As "/" and ";"
// are separators, parseType() refuses a second slash, as in "a/b/c", and parameters, as in
// "text/xml;charset=x".
bool isToken(std::u16string_view text) {
    constexpr std::u16string_view separators = u"()<>@,;:\\\"/[]?={}";
    return !text.empty() && std::all_of(text.begin(), text.end(), [&](char16_t c) {
        return c > 0x20 && c < 0x7F && separators.find(c) == separators.npos;
    });
}

// The attributes of one Default or Override element; the key is an extension for the first and a
// part name for the second. Both schemas fill the same struct, so beginElement() handles the two
// alike.
struct Entry {
    cmnString type;
    cmnString key;
};

void parseType(const xmlReader& reader, std::u16string_view value, cmnString& field, void*) {
    // Without a slash this is the size, and the first test below then ends the condition before
    // substr() is asked for a start behind the end. "/xml" and "image/" fail as well, since one
    // half is empty and so no token.
    const size_t slash = std::min(value.find(u'/'), value.size());
    if (slash == value.size() || !isToken(value.substr(0, slash)) ||
        !isToken(value.substr(slash + 1)))
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecordAndThrow,
                         "opcContentTypes::ParseType",
                         "%ls[%u]: Malformed content type [RFC2616]; type: %ls", reader.name(),
                         reader.line(), value);
    field = cmnString(value);
}

void parseText(const xmlReader&, std::u16string_view value, cmnString& field, void*) {
    field = cmnString(value);
}

constexpr xmlAttributeRow defaultRows[] = {
    xmlRow<&Entry::type, parseType>(u"ContentType", xmlNsNone, xmlRequired),
    xmlRow<&Entry::key, parseText>(u"Extension", xmlNsNone, xmlRequired),
};
constexpr xmlAttributeRow overrideRows[] = {
    xmlRow<&Entry::type, parseType>(u"ContentType", xmlNsNone, xmlRequired),
    xmlRow<&Entry::key, parseText>(u"PartName", xmlNsNone, xmlRequired),
};
constexpr xmlAttributesDef_t defaultSchema(defaultRows);
constexpr xmlAttributesDef_t overrideSchema(overrideRows);

}  // namespace

// Reads the part, which may come in pieces.
class opcContentTypes::Reading : public xmlConsumer {
  public:
    // The reader gets a bare pointer to the stream, so stream_ must be declared before reader_: it
    // is then set first and destroyed last. The argument has been moved from by that time, hence
    // stream_.get().
    Reading(opcContentTypes& types, cmnRef<cmnStream> stream)
        : types_(types),
          stream_(std::move(stream)),
          reader_(types.name(), stream_.get(), types.package()->namespaces,
                  xmlSkipText | xmlSkipComments) {}

    bool nextPiece() { return stream_->nextSegment(); }
    // Goes on where the last call stopped. The reader, open_ and depth_ must therefore live on
    // from piece to piece, as an element may be open when a piece ends.
    uint32_t parse() { return reader_.parse(*this); }

    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;
    uint32_t endElement(const xmlName_t& name, void*) override;

  private:
    // Puts the reader's name and line before the other arguments, so each format must begin with
    // "%ls[%u]". The return value is what the callbacks hand back to stop the parse.
    template <class... Args>
    uint32_t refuse(const char* location, cmnEventCategory category, const char* format,
                    const Args&... args) {
        cmnErrorLog::Add(category, cmnInvalid, cmnRecord, location, format, reader_.name(),
                         reader_.line(), args...);
        return xmlFail;
    }

    opcContentTypes& types_;
    cmnRef<cmnStream> stream_;
    xmlReader reader_;
    // The open elements: none, "Types", and one of its children.
    const char16_t* open_[2] = {};
    // The number of open elements and the next free slot in open_: 0 outside, 1 in "Types", 2 in
    // one of its children.
    uint32_t depth_ = 0;
};

uint32_t opcContentTypes::Reading::beginElement(const xmlName_t& name, xmlDeclarations,
                                                const xmlAttributes& attributes, void*) {
    static constexpr char location[] = "opcContentTypes::beginElement";
    if (name.nsId() != xmlNsContentTypes)
        return refuse(location, cmnAboutMarkup,
                      "%ls[%u]: Invalid element encountered; nm: %ls, ns: %ls", name.text,
                      name.nsUri());
    if (depth_ == 0) {
        if (name.text != u"Types")
            return refuse(location, cmnAboutMarkup,
                          "%ls[%u]: Unexpected element encountered; nm: %ls", name.text);
        if (!attributes.empty())
            return refuse(location, cmnAboutMarkup,
                          "%ls[%u]: Unexpected attribute for %ls element; nm: %ls, ns: %ls",
                          u"Types", name.text, name.nsUri());
        open_[depth_++] = u"Types";
        return xmlContinue;
    }
    // Default and Override have no children. This test also keeps the depth_++ below within the
    // two slots of open_.
    if (depth_ == 2)
        return refuse(location, cmnAboutMarkup, "%ls[%u]: Unexpected element at scope; nm: %ls",
                      name.text);
    const bool isDefault = name.text == u"Default";
    if (!isDefault && name.text != u"Override")
        return refuse(location, cmnAboutMarkup, "%ls[%u]: Unexpected element; nm: %ls", name.text);

    Entry entry;
    if (!(isDefault ? defaultSchema : overrideSchema).parse(reader_, attributes, &entry))
        return xmlFail;
    // A second entry for the same key fails the whole parse; the entries added before it stay in
    // the maps.
    if (isDefault && !types_.addDefault(entry.type.view(), entry.key))
        return refuse(location, cmnAboutParts, "%ls[%u]: Failed to add Default content type");
    if (!isDefault && !types_.addOverride(entry.type.view(), entry.key))
        return refuse(location, cmnAboutParts, "%ls[%u]: Failed to add Override content type");
    open_[depth_++] = isDefault ? u"Default" : u"Override";
    return xmlContinue;
}

uint32_t opcContentTypes::Reading::endElement(const xmlName_t& name, void*) {
    static constexpr char location[] = "opcContentTypes::endElement";
    if (name.nsId() != xmlNsContentTypes)
        return refuse(location, cmnAboutMarkup,
                      "%ls[%u]: Invalid element encountered; nm: %ls, ns: %ls", name.text,
                      name.nsUri());
    if (depth_ && name.text != open_[depth_ - 1])
        return refuse(location, cmnAboutMarkup,
                      "%ls[%u]: Expecting close for %ls element but encountered %ls",
                      open_[depth_ - 1], name.text);
    // Takes off one, or nothing at 0, where the unsigned depth would wrap round.
    depth_ -= depth_ != 0;
    return xmlContinue;
}

bool opcContentTypes::LessNoCase::operator()(std::u16string_view a,
                                             std::u16string_view b) const noexcept {
    // Compares unit by unit in lower case, and a shorter text comes before a longer one that it
    // begins. Neither of "PNG" and "png" is less than the other, so a map in this order takes them
    // as one key.
    return std::lexicographical_compare(
        a.begin(), a.end(), b.begin(), b.end(),
        [](char16_t x, char16_t y) { return cmnLower(x) < cmnLower(y); });
}

opcContentTypes::opcContentTypes(opcPackage* package)
    : opcPart(u"/[Content_Types].xml", opcKindContentTypes, package) {}

// Defined here, behind Reading, because destroying the pointer to it needs the complete class.
opcContentTypes::~opcContentTypes() = default;

bool opcContentTypes::find(std::u16string_view partName, uint32_t& kind,
                           std::u16string_view* text) {
    // The whole name when it has no dot; then it has no extension.
    const std::u16string_view extension = partName.substr(partName.rfind(u'.') + 1);
    // Each turn looks first and reads afterwards. When digest() has finished the part, one more
    // turn searches the entries it has just added, and only then does a miss become final.
    for (;;) {
        // An override goes before a default. The size test keeps a name without a dot from
        // matching a default, because its "extension" is the whole name.
        const Type* type = nullptr;
        if (const auto named = overrides_.find(partName); named != overrides_.end())
            type = &named->second;
        else if (const auto usual = defaults_.find(extension);
                 usual != defaults_.end() && extension.size() < partName.size())
            type = &usual->second;
        if (type) {
            kind = type->kind;
            if (text)
                *text = type->text;
            return true;
        }
        if (has(opcPartLoaded) || !digest())
            return false;
    }
}

bool opcContentTypes::addOverride(std::u16string_view type, std::u16string_view partName) {
    // emplace() leaves an entry that is already there as it is, so the first one for a part name
    // wins and the caller learns of the second by false.
    if (overrides_.emplace(partName, type).second)
        return true;
    return cmnFail(cmnAboutContent, cmnInvalid, "opcContentTypes::addOverride",
                   "Content type override already exists for part; uri: %ls", partName);
}

bool opcContentTypes::addDefault(std::u16string_view type, std::u16string_view extension) {
    if (defaults_.emplace(extension, type).second)
        return true;
    return cmnFail(cmnAboutContent, cmnInvalid, "opcContentTypes::addDefault",
                   "Content type default already exists for extension; ext: %ls", extension);
}

bool opcContentTypes::addDefaults() {
    // Stops at the first entry refused, for instance when "png" already has a default; those
    // before it remain added.
    return std::all_of(std::begin(customary), std::end(customary), [this](const auto& entry) {
        return addDefault(entry.kind, entry.extension);
    });
}

// Parses one piece further, and returns true when that went well or the part was already loaded.
// failed_ is set ahead of the work, so that the early returns and an exception leave it standing
// and later calls give up at once.
bool opcContentTypes::digest() try {
    static constexpr char location[] = "opcContentTypes::digest";
    if (has(opcPartLoaded) || failed_)
        return !failed_;
    failed_ = true;  // unless all goes well
    if (!reading_) {
        // The mode for arriving pieces lets a read stop where the next piece has not been met,
        // instead of searching the archive for it. That gives find() its chance to answer early.
        cmnRef<cmnStream> stream =
            package()->archive.partOpen(name(), opcOpenRead | opcOpenForward | opcOpenArrived);
        if (!stream)
            return cmnFail(cmnAboutParts, cmnNotFound, location, "Could not open part; uri: %ls",
                           name());
        reading_ = std::make_unique<Reading>(*this, std::move(stream));
    } else if (!reading_->nextPiece()) {
        return cmnFail(cmnAboutParts, cmnNotFound, location,
                       "Cannot advance to next piece in part stream; uri: %ls", name());
    }
    // With a piece end, failed_ is cleared and reading_ stays for the next call, but the part is
    // not yet loaded. After success or failure the reader and its stream are released.
    const uint32_t result = reading_->parse();
    failed_ = result == xmlParseFailed;
    if (result == xmlParseDone)
        set(opcPartLoaded);
    if (result != xmlParsePieceEnd)
        reading_.reset();
    return !failed_;
} catch (const std::exception& failure) {
    // The handler is outside the scope of the function's body, so it cannot use location and
    // repeats the text.
    reading_.reset();
    return cmnCaught("opcContentTypes::digest", failure);
}

uint32_t opcContentTypes::kindOf(std::u16string_view contentType) {
    // The comparison is exact, case included: "image/png" gives 14, "Image/PNG" gives
    // opcKindUnknown.
    return static_cast<uint32_t>(
        std::find(std::begin(knownTypes), std::end(knownTypes), contentType) - knownTypes);
}

const char16_t* opcContentTypes::textOf(uint32_t kind) {
    // Kinds without a row, opcKindUnknown among them, get the general binary type, so an unknown
    // type's own text does not come back from its kind.
    return kind < std::size(knownTypes) ? knownTypes[kind] : u"application/octet-stream";
}

bool opcContentTypes::write(opcPackage& output) {
    // Writes one empty element per map entry and stops at the first failure; the two maps differ
    // only in the names of the element and its key attribute.
    auto entries = [](xmlWriter& writer, const xmlNamespace* ns, const Map& map,
                      const char16_t* element, const char16_t* key) {
        return std::all_of(map.begin(), map.end(), [&](const auto& entry) {
            xmlAttributes attributes(2);
            attributes.add(key, nullptr, entry.first);
            attributes.add(u"ContentType", nullptr, entry.second.text);
            return writer.beginElement(element, ns, &attributes) && writer.endElement(element, ns);
        });
    };
    // Writes the maps as they stand, defaults first, and does not call digest() for pieces still
    // unread.
    return opcWriteXmlPart(output, name(), xmlNsContentTypes, u"Types",
                           [&](xmlWriter& writer, const xmlNamespace* ns) {
                               return entries(writer, ns, defaults_, u"Default", u"Extension") &&
                                      entries(writer, ns, overrides_, u"Override", u"PartName");
                           });
}
