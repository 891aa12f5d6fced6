#include "opentype/cff.h"

#include <algorithm>
#include <cmath>

#include "foundation/failure.h"
#include "foundation/meter.h"
#include "foundation/numbers.h"

// A 'CFF ' table: header, list of names, list of Top dictionaries, list of strings, list of global
// subroutines; the rest is found through dictionaries. A dictionary is a row of operators, each
// after its operands. Glyphs are programs for a stack machine that draws with relative moves; to
// find the highest point only the vertical ones are followed.

namespace {

// Dictionary operators; those of two bytes begin with 12.
enum DictOperator : uint32_t {
    dictCharStrings = 17,
    dictPrivate = 18,
    dictSubrs = 19,
    dictCharstringType = 12 << 8 | 6,
    dictRos = 12 << 8 | 30,
    dictFontDicts = 12 << 8 | 36,
    dictFontDictSelect = 12 << 8 | 37,
};

constexpr uint32_t operandsMax = 48;
// Real Private dictionaries have less than a thousandth of that.
constexpr uint64_t dictionarySizeMax = 65535;

// Nibbles up to the one that ends the number.
uint64_t realSize(otfTable bytes, uint64_t at) {
    for (uint64_t end = at + 1; end < bytes.size(); ++end)
        if ((bytes.u8(end) & 15) == 15 || bytes.u8(end) >> 4 == 15)
            return end + 1 - at;
    return 0;
}

// The bytes of an operand, 0 when it is damaged.
uint64_t operandSize(otfTable bytes, uint64_t at) {
    const uint32_t first = bytes.u8(at);
    uint64_t size = 0;
    if (first >= 32 && first <= 254)
        size = first <= 246 ? 1 : 2;
    else if (first == 28)
        size = 3;
    else if (first == 29)
        size = 5;
    else if (first == 30)
        size = realSize(bytes, at);
    return bytes.holds(at, size) ? size : 0;
}

// The value of a whole one. Real numbers, which nothing here needs, read as 0.
int32_t operandInt(otfTable bytes, uint64_t at) {
    const int32_t first = bytes.u8(at);
    if (first >= 251)
        return -(first - 251) * 256 - bytes.u8(at + 1) - 108;
    if (first >= 247)
        return (first - 247) * 256 + bytes.u8(at + 1) + 108;
    if (first >= 32)
        return first - 139;
    if (first == 28)
        return bytes.i16(at + 1);
    return first == 29 ? static_cast<int32_t>(bytes.u32(at + 1)) : 0;
}

// The operands of an operator: as many as asked for. The last one counts, as for the system's font
// library. False when the dictionary lacks it, or is damaged before it.
bool findOperator(otfTable dictionary, uint32_t wanted, uint32_t count, int32_t* operands) {
    int32_t stack[operandsMax];
    uint32_t depth = 0;
    bool isFound = false;
    for (uint64_t at = 0; at < dictionary.size();) {
        const uint32_t byte = dictionary.u8(at);
        if (byte <= 21) {
            const bool longOperator = byte == 12;
            const uint32_t found = longOperator ? byte << 8 | dictionary.u8(at + 1) : byte;
            if (found == wanted) {
                std::copy_n(stack, std::min(count, depth), operands);
                isFound = depth >= count;
            }
            depth = 0;
            at += longOperator ? 2 : 1;
            continue;
        }
        const uint64_t size = operandSize(dictionary, at);
        if (size == 0 || depth == operandsMax)
            break;
        stack[depth++] = operandInt(dictionary, at);
        at += size;
    }
    return isFound;
}

bool findOffset(otfTable dictionary, uint32_t wanted, uint64_t& offset) {
    int32_t value;
    if (!findOperator(dictionary, wanted, 1, &value) || value <= 0)
        return false;
    offset = static_cast<uint64_t>(value);
    return true;
}

// Follows a Type 2 charstring: to the highest point of its outline, and to tell what work it makes
// the system's font library, which goes on for seconds with programs that no font has.
class GlyphProgram {
  public:
    GlyphProgram(const cmnCFFIndex& globalSubrs, const cmnCFFIndex& localSubrs)
        : globalSubrs_(globalSubrs), localSubrs_(localSubrs) {}

    double find(otfTable charString) {
        run(charString, 0);
        return highest_;
    }
    uint32_t work() const {
        return isEndless_ ? cmnCFF::endless : std::max(bytesMax - bytesLeft_, slowWork_);
    }
    // Whether it ends with the places of two other glyphs, a letter and its accent.
    bool hasParts() const { return hasParts_; }

