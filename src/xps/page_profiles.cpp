/*
 * Picks the colour profiles for a page from its ticket and the package, and hands them to the
 * colour manager. Each of the three functions reads one setting, finds the profile as a package
 * part, as embedded data or among the built-in ones, and checks its number of components before
 * setting it. Without a setting the manager is still called, with a built-in profile or null, so
 * that nothing stays from the page before. Failures are recorded and answered with false.
 */
#include "xps/page_profiles.h"

#include "foundation/attempt.h"
#include "foundation/base64.h"
#include "raster/color_manager.h"
#include "ticket/settings/color.h"
#include "ticket/ticket.h"
#include "xps/package.h"

namespace {

// The result is null both when the package has no such part and when the part is not an
// xpsProfile, so callers must test it.
xpsProfile* profileAt(xpsPackage& package, const ptParameterUse& uri) {
    const cmnString name(uri.partName());
    return dynamic_cast<xpsProfile*>(package.parts.partGet(name.c_str(), opcKindProfile, &package));
}

// One of the two default profiles.
struct Default {
    const char* name;
    // The number of components that a profile must have to be accepted in this role.
    uint32_t channels;
    uint32_t builtIn;
};
constexpr Default cmykDefault{"CMYK", 4, pntSpaceNone};
constexpr Default rgbDefault{"RGB", 3, pntSpaceSrgb};
constexpr char defaultsLocation[] = "xpsConsumer::setDefaultProfiles";

// The ticket's profile, by its part or with its data, else the built-in one. Null after an event.
xpsProfile* choose(xpsPackage& package, const Default& wanted, const ptParameterUse& uri,
                   const ptParameterUse& data) {
    xpsProfile* profile = package.builtInProfile(wanted.builtIn);
    // A part takes precedence over embedded data. If it is named but not found, the choice fails
    // and does not fall back to the built-in profile.
    if (uri) {
        profile = profileAt(package, uri);
        if (!profile)
            cmnFail(cmnAboutParts, cmnFailed, defaultsLocation,
                    "Unable to locate default %s profile part referenced in ticket; uri: %ls",
                    wanted.name, uri.string());
    } else if (data) {
        const auto bytes = cmnBase64Stream(data.string());
        profile = &xpsEmbeddedProfile(package, {bytes->data(), bytes->size()});
    }
    if (!profile)
        return nullptr;

    uint32_t channels = 0;
    // The built-in profile is checked like the others. A profile with 3 components offered for
    // CMYK, which wants 4, is reported and refused.
    if (!profile->componentCount(channels)) {
        cmnFail(cmnAboutColors, cmnFailed, defaultsLocation,
                "Failed to retrieve component count from default %s profile; uri: %ls", wanted.name,
                profile->name());
    } else if (channels != wanted.channels) {
        cmnFail(
            cmnAboutColors, cmnFailed, defaultsLocation,
            "Default %s profile does not have requisite number of components; uri: %ls, cnt: %d",
            wanted.name, profile->name(), channels);
    } else {
        return profile;
    }
    return nullptr;
}

// The result is that of cmnFail(), so the call can stand behind || and end the chain with false.
bool refuseDefault(const Default& wanted, const xpsProfile& profile) {
    return cmnFail(cmnAboutColors, cmnFailed, defaultsLocation,
                   "Failed to add default %s profile to color manager; uri: %ls", wanted.name,
                   profile.name());
}

}  // namespace

bool xpsSetDefaultProfiles(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket) {
    xpsProfile* cmyk = package.builtInProfile(cmykDefault.builtIn);
    xpsProfile* rgb = package.builtInProfile(rgbDefault.builtIn);
    // Both or none are changed.
    if (const auto* source = ticket ? ticket->get<ptPageSourceColorProfile>() : nullptr) {
        // Both are chosen before either is set, and the second is chosen even if the first failed,
        // so one call can report faults in both.
        cmyk = choose(package, cmykDefault, source->cmykUriGet(), source->cmykEmbedded());
        rgb = choose(package, rgbDefault, source->rgbUriGet(), source->rgbEmbedded());
        if (!cmyk || !rgb)
            return false;
    }
    return (colors.setProfileCmyk(cmyk) || refuseDefault(cmykDefault, *cmyk)) &&
           (colors.setProfileRgb(rgb) || refuseDefault(rgbDefault, *rgb));
}

bool xpsSetBlendProfile(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket) {
    static constexpr char location[] = "xpsConsumer::setBlendProfile";
    // When the configuration forces the blend space, the ticket is not asked and the profile stays
    // null, as if there were no setting.
    const auto* setting = ticket && !package.configuration->blendForceEnabled()
                              ? ticket->get<ptPageBlendColorSpace>()
                              : nullptr;
    // Null is a valid answer here: it is passed on and leaves the choice to the colour manager.
    xpsProfile* profile = nullptr;
    if (setting && setting->code() == ptBlendSRgb)
        profile = package.builtInProfile(pntSpaceSrgb);
    if (setting && setting->code() == ptBlendScRgb)
        profile = package.builtInProfile(pntSpaceScrgb);
    if (setting && setting->code() == ptBlendProfile) {
        const ptParameterUse& uri = setting->profileUriGet();
        if (!uri)
            return cmnFail(cmnAboutColors, cmnFailed, location,
                           "Failed to retrieve profile URI from blend feature");
        profile = profileAt(package, uri);
        if (!profile)
            return cmnFail(cmnAboutParts, cmnFailed, location,
                           "Failed to locate blend profile in package; uri: %ls", uri.string());
        uint32_t channels = 0;
        if (!profile->componentCount(channels))
            return cmnFail(cmnAboutColors, cmnFailed, location,
                           "Failed to retrieve component count from blend profile; uri: %ls",
                           profile->name());
        // Blending needs three components. Another number is no failure: a profile with four is
        // dropped, and the page is treated like one without a setting.
        if (channels != 3)
            profile = nullptr;
    }
    if (colors.setProfileBlend(profile))
        return true;
    return cmnFail(cmnAboutColors, cmnFailed, location,
                   "Failed to update blend format using profile; uri: %ls",
                   profile ? profile->name() : u"<nul>");
}

bool xpsSetDeviceProfile(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket) {
    static constexpr char location[] = "xpsConsumer::setDeviceProfile";
    const auto* setting = ticket ? ticket->get<ptPageDeviceColorSpaceUsage>() : nullptr;
    // Without one, that of the page before must not stay.
    if (!setting)
        return colors.setProfileDev(nullptr, false);
    const ptParameterUse& uri = setting->profileUriGet();
    // Once the setting is there, its profile is required: a missing URI fails in the same way as a
    // part that is not found.
    xpsProfile* profile = uri ? profileAt(package, uri) : nullptr;
    if (!profile)
        return cmnFail(cmnAboutParts, cmnFailed, location,
                       "Unable to locate referenced page device color space profile; uri: %ls",
                       uri ? uri.string() : u"<nul>");
    uint32_t channels = 0;
    if (!profile->componentCount(channels))
        return cmnFail(cmnAboutColors, cmnFailed, location,
                       "Failed to retrieve component count for page device color space profile; "
                       "uri: %ls",
                       profile->name());
    // A profile that reports zero components is replaced by null, but the flag from the setting is
    // still passed on.
    if (colors.setProfileDev(channels ? profile : nullptr, setting->code() == ptMatchToDefault))
        return true;
    return cmnFail(cmnAboutColors, cmnFailed, location,
                   "Failed to set page device color space profile; uri: %ls", profile->name());
}
