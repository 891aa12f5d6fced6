#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "foundation/format.h"
#include "platform/path.h"  // platformWide and platformNarrow convert standard strings

// Growable text in one block of the allocation front. The length never counts a terminating NUL;
// one always stands behind the content, so that c_str() is free. Whatever needs memory and gets
// none throws std::bad_alloc and leaves the text as it was.
template <class Unit>
class cmnText {
  public:
    using View = std::basic_string_view<Unit>;

    cmnText() noexcept = default;
    cmnText(const cmnText& other);
    cmnText(cmnText&& other) noexcept;
    cmnText& operator=(const cmnText& other);
    cmnText& operator=(cmnText&& other) noexcept;
    ~cmnText();

    const Unit* c_str() const noexcept { return begin_ ? begin_ : &nul; }
    const Unit* data() const noexcept { return c_str(); }
    const Unit* begin() const noexcept { return c_str(); }
    const Unit* end() const noexcept { return c_str() + length_; }
    uint32_t length() const noexcept { return length_; }
    uint32_t size() const noexcept { return length_; }
    bool empty() const noexcept { return length_ == 0; }
    uint32_t capacity() const noexcept { return capacity_; }
    Unit& operator[](uint32_t i) noexcept { return begin_[i]; }
    Unit operator[](uint32_t i) const noexcept { return begin_[i]; }
    View view() const noexcept { return View(c_str(), length_); }
    operator View() const noexcept { return view(); }

    void clear() noexcept { truncate(0); }
    void truncate(uint32_t length) noexcept;

    // Room for `n` units more than the capacity.
    void _grow(uint32_t n);
    // Room for `n` units behind the content.
    void reserve(uint32_t n);

    void appendChar(Unit c);
    void append(const Unit* text, uint32_t n);
    void append(View text);
    // Decimal text of a number: "-3"; "12.34" with at most six places and no trailing zeros, below
    // 0.1 with six digits.
    void appendInt(int32_t value);
    void appendUnsigned(uint32_t value);
    void appendFloat(float value);
    // "x,y", both as appendFloat writes them.
    void appendPoint(float x, float y);

    // Appends as cmnFormat writes; a format error ends the append with nothing added and false.
    template <class Format, class... Args>
    bool appendFormat(const Format& format, const Args&... args) {
        const cmnFormatArg list[] = {cmnFormatArg(args)..., cmnFormatArg(nullptr)};
        return appendFormatV(format, cmnFormatArgs{list, sizeof...(args)});
    }
    bool appendFormatV(std::string_view format, cmnFormatArgs args);
    bool appendFormatV(std::u16string_view format, cmnFormatArgs args);

    bool equals(View other) const noexcept { return view() == other; }
    friend bool operator==(const cmnText& a, const cmnText& b) noexcept {
        return a.view() == b.view();
    }
    friend bool operator==(const cmnText& a, View b) noexcept { return a.view() == b; }
    friend bool operator==(const cmnText& a, const Unit* b) noexcept { return a.view() == b; }
    friend bool operator<(const cmnText& a, const cmnText& b) noexcept {
        return a.view() < b.view();
    }

  protected:
    static constexpr Unit nul = 0;

    Unit* begin_ = nullptr;
    uint32_t length_ = 0;
    uint32_t capacity_ = 0;  // units that fit, without the NUL
};

extern template class cmnText<char>;
extern template class cmnText<char16_t>;

// UTF-16 text.
class cmnString : public cmnText<char16_t> {
  public:
    cmnString() noexcept = default;
    cmnString(std::u16string_view text) { append(text); }
    cmnString(const char16_t* text) { append(text ? View(text) : View()); }
    cmnString(const std::u16string& text) { append(View(text)); }
    // From UTF-8.
    explicit cmnString(std::string_view text) { appendUtf8(text); }
    explicit cmnString(const char* text) { appendUtf8(text ? text : ""); }

    // Appends a C string; null appends nothing.
    void appendMulti(const char16_t* text) { append(text ? View(text) : View()); }
    void appendUtf8(std::string_view text);
};

// 8-bit text: bytes as they come, UTF-8 where the text is ours.
class cmnStringA : public cmnText<char> {
  public:
    cmnStringA() noexcept = default;
    cmnStringA(std::string_view text) { append(text); }
    cmnStringA(const char* text) { append(text ? View(text) : View()); }
    cmnStringA(const std::string& text) { append(View(text)); }
    // Keeps the low byte of each unit; appendUtf8 is the conversion that loses nothing.
    explicit cmnStringA(std::u16string_view text);
    explicit cmnStringA(const char16_t* text);

    void appendByte(uint8_t b) { appendChar(static_cast<char>(b)); }
    // Appends wide text as UTF-8.
    void appendUtf8(std::u16string_view text);
};

// Copies of C strings in blocks of the allocation front; null for null and when memory runs out.
char16_t* cmnWcsDup(const char16_t* text) noexcept;
char* cmnStrDup(const char* text) noexcept;

// Case is folded for ASCII letters only, by the same rule in comparison and hash.
constexpr char cmnLower(char c) noexcept {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
constexpr char16_t cmnLower(char16_t c) noexcept {
    return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c + 32) : c;
}
bool cmnEqualNoCase(std::string_view a, std::string_view b) noexcept;
bool cmnEqualNoCase(std::u16string_view a, std::u16string_view b) noexcept;

// White space of all formats: characters 9 to 13 and 32.
constexpr bool cmnIsSpace(char32_t c) noexcept {
    return c == 32 || (c >= 9 && c <= 13);
}
std::string_view cmnTrim(std::string_view text) noexcept;
std::u16string_view cmnTrim(std::u16string_view text) noexcept;
// Trims in place: a NUL after the last character kept; returns the first one.
char16_t* cmnWcsTrim(char16_t* text) noexcept;

// The path of a new temporary file, of which no file exists yet, in a buffer of 260 units:
// directory, prefix (may be null), a new identifier, ".tmp". Returns 0 or a Windows error code.
// Whoever creates the file creates it exclusively and asks for another name when it exists.
uint32_t cmnTempFileName(char16_t* buffer, const char16_t* prefix) noexcept;
