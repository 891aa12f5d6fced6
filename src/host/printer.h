#pragma once

#include <map>
#include <string>

#include "platform/printer.h"

// A printer kept as a folder: the driver's files, and the file "printer.txt" with the values that
// the spooler and the print queue would hold. A line of that file is "name = value"; "#" begins a
// comment. The value is
//     "text"               a text
//     "one", "two"         a list of texts
//     64 or 0x40           a 32-bit number
//     hex 01 02 FF         bytes
// The lines before the first heading are printer data values. The headings:
//     [user KEY]           values of the user's settings below that key
//     [queue]              texts of the print queue ("FormTrayTable")
//     [job]                PrinterName, DataFile (the printer's description, else the first *.gpd
//                          or *.ppd), MergedDataFilePath, PerUserPrintTicket (each a file of this
//                          folder or a path), ResourceDLLPaths, OverlayFolder (where jobs may store
//                          overlays, as a whole path or from this folder; else where the bitmaps
//                          go); texts
//
// The device module is the file whose path contains "o.dll", or the one that the value "Ocm" names.
class hostPrinter : public platformPrinter {
  public:
    // bitmapFolder: where page bitmaps go.
    explicit hostPrinter(std::u16string bitmapFolder) : bitmapFolder_(std::move(bitmapFolder)) {}

    // Reads a printer's folder, a whole path. False, with what was wrong in `error`, when something
    // that the driver is made of can't be read: the filter would do without it.
    bool load(const std::string& folder, std::string& error);
    // Neither a description nor a device module is there.
    bool isBare() const { return isBare_; }

    bool dataValue(std::u16string_view name, std::vector<uint8_t>& value) override;
    bool userValue(std::u16string_view key, std::u16string_view name,
                   std::vector<uint8_t>& value) override;
    bool driverFiles(platformDriverFiles& files) override;
    std::u16string bitmapFolder() override { return bitmapFolder_; }
    // Removes the bitmaps of earlier jobs before the job's first: they would pass for its own.
    void bitmapBegins() override;
    std::u16string overlayFolder() override;
    void overlayStored(std::u16string_view path) override { storedOverlay_ = path; }
    // Prints the event as one line on the terminal.
    void logged(uint32_t category, uint32_t code, std::u16string_view text) override;
    void notWritten(std::u16string_view path, const char* reason) override;
    void jobCancelled() override { wasCancelled_ = true; }
    // Of the first file that could not be written: why not; else empty.
    const std::string& writeFailure() const { return writeFailure_; }
    uint64_t bitmaps() const { return bitmaps_; }  // written by this job
    bool wasCancelled() const { return wasCancelled_; }
    const std::u16string& storedOverlay() const { return storedOverlay_; }  // empty: none

    // Texts of the sections "job" and "queue". The files of "job" come with their whole paths.
    std::u16string jobText(std::u16string_view name) const;
    const std::map<std::u16string, std::u16string>& queueTexts() const { return queue_; }

  private:
    // The path of a file of the printer's folder.
    std::u16string pathOf(std::u16string_view file) const { return folder_ + std::u16string(file); }
    bool readValues(std::string& error);
    bool findNamed(const std::string& value, const std::vector<std::u16string>& names,
                   std::u16string& file, std::string& error) const;
    bool findAllNamed(const std::vector<std::u16string>& names, std::string& error);
    bool checkFiles(std::string& error);
    bool readLine(std::string_view line, std::string& section);

    std::u16string bitmapFolder_;
    std::u16string folder_;
    bool hasDriver_ = false;
    bool isBare_ = false;
    bool wasCancelled_ = false;
    uint64_t bitmaps_ = 0;
    std::u16string storedOverlay_;
    std::string writeFailure_;
    platformDriverFiles files_;
    // Values by section and name, both in lower case; "" is the printer's own section.
    std::map<std::string, std::vector<uint8_t>> values_;
    std::map<std::u16string, std::u16string> job_;
    std::map<std::u16string, std::u16string> queue_;
};
