#include "fonts/postscript/type1_charstring.h"

#include <algorithm>
#include <array>
#include <utility>

#include "fonts/postscript/cff.h"
#include "fonts/postscript/charstring.h"
#include "fonts/postscript/font.h"
#include "fonts/postscript/type1_private.h"

// A stack machine on whole font units. Numbers push; the other bytes are commands, each of which
// takes its own operands from the top. The first command gives the side bearing, where the current
// point starts and from where stems count, and the width. Stems may come at any time and add to
// those before.
//
// What the language lacks a font does through "other subroutines", PostScript procedures known by
// their numbers: flex, hint replacement and the blending of masters. Here they leave their results
// on the one stack, so that the command pop, which would fetch them, has nothing to do.

namespace {

enum Command : std::uint8_t {
    opHStem = 1,
    opVStem = 3,
    opVMoveTo = 4,
    opRLineTo = 5,
    opHLineTo = 6,
    opVLineTo = 7,
    opRRCurveTo = 8,
    opClosePath = 9,
    opCallSubr = 10,
    opReturn = 11,
    opEscape = 12,
    opHsbw = 13,
    opEndChar = 14,
    opMoveTo = 15,
    opLineTo = 16,
    opCurveTo = 17,
    opRMoveTo = 21,
    opHMoveTo = 22,
    opVHCurveTo = 30,
    opHVCurveTo = 31,
};

enum Escape : std::uint8_t {
    escVStem3 = 1,
    escHStem3 = 2,
    escSeac = 6,
    escSbw = 7,
    escDiv = 12,
    escCallOtherSubr = 16,
    escSetCurrentPoint = 33,
};

enum OtherSubr { flexEnd, flexStart, flexPoint, hintReplacement, firstBlend = 14, lastBlend = 18 };

// `deltas`: how much more than the base the value is in each of the other masters.
std::int32_t fzenMmBlendValue(const FzenPsMasters& masters, std::int32_t base,
                              const std::int32_t* deltas) {
    // Unsigned, so that what does not fit wraps.
    auto sum = static_cast<std::uint64_t>(std::int64_t{base} * fzenPsOne + fzenPsOne / 2);
    for (std::int32_t master = 1; master < masters.count; ++master)
        sum +=
            static_cast<std::uint64_t>(std::int64_t{deltas[master - 1]} * masters.weights[master]);
    return static_cast<std::int32_t>(sum >> 16);
}

class Interpreter {
  public:
    Interpreter(FzenContext& context, FzenPsFont& font, FzenT1Mode mode)
        : run(context, font), font(font), mode(mode) {}

    std::int32_t drawGlyph() {
        runCharString(font.charString, 0);
        run.close();
        return width;
    }

  private:
    FzenPsRun run;
    FzenPsFont& font;
    const FzenT1Mode mode;
    FzenPsStack stack{};

    bool isEnded = false;
    bool isComponent = false;
    bool isFlex = false;
    std::int32_t width = 0, bearing = 0;    // 16.16; the bearing last given
    std::int64_t originX = 0, originY = 0;  // of the component

    // Takes operands as distances, 16.16.
    template <std::size_t count>
    std::array<std::int32_t, count> take() {
        std::array<std::int32_t, count> distances;
        const std::int32_t* const values = stack.take(count);
        std::transform(values, values + count, distances.begin(), [](std::int32_t units) {
            return std::clamp(units, -32767, 32767) * fzenPsOne;
        });
        return distances;
    }

    FzenPoint takePoint() {
        const auto [x, y] = take<2>();
        return {fzenPsRounded(x), fzenPsRounded(y)};
    }

    void runCharString(const FzenPsBytes& bytes, int depth) {
        FzenPsCode code = run.open(bytes, depth ? fzenPsErrorSubrs : fzenPsErrorGlyphData);
        while (!isEnded) {
            const std::uint8_t byte = code.next();
            if (byte >= 32) {
                stack.push(byte == 255 ? code.integer(4) : code.smallNumber(byte));
                continue;
            }
            if (byte == opReturn && depth > 0)
                return;
            if (byte == opCallSubr)
                call(depth);
            else if (byte == opEscape)
                escape(code.next());
            else
                operate(byte);
        }
    }

