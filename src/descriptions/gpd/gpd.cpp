// This system's own settings stand in blocks at the root, where no switch reaches, so that they are
// the same for every ticket and are adopted once. Lengths of the file are in master units, measured
// from the upper left corner of the upright paper.
#include "descriptions/gpd/gpd.h"

#include "descriptions/gpd/evaluation.h"
#include "descriptions/gpd/parser.h"

namespace {

using Evaluation = cfgGPD::Evaluation;

constexpr const char* kConstructor = "cfgGPD::cfgGPD";

// In 1/96 inch.
float lengthOf(double length, int32_t masterUnits) {
    // At 960 units to the inch, a length of 480 gives 480 / 960 * 96 = 48. The units are a divisor
    // here, so they must have passed masterUnitsOf first.
    return float(length) / float(masterUnits) * 96;
}

// Both components divide in lengthOf, so a zero or negative one ends the load here rather than
// giving infinite or mirrored lengths later.
gpdPair masterUnitsOf(const cfgGPD::Root& root) {
    const gpdPair* const units = root.get<gpdPair>("*MasterUnits");
    if (!units)
        throw cmnException(kConstructor, "Invalid GPD: *MasterUnits undefined");
    if (units->x < 1)
        throw cmnException(kConstructor,
                           "Invalid GPD: *MasterUnits X component must be a positive value");
    if (units->y < 1)
        throw cmnException(kConstructor,
                           "Invalid GPD: *MasterUnits Y component must be a positive value");
    return *units;
}

void imageTransformsSet(const Evaluation& evaluation, cfgSettings& settings) {
    constexpr std::string_view methods[] = {"NearestNeighbor", "Bilinear", "Bicubic"};
    // The position in methods is the value of the setting, so "BICUBIC" gives 2. A missing
    // attribute or an unknown name leaves the default as it was.
    const auto set = [&](std::string_view keyword, uint32_t& method) {
        const cfgText* const name = evaluation.get<cfgText>(keyword);
        for (uint32_t i = 0; name && i < std::size(methods); ++i)
            if (cmnEqualNoCase(*name, methods[i]))
                method = i;
    };
    set("*ImageTransformUpscale", settings.imageTransformUpscale);
    set("*ImageTransformDownscale", settings.imageTransformDownscale);
}

// The area that two attributes give; nothing unless both are there.
std::optional<cmnRect> givenArea(const Evaluation& evaluation, gpdPair units,
                                 std::string_view originName, std::string_view sizeName) {
    const gpdPair* const origin = evaluation.get<gpdPair>(originName);
    const gpdPair* const size = evaluation.get<gpdPair>(sizeName);
    if (!origin || !size)
        return std::nullopt;
    // The size counts from the origin. With units of 960 and 192, an origin of (100, 40) and a
    // size of (8000, 2000) give left 10, top 20, right 10 + 800 = 810 and bottom 20 + 1000 = 1020.
    const float left = lengthOf(origin->x, units.x), top = lengthOf(origin->y, units.y);
    return cmnRect{left, top, left + lengthOf(size->x, units.x), top + lengthOf(size->y, units.y)};
}

// Of a paper of any size: expressions give origin and size, inside fixed margins. A size that is
// not given reaches to the paper's edge.
cmnRect customPrintableArea(const Evaluation& evaluation, gpdPair units, const cfgSheet& sheet) {
    const auto margin = [&](std::string_view name) {
        const int32_t* const width = evaluation.get<int32_t>(name);
        return width ? double(*width) : 0;
    };
    const auto expression = [&](std::string_view name) -> std::optional<double> {
        const cfgText* const text = evaluation.get<cfgText>(name);
        // Five characters are the shortest form with something between the braces, as in %d{1}.
        // Cutting off the first three leaves the closing brace in the text that ExprEval gets.
        if (!text || text->size() < 5 || !text->starts_with("%d{") || !text->ends_with('}'))
            return std::nullopt;
        return cfgGPD::Command::ExprEval(std::string_view(*text).substr(3), evaluation.variables());
    };
    const double x = expression("*CustPrintableOriginX").value_or(0);
    const double y = expression("*CustPrintableOriginY").value_or(0);
    const std::optional<double> width = expression("*CustPrintableSizeX");
    const std::optional<double> height = expression("*CustPrintableSizeY");
    const float lowest = sheet.height - lengthOf(margin("*BottomMargin"), units.y);
    // The margins push the left and top edges inwards, but the sizes still count from the origin
    // that the expressions gave. With 960 units to the inch, an origin of 30, a left margin of 50
    // and a width of 4870 give a left edge of 5 and a right edge of (30 + 4870) / 960 * 96 = 490.
    return {lengthOf(std::max(x, margin("*MinLeftMargin")), units.x),
            lengthOf(std::max(y, margin("*TopMargin")), units.y),
            width ? lengthOf(x + *width, units.x) : sheet.width,
            height ? std::min(lengthOf(y + *height, units.y), lowest) : lowest};
}

}  // namespace

