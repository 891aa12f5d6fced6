#pragma once

#include <array>
#include <mutex>
#include <thread>
#include <vector>

#include "bitmap/bitmap.h"
#include "bitmap/memory_budget.h"
#include "device/provider.h"
#include "filter/job_output.h"
#include "foundation/memory.h"
#include "foundation/text.h"
#include "raster/color_worlds.h"
#include "raster/recent.h"

class cfgBase;
class cmnProgress;
class cmnStream;
class ptDeviceData;
class xamlFixedPage;

// A device module that was started; it ends with this object.
class rovModule {
  public:
    // `host` is what the module's callbacks come back with. Throws when the module doesn't start.
    rovModule(imoProvider& provider, const char* text, pntOut& host);
    ~rovModule() { provider_.Deinitialize(handle); }
    rovModule(const rovModule&) = delete;
    rovModule& operator=(const rovModule&) = delete;

    // Calls one of the functions. Success when the module doesn't offer it.
    template <class... Params, class... Args>
    int32_t call(int32_t (*function)(void*, Params...), const Args&... args) const {
        return function ? function(handle, args...) : int32_t{IMO_ERR_SUCCESS};
    }

    ImoFunctionTable functions{};
    void* handle = nullptr;

  private:
    imoProvider& provider_;
};

// Drives a device module for one job: tells it of the job's events and asks it for what it can
// tell, convert and draw itself. How bands reach it is the matter of the derived classes
// (band_output.h). The other files of this folder are this one class: its start and its questions
// (output.cpp), events.cpp, colors.cpp, textures.cpp and side_order.cpp.
//
// For the job's thread; the module may write printer data and ask for cache purges on any.
class rovOut : public rovJobOut {
  public:
    // Everything must outlive the output. Throws when the module can't be started.
    rovOut(pntMemMgr& memory, imoProvider& provider, cmnStream& data, cfgBase& configuration,
           cmnProgress& progress);

    int32_t reset() override;

    bool hasHeteroBanding() override { return can(IMO_CAPS_HETERO_BANDING); }
    bool hasManualDuplex() override { return can(IMO_CAPS_MANUAL_DUPLEX); }
    bool hasOptimizeBw() override { return can(IMO_CAPS_OPT_BW); }
    bool hasOptimizeGray() override { return can(IMO_CAPS_OPT_GRAY); }
    bool hasRepeatDoc() override { return can(IMO_CAPS_REPEAT_DOC); }
    bool hasRepeatSheet() override { return can(IMO_CAPS_REPEAT_SHEET); }
    bool hasBandSkip() override { return can(IMO_CAPS_BAND_SKIP); }
    bool hasSmartCollate() override { return can(IMO_CAPS_SMART_COLLATE); }
    bool hasCapsBit20() override { return can(IMO_CAPS_BIT20); }
    bool hasImageDraw() override { return module_.functions.drawImage; }
    bool trimsToContent() override;
    bool wantsSideOrder() override { return wants(IMO_OPTION_SIDE_ORDER); }
    bool wantsAppDataHints() override { return wants(IMO_OPTION_APPDATA_HINTS); }
    bool wantsSideMediaOverride() override { return wants(IMO_OPTION_SIDE_MEDIA_OVERRIDE); }
    bool wantsObjectInfo() override { return wants(IMO_OPTION_OBJECT_INFO); }
    bool wantsImageHints() override { return wants(IMO_OPTION_IMAGE_HINTS); }
    bool getBandHeight(uint32_t& rows) override;
    bool getBandHeightMultiple(uint32_t& rows) override;
    bool getBandSizeMax(uint64_t& bytes) override;
    bool getBrushScaleDpi(uint32_t& resolution) override;
    bool getPenScaleDpi(uint32_t& resolution) override;
    bool getLargeObjectLimits(uint32_t& first, uint32_t& second) override;
    bool getManualDuplexBin(uint32_t& bin) override;
    bool manualDuplexReverseBacks() override {
        return manualDuplex_.flags & IMO_MANUAL_DUPLEX_REV_BACKS;
    }
    bool manualDuplexReverseFronts() override {
        return manualDuplex_.flags & IMO_MANUAL_DUPLEX_REV_FRONTS;
    }
    bool getOverstrike(float& factor) override;
    bool getTagDepth(uint32_t& bits) override;
    bool getThinLineWidth(uint32_t& width) override;
    // The steps that the module wants edges to stand on.
    bool getAlignedTrimRect(cmnRectInt& rect) override;
    void pageSetup() override;

