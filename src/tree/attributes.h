#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "foundation/rect.h"
#include "foundation/text.h"
#include "foundation/vector.h"
#include "foundation/xml_attributes.h"
#include "tree/walkers.h"

// Value parsers of markup attributes. Each records its event and throws when the value is not what
// it accepts; `out` is changed on success only.
struct xamlAttribute_t {
    static void ParseBoolean(xamlStParse& walker, std::u16string_view value, bool& out);
    static void ParseDouble(xamlStParse& walker, std::u16string_view value, float& out);
    static void ParseGEOne(xamlStParse& walker, std::u16string_view value, float& out);
    static void ParseGEZero(xamlStParse& walker, std::u16string_view value, float& out);
    static void ParseZeroOne(xamlStParse& walker, std::u16string_view value, float& out);
    static void ParseInteger(xamlStParse& walker, std::u16string_view value, int32_t& out);
    static void ParsePoint(xamlStParse& walker, std::u16string_view value, cmnVec2& out);
    static void ParsePointGEZero(xamlStParse& walker, std::u16string_view value, cmnVec2& out);
    static void ParseBox(xamlStParse& walker, std::u16string_view value, cmnRect& out);
    static void ParseLang(xamlStParse& walker, std::u16string_view value, std::u16string_view& out);
    // The text itself, valid while the element is parsed.
    static void ParseString(xamlStParse&, std::u16string_view value, std::u16string_view& out) {
        out = value;
    }

    static void writeBox(xmlAttributes& attributes, std::u16string_view name, const cmnRect& box);
    static void writeFloat(xmlAttributes& attributes, std::u16string_view name, float value);
    static void writeRscRef(xmlAttributes& attributes, std::u16string_view name,
                            const xamlNode& resource);
};

// A reference to a resource of a class, for xamlRow:
//   xamlRow<&Record::mask, xamlParseRscRef<xamlBrush, xamlResourceClass::Brush>>(u"OpacityMask")
struct xamlUnresolved {  // the event when there is no such resource
    const char* location = "xamlAttribute_t::ParseRscRef";
    const char* format = "%ls[%u]: Failed to resolved resource; nm: %ls";
    cmnEventCategory category = cmnAboutMarkup;
    cmnEventCode code = cmnInvalid;
};
cmnRef<xamlNode> xamlFindRscRef(xamlStParse& walker, std::u16string_view value,
                                xamlResourceClass wanted, const xamlUnresolved& event = {});
template <class Node, xamlResourceClass Wanted>
void xamlParseRscRef(xamlStParse& walker, std::u16string_view value, cmnRef<Node>& out) {
    out = xamlAs<Node>(xamlFindRscRef(walker, value, Wanted));
}

// A row whose value goes through Parse(xamlStParse&, std::u16string_view, Field&) into a field.
template <auto Field, auto Parse>
constexpr xmlAttributeRow xamlRow(std::u16string_view name, uint32_t namespaceId = xmlNsNone,
                                  uint8_t flags = 0) {
    using Record = typename xmlDetail::MemberOf<decltype(Field)>::Type;
    return {name, namespaceId, flags,
            [](const xmlReader&, std::u16string_view value, void* record, void* context) {
                Parse(*static_cast<xamlStParse*>(context), value,
                      static_cast<Record*>(record)->*Field);
            }};
}

// The attributes of one markup element; a row's position is its bit in `seen`.
class xamlAttributes_t {
  public:
    template <size_t Count>
    constexpr xamlAttributes_t(const xmlAttributeRow (&rows)[Count]) : rows_(rows), count_(Count) {
        static_assert(Count <= 32);
        for (uint32_t bit = 0; bit < Count; ++bit)
            if (rows[bit].flags & xmlRequired)
                required_ |= 1u << bit;
    }
    // False, with an event, at the first attribute that is unexpected, repeated or wrong, and when
    // a required one is missing. Never throws.
    bool parse(xamlStParse& walker, const xmlAttributes& attributes, void* record,
               uint32_t* seen = nullptr) const;

    // The same for an element's constructor, which has nothing to add to that event: throws from
    // `location`, without a further one. Answers the attributes that were seen.
    uint32_t read(xamlStParse& walker, const xmlAttributes& attributes, void* record,
                  const char* location,
                  const char* failure = "%ls[%u]: Failed to parse element attributes") const;

  private:
    const xmlAttributeRow* rows_;
    uint32_t count_;
    uint32_t required_ = 0;
};

// The rule for "Key" and "Name" of an element that may be a resource: a resource needs a key and
// has no name, another element has no key. Records an event and throws. `rule` is cited for a key
// in the wrong place, as in " [M3.20]".
void xamlCheckKey(xamlStParse& walker, const char* location, std::u16string_view element,
                  bool asResource, std::u16string_view key, bool hasName, const char* rule);

// Number scanners: true when a number begins the text (no white space is skipped); `used` gets the
// units it takes.
bool xamlParseFloat(std::u16string_view text, float& out, size_t& used);
bool xamlParseInt(std::u16string_view text, int32_t& out, size_t& used);
// Without exponent, and with an integer part of 32 bits.
bool xamlParseColorComponent(std::u16string_view text, float& out, size_t& used);
// As many numbers as `out` takes, with commas between them and white space around the commas.
bool xamlParseFloats(std::u16string_view text, std::span<float> out, size_t& used);
bool xamlParseFloatSep(std::u16string_view text, cmnVec2& out, size_t& used);
// 10 to the power n; infinity and 0 at the ends.
float xamlPow10f(int32_t n);
