// What the system knows about the printer: the interface that all other folders ask. One object
// serves one job, on the job's thread; the band worker may read values, too.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "foundation/rect.h"
#include "foundation/text.h"
#include "foundation/vector.h"

class cmnStream;
class IPrintPipelinePropertyBag;
class platformPrinter;
class ptTicket;
struct cfgDevFont;
struct platformUser;

enum cfgCreationFlags : uint32_t {
    cfgIgnoreTickets = 1,  // the package's print tickets count for nothing
    cfgNoColor = 2,
};

// What a configuration is made from besides its file. Everything is borrowed and must outlive the
// configuration; null means that there is none.
struct cfgCreationBlock_t {
    uint32_t flags = 0;
    const char16_t* debugTicket = nullptr;   // path of a print ticket that overrides the job's
    const char16_t* deviceModule = nullptr;  // path
    const char16_t* printerName = nullptr;
    platformPrinter* printer = nullptr;
    const platformUser* user = nullptr;
    const char16_t* resourceFiles = nullptr;  // paths separated by semicolons
    cmnStream* userTicket = nullptr;          // the user's own default print ticket
    IPrintPipelinePropertyBag* properties = nullptr;
};

// Image formats, as source and as target of a conversion.
enum cfgImageFormat : uint8_t { cfgWdp, cfgTiff, cfgPng, cfgJpeg, cfgNoImageFormat };

// What images of one format become, the most wanted target first.
using cfgImageTargets = std::array<uint8_t, 5>;
inline constexpr cfgImageTargets cfgNoImageTargets{
    cfgNoImageFormat, cfgNoImageFormat, cfgNoImageFormat, cfgNoImageFormat, cfgNoImageFormat};

// All plain values of a configuration, with their defaults. A reader fills one and has its
// configuration adopt it; a test makes one to its liking.
struct cfgSettings {
#define SETTING(type, operation, value, place) type operation = value;
#define FLAG(operation, value, place) bool operation = value;
#include "config/settings.def"

    bool operator==(const cfgSettings&) const = default;
};

// The values that may be changed while a job runs: SETTER(operation, value).
#define CFG_SETTERS(SETTER)                                                     \
    SETTER(setThinStrokeMaximum, thinStrokeMaximum)                             \
    SETTER(setThinStrokeMinimum, thinStrokeMinimum)                             \
    SETTER(setXpsProcessFlag, xpsProcessFlag)                                   \
    SETTER(setCollectInsetsEnabled, collectInsetsEnabled)                       \
    SETTER(setDocCollateEnabled, docCollateEnabled)                             \
    SETTER(setDocCopyCountEnabled, docCopyCountEnabled)                         \
    SETTER(setImageTransformDownscale, imageTransformDownscale)                 \
    SETTER(setPrintTicketFilterEnabled, printTicketFilterEnabled)               \
    SETTER(setFlattenLinearGradientEnabled, flattenLinearGradientEnabled)       \
    SETTER(setFlattenOpacityEnabled, flattenOpacityEnabled)                     \
    SETTER(setFlattenOpacityMaskEnabled, flattenOpacityMaskEnabled)             \
    SETTER(setFlattenRadialGradientEnabled, flattenRadialGradientEnabled)       \
    SETTER(setJobCollateEnabled, jobCollateEnabled)                             \
    SETTER(setJobCopyCountEnabled, jobCopyCountEnabled)                         \
    SETTER(setNUpEnabled, nUpEnabled)                                           \
    SETTER(setOverlaysEnabled, overlaysEnabled)                                 \
    SETTER(setPageCopyCountEnabled, pageCopyCountEnabled)                       \
    SETTER(setScalingEnabled, scalingEnabled)                                   \
    SETTER(setRutArchiveCompressMarkupEnabled, rutArchiveCompressMarkupEnabled) \
    SETTER(setRutFlattenPageEnabled, rutFlattenPageEnabled)                     \
    SETTER(setRutFormattedXmlEnabled, rutFormattedXmlEnabled)                   \
    SETTER(setRutLastRefEnabled, rutLastRefEnabled)                             \
    SETTER(setRutArchiveLateHeadersEnabled, rutArchiveLateHeadersEnabled)       \
    SETTER(setImageTransformUpscale, imageTransformUpscale)                     \
    SETTER(setWatermarksEnabled, watermarksEnabled)

struct cfgResolution {
    uint32_t x = 0;  // dots per inch
    uint32_t y = 0;
};

// What a printable area is asked for.
enum cfgAreaKind : int32_t {
    cfgAreaMargins = 0,     // the page less the printer's margins
    cfgAreaBorderless = 1,  // the whole page
    cfgAreaOverspray = 2,   // the whole page, or more where the printer says so
    cfgAreaAlternate = 3,   // the page less the printer's other margins, else the usual ones
};

class cfgBase {
  public:
    explicit cfgBase(const cfgCreationBlock_t& creation, const cfgSettings& settings = {});
    virtual ~cfgBase() = default;
    cfgBase(const cfgBase&) = delete;
    cfgBase& operator=(const cfgBase&) = delete;

