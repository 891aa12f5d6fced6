// What the entries of a PPD file mean. Between "*OpenUI *Name" and "*CloseUI" the keywords "*Name"
// and "*DefaultName" give a feature its options and its default; all other keywords stand for
// themselves wherever they are, and those that the table doesn't have are passed over. Where a file
// says the same thing twice, the first counts: that is how a file overrides those that it includes.
// Only plain settings take the last value.
#include <variant>

#include "descriptions/ppd/parser.h"
#include "foundation/parse.h"

// A keyword, and what its value goes to.
struct cfgPPD::Keyword {
    using Handler = void (cfgPPD::*)(const Entry&);
    using Target =
        std::variant<Handler, Text cfgPPD::*, cfgText cfgPPD::*, bool cfgSettings::*,
                     uint32_t cfgSettings::*, int32_t cfgSettings::*, float cfgSettings::*>;
    std::string_view name;
    // The type of the member pointer selects the overload of set(), and with it how the value is
    // read and whether a later entry may replace it.
    Target target;

    static void set(cfgPPD& ppd, Handler handler, const Entry& entry) { (ppd.*handler)(entry); }
    static void set(cfgPPD& ppd, Text cfgPPD::*text, const Entry& entry) {
        // A plain string yields null and so leaves the text unset, which lets a later entry still
        // fill it.
        if (!(ppd.*text))
            ppd.*text = ppd.textOf(entry);
    }
    // The name of a default.
    static void set(cfgPPD& ppd, cfgText cfgPPD::*name, const Entry& entry) {
        // cfgTakeWord shortens the view it is given, hence the local copy; only the first word
        // becomes the name.
        if (std::string_view value = entry.value; (ppd.*name).empty())
            ppd.*name = cfgTakeWord(value);
    }
    template <class T>
    static void set(cfgPPD& ppd, T cfgSettings::*setting, const Entry& entry) {
        // A quoted or symbol value leaves the setting as it was.
        if (entry.type == Entry::String)
            read(cmnTrim(entry.value), ppd.read_.*setting);
    }

    static void read(std::string_view text, bool& flag) {
        // Any other word keeps the flag's present value, so the setting's default survives it.
        if (text == "True" || text == "False")
            flag = text == "True";
    }
    static void read(std::string_view text, uint32_t& number) { number = parseU32(text); }
    static void read(std::string_view text, int32_t& number) { number = parseI32(text); }
    static void read(std::string_view text, float& number) { number = float(parseDouble(text)); }
};

namespace {

// The position of a word in its list; the list's length for any other.
template <size_t count>
uint32_t positionOf(std::string_view word, const std::string_view (&words)[count]) {
    return uint32_t(std::find(words, words + count, word) - words);
}

cfgText withAsterisk(std::string_view keyword) {
    // Feature names may come with or without the asterisk: "PageSize" and "*PageSize" both give
    // "*PageSize", the form used as key in features_ and schemaMaps_.
    return cfgText(keyword.starts_with('*') ? "" : "*").append(keyword);
}

}  // namespace

