// What the module can do and wants is asked for at its start, again with each document, and some of
// it with each page. A question that it doesn't answer (IMO_ERR_BADQUERY, or no `query` function)
// has a usual answer and is no failure.

#include "filter/device_output/output.h"

#include <algorithm>
#include <cstring>

#include "config/config.h"
#include "config/printer_data.h"
#include "foundation/failure.h"
#include "foundation/progress.h"
#include "foundation/trace_log.h"
#include "imaging/callbacks.h"

namespace {

constexpr const char* kLocation = "rovOut::rovOut";
constexpr uint32_t kUsualTrace = 0xAA03A8;

cmnStringA utf8(const char16_t* text) {
    cmnStringA out;
    out.appendUtf8(text ? std::u16string_view(text) : std::u16string_view());
    return out;
}

// The functions for colours count only together, and then the older ones don't; those for the
// memory of bands count only together, too.
void groupFunctions(ImoFunctionTable& f) {
    if (f.convertColorEx && f.convertImageEx && f.profileAdd && f.profileRemove) {
        f.convertColor = nullptr;
        f.convertImage = nullptr;
    } else {
        f.convertColorEx = nullptr;
        f.convertImageEx = nullptr;
        f.profileAdd = nullptr;
        f.profileRemove = nullptr;
    }
    if (!f.bandAlloc || !f.bandFree) {
        f.bandAlloc = nullptr;
        f.bandFree = nullptr;
    }
}

// What some capabilities imply. Trimming at all four edges is trimming to the content.
uint32_t completeCaps(uint32_t caps) {
    constexpr uint32_t kEdges =
        IMO_CAPS_TRIM_LEFT | IMO_CAPS_TRIM_TOP | IMO_CAPS_TRIM_RIGHT | IMO_CAPS_TRIM_BOTTOM;
    if (caps & IMO_CAPS_OPT_GRAY)
        caps |= IMO_CAPS_OPT_BW;
    if (caps & IMO_CAPS_TRIM_BAND_TO_CONTENT) {
        caps |=
            IMO_CAPS_TRIM_SIDE_TO_CONTENT | IMO_CAPS_TRIM_SIDE_TO_PRINTABLE | IMO_CAPS_BAND_SKIP;
    } else if (caps & IMO_CAPS_TRIM_SIDE_TO_CONTENT) {
        caps |= IMO_CAPS_TRIM_SIDE_TO_PRINTABLE;
        if (caps & kEdges)
            caps |= IMO_CAPS_BAND_SKIP;
    }
    if ((caps & kEdges) == kEdges) {
        caps &= ~kEdges;
        if (caps & IMO_CAPS_TRIM_SIDE_TO_CONTENT)
            caps |= IMO_CAPS_TRIM_BAND_TO_CONTENT | IMO_CAPS_BAND_SKIP;
        else if (caps & IMO_CAPS_TRIM_SIDE_TO_PRINTABLE)
            caps |= IMO_CAPS_TRIM_SIDE_TO_CONTENT;
        else
            caps |= IMO_CAPS_TRIM_SIDE_TO_PRINTABLE;
    }
    return caps;
}

}  // namespace

// --------------------------------------------------------------------------- beginning and end

rovModule::rovModule(imoProvider& provider, const char* text, pntOut& host) : provider_(provider) {
    int32_t result = provider.InitializeEx(text, &imxCallbacks, &host, &functions, &handle);
    if (result == IMO_ERR_UNSUPPORTED) {
        functions = {};
        handle = nullptr;
        result = provider.Initialize(text, &host, &functions, &handle);
    }
    if (result != IMO_ERR_SUCCESS) {
        throw cmnException(kLocation, "OEM Customization Module failed to initialize; err: %d",
                           result);
    }
    groupFunctions(functions);
}

rovOut::rovOut(pntMemMgr& memory, imoProvider& provider, cmnStream& data, cfgBase& configuration,
               cmnProgress& progress)
    : data_(data),
      configuration_(configuration),
      progress_(progress),
      memory_(memory),
      module_(provider, utf8(configuration.creationString()).c_str(), *this) {
    ask(IMO_QUERY_OPTIONS, options_);
    isUnfiltered_ = wants(IMO_OPTION_UNFILTERED_PRINT_TICKETS);
    if (isUnfiltered_)
        configuration.setPrintTicketFilterEnabled(false);

    uint32_t trace = kUsualTrace, size = 0;
    if (cmnPrinterDataGet(configuration.printerHandle(), configuration.userToken(), u"DebugTrace",
                          &trace, sizeof trace, size) == ERROR_SUCCESS &&
        size == sizeof trace) {
        ImxLogSetTrace(trace);
    } else if (wants(IMO_OPTION_INTERFACE_LOGGING)) {
        trace = kUsualTrace;
        const int32_t result = ask(IMO_QUERY_INTERFACE_LOGGING, trace);
        if (result == IMO_ERR_SUCCESS || result == IMO_ERR_BADQUERY)
            ImxLogSetTrace(trace);
    }

    const int32_t result = ask(IMO_QUERY_CAPS, caps_);
    if (result != IMO_ERR_SUCCESS && result != IMO_ERR_BADQUERY)
        throw cmnException(kLocation, "Query of capabilities failed; err: %d", result);
}

