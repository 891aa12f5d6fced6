#pragma once

#include <string>

#include "filter/job_output.h"
#include "foundation/file_streams.h"
#include "raster/color_worlds.h"

class cfgBase;

// The output for printers without a device module: each side becomes a bitmap file, on white
// paper, in colour or, where the ticket wants none, in grey. The numbers in "job000.sht00.0.00.bmp"
// are the job, the sheet, its side and the file, each from 0; the page of a job's errors is job 1.
// Pages are drawn with the ticket's resolution, else with the configuration's.
class rovOutBmp final : public rovJobOut {
  public:
    // `folder` ends without a separator.
    rovOutBmp(cfgBase& configuration, std::u16string folder);
    // Leaves no file with a part of a side.
    ~rovOutBmp() override;

    bool outputBand(pntBand& band) override;
    void* bandAlloc(uint64_t size, uint32_t alignment) override;
    void bandFree(void* memory) override;

    bool convertColor(uint32_t sourceSpace, const pntColor_t& source, uint32_t destinationSpace,
                      pntColor_t& destination, const cmnRect& bounds, uint32_t& hints) override;
    bool convertImage(const pntBitmap& source, pntBitmap& destination, const cmnRect& bounds,
                      uint32_t& hints) override;
    bool solidTexture(uint32_t space, const pntColor_t& color, uint32_t& hints,
                      const pntFormat_t& format, const cmnRect& bounds,
                      std::unique_ptr<pntTexture>& texture) override;
    bool imageTexture(const pntBitmap& image, uint32_t& hints, const pntFormat_t& format,
                      const cmnRect& bounds, std::unique_ptr<pntTexture>& texture) override;
    bool profileAdd(xpsProfile& profile) override;
    void profileRemove(xpsProfile& profile) override;
    void* memAlloc(size_t size) override;
    void memFree(void* memory) override;

    bool jobBegin(ptTicket* ticket, uint32_t jobId, uint32_t flags) override;
    bool queryMediaFormat(xpsPage& page, ptTicket* ticket) override;
    bool blankSheet(xpsPage& page, ptTicket* ticket, uint32_t copies) override;
    bool sheetBegin(xpsPage& page, ptTicket* ticket, uint32_t copies) override;
    bool sheetEnd() override;
    bool sideBegin(xpsPage& page, ptTicket* ticket, bool color, cmnRectInt& rect) override;
    bool blankSide(xpsPage& page, ptTicket* ticket) override;
    bool sideEnd() override;

  private:
    bool openFile();
    bool closeFile();
    bool writeRows(const uint8_t* rows, uint64_t size);
    bool writeBlank();
    bool notWritten(cmnEventCode code);  // with an event; false

    cfgBase& configuration_;
    const std::u16string folder_;
    pntOutCmm colors_;
    cmnFileStream stream_;  // of the side being drawn
    bool isPartial_ = false;
    bool inColor_ = true;  // the side being drawn
    uint32_t job_ = 0;
    uint32_t sheet_ = 0;
    uint32_t side_ = 0;
    uint32_t file_ = 0;
};