const cfgPPD::Keyword* cfgPPD::keywordFind(std::string_view name) {
    using S = cfgSettings;
    // Rows have to be in byte order, where capitals come before small letters: "*LDLZW..." stands
    // before "*LDLinear...". A row in the wrong place fails the assertion below and doesn't
    // compile.
    static constexpr Keyword keywords[] = {
        {"*CloseUI", &cfgPPD::featureClose},
        {"*ColorDevice", &S::colorDevice},
        {"*CustomPageSize", &cfgPPD::customPageSize_},
        {"*DefaultImageableArea", &cfgPPD::defaultImageableArea_},
        {"*DefaultResolution", &cfgPPD::defaultResolution_},
        {"*Font", &cfgPPD::fontAdd},
        {"*ImageableArea", &cfgPPD::imageableAreaAdd},
        {"*JCLBegin", &cfgPPD::jclBegin_},
        {"*JCLCloseUI", &cfgPPD::featureClose},
        {"*JCLEnd", &cfgPPD::jclEnd_},
        {"*JCLOpenUI", &cfgPPD::featureOpen},
        {"*JCLToPSInterpreter", &cfgPPD::jclToPSInterpreter_},
        {"*LDCheckZipIntegrityEnable", &S::checkZipIntegrityEnabled},
        {"*LDCollectInsetsEnable", &S::collectInsetsEnabled},
        {"*LDConvertCFFToType1Enable", &S::rhaConvertCffToType1Enabled},
        {"*LDCurveGranularity", &S::curveGranularity},
        {"*LDDataNewlinesEnable", &S::rhaNoDataNewlinesEnabled},
        {"*LDDefaultPaperOffsetsBottom", &S::defaultPaperOffsetBottom},
        {"*LDDefaultPaperOffsetsLeft", &S::defaultPaperOffsetLeft},
        {"*LDDefaultPaperOffsetsRight", &S::defaultPaperOffsetRight},
        {"*LDDefaultPaperOffsetsTop", &S::defaultPaperOffsetTop},
        {"*LDDocumentRelationSearchDistance", &S::documentRelationSearchDistance},
        {"*LDErrorPagesEnable", &S::errorPagesEnabled},
        {"*LDLZWCompressionEnable", &S::rhaLzwCompressionEnabled},
        {"*LDLinearGradientGranularity", &S::linearGradientGranularity},
        {"*LDMaxPathTiles", &S::rhaMaxPathTiles},
        {"*LDNUpEjectOnNewSizeEnable", &S::nUpEjectOnNewSizeEnabled},
        {"*LDNUpMismatchRotateAngle", &S::nUpMismatchRotateAngle},
        {"*LDNUpMismatchRotateEnable", &S::nUpMismatchRotateEnabled},
        {"*LDNUpScaleMediaEnable", &S::nUpScaleMediaEnabled},
        {"*LDObeyDiscardsEnable", &S::obeyDiscardsEnabled},
        {"*LDRadialGradientGranularity", &S::radialGradientGranularity},
        {"*LDThinStrokeMaximum", &S::thinStrokeMaximum},
        {"*LDThinStrokeMinimum", &S::thinStrokeMinimum},
        {"*LDTinyTilesImgThreshold", &S::tinyTilesImgThreshold},
        {"*LDTinyTilesVisThreshold", &S::tinyTilesVisBrushThreshold},
        {"*LDWmZoomClipEnable", &S::wmZoomClipEnabled},
        {"*LDWmZoomEnable", &S::wmZoomEnabled},
        {"*MSPrintSchemaKeywordMap", &cfgPPD::schemaMapAdd},
        {"*MSPrintSchemaPrivateNamespaceURI", &cfgPPD::privateNamespace_},
        {"*OpenUI", &cfgPPD::featureOpen},
        {"*OrderDependency", &cfgPPD::orderSet},
        {"*PaperDimension", &cfgPPD::paperDimensionAdd},
        {"*ParamCustomPageSize", &cfgPPD::customParameterAdd},
        {"*PrintPSErrors", &S::errorPagesEnabled},
        {"*RequiresPageRegion", &cfgPPD::pageRegionRuleAdd},
        {"*SymbolValue", &cfgPPD::symbolDefine},
    };
    static_assert(cfgRowsSorted(keywords));
    return cfgRowFind(keywords, name);
}

// While a group is open, its own keyword and its default are caught first; everything else goes to
// the table. False comes only from optionAdd(), and the parser then refuses the file.
bool cfgPPD::keywordAdd(const Entry& entry) {
    if (open_) {
        if (entry.keyword == open_->keyword)
            return optionAdd(entry);
        std::string_view name = entry.keyword, value = entry.value;
        // Within *PageSize, "*DefaultPageSize" loses its prefix and equals the keyword without its
        // asterisk. Another default fails the comparison and goes on to the table under its full
        // keyword, since only the copy was cut.
        if (cfgTake(name, "*Default") && name == open_->keyword.substr(1)) {
            if (open_->defaultName.empty())
                open_->defaultName = cfgTakeWord(value);
            return true;
        }
    }
    if (const Keyword* const keyword = keywordFind(entry.keyword))
        std::visit([&](auto target) { Keyword::set(*this, target, entry); }, keyword->target);
    return true;
}

