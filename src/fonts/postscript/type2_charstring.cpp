/*
 * Runs Type 2 programs, either to draw a glyph or only to compute. fzenT2Run reads bytes, pushes
 * numbers and hands operators to operate(), which sends them on to the stems, moves, curves,
 * arithmetic or subroutines; a subroutine comes back to fzenT2Run one level deeper. All levels
 * share one stack, the stems collected so far and isEnded, which stops them together. fzenT2Glyph
 * starts with fresh operands and returns the width, while fzenT2Compute works on the caller's
 * operands and masters and returns the number of bytes used.
 */
#include "fonts/postscript/type2_charstring.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "fonts/core/fixed.h"
#include "fonts/postscript/cff.h"
#include "fonts/postscript/font.h"

// A stack machine for glyphs. Numbers push; the other bytes are operators, which mostly take all
// operands and clear the stack. Points are given as distances from the point before. Stems come
// first; hintmask then says which of them count from there on. The first operator that clears the
// stack may find one operand more, the width.

namespace {

// Bounds both stem arrays, and so a mask to 12 bytes.
constexpr std::int32_t mostStems = 96;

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

// Second bytes of the operators that draw.
enum Escape : std::uint8_t { escHFlex = 34, escFlex = 35, escHFlex1 = 36, escFlex1 = 37 };

// ----- Lines and curves. Operands that make no whole segment are dropped. ------------------------

// Lines from pairs of operands, curves from six; the next operand not taken.
std::int32_t lines(FzenPsRun& run, const std::int32_t* d, std::int32_t i, std::int32_t end) {
    // An end below zero, which draw() passes when operands are few, simply gives no line. The
    // index returned lets lines follow curves or curves follow lines.
    for (; i + 2 <= end; i += 2)
        run.lineBy(d[i], d[i + 1]);
    return i;
}

std::int32_t curves(FzenPsRun& run, const std::int32_t* d, std::int32_t i, std::int32_t end) {
    for (; i + 6 <= end; i += 6)
        run.curveBy(d[i], d[i + 1], d[i + 2], d[i + 3], d[i + 4], d[i + 5]);
    return i;
}

void alternateLines(FzenPsRun& run, const std::int32_t* d, std::int32_t count, bool isHorizontal) {
    for (std::int32_t i = 0; i < count; ++i, isHorizontal = !isHorizontal)
        run.lineBy(isHorizontal ? d[i] : 0, isHorizontal ? 0 : d[i]);
}

// Curves that begin and end in one direction; an odd operand goes across at the start.
void parallelCurves(FzenPsRun& run, const std::int32_t* d, std::int32_t count, bool isHorizontal) {
    // An odd count puts the extra operand first: with 9 operands, d[0] goes across and the curves
    // start at d[1] and d[5]. Later curves have no such operand, hence the reset to 0 in the loop.
    std::int32_t i = count & 1;
    std::int32_t across = i ? d[0] : 0;
    for (; i + 4 <= count; i += 4, across = 0) {
        if (isHorizontal)
            run.curveBy(d[i], across, d[i + 1], d[i + 2], d[i + 3], 0);
        else
            run.curveBy(across, d[i], d[i + 1], d[i + 2], 0, d[i + 3]);
    }
}

// Curves that begin in one direction and end in the other; the last may end anywhere.
void alternateCurves(FzenPsRun& run, const std::int32_t* d, std::int32_t count, bool isHorizontal) {
    for (std::int32_t i = 0; i < count; i += 4, isHorizontal = !isHorizontal) {
        // One to three operands left over fail here, after the whole curves before them have been
        // drawn.
        if (count - i < 4)
            throw FzenFailure{fzenPsErrorOperands};
        // Five left means a last curve with an extra operand for its end: with 9 operands, the
        // second curve takes d[4] to d[8]. Going on after it would find one operand left and fail.
        const bool isLast = count - i == 5;
        const std::int32_t across = isLast ? d[i + 4] : 0;
        if (isHorizontal)
            run.curveBy(d[i], 0, d[i + 1], d[i + 2], across, d[i + 3]);
        else
            run.curveBy(0, d[i], d[i + 1], d[i + 2], d[i + 3], across);
        if (isLast)
            return;
    }
}

// Unknown operators draw nothing.
void draw(FzenPsRun& run, std::uint8_t op, const std::int32_t* d, std::int32_t count) {
    switch (op) {
        case opRLineTo:
            lines(run, d, 0, count);
            break;
        case opHLineTo:
        case opVLineTo:
            alternateLines(run, d, count, op == opHLineTo);
            break;
        case opRRCurveTo:
            curves(run, d, 0, count);
            break;
        case opRCurveLine:
            // Two operands are held back for the closing line, so 14 make two curves and a line.
            lines(run, d, curves(run, d, 0, count - 2), count);
            break;
        case opRLineCurve:
            // Six operands are held back for the closing curve, so 10 make two lines and a curve.
            curves(run, d, lines(run, d, 0, count - 6), count);
            break;
        case opVVCurveTo:
        case opHHCurveTo:
            parallelCurves(run, d, count, op == opHHCurveTo);
            break;
        case opVHCurveTo:
        case opHVCurveTo:
            alternateCurves(run, d, count, op == opHVCurveTo);
            break;
        default:
            break;
    }
}

// Six distances and the height.
void flexBy(FzenPsRun& run, const std::int32_t (&d)[12], std::int32_t height = 50) {
    FzenPoint points[6];
    for (int i = 0; i < 6; ++i)
        points[i] = run.by(d[2 * i], d[2 * i + 1]);
    fzenPsFlexTo(run.context, run.outline, points, height);
}

void flex(FzenPsRun& run, std::uint8_t kind, const FzenPsStack& stack) {
    const std::int32_t* const d = stack.values;
    // Negates in 64 bits, where neither the smallest value nor the sums below overflow, and then
    // cuts the result to 32.
    const auto minus = [](std::int64_t value) { return static_cast<std::int32_t>(-value); };
    switch (kind) {
        case escHFlex:
            stack.need(7);
            // The second curve takes back the rise d[2] of the first, so the flex ends at the
            // height where it began.
            return flexBy(run, {d[0], 0, d[1], d[2], d[3], 0, d[4], 0, d[5], minus(d[2]), d[6], 0});
        case escFlex:
            stack.need(13);
            // Only this kind brings its own height, as a thirteenth operand; the others use the
            // default.
            return flexBy(
                run, {d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7], d[8], d[9], d[10], d[11]},
                fzenPsRounded(d[12]));
        case escHFlex1: {
            stack.need(9);
            // The sum of all rises before the last point, which then undoes it to end at the
            // starting height.
            const std::int64_t up = std::int64_t{d[1]} + d[3] + d[7];
            return flexBy(run,
                          {d[0], d[1], d[2], d[3], d[4], 0, d[5], 0, d[6], d[7], d[8], minus(up)});
        }
        default: {  // escFlex1: the last point is level with the first in one direction
            stack.need(11);
            std::int64_t dx = 0, dy = 0;
            for (int i = 0; i < 10; i += 2) {
                dx += d[i];
                dy += d[i + 1];
            }
            // The last operand extends the longer direction and the other returns to its start.
            // With sums of 100 across and 10 up, the last distance is d[10] across and -10 up.
            // Equal sums count as vertical.
            const bool isHorizontal = std::abs(dx) > std::abs(dy);
            return flexBy(run,
                          {d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7], d[8], d[9],
                           isHorizontal ? d[10] : minus(dx), isHorizontal ? minus(dy) : d[10]});
        }
    }
}

