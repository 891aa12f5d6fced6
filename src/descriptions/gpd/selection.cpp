// Which option of a feature holds. First the ticket is asked: features and options have the names
// there that "*PrintSchemaKeywordMap" gives them, or that standard ones have by themselves, or else
// their own in the printer's namespace. Where the ticket says nothing, the page decides on paper
// and orientation, and the ticket's wish for colour on the colour mode. Then the default holds.
#include <cmath>

#include "config/paper_sizes.h"
#include "descriptions/gpd/evaluation.h"
#include "ticket/settings/color.h"
#include "ticket/ticket.h"

namespace {

using Context = cfgGPD::Context;
using Feature = cfgGPD::Feature;
using Option = cfgGPD::Option;

constexpr std::string_view kMap = "*PrintSchemaKeywordMap";

// Candidates come in searchOrder, which Root::complete() rearranges by hash bucket. Where several
// options pass the test, that order and not the file's decides. Null lets the caller go on to its
// next rule.
template <class Test>
const Option* firstThat(const Feature& feature, Test&& test) {
    for (const Option* const option : feature.searchOrder)
        if (test(*option))
            return option;
    return nullptr;
}

// The level of tickets that a feature belongs to shows in where its command is sent.
std::string_view levelOf(const Feature& feature) {
    // Only the first defined option is looked at, and its first Select command in one of these
    // four sections decides. A feature with no defined option, or whose command is sent elsewhere,
    // counts as "Job".
    if (feature.firstOption) {
        for (const cfgGPD::Command& command : feature.firstOption->commands()) {
            if (command.index() != cfgGPD::Command::Select)
                continue;
            if (command.section() == gpdDocSetup || command.section() == gpdDocFinish)
                return "Document";
            if (command.section() == gpdPageSetup || command.section() == gpdPageFinish)
                return "Page";
        }
    }
    return "Job";
}

// Empty when the ticket has nothing for the feature.
xmlName_t optionInTicket(const Feature& feature, const ptTicket& ticket, const xmlNamespace* own) {
    xmlNameCopy name(
        xmlName_t{gpdNameInTicket(feature.standard), ticket.names().byId(xmlNsKeywords)});
    // A mapped name replaces the text only, so it is still looked up in the keywords namespace. An
    // unmapped feature without a standard name moves to the printer's namespace.
    if (const cfgText* const mapped = feature.get<cfgText>(kMap)) {
        name.text = cfgWiden(*mapped);
    } else if (name.text.empty()) {
        name.text = cfgLeveledName(levelOf(feature), feature.name);
        name.ns = own;
    }
    xmlName_t option;
    // The namespace is null when the configuration names none or the ticket doesn't have it. The
    // answer then stays empty, as if the ticket were silent.
    if (name.ns)
        ticket.featureOptionNameGet(name, &option);
    return option;
}

// Needs a ticket, which optionSelect() checks before the call. Null means that the ticket names no
// option or that none of the feature's options matches it; either way the later rules get their
// turn.
const Option* byTicket(const Feature& feature, const Context& context) {
    const xmlNamespaceTbl& names = context.ticket->names();
    const char* const uri = context.configuration.printSchemaPrivateNamespaceUri();
    const xmlNamespace* const keywords = names.byId(xmlNsKeywords);
    const xmlNamespace* const own = uri ? names.findA(uri) : nullptr;
    const xmlNamespace* const unmapped = own ? own : keywords;

    xmlName_t wanted = optionInTicket(feature, *context.ticket, own);
    // A tray assigned to the form replaces the ticket's answer for the input bin, but only while
    // cfgChosenBin() finds no bin in the ticket. Its name is put in the same namespace that
    // unmapped options are compared in, or the last test below could not match it.
    if (feature.standard == gpdInputBin && cfgChosenBin(context.ticket).empty())
        if (const auto tray = context.configuration.formToTrayFind(context.ticket); !tray.empty())
            wanted = {tray, unmapped};
    if (wanted.text.empty())
        return nullptr;

    // The first kind of name that an option has settles the match: its mapped name, then its
    // standard name, then its own. A mapped option is thus not tried under its own name. One that
    // is merely named by a case skips the standard name.
    return firstThat(feature, [&](const Option& option) {
        if (const cfgText* const mapped = option.get<cfgText>(kMap))
            return wanted.ns == keywords && cfgNamesOption(wanted.text, *mapped);
        const std::u16string_view standard = gpdNameInTicket(feature.standard, option.name);
        if (option.isDefined && !standard.empty())
            return wanted == xmlName_t{standard, keywords};
        return wanted.ns == unmapped && cfgNamesOption(wanted.text, option.name);
    });
}

// Landscape prefers the counterclockwise 90 degree option and takes 270 only when 90 is absent.
// Null when the feature has neither, so that the default applies.
const Option* byOrientation(const Feature& feature, const Context& context) {
    if (!context.landscape)
        return cfgFind(feature.options, "PORTRAIT");
    const Option* const option = cfgFind(feature.options, "LANDSCAPE_CC90");
    return option ? option : cfgFind(feature.options, "LANDSCAPE_CC270");
}

const Option* byPaper(const Feature& feature, const Context& context) {
    // Two passes over all options, so that an exact fit late in the search order still beats a
    // turned one that comes earlier. The custom size is tried only after both.
    for (const Context::Fit fit : {Context::Same, Context::Turned}) {
        const auto fits = [&](const Option& option) { return context.fitOf(option) == fit; };
        if (const Option* const option = firstThat(feature, fits))
            return option;
    }
    return cfgFind(feature.options, "CUSTOMSIZE");
}

const Option* byColor(const Feature& feature, const Context& context) {
    const ptOutputColor* const wish =
        context.ticket ? context.ticket->get<ptPageOutputColor>() : nullptr;
    if (!wish)
        return nullptr;
    // "*Color?" outranks the bit depth where both are given. With only "*DevBPP" 8, an option
    // passes for colour but not for grayscale, which demands an explicit FALSE and more than one
    // bit. With FALSE and 8 bits it passes for grayscale and monochrome alike.
    return firstThat(feature, [&](const Option& option) {
        const bool* const color = option.get<bool>("*Color?");
        const int32_t* const bits = option.get<int32_t>("*DevBPP");
        const bool isDeep = bits && *bits > 1;
        if (wish->code() == ptGrayscale)
            return color && !*color && isDeep;
        if (wish->code() == ptMonochrome)
            return color ? !*color : bits && *bits == 1;
        return color ? *color : isDeep;
    });
}

const Option* byPage(const Feature& feature, const Context& context) {
    switch (feature.standard) {
        case gpdOrientation:
            return byOrientation(feature, context);
        case gpdPaperSize:
            return byPaper(feature, context);
        case gpdColorMode:
            return byColor(feature, context);
        default:
            return nullptr;
    }
}

}  // namespace