int32_t rovOut::reset() {
    status = pntOutSuccess;
    return module_.call(module_.functions.reset);
}

bool rovOut::mapImoError(int32_t result) {
    if (result == IMO_ERR_SUCCESS)
        return succeed();
    switch (result) {
        case IMO_ERR_REDRIVE:
            return fail(pntOutRedrive);
        case IMO_ERR_CANCEL:
            cancel();
            return fail(pntOutCancelled);
        case IMO_ERR_INCOMPATIBLE:
            return fail(pntOutIncompatible);
        case IMO_ERR_UNSUPPORTED:
        case IMO_ERR_BADQUERY:
            return fail(pntOutUnsupported);
        case IMX_ERR_CMMPROFILE:  // modules pass on what the colour services answer
        case IMX_ERR_CMMWORLD:
            return fail(pntOutColorSystem);
        default:
            // These have the same numbers, but for the sign.
            return fail(result <= IMO_ERR_OUTOFMEMORY && result >= IMO_ERR_CMS
                            ? static_cast<uint32_t>(-result)
                            : uint32_t{pntOutUnspecified});
    }
}

// The pipeline takes a cancelled job for a good one: only the event tells that pages are missing.
void rovOut::cancel() {
    if (progress_.cancelled())
        return;
    cmnErrorLog::Add(cmnAboutStreams, cmnCancelled, cmnRecord, "rovOut::mapImoError",
                     "The device has cancelled the job");
    progress_.cancel();
}

// ----------------------------------------------------------------------------------- questions

int32_t rovOut::query(uint32_t code, const void* input, uint32_t inputSize, void* answer,
                      uint32_t answerSize) {
    asked_ = code;
    const auto function = module_.functions.query;
    alignas(8) uint8_t given[sizeof(IMO_MEDIAFORMAT)];  // the largest one
    if (!function || answerSize > sizeof given)
        return IMO_ERR_BADQUERY;
    std::memcpy(given, answer, answerSize);
    uint32_t size = answerSize;
    const int32_t result = function(module_.handle, code, inputSize, input, &size, given);
    if (result == IMO_ERR_SUCCESS)
        std::memcpy(answer, given, answerSize);
    if (result == IMO_ERR_CANCEL)  // also where a failure is no matter
        cancel();
    return result;
}

bool rovOut::capsQuery() {
    const bool good = askOr(0u, IMO_QUERY_CAPS, caps_);
    caps_ = completeCaps(caps_);
    return good;
}

// What may be another with each document. All is asked, whatever fails.
bool rovOut::askForDocument() {
    uint32_t reason = pntOutSuccess;
    const auto note = [&](bool good) {
        if (good)
            return;
        cmnErrorLog::Add(cmnAboutStreams, cmnFailed, cmnRecord, "rovOut::documentBegin",
                         "Failed to query device; query: %u, err: %d", asked_, status);
        if (reason == pntOutSuccess)
            reason = status;
    };
    note(capsQuery());
    if (hasManualDuplex())
        note(askOr(Flagged(), IMO_QUERY_MANUAL_DUPLEX, manualDuplex_));
    note(askOr(0u, IMO_QUERY_OPTIONS, options_));
    if (wants(IMO_OPTION_COLLECT_INSETS))
        configuration_.setCollectInsetsEnabled(true);
    if (wants(IMO_OPTION_THINLINE_HINTS))
        note(askOr(2u, IMO_QUERY_THINLINE_WIDTH, thinLineWidth_));
    note(askOr(0u, IMO_QUERY_BAND_SIZE_MAX, bandSizeMax_));

    uint32_t amount = 0;
    const int32_t overstrike = ask(IMO_QUERY_OVERSTRIKE_PCT, amount);
    hasOverstrike_ = overstrike == IMO_ERR_SUCCESS;
    overstrike_ = static_cast<float>(std::min(amount, 2000u)) * 0.1f;
    note(overstrike == IMO_ERR_BADQUERY || mapImoError(overstrike));

    // These two have no usual answer: whoever wants them knows.
    if (wants(IMO_OPTION_LARGEOBJ_HINTS))
        note(mapImoError(ask(IMO_QUERY_LARGEOBJ_LIMITS, largeObjects_)));
    if (wants(IMO_OPTION_SCALING_ALGORITHMS)) {
        std::array<uint32_t, 2> methods = {configuration_.imageTransformDownscale(),
                                           configuration_.imageTransformUpscale()};
        int32_t result = ask(IMO_QUERY_SCALING_ALGORITHMS, methods);
        if (result == IMO_ERR_SUCCESS && std::max(methods[0], methods[1]) > IMO_SCALE_BICUBIC)
            result = IMO_ERR_INVALIDPARAM;
        note(mapImoError(result));
        if (result == IMO_ERR_SUCCESS) {
            configuration_.setImageTransformDownscale(methods[0]);
            configuration_.setImageTransformUpscale(methods[1]);
        }
    }
    return reason == pntOutSuccess ? succeed() : fail(reason);
}

