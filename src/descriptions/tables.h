// The configuration's tables of names: fonts that the device has in place of the system's, the
// fonts registered for it, and the trays that hold a form.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "config/device_font.h"
#include "foundation/containers.h"
#include "foundation/memory.h"
#include "foundation/text.h"

// Leads from one name to another, compared exactly. Of equal names the one added last is found.
class cfgNameNode : public cmnHashNode<std::u16string_view>, public cmnHeapObject {
  public:
    cfgNameNode(std::u16string_view from, std::u16string_view to) : from_(from), to_(to) {}
    std::u16string_view key() const override { return from_; }
    std::u16string_view target() const noexcept { return to_; }

  private:
    cmnString from_;
    cmnString to_;
};

class cfgNameTable : public cmnHash<cfgNameNode, std::u16string_view> {
  public:
    cfgNameTable() : cmnHash(64) {}
    void add(std::u16string_view from, std::u16string_view to) {
        cmnHash::add(new cfgNameNode(from, to));
    }
    // Empty when there is none.
    std::u16string_view target(std::u16string_view from) const noexcept {
        const cfgNameNode* const found = find(from);
        return found ? found->target() : std::u16string_view();
    }
};

class cfgDevFontNode : public cmnHashNode<const cfgDevFont*>, public cmnHeapObject {
  public:
    explicit cfgDevFontNode(cfgDevFont font) : font_(std::move(font)) {}
    bool matches(const cfgDevFont* wanted) const override { return font_.matches(*wanted); }
    const cfgDevFont* key() const override { return &font_; }

  private:
    cfgDevFont font_;
};

// Fonts stand in the bucket of the middle character of their face name, and are looked for in that
// of the wanted font, also when the face name itself is ignored.
struct cfgDevFontHash {
    static constexpr uint32_t buckets = 64;
    static uint32_t hash(const cfgDevFont* font) noexcept {
        const cmnString& name = font->faceName;
        return name.empty() ? 0 : name[name.length() / 2] & (buckets - 1);
    }
};

class cfgDevFontTable : public cmnHash<cfgDevFontNode, const cfgDevFont*, cfgDevFontHash> {
  public:
    cfgDevFontTable() : cmnHash(cfgDevFontHash::buckets) {}
    void add(cfgDevFont font) { cmnHash::add(new cfgDevFontNode(std::move(font))); }
    const cfgDevFont* match(const cfgDevFont& wanted) const noexcept {
        const cfgDevFontNode* const found = find(&wanted);
        return found ? found->key() : nullptr;
    }
};

// Adds the pairs of a stored list: little-endian UTF-16 texts, each closed by a NUL, in turn the
// system's font and the device's. An empty system font ends the list; a pair that isn't whole is
// left out.
void cfgReadFontSubstitutions(std::span<const uint8_t> list, cfgNameTable& table);

// Adds the forms of a queue's list "FOLDER:TRAY,FORM,FOLDER:TRAY,FORM": form to tray. Pairs without
// a colon are left out.
void cfgReadFormTrays(std::u16string_view list, cfgNameTable& table);