Context::Fit cfgGPD::Context::fitOf(const Option& option) const {
    // Brings table sizes to 96 units per inch, the scale of the page: 2100 tenths of a millimetre
    // become about 793.7.
    constexpr float tenthOfMillimetre = 96.0f / 254;
    const cfgPaperSize& standard =
        ptStandardMediaSizes[option.isDefined ? gpdPaperNumber(option.name) : 0];
    cmnVec2 size{standard.width * tenthOfMillimetre, standard.height * tenthOfMillimetre};
    // The file's own dimensions override the standard size. With 1200 master units per inch, 10200
    // gives 10200 * 96 / 1200 = 816. The conversion to float comes first, so the product can't
    // overflow an integer and fractions are kept.
    if (const gpdPair* const given = option.get<gpdPair>("*PageDimensions"))
        size = {float(given->x) * 96 / masterUnits.x, float(given->y) * 96 / masterUnits.y};
    if (size.x == 0 || option.name == "CUSTOMSIZE")
        return Other;
    // Allows 2/96 inch, about half a millimetre, for rounding in either source. A square paper
    // matches both ways and counts as Same, because that is tested first.
    const auto near = [](float a, float b) { return std::abs(a - b) <= 2; };
    return near(size.x, paper.x) && near(size.y, paper.y)   ? Same
           : near(size.x, paper.y) && near(size.y, paper.x) ? Turned
                                                            : Other;
}

const Option* cfgGPD::Feature::optionSelect(const Context& context) const {
    const Option* option = context.ticket ? byTicket(*this, context) : nullptr;
    // A paper width of 0 skips all page rules. That includes the colour mode, although its wish
    // comes from the ticket.
    if (!option && context.paper.x != 0)
        option = byPage(*this, context);
    // A default that names an option the feature doesn't have leaves null, and the first defined
    // option is used instead.
    if (const cfgText* const named = get<cfgText>("*DefaultOption"); named && !option)
        option = cfgFind(options, *named);
    return option ? option : firstOption;
}
