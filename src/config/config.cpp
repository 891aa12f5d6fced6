/*
 * Answers the questions about a configuration that need more than a plain getter. Numbered queries
 * are mapped to the named values, and numbers outside a row get a neutral answer. The virtual
 * methods here are defaults for configurations with nothing to add: they ignore the ticket and
 * report that there is nothing.
 */
#include "config/config.h"

cfgBase::cfgBase(const cfgCreationBlock_t& creation, const cfgSettings& settings)
    : creation_(creation), settings_(settings) {}

void cfgBase::adopt(const cfgSettings& settings) {
    // The copy must come first: the loop over the setters then puts back each value that was set.
    // An optional records that, so a value set to false or 0 is kept too.
    settings_ = settings;
#define CFG_KEEP(set, operation) \
    if (set_.operation)          \
        settings_.operation = *set_.operation;
    CFG_SETTERS(CFG_KEEP)
#undef CFG_KEEP
}

float cfgBase::thinStrokeMaxWidth(int32_t index) const noexcept {
    return index == 0 ? thinStrokeMaximum() : index == 1 ? thinStrokeMinimum() : 0;
}

float cfgBase::thinStrokeMinWidth(int32_t index) const noexcept {
    return index == 0 ? thinStrokeMinimum() : 0;
}

// Goes through the named setters, so that the width is also recorded in set_ and survives adopt().
void cfgBase::setThinStrokeMaxWidth(int32_t index, float width) noexcept {
    if (index == 0)
        setThinStrokeMaximum(width);
    else if (index == 1)
        setThinStrokeMinimum(width);
}

void cfgBase::setThinStrokeMinWidth(int32_t index, float width) noexcept {
    if (index == 0)
        setThinStrokeMinimum(width);
}

uint32_t cfgBase::flattenGranularity(int32_t index) const noexcept {
    switch (index) {
        case 0:
            return linearGradientGranularity();
        case 1:
            return radialGradientGranularity();
        case 2:
            return curveGranularity();
        default:
            return 0;
    }
}

uint32_t cfgBase::imageConversionTarget(int32_t source, uint32_t position) const noexcept {
    // The order is that of cfgImageFormat, as the source is used as index.
    const cfgImageTargets* const targets[] = {&wdpTargets(), &tiffTargets(), &pngTargets(),
                                              &jpegTargets()};
    // A negative position arrives as a large unsigned number and is caught by the upper bound.
    if (source < 0 || source > 3 || position >= std::size(cfgNoImageTargets))
        return cfgNoImageFormat;
    return (*targets[source])[position];
}

void cfgBase::resolution(cfgResolution* out, ptTicket*) {
    *out = {resolutionX(), resolutionY()};
}

bool cfgBase::sectionCommands(uint32_t, cmnStringA& commands, ptTicket*) {
    // Cleared even though the answer is false, so that a caller's old text is not taken for
    // commands.
    commands.clear();
    return false;
}

bool cfgBase::jclString(uint32_t, cmnStringA& text) {
    text.clear();
    return false;
}

bool cfgBase::getSystemStockDirectory(cmnString& directory) const {
    directory.clear();
    return false;
}
