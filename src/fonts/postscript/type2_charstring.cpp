#include "fonts/postscript/type2_charstring.h"

#include <algorithm>
#include <cmath>

#include "fonts/core/context.h"
#include "fonts/core/fixed.h"
#include "fonts/postscript/cff.h"
#include "fonts/postscript/font.h"
#include "fonts/postscript/predefined.h"

// A stack machine for glyphs. Numbers push; the other bytes are operators, which mostly take all
// operands and clear the stack. Points are given as distances from the point before. Stems come
// first; hintmask then says which of them count from there on. The first operator that clears the
// stack may find one operand more, the width.
//
// Everything is 16.16 and wraps or saturates; only finished points are rounded to font units.

namespace {

constexpr int deepestCall = 10;
// A glyph of the largest fonts takes a few thousand.
constexpr std::int32_t usualOperators = 50'000;
constexpr std::int32_t mostStems = 96;
constexpr std::int32_t one = 0x10000;

enum Operator : std::uint8_t {
    opHStem = 1,
    opVStem = 3,
    opVMoveTo = 4,
    opRLineTo = 5,
    opHLineTo = 6,
    opVLineTo = 7,
    opRRCurveTo = 8,
    opCallSubr = 10,
    opReturn = 11,
    opEscape = 12,
    opEndChar = 14,
    opBlend = 16,
    opHStemHm = 18,
    opHintMask = 19,
    opCntrMask = 20,
    opRMoveTo = 21,
    opHMoveTo = 22,
    opVStemHm = 23,
    opRCurveLine = 24,
    opRLineCurve = 25,
    opVVCurveTo = 26,
    opHHCurveTo = 27,
    opShortInt = 28,
    opCallGSubr = 29,
    opVHCurveTo = 30,
    opHVCurveTo = 31,
};

enum Escape : std::uint8_t {
    escAnd = 3,
    escOr = 4,
    escNot = 5,
    escStore = 8,
    escAbs = 9,
    escAdd = 10,
    escSub = 11,
    escDiv = 12,
    escLoad = 13,
    escNeg = 14,
    escEq = 15,
    escDrop = 18,
    escPut = 20,
    escGet = 21,
    escIfElse = 22,
    escRandom = 23,
    escMul = 24,
    escSqrt = 26,
    escDup = 27,
    escExch = 28,
    escIndex = 29,
    escRoll = 30,
    escHFlex = 34,
    escFlex = 35,
    escHFlex1 = 36,
    escFlex1 = 37,
};

[[noreturn]] void fail(std::uint16_t error) {
    throw FzenFailure{error};
}

// 16.16 to font units.
std::int32_t rounded(std::int64_t value) {
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>((value + one / 2) >> 16, -32767, 32767));
}

class Interpreter {
  public:
    // `masters`: for programs that only compute; null when drawing.
    Interpreter(FzenContext& context, FzenPsFont& font, FzenT2Operands& operands,
                FzenPsMasters* masters)
        : context(context),
          outline(context.postscript->outline),
          font(font),
          masters(masters),
          operands(operands),
          s(operands.values),
          n(operands.count) {
        fzenPsBeginGlyph(context, outline);
    }

    std::int32_t drawGlyph() {
        width = font.values.defaultWidth;
        run(font.charString, 0);
        fzenPsCloseContour(context, outline);
        return width;
    }

    // Runs to the end of the program or of the glyph; the number of bytes taken.
    std::uint64_t run(const FzenPsBytes& program, int depth);

  private:
    FzenContext& context;
    FzenPsOutline& outline;
    FzenPsFont& font;
    FzenPsMasters* const masters;
    FzenT2Operands& operands;
    std::int32_t* const s;  // the stack
    std::int32_t& n;        // its height

    std::int32_t operatorsLeft;
    FzenWorkAllowance allowance{font.work, usualOperators, operatorsLeft};
    bool isEnded = false;
    bool isComponent = false;
    bool hasWidth = false;
    std::int32_t width = 0;

    std::int64_t x = 0, y = 0;
    std::int64_t originX = 0, originY = 0;  // of an accent; its stems move along
    FzenPsStem stems[mostStems];
    std::int32_t stemCount = 0;
    bool hasHints = false;

    // Operands.

