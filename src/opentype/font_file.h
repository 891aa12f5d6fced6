#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "foundation/memory.h"
#include "foundation/rect.h"
#include "foundation/text.h"
#include "opentype/cff.h"
#include "opentype/table.h"
#include "platform/code_page.h"

class cmnStream;

// How a font calls itself.
struct cmnFaceInfo {
    cmnString family;
    cmnString postScriptName;
    bool bold = false;
    bool italic = false;
    std::string_view encoding;  // of its character map; may be empty
};

// Reads one face of a TrueType or OpenType font file, or of a collection, held whole in memory.
//
// Opening checks what documents must keep to, and throws after an event that begins with `uri`;
// where the reader can do without, the event is all.
// Afterwards nothing fails but where it is said: what a damaged font lacks reads as 0.
class cmnOtf : public cmnHeapObject {
  public:
    // The data outlives the reader.
    cmnOtf(std::u16string_view uri, const uint8_t* data, uint64_t size, uint32_t faceIndex = 0);
    // Reads the whole stream, from its beginning, and keeps its bytes. Null throws, too.
    cmnOtf(std::u16string_view uri, cmnStream* file, uint32_t faceIndex = 0);
    cmnOtf(const cmnOtf&) = delete;
    cmnOtf& operator=(const cmnOtf&) = delete;
    ~cmnOtf();

    uint32_t faceIndex() const { return faceIndex_; }
    bool isCollection() const { return collection_; }
    bool hasTrueTypeOutlines() const { return trueType_; }  // otherwise CFF
    // One of the fonts that draw some contours the wrong way round.
    bool mayTurnContours() const { return mayTurnContours_; }
    float unitsPerEm() const { return unitsPerEm_; }  // never 0
    uint32_t glyphCount() const { return glyphCount_; }

    // The glyph for a character, 0 when there is none. With `retry`, symbol fonts are also asked
    // for the code at which they keep the character.
    uint16_t charToGlyph(char32_t c, bool retry = true) const;
    // The glyph's record in 'glyf'; empty for glyphs without an outline, and in CFF fonts. Throws,
    // after an event, for an index from glyphCount() on.
    otfTable glyphGet(uint32_t glyph) const;
    // Whether there is an outline to draw; false beyond glyphCount().
    bool hasGlyph(uint32_t glyph) const;
    // Counts, as work of the page, what drawing the glyph reads, with its components and
    // subroutines. False when these go on longer than in any font, lie deeper within each other,
    // or calculate: it could take the system's font library seconds.
    bool chargeOutline(uint32_t glyph, uint32_t depth = 0) const;

    // Metrics in font units. Sideways: for glyphs lying on their side in horizontal lines, as
    // vertical text is set in a turned run. From the pen to the glyph's origin:
    float originX(uint32_t glyph, bool sideways, bool rightToLeft) const;
    float originY(uint32_t glyph, bool sideways) const;
    // From one pen position to the next; negative for horizontal text that runs to the left.
    float advance(uint32_t glyph, bool sideways, bool rightToLeft) const;

    // Boxes in em units, y upwards: x0 left, y0 top, x1 right, y1 bottom. A glyph without a box of
    // its own answers the font's.
    cmnRect glyphBox(uint32_t glyph) const;
    cmnRect fontBox() const;

    static constexpr uint32_t anyOf = 0x1111;
    // Adds the names of that kind to the list, false when there are none.
    using Names = std::vector<cmnString, cmnAllocator<cmnString>>;
    bool getName(Names& list, uint32_t nameId, uint32_t platform = anyOf, uint32_t encoding = anyOf,
                 uint32_t language = anyOf) const;
    cmnFaceInfo getFaceInfo() const;

    // How many characters of the text to put into a line of the width, at an em of that size: all
    // when they fit, else up to the last white space that fits, 0 when there is none.
    uint32_t textFit(std::u16string_view text, float width, float size) const;

  private:
    void initializeObject(std::u16string_view uri, uint32_t faceIndex);
    void initializeTables(std::u16string_view uri, otfTable directory);
    void openCharacterMap(std::u16string_view uri);
    void checkVersions(std::u16string_view uri) const;
    bool hasName(uint32_t nameId, uint32_t language, std::u16string_view part) const;

    uint32_t lookup(uint32_t code) const;
    uint64_t outlineOffset(uint32_t glyph) const;
    uint32_t advanceWidth(uint32_t glyph) const;
    int32_t verticalOrigin(uint32_t glyph) const;
    int32_t typographic(uint64_t os2Offset, uint64_t hheaOffset) const;

    cmnBlock<uint8_t[]> ownData_;
    otfTable file_;
    otfTable cmap_, head_, hhea_, hmtx_, maxp_, name_, os2_, post_;
    otfTable loca_, glyf_, cffTable_, eblc_;
    otfTable vhea_, vmtx_, vorg_;
    otfTable map_;                                      // the subtable of 'cmap' in use
    mutable std::optional<platformCodePage> codePage_;  // none for maps of Unicode
    std::unique_ptr<cmnCFF> cff_;

    uint32_t faceIndex_ = 0;
    uint32_t glyphCount_ = 0;
    float unitsPerEm_ = 0;
    uint16_t mapPlatform_ = 0;
    uint16_t mapEncoding_ = 0;
    bool collection_ = false;
    bool trueType_ = false;
    bool longLoca_ = false;
    bool mayTurnContours_ = false;
};

// The name of the encoding of a character set, as printer descriptions number them; empty for
// unknown ones.
std::string_view cmnCharsetEncodingName(uint32_t characterSet);