    void call(int depth) {
        const auto number = static_cast<std::uint32_t>(stack.pop());
        if (depth == fzenPsDeepestCall)
            throw FzenFailure{fzenPsErrorProgram};
        if (font.isType1)
            return runCharString(fzenT1Subr(font, number), depth + 1);
        if (number >= font.values.subrs.count)
            throw FzenFailure{fzenPsErrorSubrNumber};
        runCharString(fzenCffIndexGet(font.values.subrs, number), depth + 1);
    }

    // ----- Metrics and components

    void setMetrics(std::int32_t bearingX, std::int32_t bearingY, std::int32_t advance) {
        bearing = bearingX;
        run.startAt(originX + bearingX, originY + bearingY);
        if (isComponent)
            return run.moveBy(0, 0);
        width = advance;
        isEnded = mode == FzenT1Mode::width;
    }

    FzenPsBytes componentOf(std::int32_t code) {
        // The search goes through all names.
        run.charge((font.type1.glyphCount + font.charStrings.count) * fzenCost::name);
        FzenPsBytes bytes{};
        if (!font.isType1 && !font.isCid)
            bytes = fzenCffStandardGlyph(font, code);
        else if (const FzenPsGlyph* glyph = fzenT1FindStdGlyph(font.type1, code))
            bytes = font.type1.bytesOf(glyph->charString);
        if (!bytes)
            throw FzenFailure{fzenPsErrorComponent};
        return bytes;
    }

    // An accented character, in place of all that has been drawn. The accent's side bearing point
    // lies at a distance from the base's.
    void seac() {
        const std::int32_t accent = stack.pop(), base = stack.pop();
        const auto [accentBearing, dx, dy] = take<3>();
        if (std::exchange(isComponent, true))
            throw FzenFailure{fzenPsErrorComponent};
        fzenPsBeginGlyph(run.context, run.outline);
        runCharString(componentOf(base), 0);
        isEnded = false;
        originX = std::int64_t{bearing} + dx - accentBearing;
        originY = dy;
        runCharString(componentOf(accent), 0);
    }

    // ----- Hints

    FzenPsStem takeStem(bool isVertical) {
        const auto [edge, size] = take<2>();
        return run.stem(isVertical, edge, std::int64_t{edge} + size);
    }

    void stem3(bool isVertical) {
        fzenPsAddStem3(run.context, run.outline,
                       {takeStem(isVertical), takeStem(isVertical), takeStem(isVertical)});
    }

    // ----- Other subroutines

    void pushPoint() {
        const FzenPoint point = run.by(0, 0);
        stack.push(point.x);
        stack.push(point.y);
    }

    // On the stack lie a reference point, the six points of two curves, the height and the end.
    void endFlex() {
        const std::int32_t height = stack.take(3)[0];
        FzenPoint points[6];
        for (int i = 6; i-- > 0;)
            points[i] = takePoint();
        takePoint();
        isFlex = false;
        fzenPsFlexTo(run.context, run.outline, points, height);
        pushPoint();
    }

    // The values of the first master, then for each of them its deltas.
    void blend(std::int32_t results, std::int32_t arguments) {
        const std::int32_t others = std::max(font.masters.count - 1, 0);
        if (arguments < results * (others + 1))
            throw FzenFailure{fzenPsErrorOperands};
        const std::int32_t* const values = stack.take(arguments);
        for (std::int32_t i = 0; i < results; ++i)
            stack.push(fzenMmBlendValue(font.masters, values[i], values + results + i * others));
    }