    void push(std::int32_t value) {
        if (n == std::int32_t(std::size(operands.values)))
            fail(fzenPsErrorOperands);
        s[n++] = value;
    }

    std::int32_t pop() {
        need(1);
        return s[--n];
    }

    void need(std::int32_t count) const {
        if (n < count)
            fail(fzenPsErrorOperands);
    }

    // The first operator that clears the stack tells by its operands whether there is a width.
    void takeWidth(bool isThere) {
        if (hasWidth)
            return;
        hasWidth = true;
        if (!isThere)
            return;
        if (!isComponent)
            width = fzenWrapAdd(font.values.nominalWidth, s[0]);
        std::copy(s + 1, s + n, s);
        --n;
    }

    // Hints.

    void addStems(bool isVertical) {
        takeWidth(n & 1);
        std::int64_t edge = isVertical ? originX : originY;
        for (std::int32_t i = 0; i + 1 < n; i += 2) {
            if (stemCount == mostStems)
                fail(fzenPsErrorStems);
            const std::int64_t low = edge + s[i];
            edge = low + s[i + 1];
            stems[stemCount++] = {rounded(low), rounded(edge), isVertical};
        }
        n = 0;
    }

    void fzenT2ApplyHintMask(const std::uint8_t* mask) {
        FzenPsStem chosen[mostStems];
        std::int32_t count = 0;
        for (std::int32_t i = 0; i < stemCount; ++i)
            if (mask[i >> 3] & 0x80 >> (i & 7))
                chosen[count++] = stems[i];
        fzenPsSetStems(context, outline, chosen, count);
        hasHints = true;
    }

    void fzenT2ApplyAllStems() {
        fzenPsSetStems(context, outline, stems, stemCount);
        hasHints = true;
    }

    // Points.

    FzenPoint by(std::int32_t dx, std::int32_t dy) {
        x += dx;
        y += dy;
        return {rounded(x), rounded(y)};
    }

    void moveBy(std::int32_t operandCount, bool hasX, bool hasY) {
        takeWidth(n > operandCount);
        need(operandCount);
        fzenPsCloseContour(context, outline);
        if (!hasHints)
            fzenT2ApplyAllStems();
        fzenPsMoveTo(outline, by(hasX ? s[0] : 0, hasY ? s[hasX] : 0));
        n = 0;
    }

    void lineBy(std::int32_t dx, std::int32_t dy) { fzenPsLineTo(context, outline, by(dx, dy)); }

    void curveBy(std::int32_t dx1, std::int32_t dy1, std::int32_t dx2, std::int32_t dy2,
                 std::int32_t dx3, std::int32_t dy3) {
        const FzenPoint c1 = by(dx1, dy1), c2 = by(dx2, dy2), end = by(dx3, dy3);
        fzenPsCurveTo(context, outline, {c1, c2, end});
    }

    // Lines from pairs of operands, curves from six; the next operand not taken.
    std::int32_t lines(std::int32_t i, std::int32_t end) {
        for (; i + 2 <= end; i += 2)
            lineBy(s[i], s[i + 1]);
        return i;
    }
    std::int32_t curves(std::int32_t i, std::int32_t end) {
        for (; i + 6 <= end; i += 6)
            curveBy(s[i], s[i + 1], s[i + 2], s[i + 3], s[i + 4], s[i + 5]);
        return i;
    }

    void alternateLines(bool isHorizontal) {
        for (std::int32_t i = 0; i < n; ++i, isHorizontal = !isHorizontal)
            lineBy(isHorizontal ? s[i] : 0, isHorizontal ? 0 : s[i]);
    }

    // Curves that begin and end in one direction; an odd operand goes across at the start.
    void parallelCurves(bool isHorizontal) {
        std::int32_t i = n & 1;
        std::int32_t across = i ? s[0] : 0;
        for (; i + 4 <= n; i += 4, across = 0) {
            if (isHorizontal)
                curveBy(s[i], across, s[i + 1], s[i + 2], s[i + 3], 0);
            else
                curveBy(across, s[i], s[i + 1], s[i + 2], 0, s[i + 3]);
        }
    }