  private:
    static constexpr uint32_t depthMax = 16;
    // Of program, subroutines counted at each call. The library draws no glyph of more than 32,767
    // points, which take less.
    static constexpr uint32_t bytesMax = 1 << 20;
    // Moves, and each stem of a mask, take longer than the bytes that they are written in.
    static constexpr uint32_t moveWork = 3;
    static constexpr uint32_t stemWork = 2;

    // One relative move; the point reached counts.
    void up(double dy) {
        y_ += dy;
        highest_ = std::max(highest_, y_);
    }
    double at(uint32_t i) const { return i < depth_ ? stack_[i] : 0; }
    void push(double value) {
        if (depth_ < operandsMax)
            stack_[depth_++] = value;
    }
    bool giveUp() {
        isEndless_ = true;
        return false;
    }

    // False at the end of the glyph.
    bool run(otfTable code, uint32_t level);
    bool call(const cmnCFFIndex& subrs, uint32_t level);
    bool addStems();
    void draw(uint32_t operation);
    void flex(uint32_t operation);
    void lines(uint32_t from, uint32_t to);
    void curves(uint32_t from, uint32_t to);
    void alternatingCurves(bool vertical);

    const cmnCFFIndex& globalSubrs_;
    const cmnCFFIndex& localSubrs_;
    uint32_t bytesLeft_ = bytesMax;
    uint32_t slowWork_ = 0;
    bool isEndless_ = false;
    bool hasParts_ = false;
    double stack_[operandsMax];
    uint32_t depth_ = 0;
    uint32_t stems_ = 0;
    bool hasAllStems_ = false;
    double y_ = 0;
    double highest_ = 0;
};

bool GlyphProgram::call(const cmnCFFIndex& subrs, uint32_t level) {
    if (depth_ == 0)
        return false;
    if (level == depthMax)
        return giveUp();
    const uint32_t bias = subrs.count() < 1240 ? 107 : subrs.count() < 33900 ? 1131 : 32768;
    const uint32_t number = static_cast<uint32_t>(cmnTruncToInt(stack_[--depth_])) + bias;
    if (number >= subrs.count() || !subrs.isOrdered())
        return giveUp();
    return run(subrs.indexItem(number), level + 1);
}

bool GlyphProgram::run(otfTable code, uint32_t level) {
    if (code.size() > bytesLeft_)
        return giveUp();
    bytesLeft_ -= static_cast<uint32_t>(code.size());
    cmnMeter::charge(cmnCost::charStringByte, code.size());
    for (uint64_t at = 0; at < code.size();) {
        const uint32_t byte = code.u8(at);
        if (byte == 255) {
            push(static_cast<int32_t>(code.u32(at + 1)) / 65536.0);
            at += 5;
        } else if (byte >= 32 || byte == 28) {
            const uint64_t size = operandSize(code, at);
            if (size == 0)
                return giveUp();
            push(operandInt(code, at));
            at += size;
        } else {
            ++at;
            switch (byte) {
                case 10:
                case 29:
                    if (!call(byte == 10 ? localSubrs_ : globalSubrs_, level))
                        return false;
                    continue;
                case 11:  // return
                    return true;
                case 14:  // endchar
                    hasParts_ = depth_ >= 4;
                    return false;
                case 12: {
                    const uint32_t operation = code.u8(at++);
                    if (operation >= 3 && operation <= 30)
                        return giveUp();  // arithmetic may lead anywhere
                    flex(operation);
                    break;
                }
                case 1:  // stems
                case 3:
                case 18:
                case 23:
                    if (!addStems())
                        return giveUp();
                    break;
                case 19:  // masks, a bit for each stem; stems may stand before the first one
                case 20:
                    if (!addStems())
                        return giveUp();
                    hasAllStems_ |= byte == 19;
                    at += (stems_ + 7) / 8;
                    slowWork_ += stems_ * stemWork;
                    break;
                default:
                    draw(byte);
            }
            depth_ = 0;
        }
    }
    return true;
}

// All stand before the first mask and the first line. False where more come later, as in no font:
// the library counts only some of them.
bool GlyphProgram::addStems() {
    stems_ += depth_ / 2;
    return !hasAllStems_ || depth_ < 2;
}

void GlyphProgram::lines(uint32_t from, uint32_t to) {
    for (uint32_t i = from; i + 2 <= to; i += 2)
        up(at(i + 1));
}

void GlyphProgram::curves(uint32_t from, uint32_t to) {
    for (uint32_t i = from; i + 6 <= to; i += 6)
        lines(i, i + 6);
}

// Curves that leave along one axis and arrive along the other, in turn. The last may end with a
// fifth number, its end on the other axis.
void GlyphProgram::alternatingCurves(bool vertical) {
    for (uint32_t i = 0; i + 4 <= depth_; i += 4, vertical = !vertical) {
        const double last = depth_ - i == 5 ? at(i + 4) : 0;
        up(vertical ? at(i) : 0);
        up(at(i + 2));
        up(vertical ? last : at(i + 3));
    }
}

void GlyphProgram::draw(uint32_t operation) {
    const uint32_t odd = depth_ % 2;
    switch (operation) {
        case 21:  // rmoveto; a width may stand before the operands, as for the next one
        case 4:   // vmoveto
            if (depth_ > 0)
                up(at(depth_ - 1));
            [[fallthrough]];
        case 22:  // hmoveto
            slowWork_ += moveWork;
            break;
        case 5:  // rlineto
            lines(0, depth_);
            break;
        case 6:  // hlineto, vlineto: along the axes in turn
        case 7:
            for (uint32_t i = operation == 6 ? 1 : 0; i < depth_; i += 2)
                up(at(i));
            break;
        case 8:  // rrcurveto
            curves(0, depth_);
            break;
        case 24:  // rcurveline
            if (depth_ >= 2) {
                curves(0, depth_ - 2);
                lines(depth_ - 2, depth_);
            }
            break;
        case 25:  // rlinecurve
            if (depth_ >= 6) {
                lines(0, depth_ - 6);
                curves(depth_ - 6, depth_);
            }
            break;
        case 26:  // vvcurveto
            for (uint32_t i = odd; i + 4 <= depth_; i += 4) {
                up(at(i));
                up(at(i + 2));
                up(at(i + 3));
            }
            break;
        case 27:  // hhcurveto
            if (odd)
                up(at(0));
            for (uint32_t i = odd; i + 4 <= depth_; i += 4)
                up(at(i + 2));
            break;
        case 30:  // vhcurveto, hvcurveto
        case 31:
            alternatingCurves(operation == 30);
            break;
        default:
            return;
    }
    hasAllStems_ = true;
}

// Two curves in one operator; all but the first form leave out what is 0 or returns to the start.
void GlyphProgram::flex(uint32_t operation) {
    const double start = y_;
    switch (operation) {
        case 35:  // flex
            curves(0, 12);
            break;
        case 34:  // hflex
            up(at(2));
            up(start - y_);
            break;
        case 36:  // hflex1
            up(at(1));
            up(at(3));
            up(at(7));
            up(start - y_);
            break;
        case 37: {  // flex1: the last number belongs to the longer axis
            double dx = 0;
            for (uint32_t i = 0; i < 10; i += 2)
                dx += at(i);
            lines(0, 10);
            up(std::fabs(dx) > std::fabs(y_ - start) ? start - y_ : at(10));
            break;
        }
        default:
            return;
    }
    hasAllStems_ = true;
}

}  // namespace