void rovOut::pageSetup() {
    if (wants(IMO_OPTION_BRUSH_SCALE) && !askOr(96u, IMO_QUERY_BRUSH_SCALE_DPI, brushScaleDpi_))
        brushScaleDpi_ = 0;
    if (wants(IMO_OPTION_PEN_SCALE)) {
        const std::array<uint32_t, 2> resolution = {media.xRes, media.yRes};
        if (askOr(std::min(media.xRes, media.yRes) / 2, IMO_QUERY_PEN_SCALE_DPI, penScaleDpi_,
                  resolution)) {
            const double width = penScaleDpi_ ? 96.0 / penScaleDpi_ : 0;
            configuration_.setThinStrokeMinWidth(0, static_cast<float>(width));
        } else {
            penScaleDpi_ = 0;
        }
    }
    askOr(0u, IMO_QUERY_BAND_SIZE_MAX, bandSizeMax_);
    if (can(IMO_CAPS_BAND_HEIGHT))
        askOr(Flagged(), IMO_QUERY_BAND_HEIGHT, bandHeight_);
}

// ------------------------------------------------------------------------------------- answers

namespace {

// Gives the value when the condition holds.
template <class Out, class Value>
bool give(bool condition, Out& out, const Value& value) {
    if (condition)
        out = value;
    return condition;
}

}  // namespace

bool rovOut::trimsToContent() {
    return can(IMO_CAPS_TRIM_BAND_TO_CONTENT) ||
           (can(IMO_CAPS_TRIM_SIDE_TO_CONTENT) && can(IMO_CAPS_TRIM_LEFT | IMO_CAPS_TRIM_RIGHT |
                                                      IMO_CAPS_TRIM_TOP | IMO_CAPS_TRIM_BOTTOM));
}

bool rovOut::getBandHeight(uint32_t& rows) {
    return give(!(bandHeight_.flags & IMO_BAND_HEIGHT_MULTIPLE) && bandHeight_.value != 0, rows,
                bandHeight_.value);
}
bool rovOut::getBandHeightMultiple(uint32_t& rows) {
    return give(bandHeight_.flags & IMO_BAND_HEIGHT_MULTIPLE, rows, bandHeight_.value);
}
bool rovOut::getBandSizeMax(uint64_t& bytes) {
    return give(bandSizeMax_ != 0, bytes, bandSizeMax_);
}
bool rovOut::getBrushScaleDpi(uint32_t& resolution) {
    return give(wants(IMO_OPTION_BRUSH_SCALE) && brushScaleDpi_ != 0, resolution, brushScaleDpi_);
}
bool rovOut::getPenScaleDpi(uint32_t& resolution) {
    return give(wants(IMO_OPTION_PEN_SCALE) && penScaleDpi_ != 0, resolution, penScaleDpi_);
}
bool rovOut::getLargeObjectLimits(uint32_t& first, uint32_t& second) {
    const bool has = wants(IMO_OPTION_LARGEOBJ_HINTS);
    return give(has, first, largeObjects_[0]) && give(has, second, largeObjects_[1]);
}
bool rovOut::getManualDuplexBin(uint32_t& bin) {
    return give(manualDuplex_.flags & IMO_MANUAL_DUPLEX_BIN, bin, manualDuplex_.value);
}
bool rovOut::getOverstrike(float& factor) {
    return give(hasOverstrike_, factor, overstrike_);
}
bool rovOut::getTagDepth(uint32_t& bits) {
    return give(wants(IMO_OPTION_TAG2), bits, 2) || give(wants(IMO_OPTION_TAG4), bits, 4) ||
           give(wants(IMO_OPTION_TAG24), bits, 24);
}
bool rovOut::getThinLineWidth(uint32_t& width) {
    return give(wants(IMO_OPTION_THINLINE_HINTS), width, thinLineWidth_);
}
bool rovOut::getAlignedTrimRect(cmnRectInt& rect) {
    return give(can(IMO_CAPS_TRIM_ALIGN), rect,
                cmnRectInt{trimSteps_.left, trimSteps_.top, trimSteps_.right, trimSteps_.bottom});
}