// The steps depend on each other: the sources must know their folders before load opens anything,
// and contextOf reads the master units, so these are set before the first Evaluation. That one has
// no ticket, so the settings and the device fonts follow from the file and its default options.
cfgGPD::cfgGPD(std::u16string_view path, const cfgCreationBlock_t& creation)
    : cfgDescribed(creation), root_(std::make_unique<Root>()) {
    // The driver's resource files tell where its other files are.
    cfgSources sources;
    std::u16string_view files = creation.resourceFiles ? creation.resourceFiles : u"";
    if (files.empty())
        addUsualFolders(path, sources);
    while (!files.empty()) {
        const std::u16string_view file = files.substr(0, files.find(u';'));
        sources.addFolderOf(file);
        // The last name has no semicolon after it, so its size plus one would reach beyond the
        // end. The minimum keeps remove_prefix within its precondition and ends the loop.
        files.remove_prefix(std::min(file.size() + 1, files.size()));
    }

    load(path, sources);
    root_->masterUnits = masterUnitsOf(*root_);
    const Evaluation evaluation(*root_, contextOf(nullptr));
    settingsApply(evaluation);
    deviceFontsLoad(evaluation, sources);
    for (const auto& [systemFont, deviceFont] : root_->fontSubstitutions)
        fontSubstitutions_.add(cfgWiden(systemFont), cfgWiden(deviceFont));
}

// Defined here because Root is an incomplete type in the header, and the unique_ptr needs the
// whole type to delete it.
cfgGPD::~cfgGPD() = default;

// The handler belongs to the whole body, so a failure while reading, parsing or completing is
// thrown again with the path in front of its message. Errors of masterUnitsOf arise after load and
// don't get this prefix.
void cfgGPD::load(std::u16string_view path, cfgSources& sources) try {
    Preprocessor lines(sources, path);
    // The symbols must be defined before the Reader pulls its first line, or blocks such as
    // *Ifdef: WINNT_60 would be judged without them.
    for (const char* const symbol :
         {"LumidraxReserved", "WINNT_40", "WINNT_50", "WINNT_51", "WINNT_60", "PARSER_VER_1.0"})
        lines.define(symbol);
    Parser parser(*root_);
    Reader(sources, lines, parser).parse();
    root_->complete();
} catch (const cmnException& reason) {
    throw cmnException(kConstructor, "Failed parsing config file; nm: %ls; %s", path,
                       reason.message());
}

// Later steps overwrite earlier ones: the inherited defaults, then the values fixed here, then
// what the file says. An attribute that the file lacks leaves its setting alone.
void cfgGPD::settingsApply(const Evaluation& evaluation) {
    cfgSettings settings = describedDefaults();
    settings.jobCopyCountEnabled = true;
    settings.rekNoBitmasksEnabled = true;
    settings.linearGradientGranularity = settings.radialGradientGranularity = 5;
    settings.thinStrokeMinimum = 0.32f;

    // Rows of the keyword table without a settings member have a null flag and are skipped, so a
    // new on/off setting needs no code here.
    for (const gpdKeyword& keyword : gpdKeywords())
        if (const bool* const value = keyword.flag ? evaluation.get<bool>(keyword.name) : nullptr)
            settings.*keyword.flag = *value;
    const auto number = [&](std::string_view name, auto& setting) {
        if (const int32_t* const value = evaluation.get<int32_t>(name))
            setting = *value;
    };
    const auto length = [&](std::string_view name, int32_t units, float& setting) {
        if (const int32_t* const value = evaluation.get<int32_t>(name))
            setting = lengthOf(*value, units);
    };
    // Left and right take the units across, top and bottom those down. With units of 960 and 192,
    // an offset of 480 is 48 at the left but 240 at the bottom.
    const gpdPair units = root_->masterUnits;
    number("*DocumentRelationSearchDistance", settings.documentRelationSearchDistance);
    number("*NUpMismatchRotateAngle", settings.nUpMismatchRotateAngle);
    length("*DefaultPaperOffsetsLeft", units.x, settings.defaultPaperOffsetLeft);
    length("*DefaultPaperOffsetsTop", units.y, settings.defaultPaperOffsetTop);
    length("*DefaultPaperOffsetsRight", units.x, settings.defaultPaperOffsetRight);
    length("*DefaultPaperOffsetsBottom", units.y, settings.defaultPaperOffsetBottom);
    imageTransformsSet(evaluation, settings);
    adopt(settings);
}

