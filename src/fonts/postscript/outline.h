#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"

struct FzenContext;
struct FzenPsHints;
struct FzenPsTransform;

// The glyph being made. A charstring interpreter records it in font units, with its hints where
// they change; then the glyph's box is known, and fzenPsEndGlyph moves everything to device units.

struct FzenPsStem {
    std::int32_t low, high;
    bool isVertical;
};

struct FzenPsOutline {
    // One block of the font budget.
    FzenPoint* points;
    std::uint8_t* codes;  // FzenSegment, and until the end of the glyph others, too
    std::uint32_t room;   // for as many points, and as many codes
    std::uint32_t pointCount, codeCount;

    std::uint32_t contours;
    FzenBox box;  // of all points, control points included
    FzenPoint start;
    bool isOpen;
    bool isMoved;  // the opening move is not recorded yet: moves without segments leave nothing
};

// Recording, in font units. All but the move fail with fzenPsErrorOutlineFull, the segments without
// a contour with fzenPsErrorNoContour.
void fzenPsBeginGlyph(FzenContext& context, FzenPsOutline& outline);
void fzenPsMoveTo(FzenPsOutline& outline, FzenPoint p);
void fzenPsLineTo(FzenContext& context, FzenPsOutline& outline, FzenPoint p);
void fzenPsCurveTo(FzenContext& context, FzenPsOutline& outline, const FzenPoint (&p)[3]);
// Two curves that become a line where their joint is less deep than `height`, in hundredths of a
// pixel, asks for.
void fzenPsFlexTo(FzenContext& context, FzenPsOutline& outline, const FzenPoint (&p)[6],
                  std::int32_t height);
void fzenPsCloseContour(FzenContext& context, FzenPsOutline& outline);
// From here on these stems hint the points, and no others.
void fzenPsSetStems(FzenContext& context, FzenPsOutline& outline, const FzenPsStem* stems,
                    std::int32_t count);
// From here on this stem, too; or these three, if they are the first of their direction and are to
// keep equal widths and distances.
void fzenPsAddStem(FzenContext& context, FzenPsOutline& outline, const FzenPsStem& stem);
void fzenPsAddStem3(FzenContext& context, FzenPsOutline& outline, const FzenPsStem (&stems)[3]);

// Moves the outline and its box to device units.
void fzenPsEndGlyph(FzenContext& context, FzenPsOutline& outline, FzenPsHints& hints,
                    const FzenPsTransform& transform);

void fzenPsOutlineFree(FzenContext& context, FzenPsOutline& outline);
