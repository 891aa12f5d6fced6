#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "descriptions/gpd/expressions.h"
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

    explicit Command(Index index) : index_(index) {}

    // From the values of "*Cmd" and "*Order"; false when they are malformed.
    bool textSet(std::string_view value);
    bool orderSet(std::string_view value);

    Index index() const noexcept { return index_; }
    gpdSection section() const noexcept { return section_; }
    int32_t order() const noexcept { return order_; }
    bool hasText() const noexcept { return !segments_.empty(); }

    // Appends the bytes; nothing when one of the parameters is malformed.
    void emit(cmnStringA& out, const gpdVariables& variables) const;

  private:
    struct Segment {
        cfgText bytes;
        cfgText parameter;  // behind them, without its percent sign; may be empty
    };

    Index index_;
    gpdSection section_ = gpdNoSection;
    int32_t order_ = 0;
    cfgVector<Segment> segments_;
};
