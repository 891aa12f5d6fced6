// One table says everything about the known entries: their names, the kind of node that they are
// and their classes, by number. Entries without a class are left to the package's maker.
#include "ticket/classify.h"

#include "foundation/parse.h"
#include "package/package.h"
#include "ticket/settings/binding.h"
#include "ticket/settings/color.h"
#include "ticket/settings/covers.h"
#include "ticket/settings/device_data.h"
#include "ticket/settings/duplex.h"
#include "ticket/settings/exceptions.h"
#include "ticket/settings/interleaves.h"
#include "ticket/settings/job.h"
#include "ticket/settings/media.h"
#include "ticket/settings/nup.h"
#include "ticket/settings/page_image.h"
#include "ticket/settings/page_ranges.h"
#include "ticket/settings/poster.h"
#include "ticket/settings/postscript.h"
#include "ticket/settings/scaling.h"
#include "ticket/settings/sheet.h"
#include "ticket/ticket.h"

namespace {

using Setting = std::unique_ptr<ptElement>;

// One known entry. Its id isn't stored, since the position in the table is the id. `make` is null
// for an entry whose class comes from the package's maker.
struct Row {
    ptNodeKind kind;
    ptWord name;
    Setting (*make)(ptTicket& ticket, ptNode& entry, uint32_t number);
};

// The three templates bring constructors of different shapes to the one signature of Row::make, so
// that the table can hold plain function pointers and the caller needn't know what a class asks
// for. This one is for classes that need nothing but their entry.
template <class Class>
Setting make(ptTicket&, ptNode& entry, uint32_t) {
    return std::make_unique<Class>(entry);
}

// For classes whose constructor takes the ticket as well, behind the entry.
template <class Class>
Setting makeIn(ptTicket& ticket, ptNode& entry, uint32_t) {
    return std::make_unique<Class>(entry, ticket);
}

// For the exceptions: the number that ptClassify read from the name goes into the constructor,
// between entry and ticket.
template <class Class>
Setting makeNumbered(ptTicket& ticket, ptNode& entry, uint32_t number) {
    return std::make_unique<Class>(entry, number, ticket);
}

// Short names for the table; ptClassify uses `parameter` too.
constexpr ptNodeKind feature = ptKindFeature, parameter = ptKindParameterInit,
                     property = ptKindProperty;

// By ptElementId.
constexpr Row rows[] = {
    {feature, ptKeyword(u"DocumentBinding"), make<ptDocumentBinding>},
    {feature, ptKeyword(u"DocumentCollate"), make<ptDocumentCollate>},
    {parameter, ptKeyword(u"DocumentCopiesAllPages"), make<ptDocumentCopyCount>},
    {feature, ptPrivate(u"DocumentCoverBack"), make<ptKelDocumentCoverBack>},
    {feature, ptPrivate(u"DocumentCoverFront"), make<ptKelDocumentCoverFront>},
    {feature, ptPrivate(u"DocumentPageRanges"), makeIn<ptDocumentPageRanges>},
    {feature, ptKeyword(u"DocumentDuplex"), make<ptDocumentDuplex>},
    {feature, ptKeyword(u"DocumentNUp"), make<ptDocumentNUp>},
    {feature, ptPrivate(u"DocumentInterleaves"), make<ptDocumentInterleaves>},
    {feature, ptKeyword(u"DocumentInputBin"), make<ptDocumentInputBin>},
    {feature, ptPrivate(u"DocumentOverlay"), nullptr},
    {feature, ptKeyword(u"DocumentOutputBin"), make<ptDocumentOutputBin>},
    {feature, ptPrivate(u"DocumentMargins"), make<ptDocumentMargins>},
    {feature, ptKeyword(u"JobBindAllDocuments"), make<ptJobBinding>},
    {feature, ptKeyword(u"JobCollateAllDocuments"), make<ptJobCollate>},
    {parameter, ptKeyword(u"JobCopiesAllDocuments"), make<ptJobCopyCount>},
    {feature, ptKeyword(u"JobDuplexAllDocumentsContiguously"), make<ptJobDuplex>},
    {feature, ptKeyword(u"JobInputBin"), make<ptJobInputBin>},
    {feature, ptKeyword(u"JobNUpAllDocumentsContiguously"), make<ptJobNUp>},
    {feature, ptKeyword(u"JobPageOrder"), make<ptJobPageOrder>},
    {property, ptPrivate(u"JobQdxPrinterAddress"), make<ptJobQdxPrinterAddress>},
    {feature, ptKeyword(u"JobDigitalSignatureProcessing"), make<ptJobDigSigProcessing>},
    {feature, ptKeyword(u"JobOutputBin"), make<ptJobOutputBin>},
    {feature, ptPrivate(u"PageBlackText"), make<ptPageBlackText>},
    {parameter, ptKeyword(u"PageCopies"), make<ptPageCopyCount>},
    {feature, ptKeyword(u"PageDeviceFontSubstitution"), make<ptPageDeviceFontSub>},
    {feature, ptKeyword(u"PageForceFrontSide"), make<ptPageForceFront>},
    {feature, ptKeyword(u"PageInputBin"), make<ptPageInputBin>},
    {feature, ptKeyword(u"PageOutputBin"), make<ptPageOutputBin>},
    {feature, ptKeyword(u"PageMediaSize"), make<ptPageMediaSize>},
    {feature, ptKeyword(u"PageMediaType"), make<ptPageMediaType>},
    {feature, ptKeyword(u"PageOrientation"), make<ptPageOrientation>},
    {feature, ptKeyword(u"PageOutputColor"), make<ptPageOutputColor>},
    {feature, ptKeyword(u"PagePoster"), make<ptPagePoster>},
    {feature, ptKeyword(u"PageResolution"), make<ptPageResolution>},
    {feature, ptKeyword(u"PageScaling"), make<ptPageScaling>},
    {feature, ptKeyword(u"PageWatermark"), nullptr},
    {feature, ptKeyword(u"PageSourceColorProfile"), make<ptPageSourceColorProfile>},
    {feature, ptKeyword(u"PageDeviceColorSpaceUsage"), makeIn<ptPageDeviceColorSpaceUsage>},
    {feature, ptKeyword(u"PageDestinationColorProfile"), make<ptPageDestinationColorProfile>},
    {feature, ptKeyword(u"PageBlendColorSpace"), make<ptPageBlendColorSpace>},
    {feature, ptKeyword(u"PageBorderless"), make<ptPageBorderless>},
    {feature, ptKeyword(u"PageMirrorImage"), make<ptPageMirrorImage>},
    {feature, ptPrivate(u"PageRotate180"), make<ptPageRotate180>},
    {feature, ptPrivate(u"DocumentMediaException"), makeNumbered<ptMediaException>},
    {feature, ptPrivate(u"DocumentBlankSheetException"), makeNumbered<ptBlankException>},
    {feature, ptPrivate(u"DocumentWatermarkException"), nullptr},
    {feature, ptPrivate(u"DocumentOverlayException"), nullptr},
    {feature, ptKeyword(u"PageNegativeImage"), make<ptPageNegativeImage>},
    {feature, ptPrivate(u"DocumentPSFormat"), make<ptPsDocFormat>},
    {parameter, ptPrivate(u"DocumentPSContrast"), make<ptPsDocContrast>},
    {parameter, ptPrivate(u"DocumentPSBrightness"), make<ptPsDocBrightness>},
    {parameter, ptPrivate(u"DocumentPSHalftoneFrequency"), make<ptPsDocHalftoneFrequency>},
    {parameter, ptPrivate(u"DocumentPSHalftoneAngle"), make<ptPsDocHalftoneAngle>},
    {feature, ptPrivate(u"DocumentPSControlD"), make<ptPsDocControlD>},
    {feature, ptPrivate(u"DocumentPSErrorPage"), make<ptPsDocErrorPage>},
    {property, ptPrivate(u"DocumentStartPJL"), make<ptDocumentStartPJL>},
    {property, ptPrivate(u"DocumentEndPJL"), make<ptDocumentEndPJL>},
    {property, ptPrivate(u"DocumentStartColorCorrectionCommands"), make<ptDocumentStartCCCmds>},
    {property, ptPrivate(u"DocumentPageColorCorrectionCommands"), make<ptDocumentPageCCCmds>},
    {property, ptPrivate(u"DocumentTextColorCorrectionCommands"), make<ptDocumentTextCCCmds>},
    {property, ptPrivate(u"DocumentImageColorCorrectionCommands"), make<ptDocumentImageCCCmds>},
    {property, ptPrivate(u"DocumentGraphicsColorCorrectionCommands"),
     make<ptDocumentGraphicsCCCmds>},
    {property, ptPrivate(u"DocumentEndOCMData"), make<ptDocumentEndOCMData>},
    {property, ptPrivate(u"DocumentSheetOCMData"), make<ptDocumentSheetOCMData>},
    {property, ptPrivate(u"DocumentStartOCMData"), make<ptDocumentStartOCMData>},
    {property, ptPrivate(u"PageOCMData"), make<ptPageOCMData>},
};
// Finds a missing or surplus row, but not two rows in the wrong order. Such a swap would compile
// and give an id the name and class of another, so a new id needs its row at the same position as
// in the enumeration.
static_assert(std::size(rows) == ptIdCount);

// "DocumentMediaException12" is the exception of that name with the number 12; without digits it
// has the number 0.
bool isNumbered(const xmlName_t& name, const ptWord& exception, uint32_t* number) {
    // The table holds the name without digits, which serves as the prefix here.
    const std::u16string_view prefix = exception.text;
    // The prefix alone would also accept a name from another namespace, so the namespace ids must
    // agree first.
    if (name.nsId() != exception.ns || !name.text.starts_with(prefix))
        return false;
    // Empty when the name is the bare prefix; then nothing is left to be read and the sizes below
    // agree at 0.
    const std::u16string_view digits = name.text.substr(prefix.size());
    size_t used = 0;
    const uint32_t value = parseU32(digits, 10, &used);
    // All that follows the prefix must be digits: for "12a" two of three characters are read, so
    // it isn't an exception. UINT32_MAX is refused as a number even when the whole text was read.
    if (used != digits.size() || value == UINT32_MAX)
        return false;
    // ptClassify passes null on when its caller doesn't ask for the number. Nothing is written for
    // a name that is refused.
    if (number)
        *number = value;
    return true;
}

}  // namespace

