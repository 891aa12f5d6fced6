/*
 * Holds the vocabulary of printer descriptions as constant tables, with the functions that look
 * names up in them. The keyword table tells the parser where an entry may stand, what kind of
 * value it takes and which setting it switches. The other tables lead from the names of features,
 * options and papers to those of the print ticket, papers by way of a number that indexes
 * ptStandardMediaSizes. The tables searched with cfgRowFind are checked for their order at compile
 * time, while the options are simply scanned. Nothing here changes at run time.
 */
#include "descriptions/gpd/keywords.h"

#include "config/paper_sizes.h"
#include "descriptions/gpd/parser.h"

namespace {

using enum gpdScope;
using S = cfgSettings;
using V = cfgGPD::Value;

// What a feature or an option may hold, a case of a switch may hold, too.
constexpr uint32_t kInFeature = gpdBit(Feature) | gpdBit(Case);
// The bit of a case is in both masks, so the mask by itself doesn't tell whether the switch around
// the case stands in a feature or in an option.
constexpr uint32_t kInOption = gpdBit(Option) | gpdBit(Case);
// For entries that may stand at the root as well as in a feature, an option or a case, such as
// commands and further switches.
constexpr uint32_t kInNode = gpdBit(Root) | kInFeature | kInOption;

// A row for a Boolean attribute that is allowed in one block and belongs to no standard feature.
// The pointer to the member is what settingsApply assigns through, so adding a row is enough to
// make a new setting readable from the file.
constexpr gpdKeyword flag(std::string_view name, gpdScope block, bool S::*setting) {
    return {name, Attribute, gpdBit(block), V::Boolean, gpdOtherFeature, setting};
}

// The columns are the name with its asterisk, the kind of entry, the set of places where it may
// stand, the kind of value, and the standard feature whose options it belongs to. That last one is
// why *DPI is refused in an option of InputBin. Spellings such as *Case and *case are separate
// rows with the same meaning, and *Default is a case, too. The *CustPrintable rows take symbols
// because their values are unquoted %d{...} expressions, which customPrintableArea reads as text.
constexpr gpdKeyword kKeywords[] = {
    {"*AlternatePrintableArea", Attribute, kInOption, V::Pair, gpdPaperSize},
    {"*AlternatePrintableOrigin", Attribute, kInOption, V::Pair, gpdPaperSize},
    flag("*BindingShiftEnable", Features, &S::bindingShiftEnabled),
    flag("*BookletEnable", Features, &S::bookletEnabled),
    {"*BottomMargin", Attribute, kInOption, V::Number, gpdPaperSize},
    {"*Case", Case, gpdBit(Switch)},
    flag("*CheckZipIntegrityEnable", Options, &S::checkZipIntegrityEnabled),
    {"*Cmd", Cmd, gpdBit(Command)},
    flag("*CollectInsetsEnable", Options, &S::collectInsetsEnabled),
    {"*Color?", Attribute, kInOption, V::Boolean, gpdColorMode},
    {"*Command", Command, kInNode},
    {"*CursorOrigin", Attribute, kInOption, V::Pair, gpdPaperSize},
    {"*CustPrintableOriginX", Attribute, kInOption, V::Symbol, gpdPaperSize},
    {"*CustPrintableOriginY", Attribute, kInOption, V::Symbol, gpdPaperSize},
    {"*CustPrintableSizeX", Attribute, kInOption, V::Symbol, gpdPaperSize},
    {"*CustPrintableSizeY", Attribute, kInOption, V::Symbol, gpdPaperSize},
    {"*DPI", Attribute, kInOption, V::Pair, gpdResolution},
    {"*Default", Case, gpdBit(Switch)},
    {"*DefaultOption", Attribute, kInFeature, V::Symbol},
    {"*DefaultPaperOffsetsBottom", Attribute, gpdBit(Options), V::Number},
    {"*DefaultPaperOffsetsLeft", Attribute, gpdBit(Options), V::Number},
    {"*DefaultPaperOffsetsRight", Attribute, gpdBit(Options), V::Number},
    {"*DefaultPaperOffsetsTop", Attribute, gpdBit(Options), V::Number},
    {"*DevBPP", Attribute, kInOption, V::Number, gpdColorMode},
    {"*DevFontName", FontName, gpdBit(FontMap)},
    {"*DeviceFonts", Attribute, kInNode, V::ResourceIds},
    flag("*DocCollateEnable", Features, &S::docCollateEnabled),
    flag("*DocCopyCountEnable", Features, &S::docCopyCountEnabled),
    {"*DocumentRelationSearchDistance", Attribute, gpdBit(Options), V::Number},
    flag("*ErrorPagesEnable", Options, &S::errorPagesEnabled),
    flag("*ExceptionsEnable", Features, &S::exceptionsEnabled),
    {"*Feature", Feature, gpdBit(Root)},
    {"*Features", Features, gpdBit(General)},
    {"*General", General, gpdBit(Filter)},
    {"*ImageTransformDownscale", Attribute, gpdBit(Rendering), V::String},
    {"*ImageTransformUpscale", Attribute, gpdBit(Rendering), V::String},
    flag("*InterleavesEnable", Features, &S::interleavesEnabled),
    flag("*JobCollateEnable", Features, &S::jobCollateEnabled),
    flag("*JobCopyCountEnable", Features, &S::jobCopyCountEnabled),
    flag("*KelCoversEnable", Features, &S::kelCoversEnabled),
    {"*MasterUnits", Attribute, gpdBit(Root), V::Pair},
    {"*MaxPrintableWidth", Attribute, kInOption, V::Number, gpdPaperSize},
    {"*MinLeftMargin", Attribute, kInOption, V::Number, gpdPaperSize},
    flag("*MirrorImageEnable", Features, &S::mirrorImageEnabled),
    flag("*NUpEjectOnNewSizeEnable", Options, &S::nUpEjectOnNewSizeEnabled),
    flag("*NUpEnable", Features, &S::nUpEnabled),
    {"*NUpMismatchRotateAngle", Attribute, gpdBit(Options), V::Number},
    flag("*NUpMismatchRotateEnable", Options, &S::nUpMismatchRotateEnabled),
    flag("*NUpScaleMediaEnable", Options, &S::nUpScaleMediaEnabled),
    {"*Name", Attribute, kInNode, V::String},
    flag("*ObeyDiscardsEnable", Options, &S::obeyDiscardsEnabled),
    {"*Option", Option, gpdBit(Feature)},
    {"*Options", Options, gpdBit(General)},
    {"*Order", Order, gpdBit(Command)},
    {"*OutputOrderReversed?", Attribute, kInNode, V::Boolean},
    flag("*OverlaysEnable", Features, &S::overlaysEnabled),
    {"*OversprayPrintableArea", Attribute, kInOption, V::Pair, gpdPaperSize},
    {"*OversprayPrintableOrigin", Attribute, kInOption, V::Pair, gpdPaperSize},
    flag("*PageCopyCountEnable", Features, &S::pageCopyCountEnabled),
    {"*PageDimensions", Attribute, kInOption, V::Pair, gpdPaperSize},
    flag("*PageOrderEnable", Features, &S::pageOrderEnabled),
    flag("*PageRangesEnable", Features, &S::pageRangesEnabled),
    {"*Personality", Attribute, gpdBit(Root), V::String},
    flag("*PosterEnable", Features, &S::posterEnabled),
    {"*PrintProcDuplexOptions", Attribute, gpdBit(Root), V::Number},
    {"*PrintSchemaKeywordMap", Attribute, kInFeature | kInOption, V::String},
    {"*PrintSchemaPrivateNamespaceURI", Attribute, gpdBit(Root), V::String},
    {"*PrintableArea", Attribute, kInOption, V::Pair, gpdPaperSize},
    {"*PrintableOrigin", Attribute, kInOption, V::Pair, gpdPaperSize},
    {"*Rendering", Rendering, gpdBit(General)},
    {"*ResourceDLL", Attribute, gpdBit(Root), V::String},
    flag("*ScalingEnable", Features, &S::scalingEnabled),
    {"*Switch", Switch, kInNode},
    {"*TTFS", FontMap, gpdBit(Root)},
    {"*TTFSEnabled?", Attribute, kInNode, V::Boolean},
    {"*TTFontName", FontName, gpdBit(FontMap)},
    {"*TextDPI", Attribute, kInOption, V::Pair, gpdResolution},
    {"*TopMargin", Attribute, kInOption, V::Number, gpdPaperSize},
    flag("*WatermarksEnable", Features, &S::watermarksEnabled),
    flag("*WmZoomClipEnable", Options, &S::wmZoomClipEnabled),
    flag("*WmZoomEnable", Options, &S::wmZoomEnabled),
    {"*XpsFilterConfiguration", Filter, gpdBit(Root)},
    {"*case", Case, gpdBit(Switch)},
    {"*default", Case, gpdBit(Switch)},
    {"*switch", Switch, kInNode},
};
// The order is that of the character codes: capitals come before small letters, so *TTFSEnabled?
// stands before *TTFontName, and *case follows *XpsFilterConfiguration. A row in the wrong place
// stops the build.
static_assert(cfgRowsSorted(kKeywords));

// By gpdStandardFeature.
constexpr struct {
    // The name in the description file.
    std::string_view name;
    // The name in the print ticket, without a prefix. It is empty for features that have no
    // counterpart there, such as Memory and RESDLL.
    std::u16string_view inTicket;
} kFeatures[gpdOtherFeature] = {
    {"Collate", u"DocumentCollate"},
    {"ColorMode", u"PageOutputColor"},
    {"Duplex", u"JobDuplexAllDocumentsContiguously"},
    {"Halftone", u""},
    {"InputBin", u"JobInputBin"},
    {"MediaType", u"PageMediaType"},
    {"Memory", u""},
    {"Orientation", u"PageOrientation"},
    {"OutputBin", u"JobOutputBin"},
    {"PageProtect", u"JobPageProtection"},
    {"PaperSize", u"PageMediaSize"},
    {"RESDLL", u""},
    {"Resolution", u"PageResolution"},
    {"Stapling", u"JobStaple"},
};
// The rows serve two purposes, search by name and access by enumerator, so gpdStandardFeature must
// list its values in this same alphabetical order. A feature added to one has to be added at the
// same place in the other.
static_assert(cfgRowsSorted(kFeatures));

constexpr struct {
    // Part of the key, as an option's name means something only within its feature: NONE stands
    // for one-sided printing in Duplex and has no such meaning in Stapling.
    gpdStandardFeature feature;
    // Compared exactly, including case.
    std::string_view name;
    // The option's name in the ticket, which may differ a lot from the file's: VERTICAL is
    // TwoSidedLongEdge, and FORMSOURCE is AutoSelect.
    std::u16string_view inTicket;
} kOptions[] = {
    {gpdCollate, "OFF", u"Uncollated"},
    {gpdCollate, "ON", u"Collated"},
    {gpdDuplex, "HORIZONTAL", u"TwoSidedShortEdge"},
    {gpdDuplex, "NONE", u"OneSided"},
    {gpdDuplex, "VERTICAL", u"TwoSidedLongEdge"},
    {gpdInputBin, "CASSETTE", u"Cassette"},
    {gpdInputBin, "FORMSOURCE", u"AutoSelect"},
    {gpdInputBin, "LARGECAPACITY", u"High"},
    {gpdInputBin, "MANUAL", u"Manual"},
    {gpdInputBin, "TRACTOR", u"Tractor"},
    {gpdMediaType, "GLOSS", u"PhotographicGlossy"},
    {gpdMediaType, "STANDARD", u"Plain"},
    {gpdMediaType, "TRANSPARENCY", u"Transparency"},
    {gpdOrientation, "LANDSCAPE_CC270", u"ReverseLandscape"},
    {gpdOrientation, "LANDSCAPE_CC90", u"Landscape"},
    {gpdOrientation, "PORTRAIT", u"Portrait"},
};

// Rows are sorted by name for the search, so the numbers run in no order.
constexpr struct {
    std::string_view name;
    // An index into ptStandardMediaSizes. The largest here is 118, so that table needs at least
    // 119 entries, and a byte is wide enough.
    uint8_t number;
} kPapers[] = {
    {"10X11", 45},
    {"10X14", 16},
    {"11X17", 17},
    {"12X11", 90},
    {"15X11", 46},
    {"9X11", 44},
    {"A2", 66},
    {"A3", 8},
    {"A3_EXTRA", 63},
    {"A3_EXTRA_TRANSVERSE", 68},
    {"A3_ROTATED", 76},
    {"A3_TRANSVERSE", 67},
    {"A4", 9},
    {"A4SMALL", 10},
    {"A4_EXTRA", 53},
    {"A4_PLUS", 60},
    {"A4_ROTATED", 77},
    {"A4_TRANSVERSE", 55},
    {"A5", 11},
    {"A5_EXTRA", 64},
    {"A5_ROTATED", 78},
    {"A5_TRANSVERSE", 61},
    {"A6", 70},
    {"A6_ROTATED", 83},
    {"A_PLUS", 57},
    {"B4", 12},
    {"B4_JIS_ROTATED", 79},
    {"B5", 13},
    {"B5_EXTRA", 65},
    {"B5_JIS_ROTATED", 80},
    {"B5_TRANSVERSE", 62},
    {"B6_JIS", 88},
    {"B6_JIS_ROTATED", 89},
    {"B_PLUS", 58},
    {"CSHEET", 24},
    {"DBL_JAPANESE_POSTCARD", 69},
    {"DBL_JAPANESE_POSTCARD_ROTATED", 82},
    {"DSHEET", 25},
    {"ENV_10", 20},
    {"ENV_11", 21},
    {"ENV_12", 22},
    {"ENV_14", 23},
    {"ENV_9", 19},
    {"ENV_B4", 33},
    {"ENV_B5", 34},
    {"ENV_B6", 35},
    {"ENV_C3", 29},
    {"ENV_C4", 30},
    {"ENV_C5", 28},
    {"ENV_C6", 31},
    {"ENV_C65", 32},
    {"ENV_DL", 27},
    {"ENV_INVITE", 47},
    {"ENV_ITALY", 36},
    {"ENV_MONARCH", 37},
    {"ENV_PERSONAL", 38},
    {"ESHEET", 26},
    {"EXECUTIVE", 7},
    {"FANFOLD_LGL_GERMAN", 41},
    {"FANFOLD_STD_GERMAN", 40},
    {"FANFOLD_US", 39},
    {"FOLIO", 14},
    {"ISO_B4", 42},
    {"JAPANESE_POSTCARD", 43},
    {"JAPANESE_POSTCARD_ROTATED", 81},
    {"JENV_CHOU3", 73},
    {"JENV_CHOU3_ROTATED", 86},
    {"JENV_CHOU4", 74},
    {"JENV_CHOU4_ROTATED", 87},
    {"JENV_KAKU2", 71},
    {"JENV_KAKU2_ROTATED", 84},
    {"JENV_KAKU3", 72},
    {"JENV_KAKU3_ROTATED", 85},
    {"JENV_YOU4", 91},
    {"JENV_YOU4_ROTATED", 92},
    {"LEDGER", 4},
    {"LEGAL", 5},
    {"LEGAL_EXTRA", 51},
    {"LETTER", 1},
    {"LETTERSMALL", 2},
    {"LETTER_EXTRA", 50},
    {"LETTER_EXTRA_TRANSVERSE", 56},
    {"LETTER_PLUS", 59},
    {"LETTER_ROTATED", 75},
    {"LETTER_TRANSVERSE", 54},
    {"NOTE", 18},
    {"P16K", 93},
    {"P16K_ROTATED", 106},
    {"P32K", 94},
    {"P32KBIG", 95},
    {"P32KBIG_ROTATED", 108},
    {"P32K_ROTATED", 107},
    {"PENV_1", 96},
    {"PENV_10", 105},
    {"PENV_10_ROTATED", 118},
    {"PENV_1_ROTATED", 109},
    {"PENV_2", 97},
    {"PENV_2_ROTATED", 110},
    {"PENV_3", 98},
    {"PENV_3_ROTATED", 111},
    {"PENV_4", 99},
    {"PENV_4_ROTATED", 112},
    {"PENV_5", 100},
    {"PENV_5_ROTATED", 113},
    {"PENV_6", 101},
    {"PENV_6_ROTATED", 114},
    {"PENV_7", 102},
    {"PENV_7_ROTATED", 115},
    {"PENV_8", 103},
    {"PENV_8_ROTATED", 116},
    {"PENV_9", 104},
    {"PENV_9_ROTATED", 117},
    {"QUARTO", 15},
    {"STATEMENT", 6},
    {"TABLOID", 3},
    {"TABLOID_EXTRA", 52},
};
// Digits sort before capitals and the underscore after both. So A4SMALL precedes A4_EXTRA, and
// PENV_10 precedes PENV_1_ROTATED.
static_assert(cfgRowsSorted(kPapers));

}  // namespace