bool cfgPPD::optionAdd(const Entry& entry) {
    // Checked before the type, so a repeated option is passed over even if its value is a plain
    // string, which would be refused the first time.
    if (open_->options.contains(entry.option))
        return true;
    if (entry.type == Entry::String)
        return false;
    auto& [name, option] = *open_->options.try_emplace(cfgText(entry.option)).first;
    option = {name, textOf(entry)};
    // Emitter::block() falls back on this option when the group names no default. The pointer
    // requires that options stay in place as more are added.
    open_->newest = &option;
    return true;
}

cfgPPD::Text cfgPPD::textOf(const Entry& entry) {
    // A symbol may be used before its definition: the lookup creates an undefined entry, and the
    // pointer returned sees the text once symbolDefine() fills it in. This works only while the
    // elements of symbols_ keep their addresses; the same holds for texts_ below.
    if (entry.type == Entry::Symbol)
        return &symbols_[cfgText(entry.value)].text;
    return entry.type == Entry::Quoted ? &texts_.emplace_back(entry.value) : nullptr;
}

void cfgPPD::symbolDefine(const Entry& entry) {
    if (entry.type != Entry::Quoted)
        return;
    // The entry may exist already because textOf() made it, so the flag, not its presence, tells
    // whether it has been defined. Assigning in place keeps the pointers handed out earlier valid.
    // The parser leaves the caret on both the option and the value, so the keys agree.
    if (Symbol& symbol = symbols_[cfgText(entry.option)]; !symbol.defined)
        symbol = {cfgText(entry.value), true};
}

// A second group for a feature opens nothing.
void cfgPPD::featureOpen(const Entry& entry) {
    const auto [added, isNew] = features_.try_emplace(withAsterisk(entry.option));
    // With null here, the options of a repeated group go to the table like entries outside a
    // group, instead of being added to the first group.
    open_ = isNew ? &added->second : nullptr;
    if (isNew) {
        open_->keyword = added->first;
        // Keeps the order of the file, on which sectionCommands() relies for features with equal
        // order values.
        featureOrder_.push_back(open_);
    }
}

void cfgPPD::featureClose(const Entry&) {
    open_ = nullptr;
}

// *OrderDependency: 10 AnySetup *PageSize
void cfgPPD::orderSet(const Entry& entry) {
    // The position becomes the Section value, so this list must match the enumeration, and so must
    // jobSection in sectionCommands().
    static constexpr std::string_view sections[] = {"ExitServer", "Prolog",   "DocumentSetup",
                                                    "PageSetup",  "JCLSetup", "AnySetup"};
    // The entry applies to the open group; the keyword at its end is not read, and outside a group
    // the entry has no effect.
    if (!open_ || entry.type != Entry::String)
        return;
    std::string_view words = entry.value;
    open_->order = float(parseDouble(cfgTakeWord(words)));
    // "10 AnySetup *PageSize" gives order 10 and position 5. An unknown word gives 6, which is
    // past AnySetup, so the section stays as it was while the order is still taken.
    if (const uint32_t section = positionOf(cfgTakeWord(words), sections); section <= AnySetup)
        open_->section = Section(section);
}

