#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "descriptions/common.h"
#include "descriptions/reading.h"

class cfgSources;

// A printer that a driver's own description tells about, a PPD or a GPD file. Such files know the
// printer's features and options, and nothing of this system: it does all layout itself.
class cfgDescribed : public cfgCommon {
  public:
    void setEvaluationContext(uint32_t page, int32_t width, int32_t height) final {
        page_ = {page, width, height};
    }

  protected:
    using cfgCommon::cfgCommon;

    // The settings that both kinds of description start from.
    cfgSettings describedDefaults() const;
    // Beside the description, in the current folder, among the system's own.
    void addUsualFolders(std::u16string_view path, cfgSources& sources) const;

    // As marginArea. Layout stages and output all ask for each page's area; this is called for the
    // first of them.
    virtual cmnRect describedArea(const cfgSheet& sheet, ptTicket* ticket) const = 0;

    // The page last named; its size in whole 1/96 inch, 0 before the first one.
    struct Page {
        uint32_t number = 0;
        int32_t width = 0;
        int32_t height = 0;
    };
    const Page& page() const noexcept { return page_; }

  private:
    cmnRect marginArea(const cfgSheet& sheet, ptTicket* ticket) final;

    struct Question {
        cfgSheet sheet{.kind = -1};
        bool hasTicket = false;
        uint32_t sequence = 0;
        uint32_t revision = 0;
        bool operator==(const Question&) const = default;
    };
    struct Answer {
        Question question;
        cmnRect area;
    };
    std::array<Answer, 64> answers_;  // the latest, in a ring
    size_t answerCount_ = 0;
    Page page_;
};

// The name that tickets have for a feature without a standard one: its own, behind the level that
// it belongs to ("Job", "Document" or "Page") unless it begins with one.
cmnString cfgLeveledName(std::string_view level, std::string_view feature);

// Whether a ticket's option is the description's option of that name. Tickets put one character
// before names that XML doesn't allow: "_600dpi" is "600dpi".
bool cfgNamesOption(std::u16string_view inTicket, std::string_view name) noexcept;

// The option of the ticket's bin; empty when it has none, or leaves the choice to the printer.
std::u16string_view cfgChosenBin(const ptTicket* ticket);