    // Curves that begin in one direction and end in the other; the last may end anywhere.
    void alternateCurves(bool isHorizontal) {
        for (std::int32_t i = 0; i < n; i += 4, isHorizontal = !isHorizontal) {
            if (n - i < 4)
                fail(fzenPsErrorOperands);
            const bool isLast = n - i == 5;
            const std::int32_t across = isLast ? s[i + 4] : 0;
            if (isHorizontal)
                curveBy(s[i], 0, s[i + 1], s[i + 2], across, s[i + 3]);
            else
                curveBy(0, s[i], s[i + 1], s[i + 2], s[i + 3], across);
            if (isLast)
                return;
        }
    }

    // Six distances and the height.
    void flexBy(const std::int32_t (&d)[12], std::int32_t height) {
        FzenPoint points[6];
        for (int i = 0; i < 6; ++i)
            points[i] = by(d[2 * i], d[2 * i + 1]);
        fzenPsFlexTo(context, outline, points, height);
        n = 0;
    }

    void flex(std::uint8_t kind) {
        constexpr std::int32_t usualHeight = 50;
        const auto minus = [](std::int64_t value) { return static_cast<std::int32_t>(-value); };
        switch (kind) {
            case escHFlex:
                need(7);
                return flexBy({s[0], 0, s[1], s[2], s[3], 0, s[4], 0, s[5], minus(s[2]), s[6], 0},
                              usualHeight);
            case escFlex:
                need(13);
                return flexBy(
                    {s[0], s[1], s[2], s[3], s[4], s[5], s[6], s[7], s[8], s[9], s[10], s[11]},
                    rounded(s[12]));
            case escHFlex1: {
                need(9);
                const std::int64_t up = std::int64_t{s[1]} + s[3] + s[7];
                return flexBy(
                    {s[0], s[1], s[2], s[3], s[4], 0, s[5], 0, s[6], s[7], s[8], minus(up)},
                    usualHeight);
            }
            default: {  // escFlex1: the last point is level with the first in one direction
                need(11);
                std::int64_t dx = 0, dy = 0;
                for (int i = 0; i < 10; i += 2) {
                    dx += s[i];
                    dy += s[i + 1];
                }
                const bool isHorizontal = std::abs(dx) > std::abs(dy);
                return flexBy({s[0], s[1], s[2], s[3], s[4], s[5], s[6], s[7], s[8], s[9],
                               isHorizontal ? s[10] : minus(dx), isHorizontal ? minus(dy) : s[10]},
                              usualHeight);
            }
        }
    }

    // Subroutines and components.

    void call(const FzenCffIndex& subrs, int depth) {
        const std::int32_t bias = subrs.count < 1240 ? 107 : subrs.count < 33900 ? 1131 : 32768;
        const std::int64_t number = (pop() >> 16) + bias;
        if (number < 0 || number >= subrs.count || depth == deepestCall)
            fail(fzenPsErrorProgram);
        run(fzenCffIndexGet(subrs, static_cast<std::uint32_t>(number)), depth + 1);
    }

    void drawComponent(std::int32_t code, std::int64_t atX, std::int64_t atY) {
        const std::uint16_t name =
            fzenCffEncodedName(fzenCffStandardEncoding, static_cast<std::uint32_t>(code >> 16));
        const std::uint32_t glyph = name ? fzenCffNamedGlyph(font, name) : 0;
        if (glyph == 0)
            fail(fzenErrorNoCharacter);
        x = originX = atX;
        y = originY = atY;
        n = stemCount = 0;
        isEnded = hasHints = hasWidth = false;
        run(fzenCffIndexGet(font.charStrings, glyph), 0);
    }

    void endChar() {
        isEnded = true;
        if (masters)
            return;
        takeWidth(n == 1 || n == 5);
        if (n >= 2 && !font.isCid) {
            if (n != 4 || isComponent)
                fail(fzenPsErrorAccent);
            isComponent = true;
            const std::int32_t dx = s[0], dy = s[1], base = s[2], accent = s[3];
            const std::int64_t atX = x, atY = y;
            drawComponent(base, 0, 0);
            drawComponent(accent, atX + dx, atY + dy);
            isEnded = true;
        }
    }

    // Arithmetic.

