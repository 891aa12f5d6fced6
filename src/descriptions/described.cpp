#include "descriptions/described.h"

#include "descriptions/sources.h"
#include "ticket/settings/media.h"
#include "ticket/ticket.h"

cfgSettings cfgDescribed::describedDefaults() const {
    using S = cfgSettings;
    S defaults = settings();
    for (bool S::*flag : {&S::pageOrderEnabled,
                          &S::docCollateEnabled,
                          &S::jobCollateEnabled,
                          &S::docCopyCountEnabled,
                          &S::pageCopyCountEnabled,
                          &S::nUpEnabled,
                          &S::watermarksEnabled,
                          &S::kelCoversEnabled,
                          &S::bookletEnabled,
                          &S::overlaysEnabled,
                          &S::interleavesEnabled,
                          &S::posterEnabled,
                          &S::scalingEnabled,
                          &S::exceptionsEnabled,
                          &S::pageRangesEnabled,
                          &S::bindingShiftEnabled,
                          &S::nUpMismatchRotateEnabled,
                          &S::flattenLinearGradientEnabled,
                          &S::flattenRadialGradientEnabled,
                          &S::flattenThinStrokesEnabled,
                          &S::flattenTinyTilesImgEnabled,
                          &S::flattenTinyTilesVisBrushEnabled})
        defaults.*flag = true;
    defaults.backingDecodeEnabled = false;
    defaults.printTicketFilterEnabled = false;
    defaults.splitTextWatermarksEnabled = false;
    defaults.thinStrokeMaximum = 0.48f;
    defaults.tinyTilesImgThreshold = defaults.tinyTilesVisBrushThreshold = 1.28f;
    defaults.documentRelationSearchDistance = 3;
    defaults.glyphRasterizer = 1;  // the operating system's
    return defaults;
}

void cfgDescribed::addUsualFolders(std::u16string_view path, cfgSources& sources) const {
    sources.addFolderOf(path);
    sources.addFolderOf(u".\\");
    if (cmnString stock; getSystemStockDirectory(stock))
        sources.addFolderOf(stock);
}

cmnRect cfgDescribed::marginArea(const cfgSheet& sheet, ptTicket* ticket) {
    const Question question =
        ticket ? Question{sheet, true, ticket->sequence(), ticket->revision()} : Question{sheet};
    for (const Answer& answer : answers_)
        if (answer.question == question)
            return answer.area;
    const cmnRect area = describedArea(sheet, ticket);
    answers_[answerCount_++ % answers_.size()] = {question, area};
    return area;
}

cmnString cfgLeveledName(std::string_view level, std::string_view feature) {
    const bool hasLevel = feature.starts_with("Job") || feature.starts_with("Document") ||
                          feature.starts_with("Page");
    cmnString name(hasLevel ? "" : level);
    name.append(cfgWiden(feature));
    return name;
}

bool cfgNamesOption(std::u16string_view inTicket, std::string_view name) noexcept {
    if (inTicket.empty() || name.empty())
        return false;
    if (!ptNameStartClass(uint8_t(name[0])))
        inTicket.remove_prefix(1);
    return std::equal(inTicket.begin(), inTicket.end(), name.begin(), name.end(),
                      [](char16_t wide, char narrow) { return wide == uint8_t(narrow); });
}

std::u16string_view cfgChosenBin(const ptTicket* ticket) {
    const ptInputBin* const bin = ticket ? ptInputBin::of(*ticket) : nullptr;
    const std::u16string_view name = bin ? bin->optionName(ticket->names()).text : u"";
    return name == u"AutoSelect" ? u"" : name;
}
