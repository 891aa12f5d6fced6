// What a PPD file answers for a ticket. Tickets and PPD files name things differently: features and
// a few options are translated by maps, papers are recognized by their size.
#include "descriptions/ppd/ppd.h"

#include <cmath>

#include "descriptions/ppd/parser.h"
#include "foundation/failure.h"
#include "foundation/parse.h"
#include "ticket/settings/media.h"
#include "ticket/ticket.h"

namespace {

// A point is 1/72 inch, so 612 points become 816 units.
constexpr float kPoint = 96.0f / 72;  // in 1/96 inch

// What tickets call the features that every PPD file names alike.
constexpr struct {
    std::string_view name;
    std::string_view inTicket;
} kStandardFeatures[] = {
    {"*Collate", "JobCollateAllDocuments"}, {"*Duplex", "JobDuplexAllDocumentsContiguously"},
    {"*InputSlot", "JobInputBin"},          {"*JCLResolution", "PageResolution"},
    {"*MediaColor", "PageMediaColor"},      {"*MediaType", "PageMediaType"},
    {"*MirrorPrint", "PageMirrorPrint"},    {"*NegativePrint", "PageNegativeImage"},
    {"*OutputBin", "JobOutputBin"},         {"*PageSize", "PageMediaSize"},
    {"*Resolution", "PageResolution"},
};
// cfgRowFind bisects this table, so a row out of order could be missed.
static_assert(cfgRowsSorted(kStandardFeatures));

// Searched from front to back, so its rows need no order. The ticket's name stands on the left,
// the file's on the right.
constexpr std::pair<std::u16string_view, std::string_view> kDuplexOptions[] = {
    {u"OneSided", "None"},
    {u"TwoSidedShortEdge", "DuplexTumble"},
    {u"TwoSidedLongEdge", "DuplexNoTumble"}};

// The lengths that a text gives in points, in 1/96 inch; nothing unless it has that many.
template <size_t count>
std::optional<std::array<float, count>> lengthsOf(const cfgText* text) {
    std::array<float, count> lengths;
    std::string_view rest = text ? std::string_view(*text) : "";
    for (float& length : lengths) {
        size_t used = 0;
        length = float(parseDouble(rest, &used)) * kPoint;
        // A null text or one with too few numbers ends here, as does a number like 1e999 that
        // overflows. What follows the last number is not looked at.
        if (used == 0 || !std::isfinite(length))
            return std::nullopt;
        rest.remove_prefix(used);
    }
    return lengths;
}

// "600dpi", "1200x600dpi"; nothing for a name that tells no resolution.
std::optional<cfgResolution> resolutionOf(std::string_view name) {
    const uint32_t x = parseU32(cfgTakeWhile(name, cfgIsDigit));
    // The second number is read only behind an x. "600dpi" leaves y at 0, which then takes the
    // value of x and gives 600 by 600.
    const uint32_t y = cfgTake(name, "x") ? parseU32(cfgTakeWhile(name, cfgIsDigit)) : 0;
    if (x == 0)
        return std::nullopt;
    return cfgResolution{x, y ? y : x};
}

// The area inside the offsets of a custom size, where the ticket has both.
std::optional<cmnRect> insideOffsets(const ptMediaSize* size) {
    if (!size || !size->parameter(ptMediaSize::WidthOffset) ||
        !size->parameter(ptMediaSize::HeightOffset))
        return std::nullopt;
    const auto units = [](int32_t micrometres) { return float(micrometres * 96.0 / 25400); };
    const float x = units(size->parameter(ptMediaSize::WidthOffset).integer());
    const float y = units(size->parameter(ptMediaSize::HeightOffset).integer());
    // Each offset is kept free on the opposite side too. A width of 200000 micrometres is 755.9
    // units, so with an offset of 25400, or 96 units, the area runs from 96 to 659.9.
    return cmnRect{x, y, units(size->width()) - x, units(size->height()) - y};
}

}  // namespace

