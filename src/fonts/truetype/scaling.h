#pragma once

#include <cstdint>

struct FzenContext;
struct FzenTtFont;

// 16.16; x' = xx x + yx y, y' = xy x + yy y.
struct FzenTtMatrix {
    std::int32_t xx, xy, yx, yy;

    bool operator==(const FzenTtMatrix&) const = default;

    bool isMirrored() const { return double(xx) * yy - double(yx) * xy < 0; }
};

constexpr FzenTtMatrix fzenTtIdentity{0x10000, 0, 0, 0x10000};

// First `a`, then `b`.
FzenTtMatrix fzenTtMatrixConcat(const FzenTtMatrix& a, const FzenTtMatrix& b);

// Glyphs are fitted to the grid upright, at the size that they will have on each axis: this is the
// space of hinting. What the device matrix does beyond that follows afterwards.
struct FzenTtSpace {
    bool uniform;  // the matrix is the identity
    bool rotated, stretched;
    std::int32_t stretchX, stretchY;  // 16.16, relative to the font's scale

    static FzenTtSpace of(const FzenTtMatrix& matrix);
};

constexpr FzenTtSpace fzenTtUpright{true, false, false, 0x10000, 0x10000};

// The matrix that takes points of the space `from` through `matrix` into the space `to`.
FzenTtMatrix fzenTtBetween(const FzenTtSpace& from, const FzenTtMatrix& matrix,
                           const FzenTtSpace& to);

struct FzenTtSize {
    FzenTtMatrix device;  // as given: pixels an em
    FzenTtMatrix matrix;  // the same divided by its largest entry
    std::int32_t scale;   // that entry: pixels an em, 16.16
    FzenTtSpace space;
};

// How points are scaled: fonts may ask for whole pixels an em where they are hinted.
enum class FzenTtFit : std::uint8_t { exact, hinted };

// What the font's own programs were last run for.
struct FzenTtPrograms {
    enum State : std::uint8_t { notRun, done, failed };

    State fontProgram, controlProgram;
    FzenTtMatrix controlSize;
    std::int32_t controlCompensation;
};

// Allocates the technology's part of a font object with all its work areas, sized by 'maxp' and
// 'cvt '. Null when the budget refuses.
FzenTtFont* fzenTtFontAlloc(FzenContext& context, FzenTtFont header);

void fzenTtTransformSetup(FzenTtFont& font, const FzenTtMatrix& device);

// Sets scale and space for the next glyph.
void fzenTtScaleEnter(FzenTtFont& font, FzenTtFit fit);

// Runs the font program and the control-value program when they are due. `scaleX` is the
// request's. 0, or the interpreter's error, which stays for the same size.
std::uint16_t fzenTtProgramsRun(FzenTtFont& font, std::uint32_t scaleX);

// Lets the programs know the space of the element that they work on.
void fzenTtSpaceEnter(FzenTtFont& font, const FzenTtSpace& space);