// Goes through the table from the start and returns the position of the first row that fits in
// kind and name. `number` is written for exceptions alone; for other entries the caller's variable
// keeps what it had, so it should be set before the call.
uint32_t ptClassify(ptNodeKind kind, const xmlName_t& name, uint32_t* number) noexcept {
    const uint32_t ns = name.nsId();
    // Names of other namespaces can't match a row, so they are turned away before the search.
    if (ns != xmlNsKeywords && ns != xmlNsPrivateTicket)
        return ptIdNone;
    for (uint32_t id = 0; id < ptIdCount; ++id) {
        const Row& row = rows[id];
        // The kind is part of the identity: a property called DocumentCollate isn't the feature of
        // that name and stays unknown.
        if (row.kind != kind)
            continue;
        // An exception fits by prefix and number, any other entry by its full name. Comparing
        // exceptions in full would miss "DocumentMediaException12", as its row ends before the
        // digits.
        if (ptIsException(id) ? isNumbered(name, row.name, number) : name == row.name)
            return id;
    }
    // The one entry that has two forms.
    if (kind == parameter && name == ptKeyword(u"DocumentPageRanges"))
        return ptIdDocumentPageRanges;
    return ptIdNone;
}

// An element knows its id alone and takes the name from the table. For an exception this is the
// name without its number. An id beyond the table gives an empty word instead of a read past the
// end.
ptWord ptElement::name() const noexcept {
    return id < ptIdCount ? rows[id].name : ptWord();
}

// Tries the table first and the package's maker second, so a maker can't replace a class that the
// table has.
std::unique_ptr<ptElement> ptMakeSetting(uint32_t id, ptTicket& ticket, ptNode& entry,
                                         uint32_t number) {
    // Overlay, watermark and their two exceptions have a null `make` and go on to the maker, as
    // does an id that lies beyond the table.
    if (id < ptIdCount && rows[id].make)
        return rows[id].make(ticket, entry, number);
    // The maker is optional; the id is passed on unchanged, so the maker must itself tell which
    // ids it knows.
    if (ptSettingMaker* maker = ticket.package()->settingMaker())
        return maker->make(id, ticket, entry, number);
    // Without a maker there is no null result to test for: the caller has to catch ptNotHandled if
    // the entry is to stay markup.
    throw ptException(ptNotHandled);
}