    bool convertColor(uint32_t sourceSpace, const pntColor_t& source, uint32_t destinationSpace,
                      pntColor_t& destination, const cmnRect& bounds, uint32_t& hints) override;
    bool convertImage(const pntBitmap& source, pntBitmap& destination, const cmnRect& bounds,
                      uint32_t& hints) override;
    void filterHints(uint32_t& hints) override;
    bool isProfileCompatible(xpsProfile& profile) override;
    bool profileAdd(xpsProfile& profile) override;
    void profileRemove(xpsProfile& profile) override;

    bool solidTexture(uint32_t space, const pntColor_t& color, uint32_t& hints,
                      const pntFormat_t& format, const cmnRect& bounds,
                      std::unique_ptr<pntTexture>& texture) override;
    bool imageTexture(const pntBitmap& image, uint32_t& hints, const pntFormat_t& format,
                      const cmnRect& bounds, std::unique_ptr<pntTexture>& texture) override;
    bool drawImage(const IMO_DRAWMATRIX& matrix, const IMO_DRAWPIXEL& pixel,
                   const IMO_DRAWSOURCE& source, const IMO_DRAWTARGET& target,
                   const IMO_DRAWSIZE& size) override;
    void* memAlloc(size_t size) override { return ImxMemAlloc(size); }
    void memFree(void* memory) override { ImxMemFree(memory); }

    bool jobBegin(ptTicket* ticket, uint32_t jobId, uint32_t flags) override;
    bool jobEnd() override;
    bool jobDataWrite(const void* data, uint32_t size) override;
    bool notify(uint32_t code) override;
    bool documentBegin(ptTicket* ticket, bool color, uint32_t copies) override;
    bool documentEnd(ptTicket* ticket) override;
    bool queryMediaFormat(xpsPage& page, ptTicket* ticket) override;
    bool querySideMediaOverride(xpsPage& page, ptTicket* ticket) override;
    bool querySideOrder(xpsPackage& package, ptTicket* ticket, xpsSheetQueue& sheets) override;
    bool sheetBegin(xpsPage& page, ptTicket* ticket, uint32_t copies) override;
    bool blankSheet(xpsPage& page, ptTicket* ticket, uint32_t copies) override;
    bool sheetEnd() override;
    bool sideBegin(xpsPage& page, ptTicket* ticket, bool color, cmnRectInt& rect) override;
    bool blankSide(xpsPage& page, ptTicket* ticket) override;
    bool sideEnd() override;
    void trimRect(const cmnRectInt& content, cmnRectInt& rect) override;

  protected:
    // Turns the module's answer into the status, and a cancel into that of the job. True for
    // success.
    bool mapImoError(int32_t result);
    void cancel();
    // The id by which the module knows a format of the sheet, or its pixels in a colour space.
    uint32_t moduleFormat(const pntFormat_t& format) const;
    uint32_t moduleFormat(uint32_t space) const;
    const rovModule& module() const { return module_; }

  private:
    // Answers of two numbers.
    struct Flagged {
        uint32_t flags = 0;
        uint32_t value = 0;
    };
    using Bytes = std::vector<uint8_t, cmnAllocator<uint8_t>>;
    using Objects = std::vector<IMO_OBJECT, cmnAllocator<IMO_OBJECT>>;

    bool can(uint32_t caps) const { return caps_ & caps; }
    bool wants(uint32_t options) const { return options_ & options; }
    bool wantsPrintTickets() const {
        return wants(IMO_OPTION_PRINT_TICKETS | IMO_OPTION_UNFILTERED_PRINT_TICKETS);
    }

