/*
 * Rounds a page's size to whole tenths of a millimetre and compares it with the description's
 * records, of which the first close one wins. Only when none is close is a standard paper of that
 * size looked up, and its index then selects a record in the stored bytes. Either way the margins
 * are turned into 1/96 inch and taken off the page's own size, not the record's.
 */
#include "descriptions/margins.h"

#include <cmath>

#include "config/paper_sizes.h"
#include "foundation/numbers.h"

namespace {

constexpr size_t recordSize = 54;

int32_t signedWord(std::span<const uint8_t> record, size_t at) {
    // The cast brings back the sign: the bytes FF FF make 65535 as an int, but -1 here.
    return int16_t(record[at] | record[at + 1] << 8);
}

// The single steps are fixed, so that sizes between two tenths of a millimetre always fall to the
// same side.
float tenthsOfMillimetre(float length) {
    // A width of 816 makes 8500 thousandths of an inch and then 2159 tenths of a millimetre.
    const float thousandths = length * (1.0f / 96) * 1000;
    return float(cmnFloorToInt(float(thousandths * 25.4) * 0.01f + 0.5f));
}

bool near(float a, float b) {
    return std::fabs(a - b) < 5;
}

float fromTenths(float length) {
    return length * 96.0f * 0.003937008f;
}

}  // namespace

std::optional<cmnRect> cfgMargins::area(const cmnVec2& size) const {
    const float width = tenthsOfMillimetre(size.x);
    const float height = tenthsOfMillimetre(size.y);
    for (const cfgMediaSizeRecord& record : records_)
        if (near(record.width, width) && near(record.height, height))
            return cmnRect{fromTenths(record.left), fromTenths(record.top),
                           size.x - fromTenths(record.right), size.y - fromTenths(record.bottom)};
    if (!stored_.empty())
        for (uint32_t paper = 0; paper < cfgPaperCount; ++paper)
            if (near(ptStandardMediaSizes[paper].width, width) &&
                near(ptStandardMediaSizes[paper].height, height))
                return storedArea(size, paper);
    return std::nullopt;
}

std::optional<cmnRect> cfgMargins::storedArea(const cmnVec2& size, uint32_t paper) const {
    std::span<const uint8_t> rest = stored_;
    for (; rest.size() >= recordSize; rest = rest.subspan(recordSize)) {
        const std::span<const uint8_t> record = rest.first(recordSize);
        const bool last = signedWord(record, 0) == 0;
        // The bit set starts at byte 2 with the highest bit first: paper 9 is bit 0x40 of byte 3.
        const bool named = record[2 + paper / 8] >> (7 - paper % 8) & 1;
        if (!last && !named)
            continue;
        const int32_t unitsPerInch = signedWord(record, 44);
        // Guards the division below; later records are not tried.
        if (unitsPerInch <= 0)
            return std::nullopt;
        const auto margin = [&](size_t at) { return signedWord(record, at) * 96.0 / unitsPerInch; };
        return cmnRect{float(margin(46)), float(margin(48)), float(size.x - margin(50)),
                       float(size.y - margin(52))};
    }
    return std::nullopt;
}