    void blend() {
        const std::int32_t others = font.masters.count - 1;
        if (others < 0)
            return;
        const std::int32_t count = pop() >> 16;
        if (count < 0 || count > n || std::int64_t{count} * (others + 1) > n)
            fail(fzenPsErrorOperands);
        std::int32_t* const values = s + n - count * (others + 1);
        const std::int32_t* delta = values + count;
        for (std::int32_t i = 0; i < count; ++i)
            for (std::int32_t master = 1; master <= others; ++master)
                values[i] =
                    fzenWrapAdd(values[i], cmnFixMul(*delta++, font.masters.weights[master], 16));
        n -= count * others;
    }

    // A vector of the masters with the number of its values.
    struct Vector {
        std::int32_t* values;
        std::int32_t size;
    };
    Vector registryItem(std::int32_t item, std::uint16_t error) {
        if (masters && item == 0)
            return {masters->weights, 16};
        if (masters && item == 1)
            return {masters->normalized, 4};
        if (masters && item == 2)
            return {masters->user, 4};
        fail(error);
    }

    static bool isWithin(std::int32_t first, std::int32_t count, std::int32_t size) {
        return first >= 0 && count >= 0 && count <= size && first <= size - count;
    }

    static constexpr std::int32_t transientSize = 32;

    void store() {
        const std::int32_t count = pop() >> 16, from = pop() >> 16, to = pop() >> 16;
        const Vector item = registryItem(pop() >> 16, fzenPsErrorStore);
        if (!isWithin(from, count, transientSize) || !isWithin(to, count, item.size))
            fail(fzenPsErrorStore);
        std::copy_n(operands.transient + from, count, item.values + to);
    }

    void load() {
        const std::int32_t count = pop() >> 16, to = pop() >> 16;
        const Vector item = registryItem(pop() >> 16, fzenPsErrorLoad);
        if (!isWithin(to, count, transientSize) || !isWithin(0, count, item.size))
            fail(fzenPsErrorLoad);
        std::copy_n(item.values, count, operands.transient + to);
    }

    std::int32_t& transientAt(std::uint16_t error) {
        const std::int32_t index = pop() >> 16;
        if (!isWithin(index, 1, transientSize))
            fail(error);
        return operands.transient[index];
    }

    void roll() {
        const std::int32_t by = pop() >> 16, count = pop() >> 16;
        if (count < 0 || count > n)
            fail(fzenPsErrorElement);
        if (count == 0)
            return;
        const std::int32_t up = (by % count + count) % count;
        std::rotate(s + n - count, s + n - up, s + n);
    }

    void index() {
        const std::int32_t from = std::max(pop() >> 16, 0);
        if (from >= n)
            fail(fzenPsErrorElement);
        push(s[n - 1 - from]);
    }

    static std::int32_t quotient(std::int32_t a, std::int32_t b) {
        if (b == 0)
            fail(fzenPsErrorOperands);
        return cmnFixDiv(a, b, 16);
    }

    static std::int32_t squareRoot(std::int32_t a) {
        return a > 0 ? static_cast<std::int32_t>(std::sqrt(double{one} * a)) : 0;
    }

    template <class Operation>
    void unary(Operation operation) {
        need(1);
        s[n - 1] = operation(s[n - 1]);
    }

    template <class Operation>
    void binary(Operation operation) {
        need(2);
        --n;
        s[n - 1] = operation(s[n - 1], s[n]);
    }

    void escape(std::uint8_t op) {
        using Int = std::int32_t;
        switch (op) {
            case escAnd:
                return binary([](Int a, Int b) { return a && b ? one : 0; });
            case escOr:
                return binary([](Int a, Int b) { return a || b ? one : 0; });
            case escNot:
                return unary([](Int a) { return a ? 0 : one; });
            case escEq:
                return binary([](Int a, Int b) { return a == b ? one : 0; });
            case escAbs:
                return unary([](Int a) { return a < 0 ? fzenWrapAdd(~a, 1) : a; });
            case escNeg:
                return unary([](Int a) { return fzenWrapAdd(~a, 1); });
            case escAdd:
                return binary(fzenWrapAdd);
            case escSub:
                return binary([](Int a, Int b) { return fzenWrapAdd(fzenWrapAdd(a, ~b), 1); });
            case escMul:
                return binary([](Int a, Int b) { return cmnFixMul(a, b, 16); });
            case escDiv:
                return binary(quotient);
            case escSqrt:
                return unary(squareRoot);
            case escRandom:
                return push(one);
            case escStore:
                return store();
            case escLoad:
                return load();
            case escPut: {
                Int& element = transientAt(fzenPsErrorPut);
                element = pop();
                return;
            }
            case escGet:
                return push(transientAt(fzenPsErrorGet));
            case escDrop:
                pop();
                return;
            case escDup:
                need(1);
                return push(s[n - 1]);
            case escExch:
                need(2);
                return std::swap(s[n - 1], s[n - 2]);
            case escIndex:
                return index();
            case escRoll:
                return roll();
            case escIfElse:
                need(4);
                n -= 3;
                s[n - 1] = s[n + 1] <= s[n + 2] ? s[n - 1] : s[n];
                return;
            case escHFlex:
            case escFlex:
            case escHFlex1:
            case escFlex1:
                return flex(op);
            default:
                n = 0;
        }
    }