cfgPPD::cfgPPD(std::u16string_view path, const cfgCreationBlock_t& creation)
    : cfgDescribed(creation), read_(describedDefaults()) {
    constexpr const char* location = "cfgPPD::cfgPPD";
    // These are set before the file is parsed, so that its own keywords can still change them.
    read_.thinStrokeMinimum = 0.16f;
    read_.rhaMaxPathTilesEnabled = read_.rhaNoBitmasksEnabled = true;
    read_.rhaMaxPathTiles = 25;

    cfgSources sources;
    addUsualFolders(path, sources);
    try {
        Parser(sources, *this).parse(path);
    } catch (const cmnException& reason) {
        throw cmnException(location, "Failed parsing PPD file; nm: %ls; %s", path,
                           reason.message());
    }
    // This can be told only after the whole file, because a symbol may be used before the
    // statements that define it.
    for (const auto& [name, symbol] : symbols_)
        if (!symbol.defined)
            throw cmnException(location, "Symbols left undefined in PPD file; nm: %ls", path);

    // The default may stand outside the group, before or after it, so it is filled in once all is
    // read. The group's own default wins.
    if (Feature* const feature = cfgFind(features_, "*Resolution"))
        if (feature->defaultName.empty())
            feature->defaultName = defaultResolution_;
    // Of equal orders the later parameter comes first.
    std::reverse(customParameters_.begin(), customParameters_.end());
    // The sort must be stable to keep what the reversal did. Parameters A, B and C with the orders
    // 1, 2 and 1 are reversed to C, B, A and end as C, A, B.
    std::stable_sort(customParameters_.begin(), customParameters_.end(),
                     [](const auto& a, const auto& b) { return a.order < b.order; });
    adopt(read_);
}

const char* cfgPPD::printSchemaPrivateNamespaceUri() const {
    return privateNamespace_ ? privateNamespace_->c_str() : nullptr;
}

bool cfgPPD::printSchemaName(const Feature& feature, const ptTicket& ticket,
                             xmlNameCopy& name) const {
    name.ns = ticket.names().byId(xmlNsKeywords);
    if (const SchemaMap* const map = cfgFind(schemaMaps_, feature.keyword)) {
        name.text = cfgWiden(map->feature);
    } else if (const auto* const standard = cfgRowFind(kStandardFeatures, feature.keyword)) {
        name.text = cfgWiden(standard->inTicket);
    } else {
        // By section.
        constexpr const char* levels[] = {"Job", "Job", "Document", "Page", "Job", "Page"};
        // The levels are indexed by Section, so both must keep the same order. The keyword loses
        // its asterisk, and only names made here can move to the printer's own namespace.
        name.text = cfgLeveledName(levels[feature.section], feature.keyword.substr(1));
        if (privateNamespace_)
            name.ns = ticket.names().findA(*privateNamespace_);
    }
    return name.ns != nullptr;
}

std::string_view cfgPPD::invocationMap(std::string_view keyword, std::u16string_view option) const {
    // The file's own map goes first and can override the built-in duplex names. The view returned
    // points into schemaMaps_ or a constant table, so it outlives the call.
    if (const SchemaMap* const map = cfgFind(schemaMaps_, keyword))
        if (const cfgText* const name = cfgFind(map->options, platformNarrow(option)))
            return *name;
    if (keyword == "*Duplex")
        for (const auto& [inTicket, name] : kDuplexOptions)
            if (inTicket == option)
                return name;
    return {};
}

const cfgPPD::Option* cfgPPD::selected(const Feature& feature, const ptTicket* ticket) const {
    xmlNameCopy name;
    xmlName_t option;
    if (!ticket || !printSchemaName(feature, *ticket, name) ||
        !ticket->featureOptionNameGet(name, &option))
        return nullptr;
    return find(feature.options, feature.keyword, option.text);
}

