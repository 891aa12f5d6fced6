#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The files of a printer driver, as whole paths.
struct platformDriverFiles {
    std::vector<std::u16string> dependent;
    std::u16string data;  // the printer's description; empty when the driver has none
};

// The way from the host to the library: what the spooler, the registry and the terminal know of one
// job's printer. The pipeline property "PrinterHandle" is a pointer to it. The job may call it from
// any of its threads.
class platformPrinter {
  public:
    virtual ~platformPrinter() = default;

    // A printer data value as it is stored: text is UTF-16 with its closing NUL, numbers are
    // little-endian. False when the printer has no value of that name.
    virtual bool dataValue(std::u16string_view name, std::vector<uint8_t>& value) = 0;

    // A value from the user's own settings, below the given key, in the same form.
    virtual bool userValue(std::u16string_view key, std::u16string_view name,
                           std::vector<uint8_t>& value) = 0;

    // False when there is no driver.
    virtual bool driverFiles(platformDriverFiles& files) = 0;

    // Where page bitmaps go when the printer has no device module; without a closing separator.
    virtual std::u16string bitmapFolder() = 0;

    // The folder in and below which jobs may store overlays; empty when they may nowhere.
    virtual std::u16string overlayFolder() { return {}; }
    // The job has stored one there instead of printing.
    virtual void overlayStored(std::u16string_view /*path*/) {}

    // The job begins to write a side as a bitmap there.
    virtual void bitmapBegins() {}

    // A file of the job's could not be written; the reason in the system's words.
    virtual void notWritten(std::u16string_view /*path*/, const char* /*reason*/) {}

    // An event of the job's log. The text is complete and ends without a line break.
    virtual void logged(uint32_t category, uint32_t code, std::u16string_view text) = 0;

    // The job ends early, at the wish of the pipeline or the device. To the pipeline that is no
    // failure.
    virtual void jobCancelled() {}
};