cmnCFFIndex::cmnCFFIndex(otfTable table) : table_(table) {
    if (!table.holds(0, 2))
        return;
    count_ = table.u16(0);
    offsetSize_ = table.u8(2);
    if (count_ == 0) {
        size_ = 2;
    } else if (offsetSize_ >= 1 && offsetSize_ <= 4) {
        size_ = 2 + (uint64_t{count_} + 1) * offsetSize_ + offset(count_);
    }
    if (!table.holds(0, size_) || size_ == 0)
        size_ = count_ = 0;
    cmnMeter::spend(cmnCost::compare.of(count_));
    isOrdered_ = count_ == 0 || offset(0) == 1;
    for (uint32_t i = 0; i < count_ && isOrdered_; ++i)
        isOrdered_ = offset(i) <= offset(i + 1);
}

uint32_t cmnCFFIndex::offset(uint32_t i) const {
    uint32_t value = 0;
    for (uint32_t byte = 0; byte < offsetSize_; ++byte)
        value = value << 8 | table_.u8(3 + uint64_t{i} * offsetSize_ + byte);
    return value;
}

otfTable cmnCFFIndex::indexItem(uint32_t i) const {
    if (i >= count_)
        return {};
    // Offsets count from the byte before the first item.
    const uint64_t base = 2 + (uint64_t{count_} + 1) * offsetSize_;
    const uint32_t begin = offset(i);
    const uint32_t end = offset(i + 1);
    if (begin < 1 || end <= begin || base + end > size_)
        return {};
    return table_.from(base + begin, end - begin);
}

