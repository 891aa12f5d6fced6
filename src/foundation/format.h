#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

// The one formatter of all messages: printf's format language over arguments that carry their own
// type. The conversion letter chooses the notation, the argument's real type the rest:
// - %s, %ls, %hs take narrow (UTF-8) and wide (UTF-16) text alike; a null pointer gives "(null)".
// - %d, %i, %u, %x, %X, %o, %c take integers of any width; %lu and %ld are no wider than %u, %d.
// - %g, %f, %e always write a point, whatever the locale.
// - A number given to %s is written as a number, text given to %d as text.
// Flags, width, precision and "*" work as in printf. An unknown conversion and a missing argument
// are format errors. Narrow results are UTF-8.
class cmnFormatArg {
  public:
    enum class Kind : uint8_t { Integer, Real, Narrow, Wide, Null, Pointer };

    template <class T>
    cmnFormatArg(const T& value) {
        using Plain = std::decay_t<T>;
        if constexpr (std::is_enum_v<Plain>) {
            setInteger(static_cast<std::underlying_type_t<Plain>>(value));
        } else if constexpr (std::is_integral_v<Plain>) {
            setInteger(value);
        } else if constexpr (std::is_floating_point_v<Plain>) {
            kind = Kind::Real;
            real = static_cast<double>(value);
        } else if constexpr (std::is_null_pointer_v<Plain>) {
            kind = Kind::Null;
        } else if constexpr (std::is_convertible_v<const T&, const char*>) {
            const char* text = value;
            if (text)
                setText(Kind::Narrow, text, std::char_traits<char>::length(text));
        } else if constexpr (std::is_convertible_v<const T&, const char16_t*>) {
            const char16_t* text = value;
            if (text)
                setText(Kind::Wide, text, std::char_traits<char16_t>::length(text));
        } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
            const std::string_view text = value;
            setText(Kind::Narrow, text.data(), text.size());
        } else if constexpr (std::is_convertible_v<const T&, std::u16string_view>) {
            const std::u16string_view text = value;
            setText(Kind::Wide, text.data(), text.size());
        } else {
            static_assert(std::is_convertible_v<const T&, const void*>, "cannot be formatted");
            kind = Kind::Pointer;
            pointer = value;
        }
    }

    Kind kind = Kind::Null;
    uint8_t bytes = 0;  // of an integer's type
    union {
        int64_t integer = 0;  // unsigned types keep their 64 bits
        double real;
        const void* pointer;
    };
    size_t length = 0;  // of a text, in units
    bool isSigned = false;

  private:
    template <class T>
    void setInteger(T value) {
        kind = Kind::Integer;
        bytes = sizeof(T);
        isSigned = std::is_signed_v<T>;
        integer = static_cast<int64_t>(value);
    }
    void setText(Kind textKind, const void* text, size_t units) {
        kind = textKind;
        pointer = text;
        length = units;
    }
};

struct cmnFormatArgs {
    const cmnFormatArg* list = nullptr;
    size_t count = 0;
};

// Writes at most `size` units to `out`, the last one a NUL (nothing when size is 0). Returns the
// length of the whole text without the NUL, however much of it found room, or -1 for a format
// error. Allocates nothing.
ptrdiff_t cmnFormatV(char* out, size_t size, std::string_view format, cmnFormatArgs) noexcept;
ptrdiff_t cmnFormatV(char* out, size_t size, std::u16string_view format, cmnFormatArgs) noexcept;
ptrdiff_t cmnFormatV(char16_t* out, size_t size, std::string_view format, cmnFormatArgs) noexcept;
ptrdiff_t cmnFormatV(char16_t* out, size_t size, std::u16string_view format,
                     cmnFormatArgs) noexcept;

template <class Unit, class Format, class... Args>
ptrdiff_t cmnFormat(Unit* out, size_t size, const Format& format, const Args&... args) noexcept {
    const cmnFormatArg list[] = {cmnFormatArg(args)..., cmnFormatArg(nullptr)};
    return cmnFormatV(out, size, format, cmnFormatArgs{list, sizeof...(args)});
}
