/*
 * Computes the two-byte operators of Type 2 programs that do not draw, and blends the values of
 * several masters into one. fzenT2Calculate picks the operation by the second byte; operands come
 * off the shared stack and results go back onto it. Four operators also reach the transient
 * values, two of them copying to or from the registry's vectors, with within() checking each range
 * first. Operands that an operator refuses end the program with a FzenFailure.
 */
#include "fonts/postscript/type2_arithmetic.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "fonts/core/fixed.h"
#include "fonts/postscript/font.h"

// The operators of Type 2 programs that compute. Values are 16.16 and wrap or saturate.

namespace {

using Int = std::int32_t;

constexpr Int one = fzenPsOne;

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
};

// The shift rounds down, so -0.5 becomes -1 and not 0.
Int popInteger(FzenPsStack& stack) {
    return stack.pop() >> 16;
}

// A vector of the masters, by its number.
std::span<Int> registryItem(FzenPsMasters* registry, Int item, std::uint16_t error) {
    // Without a registry every item number fails, so glyph programs can neither load nor store.
    if (registry && item == 0)
        return registry->weights;
    if (registry && item == 1)
        return registry->normalized;
    if (registry && item == 2)
        return registry->user;
    throw FzenFailure{error};
}

// Where `count` of the values begin.
Int* within(std::span<Int> values, Int first, Int count, std::uint16_t error) {
    // The sum cannot overflow, as popped integers are at most 32767. Of 32 values, first 30 with
    // count 2 passes and with count 3 fails.
    if (first < 0 || count < 0 || first + count > std::ssize(values))
        throw FzenFailure{error};
    return values.data() + first;
}

void store(FzenT2Operands& operands, FzenPsMasters* registry) {
    FzenPsStack& stack = operands.stack;
    // Popped from the top, so the program has pushed item, to, from and count in that order. Both
    // ranges are checked before anything is copied.
    const Int count = popInteger(stack), from = popInteger(stack), to = popInteger(stack);
    const std::span<Int> item = registryItem(registry, popInteger(stack), fzenPsErrorStore);
    std::copy_n(within(operands.transient, from, count, fzenPsErrorStore), count,
                within(item, to, count, fzenPsErrorStore));
}

void load(FzenT2Operands& operands, FzenPsMasters* registry) {
    FzenPsStack& stack = operands.stack;
    const Int count = popInteger(stack), to = popInteger(stack);
    const std::span<Int> item = registryItem(registry, popInteger(stack), fzenPsErrorLoad);
    // There is no operand for the start within the item; a load begins at its first value.
    std::copy_n(within(item, 0, count, fzenPsErrorLoad), count,
                within(operands.transient, to, count, fzenPsErrorLoad));
}

Int& transientAt(FzenT2Operands& operands, std::uint16_t error) {
    return *within(operands.transient, popInteger(operands.stack), 1, error);
}

void roll(FzenPsStack& stack) {
    const Int by = popInteger(stack), count = popInteger(stack);
    if (count < 0 || count > stack.count)
        throw FzenFailure{fzenPsErrorElement};
    // count is a divisor below, so zero has to leave here.
    if (count == 0)
        return;
    Int* const top = stack.values + stack.count;
    // The double remainder brings by into 0 to count - 1 even when it is negative. For a b c, by 1
    // gives c a b, and by -1 turns into 2 and gives b c a.
    std::rotate(top - count, top - (by % count + count) % count, top);
}

void index(FzenPsStack& stack) {
    // A negative index copies the top value, as 0 does.
    const Int from = std::max(popInteger(stack), 0);
    if (from >= stack.count)
        throw FzenFailure{fzenPsErrorElement};
    stack.push(stack[stack.count - 1 - from]);
}

Int negative(Int a) {
    // Plain -a would overflow for the smallest value; this wraps back to that value, so its
    // absolute value stays negative as well.
    return fzenWrapAdd(~a, 1);
}

Int quotient(Int a, Int b) {
    if (b == 0)
        throw FzenFailure{fzenPsErrorOperands};
    return cmnFixDiv(a, b, 16);
}

