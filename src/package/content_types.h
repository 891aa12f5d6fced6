#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "package/part.h"

// The part "/[Content_Types].xml": says for each part, by its name or its extension, what kind of
// content it holds. Reads itself when it is asked, as far as needed. Names and extensions are
// compared without regard to ASCII case.
class opcContentTypes : public opcPart {
  public:
    explicit opcContentTypes(opcPackage* package);
    ~opcContentTypes() override;

    // The kind (an opcPartKind up to opcKindUnknown) of a part; false when the package says nothing
    // about it, or when the part of content types is damaged (after an event). `text` gets the
    // content type as the package writes it, valid as long as the package.
    bool find(std::u16string_view partName, uint32_t& kind, std::u16string_view* text = nullptr);

    // False, after an event, when there is an entry for the name or extension already.
    bool addOverride(std::u16string_view type, std::u16string_view partName);
    bool addDefault(std::u16string_view type, std::u16string_view extension);
    bool addOverride(uint32_t kind, std::u16string_view partName) {
        return addOverride(textOf(kind), partName);
    }
    bool addDefault(uint32_t kind, std::u16string_view extension) {
        return addDefault(textOf(kind), extension);
    }
    // The customary extensions of an XPS package.
    bool addDefaults();

    // Reads the next piece of the part; true at once when it has been read to its end.
    bool load() override { return digest(); }
    bool digest();
    bool write(opcPackage& output) override;

    // The kind that a content type's text names; opcKindUnknown for one outside the list.
    static uint32_t kindOf(std::u16string_view contentType);
    // That of any bytes for a kind without one of its own.
    static const char16_t* textOf(uint32_t kind);

  private:
    class Reading;
    struct LessNoCase {
        using is_transparent = void;
        bool operator()(std::u16string_view a, std::u16string_view b) const noexcept;
    };
    struct Type {
        explicit Type(std::u16string_view text) : kind(kindOf(text)), text(text) {}
        uint32_t kind;
        std::u16string text;
    };
    using Map = std::map<std::u16string, Type, LessNoCase>;

    Map overrides_;
    Map defaults_;
    std::unique_ptr<Reading> reading_;  // an unfinished read
    bool failed_ = false;
};
