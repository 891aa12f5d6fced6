/*
 * Carries out the TrueType instructions that work on the stack, the vectors, the graphics state
 * and the flow, and binds opcodes to handlers in one table of 256 entries. The run loop stores the
 * opcode in exec.opcode and calls the handler from the table, so one handler can serve a range and
 * tell variants apart by the low bits. Operands travel through exec.sp, inline data and jumps move
 * exec.ip between exec.start and exec.end, and definitions are kept in the globals as pointers
 * into the program's bytes, which must therefore outlive them. Calls re-enter fzenTtRun with such
 * a body. Bad operands are either ignored with the stack still popped, or end the run through
 * Exec::fail.
 */
#include <algorithm>
#include <functional>

#include "fonts/core/bytes.h"
#include "fonts/truetype/exec.h"
#include "fonts/truetype/private_hints.h"

// The instructions that work on the stack, the graphics state and the flow of the program, and the
// table of all. The order in which operands are popped is part of the format; `const auto` lines
// that pop are therefore never joined.

namespace {

using Exec = FzenTtExec;

// ----- Vectors and zones ----------------------------------------------------------------------

constexpr FzenTtVector axisOf(const Exec& exec) {
    // Odd opcodes mean the x axis, even ones the y axis; 0x4000 is 1.0 in 2.14.
    return exec.opcode & 1 ? FzenTtVector{0x4000, 0} : FzenTtVector{0, 0x4000};
}

// A quarter turn counterclockwise: (0x4000, 0) becomes (0, 0x4000). The length stays the same, so
// the result needs no new normalizing.
constexpr FzenTtVector perpendicular(FzenTtVector v) {
    return {-v.y, v.x};
}

void setBothToAxis(Exec& exec) {
    fzenTtDirectionsSet(exec, axisOf(exec), axisOf(exec));
}

void setProjectionToAxis(Exec& exec) {
    // The freedom vector is handed back unchanged because the dot product and the move axis depend
    // on both vectors and must be worked out again.
    fzenTtDirectionsSet(exec, axisOf(exec), exec.freedom.vector);
}

// Setting the freedom vector alone leaves the dual projection vector.
void setFreedom(Exec& exec, FzenTtVector freedom) {
    // fzenTtDirectionsSet overwrites the dual projection with the projection, so it is saved
    // before the call and put back after it.
    const FzenTtDirection dual = exec.dualProjection;
    fzenTtDirectionsSet(exec, exec.projection.vector, freedom);
    exec.dualProjection = dual;
}

void setFreedomToAxis(Exec& exec) {
    setFreedom(exec, axisOf(exec));
}

void setFreedomToProjection(Exec& exec) {
    setFreedom(exec, exec.projection.vector);
}

// Pops two points; the line between them gives the vector, turned for odd opcodes.
template <class Position>
FzenTtVector lineDirection(const Exec& exec, std::int32_t p1, std::int32_t p2, Position position) {
    exec.charge(8);  // for a square root
    // The vector runs from p1, looked up in zp2, to p2, looked up in zp1. Points that coincide
    // normalize to the x axis, which an odd opcode then turns into the y axis.
    const FzenTtVector v =
        fzenTtVectorNormalize((exec.zp1->*position)(p2) - (exec.zp2->*position)(p1));
    return exec.opcode & 1 ? perpendicular(v) : v;
}

void setProjectionToLine(Exec& exec) {
    const std::int32_t p1 = exec.pop();
    const std::int32_t p2 = exec.pop();
    fzenTtDirectionsSet(exec, lineDirection(exec, p1, p2, &FzenTtZone::current),
                        exec.freedom.vector);
}

void setFreedomToLine(Exec& exec) {
    const std::int32_t p1 = exec.pop();
    const std::int32_t p2 = exec.pop();
    setFreedom(exec, lineDirection(exec, p1, p2, &FzenTtZone::current));
}

void setDualProjectionToLine(Exec& exec) {
    const std::int32_t p1 = exec.pop();
    const std::int32_t p2 = exec.pop();
    fzenTtDirectionsSet(exec, lineDirection(exec, p1, p2, &FzenTtZone::current),
                        exec.freedom.vector);
    // This has to come after fzenTtDirectionsSet, which would replace it. The same two points are
    // measured again in their scaled positions, so the dual vector may differ from the projection
    // once points have moved.
    exec.dualProjection = FzenTtDirection::along(lineDirection(exec, p1, p2, &FzenTtZone::scaled));
}

// y lies on top of x. Just the low 16 bits of each count, read as signed 2.14, and the vector is
// taken as given, without normalizing.
FzenTtVector popVector(Exec& exec) {
    const auto y = static_cast<std::int16_t>(exec.pop());
    const auto x = static_cast<std::int16_t>(exec.pop());
    return {x, y};
}

void setProjectionFromStack(Exec& exec) {
    fzenTtDirectionsSet(exec, popVector(exec), exec.freedom.vector);
}

void setFreedomFromStack(Exec& exec) {
    setFreedom(exec, popVector(exec));
}

// Pushes x before y, the order in which popVector takes them back.
template <FzenTtDirection Exec::*direction>
void getVector(Exec& exec) {
    exec.push((exec.*direction).vector.x);
    exec.push((exec.*direction).vector.y);
}

template <std::int32_t Exec::*point>
void setReferencePoint(Exec& exec) {
    exec.*point = exec.pop();
}

// 1, 2, 4: zp0, zp1, zp2.
template <int pointers>
void setZonePointer(Exec& exec) {
    const std::int32_t zone = exec.pop();
    // Another zone number leaves the pointers as they were, though the operand is gone from the
    // stack.
    if (zone != 0 && zone != 1)
        return;
    // The template argument is a set of bits, so 7 moves all three pointers at once.
    if (pointers & 1)
        exec.zp0 = &exec.zones[zone];
    if (pointers & 2)
        exec.zp1 = &exec.zones[zone];
    if (pointers & 4)
        exec.zp2 = &exec.zones[zone];
}

// ----- Graphics state ---------------------------------------------------------------------------

template <auto field>
void setState(Exec& exec) {
    // The field's own type decides how the popped 32-bit value is converted; its range is not
    // checked.
    auto& target = exec.state.*field;
    target = static_cast<std::remove_reference_t<decltype(target)>>(exec.pop());
}

template <FzenTtRound round>
void setRound(Exec& exec) {
    exec.state.round = round;
}

template <bool on>
void setAutoFlip(Exec& exec) {
    exec.state.autoFlip = on;
}

void setLoop(Exec& exec) {
    exec.loop = exec.pop();
}

void setSingleWidth(Exec& exec) {
    // The width is kept in font units beside the scaled value, because fzenTtExecute scales it
    // anew from the units before a glyph program.
    exec.state.singleWidthUnits = static_cast<std::int16_t>(exec.pop());
    exec.state.singleWidth = exec.globals.scale(exec.state.singleWidthUnits);
}

void fzenTtSuperRoundSet(Exec& exec) {
    const std::int32_t n = exec.pop();
    FzenTtGraphicsState& state = exec.state;
    // The operand packs three choices: bits 6 and 7 the period, bits 4 and 5 the phase, the low
    // four bits the threshold. For example 0x48 gives period 64, phase 0 and threshold ((8 - 4) *
    // 64 + 4) >> 3 = 32, which rounds like the ordinary grid.
    const int size = n >> 6 & 3;
    if (exec.opcode & 1) {
        // Quarter, half and whole diagonals of a pixel in 2.30.
        constexpr std::int32_t periods[] = {379625062, 759250125, 1518500250, 999};
        state.round = FzenTtRound::super45;
        state.period45 = periods[size];
        // From 2.30 to 26.6 with rounding: half a diagonal, 759250125, becomes 45. The exact value
        // stays in period45 for the rounding itself; this short one serves for the phase and the
        // threshold.
        state.period = static_cast<std::int16_t>((state.period45 + 0x800000) >> 24);
    } else {
        constexpr std::int16_t periods[] = {32, 64, 128, 999};
        state.round = FzenTtRound::super;
        state.period = periods[size];
    }
    const int period = state.period;
    // None, a quarter, a half and three quarters of the period, rounded to whole units: for 45
    // they are 0, 11, 23 and 34.
    const int phases[] = {0, (period + 2) >> 2, (period + 1) >> 1, (3 * period + 2) >> 2};
    state.phase = static_cast<std::int16_t>(phases[n >> 4 & 3]);
    // Zero stands for the largest value below the period, which makes rounding go up. Other values
    // count eighths of the period from -3 to 11, so the threshold may be negative: 1 with period
    // 64 gives -24.
    const int threshold = n & 15;
    state.threshold = static_cast<std::int16_t>(
        threshold == 0 ? period - 1 : ((threshold - 4) * period + 4) >> 3);
}

void setScanType(Exec& exec) {
    const std::int32_t type = exec.pop();
    if (type >= 0 && type <= 2)
        exec.state.scanType = static_cast<std::uint16_t>(type);
}

void setInstructionControl(Exec& exec) {
    const std::int32_t selector = exec.pop();
    const std::int32_t value = exec.pop();
    // Both operands are popped before this test, so the stack ends the same whether or not the
    // request counts. Outside the control value program it has no effect.
    if (exec.program != FzenTtProgram::controlValues || (selector != 1 && selector != 2))
        return;
    std::uint8_t& control = exec.globals.instructionControl;
    // The selector doubles as the mask of the bit to change: selector 2 with value 2 sets bit 1,
    // and with value 0 clears it. The other bits survive.
    control = static_cast<std::uint8_t>((control & ~selector) | (value & selector));
}

// ----- Stack ------------------------------------------------------------------------------------

void duplicate(Exec& exec) {
    const std::int32_t value = exec.pop();
    exec.push(value);
    exec.push(value);
}

void drop(Exec& exec) {
    exec.pop();
}

void clear(Exec& exec) {
    // exec.sp points at the next free slot, so an empty stack has it at the base.
    exec.sp = exec.globals.stack;
}

void swap(Exec& exec) {
    const std::int32_t first = exec.pop();
    const std::int32_t second = exec.pop();
    exec.push(first);
    exec.push(second);
}

void depth(Exec& exec) {
    exec.push(exec.stackDepth());
}

void copyIndexed(Exec& exec) {
    const std::int32_t k = exec.pop();
    // The index is already popped, so 1 means the present top. An index out of range yields 0,
    // which keeps the stack as deep as the program expects.
    exec.push(k >= 1 && k <= exec.stackDepth() ? exec.sp[-std::ptrdiff_t{k}] : 0);
}

// Takes out the k-th value from the top and closes the gap: with k = 3, a b c becomes b c a. The
// depth does not change, and a k out of range leaves the stack alone.
void moveToTop(Exec& exec, std::int32_t k) {
    if (k < 1 || k > exec.stackDepth())
        return;
    // The shifting costs time in proportion to k, so deep moves are charged for.
    exec.chargePassed(k / 4);
    std::int32_t* const value = exec.sp - k;
    std::rotate(value, value + 1, exec.sp);
}

void moveIndexed(Exec& exec) {
    const std::int32_t k = exec.pop();
    // An index of 0 is replaced by a 0 on the stack, which keeps its depth; with any other index
    // the stack ends one shorter.
    if (k == 0)
        exec.push(0);
    else
        moveToTop(exec, k);
}

void roll(Exec& exec) {
    moveToTop(exec, 3);
}

// The next bytes of the program.
const std::uint8_t* inlineData(Exec& exec, std::ptrdiff_t size) {
    // Comparing the bytes left, before exec.ip moves, keeps the pointer from ever passing the end
    // of the running code. A program cut off within its data fails here.
    if (exec.end - exec.ip < size)
        Exec::fail();
    const std::uint8_t* const data = exec.ip;
    exec.ip += size;
    return data;
}

void pushBytes(Exec& exec, int count) {
    const std::uint8_t* const data = inlineData(exec, count);
    // One test covers the whole group, so the copy needs no check per value. Bytes are unsigned
    // and arrive as 0 to 255.
    if (exec.stackEnd - exec.sp < count)
        Exec::fail();
    exec.sp = std::copy(data, data + count, exec.sp);
}

void pushWords(Exec& exec, int count) {
    const std::uint8_t* const data = inlineData(exec, 2 * count);
    if (exec.stackEnd - exec.sp < count)
        Exec::fail();
    // Words are big-endian and signed, so 0xFFFF arrives as -1.
    for (int i = 0; i < count; ++i)
        *exec.sp++ = fzenBigSigned16(data + 2 * i);
}

void pushCountedBytes(Exec& exec) {
    // The inner call takes the count byte first, which leaves exec.ip at the data that pushBytes
    // reads next. A count of 0 pushes nothing.
    pushBytes(exec, *inlineData(exec, 1));
}

void pushCountedWords(Exec& exec) {
    pushWords(exec, *inlineData(exec, 1));
}

void pushFewBytes(Exec& exec) {
    // The low three bits hold the count less one: 0xB0 pushes one byte, 0xB7 eight.
    pushBytes(exec, (exec.opcode & 7) + 1);
}

void pushFewWords(Exec& exec) {
    pushWords(exec, (exec.opcode & 7) + 1);
}

// ----- Storage, control values, questions -------------------------------------------------------

void writeStorage(Exec& exec) {
    const std::int32_t value = exec.pop();
    // As an unsigned number a negative index becomes huge, so a single comparison rejects both
    // ends of the range. Writes out of range are dropped, and readStorage answers such an index
    // with 0.
    const auto index = static_cast<std::uint32_t>(exec.pop());
    if (index < exec.globals.storageCount)
        exec.globals.storage[index] = value;
}

void readStorage(Exec& exec) {
    const auto index = static_cast<std::uint32_t>(exec.pop());
    exec.push(index < exec.globals.storageCount ? exec.globals.storage[index] : 0);
}

void readControlValue(Exec& exec) {
    exec.push(fzenTtCvtRead(exec, exec.pop()));
}

void writeControlValue(Exec& exec) {
    const std::int32_t value = exec.pop();
    const std::int32_t index = exec.pop();
    if (static_cast<std::uint32_t>(index) >= exec.globals.cvtCount)
        return;
    std::int32_t& entry = exec.globals.cvt[index];
    // Stored before it is read back, because the reading works from the entry.
    entry = value;
    // Reading stretches the value; what is kept makes up for it.
    const std::int32_t read = fzenTtCvtRead(exec, index);
    // The entry becomes value * value / read: if 100 reads back as 50, then 200 is stored and
    // reads as 100. A zero on either side is left alone, which also avoids dividing by zero.
    if (value != 0 && read != 0 && read != value)
        entry = cmnFixMul(value, cmnFixDiv(value, read, 16), 16);
}

void writeControlValueUnits(Exec& exec) {
    const std::int32_t value = exec.pop();
    const auto index = static_cast<std::uint32_t>(exec.pop());
    // The value comes in font units and is scaled once here, so the table holds scaled values
    // whichever instruction wrote them.
    if (index < exec.globals.cvtCount)
        exec.globals.cvt[index] = exec.globals.scale(value);
}

void pushPpem(Exec& exec) {
    exec.push(fzenTtStretched(exec, exec.globals.ppem) & 0xFFFF);
}

void pushPointSize(Exec& exec) {
    exec.push(exec.globals.pointSize);
}

void getInfo(Exec& exec) {
    const std::int32_t selector = exec.pop();
    // Selector bits ask and other bits answer: 2 asks about rotation and is answered by 0x100, 4
    // asks about stretching and is answered by 0x200. Selector bits not tested here add nothing to
    // the answer.
    std::int32_t info = selector & 1;  // the engine's version is 1
    if ((selector & 2) && exec.globals.rotated)
        info |= 0x100;
    if ((selector & 4) && exec.globals.stretched)
        info |= 0x200;
    exec.push(info);
}

// ----- Arithmetic -------------------------------------------------------------------------------

template <auto operation>
void binary(Exec& exec) {
    // The top of the stack is the right operand, so for pushed a, b the result is a - b or a < b.
    // Comparisons give bool, which is pushed as 1 or 0.
    const std::int32_t b = exec.pop();
    const std::int32_t a = exec.pop();
    exec.push(operation(a, b));
}

template <auto operation>
void unary(Exec& exec) {
    exec.push(operation(exec.pop()));
}

// Cut towards zero, not rounded: font programs unpack numbers with it.
std::int32_t divide(std::int32_t a, std::int32_t b) {
    constexpr std::int64_t most = 0x7FFFFFFF;
    if (b == 0)
        return cmnFixDiv(a, b, 6);
    // Both operands are 26.6, so the quotient needs a factor of 64: 128 / 192 gives 8192 / 192 =
    // 42, where rounding would give 43. The product is formed in 64 bits, and the clamp brings
    // large quotients back into 32.
    return static_cast<std::int32_t>(std::clamp(std::int64_t{a} * 64 / b, -most, most));
}

std::int32_t isOddPixel(std::int32_t value) {
    // A fresh graphics state is used instead of exec.state, so the rounding that the program has
    // chosen does not matter. Bit 6 is the lowest bit of whole pixels: a rounded 192 gives 1, 128
    // gives 0.
    return fzenTtRoundValue(FzenTtGraphicsState{}, value, 0) >> 6 & 1;
}

void roundDistance(Exec& exec) {
    const std::int32_t value = exec.pop();
    // The low two bits of the opcode choose one of four compensations, so 0x68 to 0x6B share this
    // handler.
    exec.push(fzenTtRoundValue(exec.state, value, exec.globals.compensation[exec.opcode & 3]));
}

void compensateDistance(Exec& exec) {
    const std::int32_t value = exec.pop();
    exec.push(fzenTtCompensate(value, exec.globals.compensation[exec.opcode & 3]));
}

// ----- Flow -------------------------------------------------------------------------------------

enum Opcode : std::uint8_t {
    opElse = 0x1B,
    opEndFunction = 0x2D,
    opPushCountedBytes = 0x40,
    opPushCountedWords = 0x41,
    opIf = 0x58,
    opEndIf = 0x59,
};

// Takes the next opcode without running it and skips its inline data.
std::uint8_t fzenTtSkipPushData(Exec& exec) {
    // Inline data may hold any byte, even 0x59 or 0x2D, and must not be mistaken for an opcode.
    // That is why bodies and branches are walked instruction by instruction rather than searched
    // for their end.
    const std::uint8_t opcode = *inlineData(exec, 1);
    if (opcode == opPushCountedBytes)
        inlineData(exec, *inlineData(exec, 1));
    else if (opcode == opPushCountedWords)
        inlineData(exec, 2 * *inlineData(exec, 1));
    else if (opcode >= 0xB0 && opcode <= 0xB7)
        inlineData(exec, (opcode & 7) + 1);
    else if (opcode >= 0xB8 && opcode <= 0xBF)
        inlineData(exec, 2 * ((opcode & 7) + 1));
    return opcode;
}

// To the end of the current IF, or to its ELSE.
void skipBranch(Exec& exec, bool stopAtElse) {
    const std::uint8_t* const from = exec.ip;
    // Nested IFs raise the level, so their ELSE and end are passed over. exec.ip ends just behind
    // the ELSE or end that was found, where the loop goes on. Without one, inlineData fails at the
    // end of the code.
    for (int level = 1; level > 0;) {
        const std::uint8_t opcode = fzenTtSkipPushData(exec);
        if (opcode == opIf)
            ++level;
        else if (opcode == opEndIf)
            --level;
        else if (opcode == opElse && level == 1 && stopAtElse)
            break;
    }
    exec.chargePassed(exec.ip - from);
}

void ifTrue(Exec& exec) {
    if (exec.pop() == 0)
        skipBranch(exec, true);
}

void elseBranch(Exec& exec) {
    // An ELSE is met when the branch before it has been run, so everything to the matching end is
    // skipped. A false IF has already stepped past its ELSE.
    skipBranch(exec, false);
}

void nothing(Exec&) {}

// The offset counts from the jump's own byte.
void jump(Exec& exec, std::int32_t offset) {
    // exec.ip is already one beyond the opcode, hence the - 1: a jump at position 10 with offset 5
    // lands on 15. The target is checked as a number before it becomes a pointer. Landing exactly
    // on the end is allowed and finishes the running code; a jump cannot leave the current
    // function body.
    const std::ptrdiff_t target = exec.ip - 1 - exec.start + std::ptrdiff_t{offset};
    if (target < 0 || target > exec.end - exec.start)
        Exec::fail();
    exec.ip = exec.start + target;
}

void jumpAlways(Exec& exec) {
    jump(exec, exec.pop());
}

template <bool wanted>
void jumpIf(Exec& exec) {
    const bool condition = exec.pop() != 0;
    // The offset is popped even when the jump is not taken, or it would stay on the stack.
    const std::int32_t offset = exec.pop();
    if (condition == wanted)
        jump(exec, offset);
}

// Skips the body of a definition.
FzenTtCode takeBody(Exec& exec) {
    const std::uint8_t* const body = exec.ip;
    while (fzenTtSkipPushData(exec) != opEndFunction)
        continue;
    exec.chargePassed(exec.ip - body);
    // The end marker has been consumed but is not part of the body: three bytes and the marker
    // move exec.ip by four, and the length is three. A function therefore ends by reaching the end
    // of its code.
    return {body, static_cast<std::uint32_t>(exec.ip - 1 - body)};
}

void defineFunction(Exec& exec) {
    const auto number = static_cast<std::uint32_t>(exec.pop());
    // The body is skipped before the number is checked, so an ignored definition is not run as
    // ordinary code. A later definition of the same number replaces the earlier one.
    const FzenTtCode body = takeBody(exec);
    if (number < exec.globals.functionCount)
        exec.globals.functions[number] = body;
}

const FzenTtCode& functionOf(Exec& exec, std::int32_t number) {
    const auto index = static_cast<std::uint32_t>(number);
    // A null start marks a number in range that has not been defined.
    if (index >= exec.globals.functionCount || !exec.globals.functions[index].start)
        Exec::fail();
    return exec.globals.functions[index];
}

void callFunction(Exec& exec) {
    fzenTtRun(exec, functionOf(exec, exec.pop()));
}

void callRepeatedly(Exec& exec) {
    // Held as a copy, so the repeats run the same body even if it redefines its own number. A
    // count of zero or less runs nothing, yet the function must still exist.
    const FzenTtCode body = functionOf(exec, exec.pop());
    for (std::int32_t count = exec.pop(); count > 0; --count)
        fzenTtRun(exec, body);
}

void defineInstruction(Exec& exec) {
    const auto opcode = static_cast<std::uint8_t>(exec.pop());
    const FzenTtCode body = takeBody(exec);
    FzenTtGlobals& globals = exec.globals;
    // instructionCodes and instructions run in parallel: the place of an opcode in the first is
    // the place of its body in the second. A known opcode has its body replaced, and a new one is
    // dropped when there is no room.
    std::uint8_t* const codes = globals.instructionCodes;
    std::uint8_t* const end = codes + globals.instructionCount;
    const auto index = std::find(codes, end, opcode) - codes;
    if (index == globals.instructionCount) {
        if (globals.instructionCount == globals.instructionRoom)
            return;
        codes[globals.instructionCount++] = opcode;
    }
    globals.instructions[index] = body;
}

// An opcode without a meaning of its own: the font may have given it one.
void runDefinition(Exec& exec) {
    const FzenTtGlobals& globals = exec.globals;
    const std::uint8_t* const codes = globals.instructionCodes;
    const std::uint8_t* const end = codes + globals.instructionCount;
    const std::uint8_t* const found = std::find(codes, end, exec.opcode);
    // Just the opcodes without a handler in the table get here, so a definition for a built-in
    // opcode is stored but not used.
    if (found == end)
        Exec::fail();
    fzenTtRun(exec, globals.instructions[found - codes]);
}

// Other fonts may define these opcodes as they like.
template <FzenTtInstruction operation>
void ofStrokeFonts(Exec& exec) {
    (exec.globals.isStrokeFont ? operation : runDefinition)(exec);
}

void fail(Exec&) {
    Exec::fail();
}

// ----- The table --------------------------------------------------------------------------------

struct Entry {
    // Both ends belong to the range.
    std::uint8_t first, last;
    FzenTtInstruction operation;
};

using S = FzenTtGraphicsState;

// Opcodes 0x83, 0x84 and 0x8F to 0xA6 are not listed and so fall to the font's definitions. The
// end marker 0x2D is bound to fail, because takeBody consumes it and running it means there was no
// definition around it.
constexpr Entry entries[] = {
    {0x00, 0x01, setBothToAxis},
    {0x02, 0x03, setProjectionToAxis},
    {0x04, 0x05, setFreedomToAxis},
    {0x06, 0x07, setProjectionToLine},
    {0x08, 0x09, setFreedomToLine},
    {0x0A, 0x0A, setProjectionFromStack},
    {0x0B, 0x0B, setFreedomFromStack},
    {0x0C, 0x0C, getVector<&Exec::projection>},
    {0x0D, 0x0D, getVector<&Exec::freedom>},
    {0x0E, 0x0E, setFreedomToProjection},
    {0x0F, 0x0F, fzenTtIntersect},
    {0x10, 0x10, setReferencePoint<&Exec::rp0>},
    {0x11, 0x11, setReferencePoint<&Exec::rp1>},
    {0x12, 0x12, setReferencePoint<&Exec::rp2>},
    {0x13, 0x13, setZonePointer<1>},
    {0x14, 0x14, setZonePointer<2>},
    {0x15, 0x15, setZonePointer<4>},
    {0x16, 0x16, setZonePointer<7>},
    {0x17, 0x17, setLoop},
    {0x18, 0x18, setRound<FzenTtRound::toGrid>},
    {0x19, 0x19, setRound<FzenTtRound::toHalfGrid>},
    {0x1A, 0x1A, setState<&S::minimumDistance>},
    {0x1B, 0x1B, elseBranch},
    {0x1C, 0x1C, jumpAlways},
    {0x1D, 0x1D, setState<&S::cvtCutIn>},
    {0x1E, 0x1E, setState<&S::singleWidthCutIn>},
    {0x1F, 0x1F, setSingleWidth},
    {0x20, 0x20, duplicate},
    {0x21, 0x21, drop},
    {0x22, 0x22, clear},
    {0x23, 0x23, swap},
    {0x24, 0x24, depth},
    {0x25, 0x25, copyIndexed},
    {0x26, 0x26, moveIndexed},
    {0x27, 0x27, fzenTtAlignPoints},
    {0x28, 0x28, ofStrokeFonts<fzenTtPushAdvance>},
    {0x29, 0x29, fzenTtUntouchPoint},
    {0x2A, 0x2A, callRepeatedly},
    {0x2B, 0x2B, callFunction},
    {0x2C, 0x2C, defineFunction},
    {0x2D, 0x2D, fail},
    {0x2E, 0x2F, fzenTtMoveDirect},
    {0x30, 0x31, fzenTtInterpolateUntouched},
    {0x32, 0x33, fzenTtShiftPoint},
    {0x34, 0x35, fzenTtShiftContour},
    {0x36, 0x37, fzenTtShiftZone},
    {0x38, 0x38, fzenTtShiftPixels},
    {0x39, 0x39, fzenTtInterpolatePoints},
    {0x3A, 0x3B, fzenTtMoveStackIndirect},
    {0x3C, 0x3C, fzenTtAlignToReference},
    {0x3D, 0x3D, setRound<FzenTtRound::toDoubleGrid>},
    {0x3E, 0x3F, fzenTtMoveIndirect},
    {0x40, 0x40, pushCountedBytes},
    {0x41, 0x41, pushCountedWords},
    {0x42, 0x42, writeStorage},
    {0x43, 0x43, readStorage},
    {0x44, 0x44, writeControlValue},
    {0x45, 0x45, readControlValue},
    {0x46, 0x47, fzenTtGetCoordinate},
    {0x48, 0x48, fzenTtSetCoordinate},
    {0x49, 0x4A, fzenTtMeasureDistance},
    {0x4B, 0x4B, pushPpem},
    {0x4C, 0x4C, pushPointSize},
    {0x4D, 0x4D, setAutoFlip<true>},
    {0x4E, 0x4E, setAutoFlip<false>},
    {0x4F, 0x4F, drop},
    {0x50, 0x50, binary<std::less<>{}>},
    {0x51, 0x51, binary<std::less_equal<>{}>},
    {0x52, 0x52, binary<std::greater<>{}>},
    {0x53, 0x53, binary<std::greater_equal<>{}>},
    {0x54, 0x54, binary<std::equal_to<>{}>},
    {0x55, 0x55, binary<std::not_equal_to<>{}>},
    {0x56, 0x56, unary<isOddPixel>},
    {0x57, 0x57, unary<[](std::int32_t v) { return isOddPixel(v) ^ 1; }>},
    {0x58, 0x58, ifTrue},
    {0x59, 0x59, nothing},
    {0x5A, 0x5A, binary<[](std::int32_t a, std::int32_t b) { return a && b; }>},
    {0x5B, 0x5B, binary<[](std::int32_t a, std::int32_t b) { return a || b; }>},
    {0x5C, 0x5C, unary<[](std::int32_t v) { return !v; }>},
    {0x5D, 0x5D, fzenTtDeltaPoint},
    {0x5E, 0x5E, setState<&S::deltaBase>},
    {0x5F, 0x5F, setState<&S::deltaShift>},
    {0x60, 0x60, binary<fzenWrapAdd>},
    {0x61, 0x61, binary<fzenWrapSubtract>},
    {0x62, 0x62, binary<divide>},
    {0x63, 0x63, binary<[](std::int32_t a, std::int32_t b) { return cmnFixMul(a, b, 6); }>},
    {0x64, 0x64, unary<[](std::int32_t v) { return v < 0 ? fzenWrapSubtract(0, v) : v; }>},
    {0x65, 0x65, unary<[](std::int32_t v) { return fzenWrapSubtract(0, v); }>},
    {0x66, 0x66, unary<[](std::int32_t v) { return v & -64; }>},
    {0x67, 0x67, unary<[](std::int32_t v) { return fzenWrapAdd(v, 63) & -64; }>},
    {0x68, 0x6B, roundDistance},
    {0x6C, 0x6F, compensateDistance},
    {0x70, 0x70, writeControlValueUnits},
    {0x71, 0x72, fzenTtDeltaPoint},
    {0x73, 0x75, fzenTtDeltaControlValue},
    {0x76, 0x77, fzenTtSuperRoundSet},
    {0x78, 0x78, jumpIf<true>},
    {0x79, 0x79, jumpIf<false>},
    {0x7A, 0x7A, setRound<FzenTtRound::off>},
    {0x7B, 0x7B, fail},
    {0x7C, 0x7C, setRound<FzenTtRound::up>},
    {0x7D, 0x7D, setRound<FzenTtRound::down>},
    {0x7E, 0x7E, setState<&S::angleWeight>},
    {0x7F, 0x7F, fzenTtPrivateSelect},
    {0x80, 0x80, fzenTtFlipPoint},
    {0x81, 0x82, fzenTtFlipRange},
    {0x85, 0x85, setState<&S::scanControl>},
    {0x86, 0x87, setDualProjectionToLine},
    {0x88, 0x88, getInfo},
    {0x89, 0x89, defineInstruction},
    {0x8A, 0x8A, roll},
    {0x8B, 0x8B, binary<[](std::int32_t a, std::int32_t b) { return std::max(a, b); }>},
    {0x8C, 0x8C, binary<[](std::int32_t a, std::int32_t b) { return std::min(a, b); }>},
    {0x8D, 0x8D, setScanType},
    {0x8E, 0x8E, setInstructionControl},
    {0xA7, 0xA9, ofStrokeFonts<fzenTtContourDelta>},
    {0xAA, 0xAC, ofStrokeFonts<fzenTtRunDelta>},
    {0xAD, 0xAF, ofStrokeFonts<fzenTtEdgeDelta>},
    {0xB0, 0xB7, pushFewBytes},
    {0xB8, 0xBF, pushFewWords},
    {0xC0, 0xDF, fzenTtMoveDirectRelative},
    {0xE0, 0xFF, fzenTtMoveIndirectRelative},
};

}  // namespace

constexpr std::array<FzenTtInstruction, 256> fzenTtInstructionTable = [] {
    std::array<FzenTtInstruction, 256> table{};
    // With every slot filled, the run loop can call through the table without a null check.
    for (FzenTtInstruction& operation : table)
        operation = runDefinition;
    // The counter is an int because a byte would wrap after 0xFF and the last range would not end.
    for (const Entry& entry : entries)
        for (int opcode = entry.first; opcode <= entry.last; ++opcode)
            table[opcode] = entry.operation;
    return table;
}();