cfgGPD::Context cfgGPD::contextOf(ptTicket* ticket) const {
    // A square page counts as landscape, since the comparison includes equality. describedArea
    // keeps to the same rule.
    return {.configuration = *this,
            .masterUnits = root_->masterUnits,
            .ticket = ticket,
            .paper = {float(page().width), float(page().height)},
            .landscape = page().width >= page().height,
            .pageNumber = page().number};
}

const char* cfgGPD::printSchemaPrivateNamespaceUri() const {
    const cfgText* const uri = root_->get<cfgText>("*PrintSchemaPrivateNamespaceURI");
    // The pointer leads into text found at the root of the tree, so callers must not keep it
    // beyond this object's life.
    return uri ? uri->c_str() : nullptr;
}

uint32_t cfgGPD::colorMode(ptTicket* ticket, uint8_t* chosen) {
    const Option* const option = Evaluation(*root_, contextOf(ticket)).selected("ColorMode");
    if (!option)
        return cfgCommon::colorMode(ticket, chosen);
    if (chosen)
        *chosen = 1;
    const bool* const color = option->get<bool>("*Color?");
    const int32_t* const bits = option->get<int32_t>("*DevBPP");
    const bool isDeep = !bits || *bits > 1;
    // *Color? decides when it is there, otherwise the depth does, and a missing depth counts as
    // deep. So 24 bits alone give 2, 1 bit alone gives 0, and *Color? FALSE with 8 bits gives 1.
    return (color ? *color : isDeep) ? 2 : isDeep ? 1 : 0;
}

void cfgGPD::resolution(cfgResolution* out, ptTicket* ticket) {
    const gpdVariables variables = Evaluation(*root_, contextOf(ticket)).variables();
    *out = {uint32_t(variables.xResolution), uint32_t(variables.yResolution)};
}

bool cfgGPD::sectionCommands(uint32_t section, cmnStringA& commands, ptTicket* ticket) {
    commands.clear();
    const Evaluation evaluation(*root_, contextOf(ticket));
    bool any = false;
    for (const Command* const command : evaluation.commands()) {
        // The result tells whether a command with text belongs to the section, not whether
        // anything was written. It is still true when emit adds nothing.
        if (command->section() == section && command->hasText()) {
            command->emit(commands, evaluation.variables());
            any = true;
        }
    }
    return any;
}

// Layout asks before the output has named the page, so that only the sheet counts here.
cmnRect cfgGPD::describedArea(const cfgSheet& sheet, ptTicket* ticket) const {
    const gpdPair units = root_->masterUnits;
    Context context = contextOf(ticket);
    context.paper = {sheet.width, sheet.height};
    // For a turned sheet the sides swap their roles, so an upright one of 816 by 1056 counts as
    // landscape.
    context.landscape = sheet.turned ? sheet.height >= sheet.width : sheet.width >= sheet.height;
    context.pageNumber = 0;
    const Evaluation evaluation(*root_, context);
    const Option* const paper = evaluation.selected("PaperSize");

    // The more special source comes first. Overspray has its own pair or the whole sheet; an
    // alternate area without its pair falls through to the ordinary rules. There CUSTOMSIZE goes
    // by its expressions and doesn't look at *PrintableArea.
    std::optional<cmnRect> area;
    if (sheet.kind == cfgAreaOverspray)
        area = givenArea(evaluation, units, "*OversprayPrintableOrigin", "*OversprayPrintableArea");
    if (sheet.kind == cfgAreaAlternate)
        area = givenArea(evaluation, units, "*AlternatePrintableOrigin", "*AlternatePrintableArea");
    if (!area && sheet.kind == cfgAreaOverspray)
        return sheet.whole();
    if (!area && paper && paper->name == "CUSTOMSIZE")
        return customPrintableArea(evaluation, units, sheet);
    if (!area)
        area = givenArea(evaluation, units, "*PrintableOrigin", "*PrintableArea");
    if (!area)
        return defaultArea(sheet);
    // The file measures on the upright paper, so an area must be turned when the paper fits the
    // sheet only on its side. An upright area of {6, 10, 806, 1010} becomes {10, 10, 1010, 810} on
    // a sheet 816 high.
    const bool liesAcross = paper && context.fitOf(*paper) == Context::Turned;
    return liesAcross ? cfgTurnedArea(*area, sheet.height) : *area;
}