void cfgPPD::resolution(cfgResolution* out, ptTicket* ticket) {
    // When both keywords are present, the one that stands first in featureOrder_ decides.
    const auto group = std::find_if(featureOrder_.begin(), featureOrder_.end(), [](auto* feature) {
        return feature->keyword == "*Resolution" || feature->keyword == "*JCLResolution";
    });
    std::string_view name = defaultResolution_;
    if (group != featureOrder_.end()) {
        const Feature& feature = **group;
        if (!feature.defaultName.empty())
            name = feature.defaultName;
        // The ticket beats the default. Without a ticket's choice, a default that is neither an
        // option nor readable as a resolution gives way to the newest option. A default "Draft"
        // that is an option stays, and the general resolution is used at the end.
        if (const Option* const option = selected(feature, ticket))
            name = option->name;
        else if (feature.newest && !feature.options.contains(name) && !resolutionOf(name))
            name = feature.newest->name;
    }
    *out = resolutionOf(name).value_or(cfgResolution{resolutionX(), resolutionY()});
}

std::string_view cfgPPD::paperFind(float width, float height) const {
    constexpr float tolerance = 2 * kPoint;
    // Where papers share a size, the first in paperOrder_ wins. A width of 595 points is 793.33
    // units, within the tolerance of 2.67 for a sheet of 793.7. Every name in paperOrder_ must
    // have its entry in papers_.
    for (const std::string_view name : paperOrder_) {
        const auto size = cfgFind(papers_, name)->sizeFor({width, height});
        if (size && std::abs(size->x - width) <= tolerance &&
            std::abs(size->y - height) <= tolerance)
            return name;
    }
    return {};
}

std::optional<cmnVec2> cfgPPD::Paper::sizeFor(const cmnVec2& wanted) const {
    std::optional<cmnVec2> nearest;
    const auto distance = [&wanted](const cmnVec2& size) {
        return std::abs(size.x - wanted.x) + std::abs(size.y - wanted.y);
    };
    // Dimensions without two readable numbers are passed over. At equal distance the earlier one
    // stays.
    for (const Text dimension : dimensions)
        if (const auto size = lengthsOf<2>(dimension)) {
            const cmnVec2 given{(*size)[0], (*size)[1]};
            if (!nearest || distance(given) < distance(*nearest))
                nearest = given;
        }
    return nearest;
}

cmnRect cfgPPD::describedArea(const cfgSheet& sheet, ptTicket* ticket) const {
    if (sheet.kind == cfgAreaOverspray)
        return sheet.whole();
    const ptMediaSize* const media = ticket ? ticket->get<ptPageMediaSize>() : nullptr;
    const std::string_view sized = paperFind(sheet.width, sheet.height);
    // In order of preference: the paper that the ticket names, the one that has the sheet's size,
    // and the default one. The first with a readable area is used.
    const struct {
        const Paper* paper;
        bool isOther;  // than the sheet, which takes its margins
    } candidates[] = {
        {media ? find(papers_, "*PageSize", media->optionName(ticket->names()).text) : nullptr,
         false},
        {sized.empty() ? nullptr : cfgFind(papers_, sized), false},
        {cfgFind(papers_, defaultImageableArea_), true}};

    for (const auto& [paper, isOther] : candidates) {
        const auto area = lengthsOf<4>(paper ? paper->area : nullptr);
        if (!area)
            continue;
        // The file measures upwards from the lower edge, the result downwards from the upper one.
        // With a height of 842 points, a top of 839 becomes 3 points, or 4 units.
        const auto [left, bottom, right, top] = *area;
        // Of several dimensions the area belongs to the one that it nearly fills.
        const cmnVec2 whole{sheet.width, sheet.height};
        const cmnVec2 size = paper->sizeFor({right, top}).value_or(whole);
        // The area was given for another size, so its margins are kept instead of its edges.
        // Letter is 612 points wide with a right edge at 594, so 18 points, or 24 units, stay
        // free: a sheet 2000 wide ends at 1976.
        if (isOther || !cmnVec2Equal(size, paper->sizeFor(whole).value_or(whole)))
            return {left, size.y - top, whole.x - (size.x - right), whole.y - bottom};
        return {left, size.y - top, right, size.y - bottom};
    }
    return insideOffsets(media).value_or(defaultArea(sheet));
}
