#include "fonts/truetype/components.h"

#include "fonts/truetype/font.h"

// A component is a word of flags, a glyph, two arguments and none, one, two or four scales; the
// flags say which. The compact form is a row of bits. It begins with a 1 and the number of
// components, in place of the glyph's header, and says of the flags only what can vary:
//
//     words  round  kind of transform  glyph  arguments  scales  use my metrics
//     1      1      1 to 3             16     as usual           1
//
// One bit behind the last component announces a program, which begins at the next whole byte.

using Component = FzenTtComponent;

FzenTtComponents::FzenTtComponents(const FzenTtFont& font, const FzenTtBytes& data)
    : font_(font), data_(data), position_(font.isCompact() ? 1 : 80) {
    if (font.isCompact() && (left_ = bits(font.componentCountBits)) == 0)
        throw FzenFailure{fzenTtErrorComposite};
}

std::uint16_t FzenTtComponents::compactFlags() {
    std::uint16_t flags = Component::argumentOffsets;
    if (bits(1))
        flags |= Component::argumentWords;
    if (bits(1))
        flags |= Component::roundToGrid;
    if (!bits(1))
        flags |= Component::twoScales;
    else if (bits(1))
        flags |= bits(1) ? Component::wholeMatrix : Component::oneScale;
    if (--left_)
        flags |= Component::moreComponents;
    return flags;
}

std::int32_t FzenTtComponents::argument(std::uint16_t flags) {
    const bool isSigned = flags & Component::argumentOffsets;
    if (flags & Component::argumentWords)
        return isSigned ? std::int32_t{static_cast<std::int16_t>(word())} : word();
    const auto byte = static_cast<std::uint8_t>(bits(8));
    return isSigned ? std::int32_t{static_cast<std::int8_t>(byte)} : byte;
}

FzenTtMatrix FzenTtComponents::transform(std::uint16_t flags) {
    // 2.14
    const auto scale = [this] { return static_cast<std::int16_t>(word()) * 4; };
    if (flags & Component::oneScale) {
        const std::int32_t both = scale();
        return {both, 0, 0, both};
    }
    if (flags & Component::twoScales)
        return {scale(), 0, 0, scale()};
    if (flags & Component::wholeMatrix)
        return {scale(), scale(), scale(), scale()};
    return fzenTtIdentity;
}

FzenTtComponent FzenTtComponents::next() {
    const std::uint16_t flags = font_.isCompact() ? compactFlags() : word();
    Component component{flags, word(), argument(flags), argument(flags), transform(flags)};
    if (font_.isCompact() && bits(1))
        component.flags |= Component::useMyMetrics;
    if (font_.isStrokeFont())
        component.flags |= Component::scaledOffset;
    hasProgram_ = hasProgram_ || (flags & Component::hasProgram);
    return component;
}

FzenTtCode FzenTtComponents::program() {
    if (!(font_.isCompact() ? bits(1) : hasProgram_))
        return {};
    const std::uint64_t offset = (position_ + 7) / 8;
    const std::uint16_t length = data_.u16(offset);
    return {data_.at(offset + 2, length), length};
}