Int squareRoot(Int a) {
    // The root of a 16.16 value needs one more factor of 65536 under the root: 4.0 is 262144, the
    // product is 2^34 and its root 131072, which is 2.0. Negative operands give 0.
    return a > 0 ? static_cast<Int>(std::sqrt(double{one} * a)) : 0;
}

void unary(FzenPsStack& stack, Int (*operation)(Int)) {
    stack.push(operation(stack.pop()));
}

void binary(FzenPsStack& stack, Int (*operation)(Int, Int)) {
    // v points into the stack, where the taken values stay readable until the next push. v[0] is
    // the one pushed first.
    const Int* const v = stack.take(2);
    stack.push(operation(v[0], v[1]));
}

// Takes values, not pointers, because the first push overwrites the place of v[0], which escExch
// still needs for the second.
void pushBoth(FzenPsStack& stack, Int first, Int second) {
    stack.push(first);
    stack.push(second);
}

}  // namespace

void fzenT2Calculate(std::uint8_t op, FzenT2Operands& operands, FzenPsMasters* registry) {
    FzenPsStack& stack = operands.stack;
    switch (op) {
        case escAnd:
            return binary(stack, [](Int a, Int b) { return a && b ? one : 0; });
        case escOr:
            return binary(stack, [](Int a, Int b) { return a || b ? one : 0; });
        case escNot:
            return unary(stack, [](Int a) { return a ? 0 : one; });
        case escEq:
            return binary(stack, [](Int a, Int b) { return a == b ? one : 0; });
        case escAbs:
            return unary(stack, [](Int a) { return a < 0 ? negative(a) : a; });
        case escNeg:
            return unary(stack, negative);
        case escAdd:
            return binary(stack, fzenWrapAdd);
        case escSub:
            return binary(stack, [](Int a, Int b) { return fzenWrapAdd(a, negative(b)); });
        case escMul:
            return binary(stack, [](Int a, Int b) { return cmnFixMul(a, b, 16); });
        case escDiv:
            return binary(stack, quotient);
        case escSqrt:
            return unary(stack, squareRoot);
        case escRandom:
            // A constant, so a program computes the same result on each run.
            return stack.push(one);
        case escStore:
            return store(operands, registry);
        case escLoad:
            return load(operands, registry);
        case escPut: {
            // The index lies above the value, so it must be popped first.
            Int& element = transientAt(operands, fzenPsErrorPut);
            element = stack.pop();
            return;
        }
        case escGet:
            return stack.push(transientAt(operands, fzenPsErrorGet));
        case escDrop:
            stack.pop();
            return;
        case escDup: {
            const Int value = stack.pop();
            return pushBoth(stack, value, value);
        }
        case escExch: {
            const Int* const v = stack.take(2);
            return pushBoth(stack, v[1], v[0]);
        }
        case escIndex:
            return index(stack);
        case escRoll:
            return roll(stack);
        case escIfElse: {
            const Int* const v = stack.take(4);
            return stack.push(v[2] <= v[3] ? v[0] : v[1]);
        }
        default:
            stack.count = 0;
    }
}

void fzenT2Blend(FzenPsStack& stack, const FzenPsMasters& masters) {
    // Without masters the stack is left as it is, the count on top included.
    if (masters.count == 0)
        return;
    const Int count = popInteger(stack);
    // First come count values of the first master, then for each value its differences in the
    // other masters. With two masters, a second weight of 0.25 and 100 200 40 80 before the count
    // 2, the results are 110 and 220.
    Int* const values = stack.take(count * masters.count);
    const Int* delta = values + count;
    for (Int i = 0; i < count; ++i)
        for (Int master = 1; master < masters.count; ++master)
            values[i] = fzenWrapAdd(values[i], cmnFixMul(*delta++, masters.weights[master], 16));
    // take() removed the results along with the differences; they lie at the start of that block,
    // so raising the count brings them back.
    stack.count += count;
}
