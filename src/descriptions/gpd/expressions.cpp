// Recursive descent over
//
//     sum     = product { ("+" | "-") product }
//     product = factor { ("*" | "/" | "mod") factor }
//     factor  = { "-" } ( number | Variable | "(" sum ")" | function "(" sum [ "," sum ] ")" )
//
// Variables begin with a capital letter. Characters that begin no token are passed over.
#include "descriptions/gpd/command.h"
#include "descriptions/gpd/values.h"

namespace {

constexpr struct {
    std::string_view name;
    int32_t gpdVariables::*value;
} kVariables[] = {
    {"GraphicsXRes", &gpdVariables::xResolution},    {"GraphicsYRes", &gpdVariables::yResolution},
    {"NumOfCopies", &gpdVariables::copies},          {"PageNumber", &gpdVariables::pageNumber},
    {"PhysPaperLength", &gpdVariables::paperLength}, {"PhysPaperWidth", &gpdVariables::paperWidth},
    {"TextXRes", &gpdVariables::xResolution},        {"TextYRes", &gpdVariables::yResolution},
};
static_assert(cfgRowsSorted(kVariables));

constexpr bool isCapital(char c) {
    return c >= 'A' && c <= 'Z';
}

// Results are formed in 64 bits, where none overflows, and wrap as they are returned.
class Evaluator {
  public:
    Evaluator(std::string_view text, const gpdVariables& variables)
        : text_(text), variables_(variables) {}

    int32_t whole() {
        const int32_t value = sum();
        return malformed_ || skipToToken() ? 0 : value;
    }

  private:
    // False at the end.
    bool skipToToken() {
        for (; !text_.empty(); text_.remove_prefix(1)) {
            const char c = text_[0];
            if (cfgIsDigit(c) || isCapital(c) ||
                std::string_view("+-*/(),").find(c) != text_.npos || text_.starts_with("mod") ||
                text_.starts_with("max") || text_.starts_with("min"))
                return true;
        }
        return false;
    }
    bool take(std::string_view token) {
        return !malformed_ && skipToToken() && cfgTake(text_, token);
    }
    void expect(std::string_view token) { malformed_ = !take(token); }

    int32_t sum() {
        for (int64_t value = product();; value = int32_t(value)) {
            if (take("+"))
                value += product();
            else if (take("-"))
                value -= product();
            else
                return int32_t(value);
        }
    }

    int32_t product() {
        for (int64_t value = factor();; value = int32_t(value)) {
            if (take("*")) {
                value *= factor();
            } else if (const bool divides = take("/"); divides || take("mod")) {
                const int64_t divisor = factor();
                value = divisor == 0 ? 0 : divides ? value / divisor : value % divisor;
            } else {
                return int32_t(value);
            }
        }
    }

    int32_t factor() {
        int64_t sign = 1;
        while (take("-"))
            sign = -sign;
        return int32_t(sign * operand());
    }

    int32_t operand() {
        if (!malformed_ && skipToToken() && cfgIsDigit(text_[0]))
            return cfgGPD::parseNumber(cfgTakeWhile(text_, cfgIsDigit)).value_or(0);
        if (!text_.empty() && isCapital(text_[0])) {
            const std::optional<size_t> found = gpdAbbreviated(
                kVariables,
                cfgTakeWhile(text_, [](char c) { return cfgIsLetter(c) || cfgIsDigit(c); }));
            return found ? variables_.*kVariables[*found].value : 0;
        }
        // A command is never repeated, so that max_repeat is no more than its parentheses.
        const bool isMax = !take("max_repeat") && take("max");
        const bool isMin = !isMax && take("min");
        expect("(");
        if (malformed_)
            return 0;
        int32_t value = sum();
        if (isMax || isMin) {
            expect(",");
            value = isMax ? std::max(value, sum()) : std::min(value, sum());
        }
        expect(")");
        return value;
    }

    std::string_view text_;
    const gpdVariables& variables_;
    bool malformed_ = false;  // no token is taken any more
};

}  // namespace

int32_t cfgGPD::Command::ExprEval(std::string_view expression,
                                  const gpdVariables& variables) noexcept {
    return exprNestingFits(expression) ? Evaluator(expression, variables).whole() : 0;
}

bool cfgGPD::Command::exprNestingFits(std::string_view expression) noexcept {
    uint32_t depth = 0;
    for (const char c : expression) {
        if (c == '(' && ++depth > cfgMaxNesting)
            return false;
        if (c == ')' && depth > 0)
            --depth;
    }
    return true;
}
