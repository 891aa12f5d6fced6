// The block of a text always has one unit more than its capacity, for the NUL behind the content.
// Growth is by half of the capacity and at least 256 units, so that appending stays linear.

#include "foundation/text.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "foundation/failure.h"
#include "foundation/memory.h"
#include "foundation/parse.h"
#include "platform/file.h"
#include "platform/utf.h"
#include "platform/uuid.h"

namespace {

// Chosen by the size of the unit, so both instantiations share the growing code and still name
// their own class in the exception.
template <class Unit>
constexpr const char* growLocation = sizeof(Unit) == 2 ? "cmnString::_grow" : "cmnStringA::_grow";
template <class Unit>
constexpr const char* growMessage = sizeof(Unit) == 2
                                        ? "Failed to grow buffer; sz: %u, amt: %u"
                                        : "Failed to increase string size; sz: %u, amt: %u";

// Content beyond it could not be counted in 32 bits with its NUL and the growth to come.
constexpr uint64_t largestCapacity = INT32_MAX;

template <class Unit>
bool equalNoCase(std::basic_string_view<Unit> a, std::basic_string_view<Unit> b) noexcept {
    // With both ends given, std::equal answers false for texts of different length and does not
    // read past the shorter one.
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](Unit left, Unit right) { return cmnLower(left) == cmnLower(right); });
}

template <class Unit>
std::basic_string_view<Unit> trim(std::basic_string_view<Unit> text) noexcept {
    while (!text.empty() && cmnIsSpace(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && cmnIsSpace(text.back()))
        text.remove_suffix(1);
    return text;
}

template <class Unit>
Unit* duplicate(const Unit* text) noexcept {
    if (!text)
        return nullptr;
    // The + 1 counts the NUL, which is copied along with the text.
    const size_t units = std::char_traits<Unit>::length(text) + 1;
    Unit* copy = cmnAllocArray<Unit>(units);
    return copy ? static_cast<Unit*>(std::memcpy(copy, text, units * sizeof(Unit))) : nullptr;
}

}  // namespace

template <class Unit>
cmnText<Unit>::cmnText(const cmnText& other) {
    append(other.view());
}

template <class Unit>
cmnText<Unit>::cmnText(cmnText&& other) noexcept
    : begin_(other.begin_), length_(other.length_), capacity_(other.capacity_) {
    // The source stays usable as an empty text without a block; its destructor must not free the
    // block that moved.
    other.begin_ = nullptr;
    other.length_ = other.capacity_ = 0;
}

template <class Unit>
cmnText<Unit>& cmnText<Unit>::operator=(const cmnText& other) {
    // Assigning a text to itself would otherwise clear it before the append reads it.
    if (this != &other) {
        // Memory is obtained before the old content is cleared, so a failure leaves this text as
        // it was. With length 3, capacity 5 and 10 units to take, reserve(7) finds room for 2,
        // grows by 5 and ends at a capacity of exactly 10.
        if (other.length_ > capacity_)
            reserve(other.length_ - length_);
        clear();
        append(other.view());
    }
    return *this;
}

template <class Unit>
cmnText<Unit>& cmnText<Unit>::operator=(cmnText&& other) noexcept {
    // The old block goes to the other text, which frees it in its destructor or reuses it.
    std::swap(begin_, other.begin_);
    std::swap(length_, other.length_);
    std::swap(capacity_, other.capacity_);
    return *this;
}

template <class Unit>
cmnText<Unit>::~cmnText() {
    ImxMemFree(begin_);
}

template <class Unit>
void cmnText<Unit>::truncate(uint32_t length) noexcept {
    // Also covers a text without a block: its length is 0, so the write through the null begin_ is
    // not reached.
    if (length >= length_)
        return;
    length_ = length;
    begin_[length] = 0;
}

template <class Unit>
void cmnText<Unit>::_grow(uint32_t n) {
    // Added in 64 bits, so the sum cannot wrap round and pass the check below.
    const uint64_t wanted = uint64_t{capacity_} + n;
    if (wanted > largestCapacity)
        throw cmnException(growLocation<Unit>, growMessage<Unit>, capacity_, n);
    void* const block = ImxMemRealloc(begin_, (wanted + 1) * sizeof(Unit));
    if (!block)
        throw std::bad_alloc();
    // Members change only after the allocation has succeeded; until then the old block and its
    // content remain valid.
    begin_ = static_cast<Unit*>(block);
    // A first block comes without a NUL, so one is written even though the length is still 0.
    begin_[length_] = 0;
    capacity_ = static_cast<uint32_t>(wanted);
}

