#pragma once

#include <cstdint>
#include <string_view>

#include "config/config.h"
#include "descriptions/margins.h"
#include "descriptions/tables.h"
#include "foundation/xml_names.h"

// What a printable area is asked for, besides a ticket.
struct cfgSheet {
    float width = 0;  // in 1/96 inch
    float height = 0;
    bool turned = false;  // the page lies on it in a landscape orientation
    int32_t kind = cfgAreaMargins;

    cmnRect whole() const noexcept { return {0, 0, width, height}; }
    bool operator==(const cfgSheet&) const = default;
};

// An area of a sheet of that width, after the sheet has been turned by a quarter.
constexpr cmnRect cfgTurnedArea(const cmnRect& area, float width) noexcept {
    return {area.y0, width - area.x1, area.y1, width - area.x0};
}

// The configuration of a printer without a description: every answer has its default. Readers of
// descriptions derive from it, fill the tables and adopt the values that they find.
//
// Construction throws cmnException: a job without its configuration is not printed.
class cfgCommon : public cfgBase {
  public:
    explicit cfgCommon(const cfgCreationBlock_t& creation = {});

    uint32_t colorMode(ptTicket* ticket, uint8_t* chosen) override;
    void printableArea(const cmnVec2& size, uint32_t orientation, cmnRect* area, ptTicket* ticket,
                       bool rotate, int32_t kind) override;
    // Substitutions of the description come before those stored with the printer.
    std::u16string_view fontSubstitute(std::u16string_view systemFont) const override;
    // The larger of the two tables' counts.
    uint32_t fontSubstitutionCount() const override;
    const cfgDevFont* deviceFontFind(const cfgDevFont* wanted) const override;
    uint32_t deviceFontCount() const override { return deviceFonts_.count(); }
    std::u16string_view deviceFontMetricsFile() const override { return metrics_.path(); }

    // The tray that holds the paper of the ticket's page; empty when none is known to.
    std::u16string_view formToTrayFind(ptTicket* ticket) const;
    // The same for the name of a media size.
    std::u16string_view formToTrayFind(const xmlName_t& mediaSize) const;

  protected:
    // Where the printer can print on the upright sheet, for every kind but cfgAreaBorderless. The
    // common form takes the margins of the paper, else the default paper offsets.
    virtual cmnRect marginArea(const cfgSheet& sheet, ptTicket* ticket);
    cmnRect defaultArea(const cfgSheet& sheet) const noexcept;

    // What is stored with the printer and refines a description: memory, fonts, margins. Nothing
    // is done without a printer. Throws cmnException when a value is there but can't be read.
    void infoLoad(cfgSettings& settings) const;
    void devFontsLoad();
    void paperOfsLoad();

    // The machine's memory in kilobytes.
    uint32_t physicalMemory() const noexcept { return physicalMemory_; }

    cfgNameTable fontSubstitutions_;  // system font to device font
    cfgNameTable formTrays_;          // form to tray
    cfgDevFontTable deviceFonts_;
    cfgMargins margins_;

    // A file that lives as long as the configuration; only its user may read it.
    class MetricsFile {
      public:
        MetricsFile();
        ~MetricsFile();
        MetricsFile(const MetricsFile&) = delete;
        MetricsFile& operator=(const MetricsFile&) = delete;

        std::u16string_view path() const noexcept { return path_; }
        // Adds to its end; false after an event.
        bool append(const void* data, size_t size) const;

      private:
        cmnString path_;
    };
    MetricsFile metrics_;

  private:
    uint32_t physicalMemory_;
    cfgNameTable storedFontSubstitutions_;
};

// The memory that drawing may take on a machine with so many kilobytes: a tenth, up to a limit.
constexpr uint32_t cfgDefaultMemoryPool(uint32_t kilobytes) {
    const uint32_t tenth = uint32_t(kilobytes * 0.1);
    return (tenth < 200000 ? tenth : 200000) * 1024;
}