    // Questions. The answer stays as it is unless the module gives one.
    int32_t query(uint32_t code, const void* input, uint32_t inputSize, void* answer,
                  uint32_t answerSize);
    template <class Answer>
    int32_t ask(uint32_t code, Answer& answer) {
        return query(code, nullptr, 0, &answer, sizeof answer);
    }
    template <class Answer, class Input>
    int32_t ask(uint32_t code, Answer& answer, const Input& input) {
        return query(code, &input, sizeof input, &answer, sizeof answer);
    }
    // The same with the answer for modules that have none. False after a failure.
    template <class Answer, class... Input>
    bool askOr(const Answer& usual, uint32_t code, Answer& answer, const Input&... input) {
        answer = usual;
        const int32_t result = ask(code, answer, input...);
        return mapImoError(result == IMO_ERR_BADQUERY ? int32_t{IMO_ERR_SUCCESS} : result);
    }
    bool capsQuery();
    bool askForDocument();

    IMO_OBJINFO objectInfo(uint32_t hints, const cmnRect& bounds);
    bool convertSrgbColor(uint32_t sourceSpace, const pntColor_t& source, uint32_t destinationSpace,
                          pntColor_t& destination, uint32_t& hints);
    bool convertByModule(const pntBitmap& source, pntBitmap& destination, const cmnRect& bounds,
                         uint32_t& hints);
    bool convertSrgbImage(const pntBitmap& source, pntBitmap& destination, uint32_t hints);
    bool convertByProfiles(const pntBitmap& source, pntBitmap& destination);

    // What a ticket has for the module, for a record of one of its events.
    template <class Record>
    bool addTicket(ptTicket* ticket, Record& record);
    const cmnStringA* ticketXml(ptTicket& ticket);
    static Bytes collectDeviceData(const ptDeviceData* setting);
    static Bytes sideData(const ptTicket* ticket);
    bool askMedia(uint32_t code, xpsPage& page, ptTicket* ticket);
    IMO_SHEETINFO sheetInfo(const xpsPage& page, const ptTicket* ticket, uint32_t copies) const;
    cmnRectInt sideRect(const cmnRectInt& content);
    void adjustRect(cmnRectInt& rect);
    static Objects createObjectInfo(xamlFixedPage& root);
    bool drawBlankSide(xpsPage& page, ptTicket* ticket);

    cmnStream& data_;
    std::mutex dataMutex_;
    cfgBase& configuration_;
    cmnProgress& progress_;
    const std::thread::id jobThread_ = std::this_thread::get_id();
    pntMemUser memory_;
    pntOutCmm colors_;

    uint32_t asked_ = 0;    // the last IMO_QUERY_*
    uint32_t caps_ = 0;     // IMO_CAPS_*
    uint32_t options_ = 0;  // IMO_OPTION_*
    // The module takes print tickets as they are, and finds their numbers of copies in all records.
    bool isUnfiltered_ = false;
    uint32_t colorFormat_ = 0;
    uint32_t grayFormat_ = 0;
    Flagged manualDuplex_;
    Flagged bandHeight_;
    uint32_t bandSizeMax_ = 0;
    uint32_t brushScaleDpi_ = 300;
    uint32_t penScaleDpi_ = 0;
    uint32_t thinLineWidth_ = 0;
    std::array<uint32_t, 2> largeObjects_{};
    bool hasOverstrike_ = false;
    float overstrike_ = 2;
    IMO_RECT trimSteps_{1, 1, 1, 1};
    pntRecent<cmnStringA> tickets_;  // as XML, by their sequence numbers

    rovModule module_;  // the last one: it may call back until it has ended
};

// The two forms of what is being drawn: IMO_HINT_* and IMO_CLRHINT_*.
uint8_t rovHintsToColorHints(uint32_t hints);
uint32_t rovColorHintsToHints(uint8_t colorHints);

// The colour plane of an image whose pixels are in memory and, when wanted, its tag plane.
IMO_BITMAP rovImageRecord(const pntBitmap& image, uint32_t format, bool withTags);

// An image with all its pixels in memory, as device modules take it: a copy where planes are told
// by their flags.
class rovSettledImage {
  public:
    explicit rovSettledImage(const pntBitmap& image);
    const pntBitmap& get() const { return copy_ ? *copy_ : image_; }

  private:
    const pntBitmap& image_;
    std::unique_ptr<pntBitmap> copy_;
};