template <class Unit>
void cmnText<Unit>::reserve(uint32_t n) {
    // Only the missing part is requested: with length 4 and capacity 10, reserve(8) grows by 2.
    const uint32_t room = capacity_ - length_;
    if (n > room)
        _grow(n - room);
}

template <class Unit>
void cmnText<Unit>::appendChar(Unit c) {
    if (length_ == capacity_)
        _grow(std::max(capacity_ / 2, 256u));
    begin_[length_] = c;
    begin_[++length_] = 0;
}

template <class Unit>
void cmnText<Unit>::append(const Unit* text, uint32_t n) {
    // Nothing to add must leave at once: there may be no block yet to hold the NUL written at the
    // end.
    if (!n)
        return;
    // With length 8 and capacity 10, five more units lack room for 3, but the capacity rises by
    // 256 to 266. A first append of 5 units gets a capacity of exactly 5.
    const uint32_t room = capacity_ - length_;
    if (n > room) {
        // The text may be part of this one.
        const bool inside = text >= begin_ && text < begin_ + length_;
        // Growing may move the block, so a source inside it is remembered by its offset and found
        // again afterwards.
        const size_t offset = inside ? text - begin_ : 0;
        // A text's first block fits it exactly: most are never appended to.
        _grow(capacity_ ? std::max({n - room, capacity_ / 2, 256u}) : n);
        if (inside)
            text = begin_ + offset;
    }
    std::memmove(begin_ + length_, text, size_t{n} * sizeof(Unit));
    length_ += n;
    begin_[length_] = 0;
}

template <class Unit>
void cmnText<Unit>::append(View text) {
    // Checked before the size is cut to 32 bits; otherwise 2^32 + 1 units would be appended as 1.
    if (text.size() > largestCapacity)
        throw cmnException(growLocation<Unit>, growMessage<Unit>, capacity_, text.size());
    append(text.data(), static_cast<uint32_t>(text.size()));
}

template <class Unit>
void cmnText<Unit>::appendInt(int32_t value) {
    // The longest number, -2147483648, needs 11 units. The writer returns the end of its digits,
    // which gives the length.
    Unit text[32];
    append(text, static_cast<uint32_t>(writeI32(text, value) - text));
}

template <class Unit>
void cmnText<Unit>::appendUnsigned(uint32_t value) {
    Unit text[32];
    append(text, static_cast<uint32_t>(writeU32(text, value) - text));
}

template <class Unit>
void cmnText<Unit>::appendFloat(float narrow) {
    const double value = narrow;
    const double magnitude = std::fabs(value);
    // Six places hold too little of a small number: a page may enlarge it by a transform.
    if (!(value <= 2147483647.0 && value >= -2147483648.0) || (value != 0 && magnitude < 0.1)) {
        appendFormat("%g", value);
        return;
    }
    // Half of the sixth place is added before the split, so that rounding can carry into the whole
    // part: 0.9999998 becomes 1.0000003 and is written as "1".
    const double rounded = magnitude + 5e-7;
    const double whole = std::floor(rounded);
    const double fraction = rounded - whole;
    // The digits come from the magnitude, so the sign is written separately.
    if (value < 0)
        appendChar('-');
    appendUnsigned(static_cast<uint32_t>(whole));
    if (!(fraction > 1e-6))
        return;
    Unit digits[32];
    // The leading 1 keeps the zeros behind the point.
    const Unit* end = writeU32(digits, static_cast<uint32_t>((fraction + 1) * 1e6));
    // Ends at the leading 1 at the latest. For 12.34 the digits are 1340000, cut to 134; the 1
    // then becomes the point, which gives ".34" behind the "12".
    while (end[-1] == '0')
        --end;
    // Only the leading 1 is left, so there are no decimals and no point is written.
    if (end - digits < 2)
        return;
    digits[0] = '.';
    append(digits, static_cast<uint32_t>(end - digits));
}

template <class Unit>
void cmnText<Unit>::appendPoint(float x, float y) {
    appendFloat(x);
    appendChar(',');
    appendFloat(y);
}

