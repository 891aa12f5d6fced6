// Attribute lists, and schemas that check a list and convert its values into a record.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "foundation/memory.h"
#include "foundation/xml_names.h"

class xmlReader;

struct xmlAttribute_t : xmlName_t {
    std::u16string_view value;  // references expanded; followed by a NUL
};

// The attributes of one element, in document order. A list that a reader hands out borrows all its
// texts and is valid during the callback; a copy of a list owns them.
class xmlAttributes {
  public:
    explicit xmlAttributes(uint32_t room = 32);
    xmlAttributes(const xmlAttributes& other);
    xmlAttributes& operator=(const xmlAttributes&) = delete;

    uint32_t count() const noexcept { return static_cast<uint32_t>(entries_.size()); }
    bool empty() const noexcept { return entries_.empty(); }
    const xmlAttribute_t& operator[](uint32_t i) const noexcept { return entries_[i]; }
    const xmlAttribute_t* begin() const noexcept { return entries_.data(); }
    const xmlAttribute_t* end() const noexcept { return entries_.data() + entries_.size(); }

    // The name is borrowed, the value copied when asked to; what is borrowed must outlive the
    // list. The reference is valid until the next add.
    const xmlAttribute_t& add(std::u16string_view name, const xmlNamespace* ns,
                              std::u16string_view value, bool copyValue = false);

    // The first one of that name, case-sensitive; null when there is none. Attributes without a
    // prefix are in no namespace, whatever the default namespace is.
    const xmlAttribute_t* find(std::u16string_view local,
                               uint32_t namespaceId = xmlNsNone) const noexcept;

    void clear() noexcept;

  private:
    std::u16string_view keep(std::u16string_view text);

    std::vector<xmlAttribute_t, cmnAllocator<xmlAttribute_t>> entries_;
    std::vector<cmnBlock<char16_t[]>, cmnAllocator<cmnBlock<char16_t[]>>> owned_;
};

enum xmlAttributeFlags : uint8_t {
    xmlIgnored = 1,   // accepted any number of times, not looked at, never seen
    xmlRequired = 2,  // the element fails without it
};

// One attribute that an element may have. Make rows with xmlRow.
struct xmlAttributeRow {
    std::u16string_view name;
    uint32_t namespaceId;
    uint8_t flags;
    // Converts the value into a field of the record. Null: the attribute is only marked as seen.
    void (*store)(const xmlReader& reader, std::u16string_view value, void* record, void* context);
};

namespace xmlDetail {
template <class Member>
struct MemberOf;
template <class Record, class Field>
struct MemberOf<Field Record::*> {
    using Type = Record;
};
}  // namespace xmlDetail

// A row that converts into Record::Field:
//   xmlRow<&Relationship::target, convertUri>(u"Target", xmlNsNone, xmlRequired)
// The converter is void(const xmlReader&, std::u16string_view value, Field&, void* context). It
// throws when it cannot convert; a cmnException must have recorded its own event.
template <auto Field, auto Convert>
constexpr xmlAttributeRow xmlRow(std::u16string_view name, uint32_t namespaceId = xmlNsNone,
                                 uint8_t flags = 0) {
    using Record = typename xmlDetail::MemberOf<decltype(Field)>::Type;
    return {name, namespaceId, flags,
            [](const xmlReader& reader, std::u16string_view value, void* record, void* context) {
                Convert(reader, value, static_cast<Record*>(record)->*Field, context);
            }};
}
// A row without conversion.
constexpr xmlAttributeRow xmlRow(std::u16string_view name, uint32_t namespaceId = xmlNsNone,
                                 uint8_t flags = 0) {
    return {name, namespaceId, flags, nullptr};
}

// The attributes of one kind of element: up to 32 rows, static data. A row's position is its bit
// in the masks.
class xmlAttributesDef_t {
  public:
    template <size_t Count>
    constexpr xmlAttributesDef_t(const xmlAttributeRow (&rows)[Count])
        : rows_(rows), count_(Count) {
        static_assert(Count <= 32);
    }

    // Checks the list against the rows and converts the values into the record, which must be of
    // the type that the rows were made for. False, with an event that names the reader's document
    // and line, at the first unexpected, duplicate or unconvertible attribute, or when a required
    // one is missing: then seen gets the missing bits, else those of the attributes seen.
    bool parse(const xmlReader& reader, const xmlAttributes& attributes, void* record,
               uint32_t* seen = nullptr, void* context = nullptr) const;

  private:
    const xmlAttributeRow* rows_;
    uint32_t count_;
};