// The span refers to a constant array that exists for the whole run, so callers may keep it and
// the pointers to its rows.
std::span<const gpdKeyword> gpdKeywords() {
    return kKeywords;
}

// Gives null for a keyword that the table doesn't have, which callers must expect, since files may
// contain unknown entries.
const gpdKeyword* cfgGPD::Parser::keywordFind(std::string_view name) {
    return cfgRowFind(kKeywords, name);
}

// The row's distance from the start of the table is the enumerator: PaperSize is in the eleventh
// row and gives 10. A printer's own feature, such as Stapler, isn't found and gives
// gpdOtherFeature.
gpdStandardFeature cfgGPD::Parser::standardFeatureFind(std::string_view name) {
    const auto* const row = cfgRowFind(kFeatures, name);
    return row ? gpdStandardFeature(row - kFeatures) : gpdOtherFeature;
}

std::u16string_view gpdNameInTicket(gpdStandardFeature feature) {
    // gpdOtherFeature equals the number of rows, so using it as an index would read just past the
    // end. It has to be sorted out first.
    return feature == gpdOtherFeature ? u"" : kFeatures[feature].inTicket;
}

std::u16string_view gpdNameInTicket(gpdStandardFeature feature, std::string_view option) {
    // Papers go by their number instead of a row in kOptions: A4 gives 9, and the name is that of
    // entry 9. A name that isn't in kPapers, such as CUSTOMSIZE, gives 0 and so the name of entry
    // 0, which means that this entry must exist.
    if (feature == gpdPaperSize)
        return ptStandardMediaSizes[gpdPaperNumber(option)].name;
    // Feature and name must both match. The table is short, so it is scanned from the start and
    // needs no particular order.
    for (const auto& row : kOptions)
        if (row.feature == feature && row.name == option)
            return row.inTicket;
    // An empty name tells the caller that the option has no standard counterpart. ColorMode, for
    // one, has no rows, so its options end up here.
    return {};
}

// No row has the number 0, which leaves it free to mean that the name isn't a standard paper. Keep
// it so when adding rows.
uint32_t gpdPaperNumber(std::string_view option) {
    const auto* const row = cfgRowFind(kPapers, option);
    return row ? row->number : 0;
}
