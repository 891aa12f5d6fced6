#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "descriptions/gpd/gpd.h"

// The sections of a job that commands are sent in.
enum gpdSection : uint32_t {
    gpdJobSetup = 0,
    gpdDocSetup = 2,
    gpdPageSetup,
    gpdPageFinish,
    gpdDocFinish,
    gpdJobFinish,
    gpdNoSection,  // of a command that is never sent
};

// The standard variables of expressions.
struct gpdVariables {
    int32_t xResolution = 0;  // of graphics and of text
    int32_t yResolution = 0;
    int32_t copies = 1;  // the printer is never asked for more
    int32_t pageNumber = 0;
    int32_t paperWidth = 0;  // in master units
    int32_t paperLength = 0;
};

// Bytes for the printer, and their place in the job.
class cfgGPD::Command {
  public:
    // The commands that are read, in the order in which those of one node are collected.
    enum Index : uint32_t {
        Copies,
        EndDoc,
        EndJob,
        EndPage,
        Select,
        SleepTimeOut,
        StartDoc,
        StartJob,
        StartPage,
    };
    // Of "CmdCopies" and so on.
    static std::optional<Index> cmdFind(std::string_view name);

    // The value of an expression, in 32 bits that wrap: numbers, variables, + - * / mod,
    // parentheses, max(a, b), min(a, b) and max_repeat(a). Division truncates; by 0 it gives 0, as
    // do unknown variables and every malformed expression.
    static int32_t ExprEval(std::string_view expression, const gpdVariables& variables) noexcept;
    // False when parentheses are nested deeper than an expression's may be.
    static bool exprNestingFits(std::string_view expression) noexcept;

    explicit Command(Index index) : index_(index) {}

    // From the values of "*Cmd" and "*Order"; false when they are malformed.
    bool textSet(std::string_view value);
    bool orderSet(std::string_view value);

    Index index() const noexcept { return index_; }
    gpdSection section() const noexcept { return section_; }
    int32_t order() const noexcept { return order_; }
    bool hasText() const noexcept { return text_.has_value(); }

    // Appends the bytes; nothing when one of the parameters is malformed.
    void emit(cmnStringA& out, const gpdVariables& variables) const;

  private:
    Index index_;
    gpdSection section_ = gpdNoSection;
    int32_t order_ = 0;
    std::optional<cfgText> text_;  // as the file has it
};