    void draw(std::uint8_t op) {
        switch (op) {
            case opRLineTo:
                lines(0, n);
                break;
            case opHLineTo:
            case opVLineTo:
                alternateLines(op == opHLineTo);
                break;
            case opRRCurveTo:
                curves(0, n);
                break;
            case opRCurveLine:
                lines(curves(0, n - 2), n);
                break;
            case opRLineCurve:
                curves(lines(0, n - 6), n);
                break;
            case opVVCurveTo:
            case opHHCurveTo:
                parallelCurves(op == opHHCurveTo);
                break;
            case opVHCurveTo:
            case opHVCurveTo:
                alternateCurves(op == opHVCurveTo);
                break;
            default:
                break;
        }
        n = 0;
    }

    void operate(std::uint8_t op) {
        switch (op) {
            case opHStem:
            case opHStemHm:
                return addStems(false);
            case opVStem:
            case opVStemHm:
                return addStems(true);
            case opRMoveTo:
                return moveBy(2, true, true);
            case opHMoveTo:
                return moveBy(1, true, false);
            case opVMoveTo:
                return moveBy(1, false, true);
            case opBlend:
                return blend();
            case opEndChar:
                return endChar();
            default:
                return draw(op);
        }
    }
};

std::uint64_t Interpreter::run(const FzenPsBytes& program, int depth) {
    const std::uint8_t* at = program.data;
    const std::uint8_t* const end = at + program.size;
    const auto take = [&at, end](std::ptrdiff_t count) {
        if (end - at < count)
            fail(fzenPsErrorProgram);
        at += count;
        return at - count;
    };
    while (at < end && !isEnded) {
        const std::uint8_t byte = *at++;
        if (byte >= 32 && byte <= 246) {
            push((byte - 139) * one);
        } else if (byte == 255) {
            push(static_cast<std::int32_t>(fzenBig32(take(4))));
        } else if (byte >= 251) {
            push((-(byte - 251) * 256 - *take(1) - 108) * one);
        } else if (byte >= 247) {
            push(((byte - 247) * 256 + *take(1) + 108) * one);
        } else if (byte == opShortInt) {
            push(fzenBigSigned16(take(2)) * one);
        } else if (operatorsLeft-- == 0) {
            fail(fzenPsErrorProgram);
        } else if (byte == opReturn) {
            break;
        } else if (byte == opCallSubr) {
            call(font.values.subrs, depth);
        } else if (byte == opCallGSubr) {
            call(font.globalSubrs, depth);
        } else if (byte == opEscape) {
            escape(*take(1));
        } else if (byte == opHintMask || byte == opCntrMask) {
            addStems(true);
            const std::uint8_t* mask = take((stemCount + 7) / 8);
            // A cntrmask tells which stems are to keep equal distances; it leaves out none.
            if (byte == opHintMask)
                fzenT2ApplyHintMask(mask);
        } else {
            operate(byte);
        }
    }
    return static_cast<std::uint64_t>(at - program.data);
}

}  // namespace

std::int32_t fzenT2Glyph(FzenContext& context, FzenPsFont& font) {
    FzenT2Operands operands{};
    return Interpreter(context, font, operands, nullptr).drawGlyph();
}

std::uint64_t fzenT2Compute(FzenContext& context, FzenPsFont& font, const FzenPsBytes& program,
                            FzenT2Operands& operands, FzenPsMasters& masters) {
    return Interpreter(context, font, operands, &masters).run(program, 0);
}