    // One getter for each line of the table: bookletEnabled(), memoryPoolSize() and so on.
#define SETTING(type, operation, value, place) \
    const type& operation() const noexcept {   \
        return settings_.operation;            \
    }
#define FLAG(operation, value, place) \
    bool operation() const noexcept { \
        return settings_.operation;   \
    }
#include "config/settings.def"

    // What is set here stays, whatever the configuration's source says afterwards.
#define CFG_SETTER(set, operation)                     \
    void set(decltype(cfgSettings::operation) value) { \
        set_.operation = settings_.operation = value;  \
    }
    CFG_SETTERS(CFG_SETTER)
#undef CFG_SETTER

    // The same values by number. Thin strokes: the largest width, then the smallest; index 0 of
    // either operation is its own, numbers beyond the row answer 0 and set nothing.
    float thinStrokeMaxWidth(int32_t index = 0) const noexcept;
    float thinStrokeMinWidth(int32_t index = 0) const noexcept;
    void setThinStrokeMaxWidth(int32_t index, float width) noexcept;
    void setThinStrokeMinWidth(int32_t index, float width) noexcept;
    // 0 linear gradients, 1 radial gradients, 2 curves; 0 for other numbers.
    uint32_t flattenGranularity(int32_t index) const noexcept;
    // A cfgImageFormat for one, by position from 0 to 4; cfgNoImageFormat for other numbers.
    uint32_t imageConversionTarget(int32_t source, uint32_t position) const noexcept;
    uint8_t rekJpegCompressionLevel() const noexcept {
        return uint8_t(rekJpegQuality());
    }
    bool rutResourceLastRefEnabled() const noexcept {
        return rutLastRefEnabled();
    }

    // Fixed answers to questions that nobody asks; the numbers are their places in the interface.
    uint32_t constantFour() const noexcept {
        return 4;
    }
    uint32_t zeroQuery22() const noexcept {
        return 0;
    }
    uint32_t zeroQuery36() const noexcept {
        return 0;
    }

    // What the configuration was made from.
    const cfgCreationBlock_t& creationContext() const noexcept {
        return creation_;
    }
    const char16_t* creationString() const noexcept {
        return creation_.printerName;
    }
    platformPrinter* printerHandle() const noexcept {
        return creation_.printer;
    }
    const platformUser* userToken() const noexcept {
        return creation_.user;
    }
    const platformUser* impersonationToken() const noexcept {
        return creation_.user;
    }
    IPrintPipelinePropertyBag* propertyBag() const noexcept {
        return creation_.properties;
    }

    // Answers that depend on a print ticket, which may be null, and on the page last named.
    // The page's number, its media's width and height in whole 1/96 inch.
    virtual void setEvaluationContext(uint32_t /*page*/, int32_t /*width*/, int32_t /*height*/) {}
    // 0 black and white, 1 gray, 2 colour. `chosen` (may be null) becomes 1 when an option of the
    // printer's description decided, else 0.
    virtual uint32_t colorMode(ptTicket* ticket, uint8_t* chosen) = 0;
    virtual void resolution(cfgResolution* out, ptTicket* ticket);
    // Where the printer can print on a page of this size, in 1/96 inch. With `rotate`, a landscape
    // orientation (1 or 3) turns the area by a quarter. Other kinds than those above start from
    // what stands in `area`.
    virtual void printableArea(const cmnVec2& size, uint32_t orientation, cmnRect* area,
                               ptTicket* ticket, bool rotate, int32_t kind) = 0;
    // The printer's commands for one section of the job; false when it has none, and nothing is
    // left in `commands`.
    virtual bool sectionCommands(uint32_t section, cmnStringA& commands, ptTicket* ticket);
    // Job control text: 0 begin, 1 switch to the page language, 2 end. False as above.
    virtual bool jclString(uint32_t kind, cmnStringA& text);
    // The namespace of the printer's own print ticket words; null when it has none.
    virtual const char* printSchemaPrivateNamespaceUri() const {
        return nullptr;
    }

    // Fonts that live in the device. Texts and records stay valid as long as the configuration.
    // The device font to use for a system font; empty when there is none.
    virtual std::u16string_view fontSubstitute(std::u16string_view systemFont) const = 0;
    virtual uint32_t fontSubstitutionCount() const = 0;
    // The registered font that matches; null for none, and for null.
    virtual const cfgDevFont* deviceFontFind(const cfgDevFont* wanted) const = 0;
    virtual uint32_t deviceFontCount() const = 0;
    // Path of a temporary file with the metrics of device fonts.
    virtual std::u16string_view deviceFontMetricsFile() const = 0;

    // The folder of the printer descriptions that come with the system, closed by a separator.
    // False when there is none.
    virtual bool getSystemStockDirectory(cmnString& directory) const;

  protected:
    const cfgSettings& settings() const noexcept {
        return settings_;
    }
    // Takes over what a source says, but for the values that were set.
    void adopt(const cfgSettings& settings);

  private:
    struct Set {
#define CFG_SET(set, operation) std::optional<decltype(cfgSettings::operation)> operation;
        CFG_SETTERS(CFG_SET)
#undef CFG_SET
    };

    cfgCreationBlock_t creation_;
    cfgSettings settings_;
    Set set_;
};
