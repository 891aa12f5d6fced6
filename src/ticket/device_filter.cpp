// What a ticket loses on its way: entries of other levels when it is read, and what the system does
// itself when it goes to the device, which would do it a second time.
#include "config/config.h"
#include "ticket/settings/binding.h"
#include "ticket/settings/covers.h"
#include "ticket/settings/interleaves.h"
#include "ticket/settings/nup.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/page_ranges.h"
#include "ticket/settings/poster.h"
#include "ticket/settings/scaling.h"
#include "ticket/settings/sheet.h"
#include "ticket/ticket.h"

// Goes by the start of the name, whatever the namespace or kind. A job's ticket keeps everything,
// a document's keeps "Document" and "Page", and other scopes keep "Page" alone.
// JobCollateAllDocuments thus leaves a document's ticket, while DocumentCollate leaves a page's
// ticket too.
void ptTicket::scopeFilter() {
    if (scope_ == ptScopeJob)
        return;
    std::erase_if(root_.children(), [this](const ptNode::Owner& node) {
        const std::u16string_view name = node->name().text;
        return !name.starts_with(u"Page") &&
               !(scope_ == ptScopeDocument && name.starts_with(u"Document"));
    });
}

cmnRef<ptTicket> ptTicket::filter(const cfgBase& configuration, const ptOwnCopies& own) noexcept
    try {
    // The copy is remembered for the last `own`. The configuration isn't compared, so a later call
    // with another one and the same `own` gets the copy that is there.
    if (!filtered_ || filteredFor_ != own) {
        // Made even when the filter is off, so the caller gets a ticket apart from this one in
        // either case.
        const auto copy = cmnRef<ptTicket>::share(new ptTicket(*this, false));
        if (configuration.printTicketFilterEnabled())
            copy->removeFor(configuration, own);
        // Stored after removeFor has finished: if that throws, the earlier copy and its key still
        // belong together.
        filtered_ = copy;
        filteredFor_ = own;
    }
    return filtered_;
} catch (const std::exception&) {
    // An empty reference tells the caller of the failure, as nothing may leave a noexcept
    // function.
    return {};
}

// Runs on the copy that filter has made and changes it in place. A duty of the system is undone by
// a neutral value where the setting has one, otherwise by removing the setting.
void ptTicket::removeFor(const cfgBase& configuration, const ptOwnCopies& own) {
    const cfgBase& c = configuration;
    // A ticket needn't have the setting; null is passed over, so nothing is added that wasn't
    // asked for.
    auto change = [](auto* setting, auto&& change) {
        if (setting)
            change(*setting);
    };
    auto select = [](auto* setting, uint32_t code) {
        if (setting)
            setting->setCode(code);
    };
    // Binding is switched off as a whole, but an edge binding loses just its gutter: the shift is
    // the system's work, the stitching remains the device's.
    auto unbind = [](ptBinding& binding) {
        if (binding.isBind())
            binding.disable();
        else if (binding.isEdgeBinding())
            binding.disableGutter();
    };

    auto* binding = edit<ptDocumentBinding>();
    // A booklet takes precedence over the shift. In this case the job's binding isn't touched.
    if (c.bookletEnabled() && binding && binding->isBooklet()) {
        binding->disable();
    } else if (c.bindingShiftEnabled()) {
        change(binding, unbind);
        change(edit<ptJobBinding>(), unbind);
    }
    if (c.pageRangesEnabled())
        change(edit<ptDocumentPageRanges>(), [](ptPageRanges& ranges) { ranges.deviceReset(); });
    auto once = [](ptParameterSetting& copies) { copies.setValue(1); };
    // The copies are already in what is sent, so the device must make one and not collate again.
    // Five copies left at 5 would come out as 25.
    if (own.jobs) {
        select(edit<ptJobCollate>(), ptUncollated);
        change(edit<ptJobCopyCount>(), once);
    }
    if (own.documents) {
        select(edit<ptDocumentCollate>(), ptUncollated);
        change(edit<ptDocumentCopyCount>(), once);
    }
    if (own.sheets)
        change(edit<ptPageCopyCount>(), once);
    if (c.kelCoversEnabled()) {
        settings_[ptIdDocumentCoverFront].reset();
        settings_[ptIdDocumentCoverBack].reset();
    }
    if (c.interleavesEnabled())
        select(edit<ptDocumentInterleaves>(), ptNoInterleaves);
    if (c.nUpEnabled()) {
        auto single = [](ptNUp& nUp) {
            nUp.disableBorders();
            nUp.setPagesPerSheet(1);
        };
        change(edit<ptDocumentNUp>(), single);
        change(edit<ptJobNUp>(), single);
    }
    if (c.pageOrderEnabled())
        select(edit<ptJobPageOrder>(), ptOrderStandard);
    if (c.fontSubstitutionCount())
        select(edit<ptPageDeviceFontSub>(), ptSubstitutionOff);
    if (c.overlaysEnabled())
        settings_[ptIdDocumentOverlay].reset();
    if (c.posterEnabled())
        change(edit<ptPagePoster>(), [](ptPoster& poster) { poster.setSheetsPerPage(1); });
    if (c.scalingEnabled())
        change(edit<ptPageScaling>(), [](ptScaling& scaling) { scaling.disable(); });
    if (c.watermarksEnabled())
        settings_[ptIdPageWatermark].reset();
    if (c.mirrorImageEnabled())
        select(edit<ptPageMirrorImage>(), ptMirrorNone);
    if (c.exceptionsEnabled())
        exceptions_.clear();
    if (c.rutNoOrientEnabled())
        select(edit<ptPageOrientation>(), ptPortrait);
    // Must come last, since the settings changed or removed above may have been the last users of
    // a parameter.
    dropUnusedParameters();
}