    void fzenT1OtherSubr(std::int32_t number, std::int32_t arguments) {
        constexpr std::int32_t blendResults[] = {1, 2, 3, 4, 6};
        if (number == flexEnd)
            endFlex();
        else if (number == flexStart)
            isFlex = true;
        else if (number == flexPoint)
            pushPoint();
        else if (number ==
                 hintReplacement)  // leaves the number of the subroutine with the new stems
            stack.take(std::max(arguments, 1) - 1);
        else if (number >= firstBlend && number <= lastBlend)
            blend(blendResults[number - firstBlend], arguments);
        else
            stack.take(std::max(arguments, 0));
    }

    // ----- Commands

    // Within a flex, moves only lead to its points.
    void moveBy(std::int32_t dx, std::int32_t dy) {
        if (isFlex)
            run.by(dx, dy);
        else
            run.moveBy(dx, dy);
    }

    FzenPoint takeCurrentPoint() {
        const auto [x, y] = take<2>();
        run.x = x;
        run.y = y;
        return run.by(0, 0);
    }

    void absoluteCurve() {
        const FzenPoint end = takeCurrentPoint(), c2 = takePoint(), c1 = takePoint();
        fzenPsCurveTo(run.context, run.outline, {c1, c2, end});
    }

    void divide() {
        const std::int32_t* const values = stack.take(2);
        if (values[1] == 0)
            throw FzenFailure{fzenPsErrorOperands};
        stack.push(static_cast<std::int32_t>((std::int64_t{values[0]} * 16 / values[1] + 8) >> 4));
    }

    // Unknown ones do nothing, like dotsection and pop.
    void escape(std::uint8_t command) {
        switch (command) {
            case escVStem3:
            case escHStem3:
                return stem3(command == escVStem3);
            case escSeac:
                return seac();
            case escSbw: {
                const auto d = take<4>();
                return setMetrics(d[0], d[1], d[2]);
            }
            case escDiv:
                return divide();
            case escCallOtherSubr: {
                const std::int32_t* const values = stack.take(2);
                return fzenT1OtherSubr(values[1], values[0]);
            }
            case escSetCurrentPoint:
                takeCurrentPoint();
                return;
            default:
                return;
        }
    }

    void draw(std::uint8_t command) {
        switch (command) {
            case opRLineTo: {
                const auto d = take<2>();
                return run.lineBy(d[0], d[1]);
            }
            case opHLineTo:
                return run.lineBy(take<1>()[0], 0);
            case opVLineTo:
                return run.lineBy(0, take<1>()[0]);
            case opLineTo:
                return fzenPsLineTo(run.context, run.outline, takeCurrentPoint());
            case opRRCurveTo: {
                const auto d = take<6>();
                return run.curveBy(d[0], d[1], d[2], d[3], d[4], d[5]);
            }
            case opVHCurveTo: {
                const auto d = take<4>();
                return run.curveBy(0, d[0], d[1], d[2], d[3], 0);
            }
            case opHVCurveTo: {
                const auto d = take<4>();
                return run.curveBy(d[0], 0, d[1], d[2], 0, d[3]);
            }
            case opCurveTo:
                return absoluteCurve();
            default:
                throw FzenFailure{fzenPsErrorCommand};
        }
    }

    void operate(std::uint8_t command) {
        switch (command) {
            case opHsbw: {
                const auto d = take<2>();
                return setMetrics(d[0], 0, d[1]);
            }
            case opHStem:
            case opVStem:
                return fzenPsAddStem(run.context, run.outline, takeStem(command == opVStem));
            case opRMoveTo: {
                const auto d = take<2>();
                return moveBy(d[0], d[1]);
            }
            case opHMoveTo:
                return moveBy(take<1>()[0], 0);
            case opVMoveTo:
                return moveBy(0, take<1>()[0]);
            case opMoveTo:
                takeCurrentPoint();
                return moveBy(0, 0);
            case opClosePath:  // the current point stays, and a contour may go on from there
                return run.moveBy(0, 0);
            case opEndChar:
                isEnded = true;
                return;
            default:
                return draw(command);
        }
    }
};

}  // namespace

std::int32_t fzenT1Run(FzenContext& context, FzenPsFont& font, FzenT1Mode mode) {
    return Interpreter(context, font, mode).drawGlyph();
}
