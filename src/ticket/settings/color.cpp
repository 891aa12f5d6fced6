/*
 * Reads, copies and rebuilds the colour settings of a ticket. Those with a single selected option
 * lean on the option base class and differ in their tables of names and parameters; output colour
 * adds two bit depths, and device colour space looks up a parameter of the ticket by a fixed name.
 * Source profiles can hold two options at once, so they keep an array of parameter uses, which
 * reading and buildNode must index alike.
 */
#include "ticket/settings/color.h"

#include "ticket/ticket.h"

namespace {

constexpr ptWord colorNames[] = {ptKeyword(u"Color"), ptKeyword(u"Grayscale"),
                                 ptKeyword(u"Monochrome")};
const ptOptions colors{.names = colorNames};
constexpr ptWord deviceBitsName = ptKeyword(u"DeviceBitsPerPixel"),
                 driverBitsName = ptKeyword(u"DriverBitsPerPixel");

// 0 stands for a property that is missing; one that is there but malformed still throws.
int32_t optionalInteger(const ptNode& option, const ptWord& property) {
    return option.findChild(ptKindScoredProperty, property) ? ptIntegerOf(option, property) : 0;
}

constexpr ptWord usageNames[] = {ptKeyword(u"MatchToDefault"), ptKeyword(u"OverrideDeviceDefault")};
const ptOptions usages{.names = usageNames};
// Names a parameter of the ticket, which the constructor finds by this name and not through a
// reference in the feature.
constexpr ptWord profileUriName = ptKeyword(u"PageDeviceColorSpaceProfileURI");

constexpr ptWord blackTextNames[] = {ptPrivate(u"None"), ptPrivate(u"BlackText")};

constexpr ptWord destinationNames[] = {ptKeyword(u"Application"),
                                       ptKeyword(u"DriverConfiguration")};
// Bit n stands for option n, so both parameters below go with Application and not with
// DriverConfiguration.
constexpr uint32_t application = 1u << ptDestinationApplication;
constexpr ptOptionParameter destinationParameters[] = {
    {.name = ptKeyword(u"DestinationColorProfileURI"),
     .type = ptString,
     .read = application,
     .written = application},
    {.name = ptKeyword(u"DestinationColorProfileEmbedded"),
     .type = ptString,
     .read = application,
     .written = application},
};
const ptOptions destinations{.names = destinationNames, .parameters = destinationParameters};

constexpr ptWord blendNames[] = {ptKeyword(u"sRGB"), ptKeyword(u"scRGB"), ptKeyword(u"ICCProfile")};
constexpr uint32_t iccProfile = 1u << ptBlendProfile;
// Unlike the destination's parameters, this one is also marked as required, for ICCProfile alone.
constexpr ptOptionParameter blendParameters[] = {{.name = ptKeyword(u"URI"),
                                                  .type = ptString,
                                                  .read = iccProfile,
                                                  .required = iccProfile,
                                                  .written = iccProfile}};
const ptOptions blends{.names = blendNames, .parameters = blendParameters};

// Each may have the two scored properties below.
constexpr ptWord sourceOptions[] = {ptKeyword(u"RGB"), ptKeyword(u"CMYK")};
constexpr ptWord sourceProperties[] = {ptKeyword(u"SourceColorProfileURI"),
                                       ptKeyword(u"SourceColorProfileEmbedded")};

}  // namespace

const ptOptions ptBlackTextOptions{.names = blackTextNames};

// --- output colour ---

ptOutputColor::ptOutputColor(uint32_t id, const ptNode& feature)
    : ptOptionSetting(colors, id, feature),
      deviceBits_(optionalInteger(ptFirstOption(feature), deviceBitsName)),
      driverBits_(optionalInteger(ptFirstOption(feature), driverBitsName)) {}

ptNode::Owner ptOutputColor::buildNode(const xmlNamespaceTbl& names) const {
    ptNode::Owner node = ptOptionSetting::buildNode(names);
    // Relies on the base class putting the option first among the feature's children.
    ptNode& option = *node->children().front();
    // A depth of 0 writes no property, so one that was missing on reading stays missing.
    if (deviceBits_)
        ptAddValue(ptAdd(option, ptKindScoredProperty, deviceBitsName.in(names)), deviceBits_);
    if (driverBits_)
        ptAddValue(ptAdd(option, ptKindScoredProperty, driverBitsName.in(names)), driverBits_);
    return node;
}