// ----- Width, stems, subroutines and components --------------------------------------------------

class Interpreter {
  public:
    // `registry`: for programs that only compute; null when drawing.
    Interpreter(FzenContext& context, FzenPsFont& font, FzenT2Operands& operands,
                FzenPsMasters* registry)
        : run(context, font),
          font(font),
          registry(registry),
          operands(operands),
          stack(operands.stack) {}

    std::int32_t drawGlyph() {
        // Stands unless takeWidth finds a width operand.
        width = font.values.defaultWidth;
        runCharString(font.charString, 0);
        run.close();
        return width;
    }

    // Runs to the end of the code or of the glyph; the number of bytes left.
    std::uint64_t fzenT2Run(FzenPsCode code, int depth);

  private:
    FzenPsRun run;
    FzenPsFont& font;
    // Also tells the two uses apart: when set, endChar() leaves the operands alone.
    FzenPsMasters* const registry;
    // Belongs to the caller, who finds the results of a computing program in it.
    FzenT2Operands& operands;
    FzenPsStack& stack;

    // Checked by the loop of each call level, so an endchar inside a subroutine ends the callers
    // too.
    bool isEnded = false;
    // Set while the two parts of an accented glyph are drawn; it protects the width of the whole
    // and forbids accents within accents.
    bool isComponent = false;
    // Says that the question of the width is settled, not that a width was found.
    bool hasWidth = false;
    std::int32_t width = 0;

