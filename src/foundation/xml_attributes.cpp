#include "foundation/xml_attributes.h"

#include <cstring>

#include "foundation/attempt.h"
#include "foundation/xml_reader.h"

xmlAttributes::xmlAttributes(uint32_t room) {
    entries_.reserve(room);
}

xmlAttributes::xmlAttributes(const xmlAttributes& other) : xmlAttributes(other.count()) {
    for (const xmlAttribute_t& entry : other) {
        add(keep(entry.text), entry.ns, entry.value, true);
    }
}

// An own copy of the text, with a NUL behind it.
std::u16string_view xmlAttributes::keep(std::u16string_view text) {
    cmnBlock<char16_t[]> copy(cmnAllocArray<char16_t>(text.size() + 1));
    if (!copy)
        throw std::bad_alloc();
    if (!text.empty())
        std::memcpy(copy.get(), text.data(), text.size() * sizeof(char16_t));
    copy[text.size()] = 0;
    owned_.push_back(std::move(copy));
    return {owned_.back().get(), text.size()};
}

const xmlAttribute_t& xmlAttributes::add(std::u16string_view name, const xmlNamespace* ns,
                                         std::u16string_view value, bool copyValue) {
    return entries_.emplace_back(xmlAttribute_t{{name, ns}, copyValue ? keep(value) : value});
}

const xmlAttribute_t* xmlAttributes::find(std::u16string_view local,
                                          uint32_t namespaceId) const noexcept {
    for (const xmlAttribute_t& entry : *this) {
        if (entry.is(namespaceId, local))
            return &entry;
    }
    return nullptr;
}

void xmlAttributes::clear() noexcept {
    entries_.clear();
    owned_.clear();
}

namespace {

template <class... Args>
void record(std::string_view format, const xmlReader& reader, const Args&... args) {
    cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, "xmlAttributesDef_t::parse", format,
                     reader.name(), reader.line(), args...);
}

bool parseAll(const xmlAttributeRow* rows, uint32_t count, const xmlReader& reader,
              const xmlAttributes& attributes, void* destination, uint32_t& seen, void* context) {
    for (const xmlAttribute_t& attribute : attributes) {
        uint32_t i = 0;
        while (i < count && !attribute.is(rows[i].namespaceId, rows[i].name))
            ++i;
        if (i == count) {
            record("%ls[%u]: Unexpected attribute; nm: %ls, ns: %ls", reader,
                   xmlExcerpt(attribute.text), xmlExcerpt(attribute.nsUri()));
            return false;
        }
        if (rows[i].flags & xmlIgnored)
            continue;
        const uint32_t bit = 1u << i;
        if (seen & bit) {
            record("%ls[%u]: Duplicate attribute; nm: %ls", reader, xmlExcerpt(attribute.text));
            return false;
        }
        try {
            if (rows[i].store)
                rows[i].store(reader, attribute.value, destination, context);
        } catch (const cmnException&) {  // has recorded its own event
            return false;
        } catch (const std::exception& failure) {
            cmnPassOn(failure);
            record("%ls[%u]: Attribute parse failed; nm: %ls", reader, xmlExcerpt(attribute.text));
            return false;
        }
        seen |= bit;
    }
    for (uint32_t i = 0; i < count; ++i) {
        if (rows[i].flags & xmlRequired && !(seen & 1u << i)) {
            record("%ls[%u]: Required attribute missing; nm: %ls", reader, rows[i].name);
            uint32_t missing = 0;
            for (; i < count; ++i)
                missing |= rows[i].flags & xmlRequired ? ~seen & 1u << i : 0;
            seen = missing;
            return false;
        }
    }
    return true;
}

}  // namespace

bool xmlAttributesDef_t::parse(const xmlReader& reader, const xmlAttributes& attributes,
                               void* record, uint32_t* seen, void* context) const {
    uint32_t own = 0;
    const bool result = parseAll(rows_, count_, reader, attributes, record, own, context);
    if (seen)
        *seen = own;
    return result;
}