namespace {
// Formats straight into the free room behind the content. If that is too small, the length the
// formatter asked for sets the growth and the loop formats again. begin and length refer to the
// text's own members, so they show the new block after _grow. For 300 characters into an empty
// text, the first pass only measures and the second writes.
template <class Unit, class Format>
bool appendFormatted(cmnText<Unit>& text, Unit*& begin, uint32_t& length,
                     std::basic_string_view<Format> format, cmnFormatArgs args) {
    for (;;) {
        const uint32_t room = text.capacity() - length;
        // Without a block there is no room for the NUL either.
        const ptrdiff_t wanted =
            cmnFormatV(begin ? begin + length : nullptr, begin ? room + 1 : 0, format, args);
        if (wanted >= 0 && wanted <= static_cast<ptrdiff_t>(room)) {
            length += static_cast<uint32_t>(wanted);
            return true;
        }
        // An attempt that failed or was cut short has overwritten the NUL. It is restored before
        // returning, and before _grow, which may throw.
        if (begin)
            begin[length] = 0;
        if (wanted < 0)
            return false;
        const uint64_t missing = static_cast<uint64_t>(wanted) - room;
        // Capped rather than cast directly: a huge length cut to 32 bits could look small, while
        // UINT32_MAX makes _grow throw.
        text._grow(static_cast<uint32_t>(
            std::min(std::max({missing, uint64_t{text.capacity()} / 2, uint64_t{256}}),
                     uint64_t{UINT32_MAX})));
    }
}
}  // namespace

template <class Unit>
bool cmnText<Unit>::appendFormatV(std::string_view format, cmnFormatArgs args) {
    return appendFormatted(*this, begin_, length_, format, args);
}

template <class Unit>
bool cmnText<Unit>::appendFormatV(std::u16string_view format, cmnFormatArgs args) {
    return appendFormatted(*this, begin_, length_, format, args);
}

// The member bodies are in this file and the header declares both instantiations extern, so a
// further unit type needs a line here.
template class cmnText<char>;
template class cmnText<char16_t>;

void cmnString::appendUtf8(std::string_view text) {
    const char* end = text.data() + text.size();
    // The loop has no step of its own: decoding moves `at` past the character. One beyond U+FFFF
    // arrives as two units.
    for (const char* at = text.data(); at < end;)
        platformEncodeCharacter<char16_t>(platformDecodeCharacter(at, end),
                                          [this](char16_t unit) { appendChar(unit); });
}

cmnStringA::cmnStringA(std::u16string_view text) {
    // U+20AC is reduced to the byte AC here.
    for (const char16_t unit : text)
        appendChar(static_cast<char>(unit));
}

cmnStringA::cmnStringA(const char16_t* text)
    : cmnStringA(text ? std::u16string_view(text) : std::u16string_view()) {}

void cmnStringA::appendUtf8(std::u16string_view text) {
    const char16_t* end = text.data() + text.size();
    for (const char16_t* at = text.data(); at < end;)
        platformEncodeCharacter<char>(platformDecodeCharacter(at, end),
                                      [this](char byte) { appendChar(byte); });
}

char16_t* cmnWcsDup(const char16_t* text) noexcept {
    return duplicate(text);
}
char* cmnStrDup(const char* text) noexcept {
    return duplicate(text);
}

bool cmnEqualNoCase(std::string_view a, std::string_view b) noexcept {
    return equalNoCase(a, b);
}
bool cmnEqualNoCase(std::u16string_view a, std::u16string_view b) noexcept {
    return equalNoCase(a, b);
}

std::string_view cmnTrim(std::string_view text) noexcept {
    return trim(text);
}
std::u16string_view cmnTrim(std::u16string_view text) noexcept {
    return trim(text);
}

char16_t* cmnWcsTrim(char16_t* text) noexcept {
    const std::u16string_view kept = trim(std::u16string_view(text));
    // Points into the caller's buffer, perhaps behind its start, so an owner must keep the
    // original pointer for freeing. For a blank text it is the position of the old NUL.
    char16_t* first = text + (kept.data() - text);
    first[kept.size()] = 0;
    return first;
}

// The folder's string may throw, which must not leave a noexcept function; the handler turns it
// into an error code.
uint32_t cmnTempFileName(char16_t* buffer, const char16_t* prefix) noexcept try {
    constexpr size_t room = 260;
    constexpr uint32_t insufficientBuffer = 122;
    std::u16string folder;
    if (const platformError error = platformTemporaryFolder(folder)) {
        cmnFormat(buffer, room, "%ls", folder);
        return error;
    }
    const std::u16string_view name = prefix ? prefix : u"";
    do {
        const GUID id = platformUuidCreate();
        const uint8_t* rest = id.Data4;
        const ptrdiff_t length =
            cmnFormat(buffer, room, "%ls%ls%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X.tmp",
                      folder, name, id.Data1, id.Data2, id.Data3, rest[0], rest[1], rest[2],
                      rest[3], rest[4], rest[5], rest[6], rest[7]);
        // The length does not count the NUL, so 259 is the longest name that fits.
        if (length < 0 || static_cast<size_t>(length) >= room)
            return insufficientBuffer;
    } while (platformFileExists(buffer));
    return 0;
} catch (const std::exception&) {
    return ERROR_NOT_ENOUGH_MEMORY;
}