// --- source profiles: the one feature with two options at once ---

ptSourceColorProfile::ptSourceColorProfile(uint32_t id, const ptNode& feature) : ptElement(id) {
    for (const ptNode::Owner& option : feature.children()) {
        // Properties and nested features may stand beside the options and are passed over.
        if (option->kind() != ptKindOption)
            continue;
        const xmlName_t name = option->name();
        const size_t kind = name == sourceOptions[0] ? 0 : 1;
        // Whatever is not RGB was taken for CMYK above, so this catches all other names. An
        // unknown one of the keywords namespace keeps the whole ticket from loading; one of
        // another namespace only leaves this entry in the ticket as it came.
        if (!(name == sourceOptions[kind]))
            throw ptException(name.nsId() == xmlNsKeywords ? ptMalformed : ptNotHandled);
        // Slots 0 and 1 are the URI and the embedded profile of RGB, 2 and 3 those of CMYK: kind 1
        // with i 1 gives 3. A missing property leaves its slot as it was. When an option is
        // repeated, the later use replaces the earlier one, which gives back its count.
        for (size_t i = 0; i < 2; ++i)
            if (const ptNode* property =
                    option->findChild(ptKindScoredProperty, sourceProperties[i]))
                parameters_[kind * 2 + i] = ptParameterUse(&ptParameterOf(*property, ptString));
    }
}

ptSourceColorProfile::ptSourceColorProfile(uint32_t id, const ptSourceColorProfile& source,
                                           ptTicket& owner)
    : ptElement(id) {
    // The uses must count on parameters of the new owner, since a parameter's ticket has to
    // outlive its uses.
    for (size_t i = 0; i < parameters_.size(); ++i)
        parameters_[i] = owner.use(source.parameters_[i]);
}

xmlName_t ptSourceColorProfile::optionName(const xmlNamespaceTbl& names) const {
    // With both options in use this answers RGB, whose slots come first; i / 2 turns slots 2 and 3
    // into CMYK.
    for (size_t i = 0; i < parameters_.size(); ++i)
        if (parameters_[i])
            return sourceOptions[i / 2].in(names);
    return {};
}

ptNode::Owner ptSourceColorProfile::buildNode(const xmlNamespaceTbl& names) const {
    auto node = std::make_unique<ptNode>(ptKindFeature, name().in(names));
    for (size_t kind = 0; kind < 2; ++kind) {
        // An option that had neither property is not written again.
        if (!parameters_[kind * 2] && !parameters_[kind * 2 + 1])
            continue;
        ptNode& option = ptAdd(*node, ptKindOption, sourceOptions[kind].in(names));
        for (size_t i = 0; i < 2; ++i)
            if (const ptParameterUse& parameter = parameters_[kind * 2 + i])
                ptAddReference(ptAdd(option, ptKindScoredProperty, sourceProperties[i].in(names)),
                               parameter);
    }
    return node;
}

// --- device colour space ---

ptDeviceColorSpaceUsage::ptDeviceColorSpaceUsage(uint32_t id, const ptNode& feature,
                                                 const ptTicket& ticket)
    : ptOptionSetting(usages, id, feature),
      profileUri_(ticket.findParameter(profileUriName.in(ticket.names()))) {
    // The parameter must already be in the ticket and hold a string. Each test needs the one
    // before it, so their order matters.
    if (!profileUri_ || !profileUri_->valueChild() || !profileUri_->valueChild()->string())
        throw ptException(ptMalformed);
}

ptDeviceColorSpaceUsage::ptDeviceColorSpaceUsage(uint32_t id, const ptDeviceColorSpaceUsage& source,
                                                 ptTicket& owner)
    : ptOptionSetting(id, source, owner), profileUri_(owner.use(source.profileUri_)) {}

// --- destination and blending ---

ptDestinationColorProfile::ptDestinationColorProfile(uint32_t id, const ptNode& feature)
    : ptOptionSetting(destinations, id, feature) {}

// The table ties the URI to ICCProfile, so nothing is left to read here.
ptBlendColorSpace::ptBlendColorSpace(uint32_t id, const ptNode& feature)
    : ptOptionSetting(blends, id, feature) {}