    FzenPsStem stems[mostStems];
    std::int32_t stemCount = 0;
    // Whether the outline has been given stems since the glyph or component began.
    bool hasHints = false;

    // The first operator that clears the stack tells by its operands whether there is a width.
    void takeWidth(bool isThere) {
        // The exchange settles the matter at the first call, even when there is no width, so a
        // spare operand later on is not mistaken for one.
        if (std::exchange(hasWidth, true) || !isThere)
            return;
        // A component's width must still leave the stack, but does not replace that of the
        // accented glyph.
        if (!isComponent)
            width = fzenWrapAdd(font.values.nominalWidth, stack[0]);
        // The width lies at the bottom, so the other operands move down one place.
        std::copy(stack.values + 1, stack.values + stack.count, stack.values);
        --stack.count;
    }

    void addStems(bool isVertical) {
        // Stems come in pairs, so an odd count means that a width comes first.
        takeWidth(stack.count & 1);
        std::int64_t edge = 0;
        for (std::int32_t i = 0; i + 1 < stack.count; i += 2) {
            if (stemCount == mostStems)
                throw FzenFailure{fzenPsErrorStems};
            // Each stem is measured from the far edge of the one before, starting at 0 for each
            // operator: 10 20 30 5 gives stems from 10 to 30 and from 60 to 65.
            const std::int64_t low = edge + stack[i];
            edge = low + stack[i + 1];
            stems[stemCount++] = run.stem(isVertical, low, edge);
        }
        stack.count = 0;
    }

    // Operands before a mask are vertical stems. A cntrmask tells which stems are to keep equal
    // distances; it leaves out none.
    void fzenT2ApplyHintMask(FzenPsCode& code, bool isCounterMask) {
        // Has to come first, since the length of the mask depends on the number of stems, these
        // included.
        addStems(true);
        FzenPsStem chosen[mostStems];
        std::int32_t count = 0;
        std::uint8_t mask = 0;
        for (std::int32_t i = 0; i < stemCount; ++i) {
            // One byte for eight stems, highest bit first: with 10 stems there are two bytes, and
            // the tenth stem is bit 0x40 of the second. The bytes are read for a cntrmask as well,
            // or they would be run as operators.
            if (i % 8 == 0)
                mask = code.next();
            if (mask & 0x80 >> i % 8)
                chosen[count++] = stems[i];
        }
        if (isCounterMask)
            return;
        fzenPsSetStems(run.context, run.outline, chosen, count);
        hasHints = true;
    }

    void fzenT2ApplyAllStems() {
        fzenPsSetStems(run.context, run.outline, stems, stemCount);
        hasHints = true;
    }

    void move(bool hasX, bool hasY) {
        // A move takes one or two operands, so anything beyond that means a width.
        takeWidth(stack.count > hasX + hasY);
        stack.need(hasX + hasY);
        // hasX serves as the index of y: 1 when x lies before it, 0 when y is alone.
        run.moveBy(hasX ? stack[0] : 0, hasY ? stack[hasX] : 0);
        // If no hintmask has chosen by the first move, all stems count. Later moves keep the
        // choice.
        if (!hasHints)
            fzenT2ApplyAllStems();
        stack.count = 0;
    }

    void runCharString(const FzenPsBytes& bytes, int depth) {
        fzenT2Run(run.open(bytes, fzenPsErrorProgram), depth);
    }

    void call(const FzenCffIndex& subrs, int depth) {
        // Programs store subroutine numbers less this bias, so that small operands reach more of
        // them. Among 500 subroutines, -107 calls the first and 10 calls number 117.
        const std::int32_t bias = subrs.count < 1240 ? 107 : subrs.count < 33900 ? 1131 : 32768;
        const std::int64_t number = (stack.pop() >> 16) + bias;
        // The depth grows by one from 0 with each call, so testing for equality is enough to stop
        // endless recursion.
        if (number < 0 || number >= subrs.count || depth == fzenPsDeepestCall)
            throw FzenFailure{fzenPsErrorProgram};
        runCharString(fzenCffIndexGet(subrs, static_cast<std::uint32_t>(number)), depth + 1);
    }

