#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "bitmap/memory_budget.h"
#include "foundation/text.h"
#include "raster/glyphs/strike.h"
#include "resource_parts/font.h"

// Ends the use of a face: its font's memory may be taken again, unless somebody held it before.
struct pntFontRelease {
    bool wasLocked = false;
    void operator()(const pntFontFace* face) const;
};
using pntFontFaceUse = std::unique_ptr<const pntFontFace, pntFontRelease>;

struct platformFontFile;

// A font part of a job, with the font file as a block of the memory budget.
class pntFont : public xpsFont, public pntMemBlk {
  public:
    // The rasterizer outlives the font. For the rest see xpsFont.
    pntFont(pntFontRip& rip, const char16_t* name, uint32_t kind, opcPackage* package,
            cmnStream* data = nullptr);
    ~pntFont() override;

    // Every font part of a job is one of these.
    static pntFont& of(xpsFont& part) { return static_cast<pntFont&>(part); }

    pntFontRip& rip;
    bool lacksGlyphs = false;  // an event has told that some can't be made

    // Loads the font, if need be, and keeps it in memory while the result lives. Never null:
    // throws, after an event, when there is no such face or it can't be used.
    pntFontFaceUse refFace(uint32_t index);

    // The family name under which the operating system knows a face; installs the font first. Only
    // for a face in use, and when the rasterizer needs it. Empty when the system refuses the font.
    const cmnString& getLogfontName(uint32_t index);

    using xpsFont::load;     // the part; the block's own is lock()
    using xpsFont::release;  // a reference to the part

  protected:
    void discardNow() override;
    void loadNotify() override;
    void unloadNotify() override;
    uint64_t dataSize() override;

  private:
    void enumFaces();
    void rewriteNameTables();

    std::vector<std::unique_ptr<pntFontFace>> faces_;  // those used so far
    std::vector<cmnString> names_;                     // of all faces, once installed
    platformFontFile* installed_ = nullptr;
    uint32_t faceCount_ = 0;  // 0 until counted
};