cmnCFF::cmnCFF(otfTable table) : table_(table) {
    const auto require = [](bool present, const char* message) {
        if (!present)
            throw cmnException("cmnCFF::cmnCFF", message);
    };
    uint64_t at = table.u8(2);
    const auto next = [&] {
        const cmnCFFIndex index(table.from(at));
        at = index.size() ? at + index.size() : table.size();
        return index;
    };
    next();  // names
    const otfTable top = next().indexItem(0);
    require(bool(top), "CFF Font has no Top Dict.");
    require(next().size() != 0, "CFF Font has no String Index.");
    globalSubrs_ = next();
    require(globalSubrs_.size() != 0, "CFF Font has no Global Subrs Index.");
    uint64_t offset;
    if (findOffset(top, dictCharStrings, offset))
        charStrings_ = cmnCFFIndex(table.from(offset));
    require(charStrings_.count() != 0, "CFF Font has no Charstrings Index.");

    int32_t programType = 2;
    findOperator(top, dictCharstringType, 1, &programType);
    if (programType != 2)
        followed_.assign(charStrings_.count(), {0, endless, false, true});

    int32_t ros[3];
    if (!findOperator(top, dictRos, 3, ros)) {
        // CID-keyed fonts have theirs in the font dictionaries.
        int32_t range[2];
        require(findOperator(top, dictPrivate, 2, range), "CFF Font has no Private Dict.");
        localSubrs_.push_back(localSubrs(top));
        return;
    }
    if (findOffset(top, dictFontDictSelect, offset))
        fontDictSelect_ = table.from(offset);
    if (findOffset(top, dictFontDicts, offset)) {
        const cmnCFFIndex fontDicts(table.from(offset));
        for (uint32_t i = 0; i < std::min(fontDicts.count(), 256u); ++i)
            localSubrs_.push_back(localSubrs(fontDicts.indexItem(i)));
    }
}

cmnCFFIndex cmnCFF::localSubrs(otfTable dictionary) const {
    int32_t range[2];  // size and offset of the Private dictionary
    if (!findOperator(dictionary, dictPrivate, 2, range) || range[0] <= 0 || range[1] <= 0)
        return {};
    const uint64_t size = std::min<uint64_t>(static_cast<uint64_t>(range[0]), dictionarySizeMax);
    const otfTable rest = table_.from(static_cast<uint64_t>(range[1]));
    uint64_t offset;
    return findOffset(rest.from(0, size), dictSubrs, offset) ? cmnCFFIndex(rest.from(offset))
                                                             : cmnCFFIndex();
}

// Two forms: a byte for each glyph, or ranges {first glyph u16, dictionary u8} in rising order.
uint32_t cmnCFF::fontDictOf(uint32_t glyph) const {
    const otfTable& select = fontDictSelect_;
    if (select.u8(0) == 0)
        return select.u8(1 + uint64_t{glyph});
    if (select.u8(0) != 3)
        return 0;
    const uint32_t end = 3 + select.u16(1) * 3u;
    uint32_t at = 3;
    while (at < end && select.u16(at + 3) <= glyph)
        at += 3;
    cmnMeter::charge(cmnCost::compare, at / 3);
    return at < end && select.u16(at) <= glyph ? select.u8(at + 2) : 0;
}

const cmnCFF::Followed& cmnCFF::followed(uint32_t glyph) {
    static constexpr Followed nothing{0, 0, false, true};
    if (glyph >= charStrings_.count())
        return nothing;
    if (followed_.empty())
        followed_.assign(charStrings_.count(), {0, 0, false, false});
    Followed& known = followed_[glyph];
    if (known.isDone)
        return known;
    const otfTable charString = charStrings_.indexItem(glyph);
    if (!charString && !charStrings_.isOrdered())
        return known = {0, endless, false, true};
    static const cmnCFFIndex none;
    const uint32_t dictionary = fontDictSelect_ ? fontDictOf(glyph) : 0;
    GlyphProgram program(globalSubrs_,
                         dictionary < localSubrs_.size() ? localSubrs_[dictionary] : none);
    const int32_t yMax = cmnRoundToInt(program.find(charString));
    return known = {yMax, program.work(), program.hasParts(), true};
}

uint32_t cmnCFF::work(uint32_t glyph) {
    const Followed& own = followed(glyph);
    if (!own.hasParts || own.work == endless)
        return own.work;
    // The parts are two other glyphs, whichever.
    if (mostWork_ == 0)
        for (uint32_t i = 0; i < charStrings_.count(); ++i)
            mostWork_ = std::max(mostWork_, followed(i).work);
    return mostWork_ == endless ? endless : own.work + 2 * mostWork_;
}