    // An accent's stems move along with it.
    void drawComponent(std::int32_t code, std::int64_t x, std::int64_t y) {
        run.charge(font.charStrings.count * fzenCost::name);  // the search goes through all
        const FzenPsBytes component = fzenCffStandardGlyph(font, code >> 16);
        if (!component)
            throw FzenFailure{fzenErrorNoCharacter};
        run.startAt(x, y);
        // Each component starts like a glyph of its own. With isEnded still set from endChar() it
        // would not run at all, and old stems would shift the bits of its masks.
        stack.count = stemCount = 0;
        isEnded = hasHints = hasWidth = false;
        runCharString(component, 0);
    }

    void endChar() {
        // Set before the early return, so that computing programs stop here too, with their
        // operands left for the caller.
        isEnded = true;
        if (registry)
            return;
        // An accented glyph has four operands and others have none; one more is the width.
        takeWidth(stack.count == 1 || stack.count == 5);
        if (stack.count < 2 || font.isCid)
            return;
        if (stack.count != 4 || isComponent)
            throw FzenFailure{fzenPsErrorAccent};
        isComponent = true;
        // All four operands and the current point are read before drawing, because drawComponent
        // clears the stack and moves the point.
        const std::int64_t accentX = run.x + stack[0], accentY = run.y + stack[1];
        const std::int32_t base = stack[2], accent = stack[3];
        drawComponent(base, 0, 0);
        drawComponent(accent, accentX, accentY);
        // Needed again: drawComponent resets it, and a component may run out of bytes without an
        // endchar.
        isEnded = true;
    }

    void escape(std::uint8_t op) {
        // Arithmetic leaves its results on the stack for later operators, while a flex clears it.
        if (op < escHFlex || op > escFlex1)
            return fzenT2Calculate(op, operands, registry);
        flex(run, op, stack);
        stack.count = 0;
    }

    void operate(std::uint8_t op, FzenPsCode& code, int depth) {
        switch (op) {
            case opHStem:
            case opHStemHm:
                return addStems(false);
            case opVStem:
            case opVStemHm:
                return addStems(true);
            case opHintMask:
            case opCntrMask:
                return fzenT2ApplyHintMask(code, op == opCntrMask);
            case opRMoveTo:
            case opHMoveTo:
            case opVMoveTo:
                // Only rmoveto passes both tests and takes x and y.
                return move(op != opVMoveTo, op != opHMoveTo);
            case opCallSubr:
                return call(font.values.subrs, depth);
            case opCallGSubr:
                return call(font.globalSubrs, depth);
            case opEscape:
                return escape(code.next());
            case opBlend:
                // The blended values stay on the stack as operands for the next operator.
                return fzenT2Blend(stack, font.masters);
            case opEndChar:
                return endChar();
            default:
                // The count is cleared on the way in, while draw() still reads the values in
                // place.
                return draw(run, op, stack.values, std::exchange(stack.count, 0));
        }
    }
};

// code is a copy, so a subroutine's reading does not move its caller's position, and the result
// counts bytes of this program alone.
std::uint64_t Interpreter::fzenT2Run(FzenPsCode code, int depth) {
    while (code.left() && !isEnded) {
        const std::uint8_t byte = code.next();
        if (byte == 255) {
            // Four bytes already make a 16.16 value; the shorter forms are whole numbers and need
            // scaling.
            stack.push(code.integer(4));
        } else if (byte >= 32) {
            stack.push(code.smallNumber(byte) * fzenPsOne);
        } else if (byte == opShortInt) {
            stack.push(code.integer(2) * fzenPsOne);
        } else {
            // Leaves this level only, and the caller goes on after its call.
            if (byte == opReturn)
                break;
            operate(byte, code, depth);
        }
    }
    return code.left();
}

}  // namespace

std::int32_t fzenT2Glyph(FzenContext& context, FzenPsFont& font) {
    // Zeroed for each glyph, so no transient value carries over from the one before.
    FzenT2Operands operands{};
    return Interpreter(context, font, operands, nullptr).drawGlyph();
}

std::uint64_t fzenT2Compute(FzenContext& context, FzenPsFont& font, const FzenPsBytes& program,
                            FzenT2Operands& operands, FzenPsMasters& masters) {
    Interpreter interpreter(context, font, operands, &masters);
    // Bytes run minus bytes left: a program of 40 bytes that ends with 10 unread has taken 30, and
    // those are charged after the run.
    const std::uint64_t taken =
        program.size - interpreter.fzenT2Run({program, fzenPsErrorProgram}, 0);
    if (!context.meter.take(taken * fzenCost::charStringByte))
        throw FzenFailure{fzenPsErrorProgram};
    return taken;
}