// *Font Name: Encoding "(version)" Charset Status
void cfgPPD::fontAdd(const Entry& entry) {
    static constexpr std::pair<std::string_view, const char16_t*> encodings[] = {
        {"Standard", u"adobe-standard-encoding"},
        {"ISOLatin1", u"windows-1252"},
        {"JIS", u"JIS_Encoding"},
        {"Shift-JIS", u"Shift_JIS"}};
    for (const auto& [start, characterSet] : encodings) {
        // No start in the list begins another, so a font is added at most once; one with an
        // encoding not listed is left out.
        if (entry.type == Entry::String && entry.value.starts_with(start)) {
            cfgDevFont font;
            font.flags = cfgIgnoreFaceName | cfgIgnoreBold | cfgIgnoreItalic | cfgIgnoreSymbolSet;
            font.characterSet = characterSet;
            font.fontName = cfgWiden(entry.option);
            deviceFonts_.add(std::move(font));
        }
    }
}

void cfgPPD::paperDimensionAdd(const Entry& entry) {
    auto& [name, paper] = *papers_.try_emplace(cfgText(entry.option)).first;
    if (const Text dimension = textOf(entry)) {
        // The paper may exist already through its imageable area, so its first dimension, not its
        // creation, puts it into paperOrder_. That way it is listed once, however many dimensions
        // follow, and a paper with only an area is not listed.
        if (paper.dimensions.empty())
            paperOrder_.push_back(name);
        paper.dimensions.push_back(dimension);
    }
}

void cfgPPD::imageableAreaAdd(const Entry& entry) {
    // The area may come before the paper's dimension, in which case the paper is created here.
    if (Paper& paper = papers_[cfgText(entry.option)]; !paper.area)
        paper.area = textOf(entry);
}

// *ParamCustomPageSize Width: order type minimum maximum
void cfgPPD::customParameterAdd(const Entry& entry) {
    static constexpr std::string_view names[] = {"Width", "Height", "WidthOffset", "HeightOffset",
                                                 "Orientation"};
    static constexpr std::string_view types[] = {"int", "real", "points"};
    std::string_view words = entry.value;
    const uint32_t order = parseU32(cfgTakeWord(words));
    // The type is only checked, not kept; an unknown one drops the whole parameter.
    if (positionOf(cfgTakeWord(words), types) == std::size(types))
        return;
    const uint32_t minimum = parseU32(cfgTakeWord(words));
    const uint32_t maximum = parseU32(cfgTakeWord(words));
    // "Width: 1 points 36 1000" is stored as position 0, order 1, minimum 36 and maximum 1000. The
    // position is what customPageSize() uses as index into its values.
    customParameters_.push_back({positionOf(entry.option, names), order, minimum, maximum});
}

void cfgPPD::pageRegionRuleAdd(const Entry& entry) {
    // Any value but "True" counts as false. The option is a tray's name or "All", which
    // pageRegion() looks up when the tray has no rule of its own.
    requiresPageRegion_.try_emplace(cfgText(entry.option), cmnTrim(entry.value) == "True");
}

// *MSPrintSchemaKeywordMap: TicketFeature *Keyword
// *MSPrintSchemaKeywordMap: TicketOption Keyword Option
void cfgPPD::schemaMapAdd(const Entry& entry) {
    std::string_view words = entry.value;
    const std::string_view name = cfgTakeWord(words);
    const std::string_view keyword = cfgTakeWord(words);
    const std::string_view option = cfgTakeWord(words);
    // A fourth word makes the entry invalid, and it is ignored whole.
    if (entry.type != Entry::String || !cfgTakeWord(words).empty())
        return;
    // Two words map a feature, three an option. The feature's entry has to come first, because an
    // option whose keyword has no map yet is dropped: after "PageMediaSize *PageSize", the entry
    // "ISOA4 PageSize A4" adds ISOA4 with A4 to the map of *PageSize.
    if (option.empty()) {
        if (keyword.starts_with('*'))
            schemaMaps_.try_emplace(cfgText(keyword), SchemaMap{cfgText(name), {}});
    } else if (SchemaMap* const map = cfgFind(schemaMaps_, withAsterisk(keyword))) {
        map->options.try_emplace(cfgText(name), option);
    }
}
