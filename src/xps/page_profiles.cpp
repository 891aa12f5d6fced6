#include "xps/page_profiles.h"

#include <functional>

#include "foundation/failure.h"
#include "raster/color_manager.h"
#include "ticket/settings/color.h"
#include "ticket/ticket.h"
#include "xps/package.h"

namespace {

template <class... Args>
bool refuse(uint32_t category, const char* location, const char* format, const Args&... args) {
    cmnErrorLog::Add(category, 6, cmnRecord, location, format, args...);
    return false;
}

xpsProfile* profileAt(xpsPackage& package, std::u16string_view uri) {
    const cmnString name(uri);
    return dynamic_cast<xpsProfile*>(package.parts.partGet(name.c_str(), opcKindProfile, &package));
}

// A profile that stands in the ticket. Its name tells its data, since pages may bring different
// ones.
xpsProfile* profileFrom(xpsPackage& package, std::u16string_view base64,
                        const char16_t* parameter) {
    const uint64_t hash = std::hash<std::u16string_view>()(base64);
    cmnString name;
    name.appendFormat("@%ls.%08X%08X", parameter, static_cast<uint32_t>(hash >> 32),
                      static_cast<uint32_t>(hash));
    return dynamic_cast<xpsProfile*>(
        package.parts.partFromData(name.c_str(), base64, opcKindProfile, &package));
}

// One of the two default profiles.
struct Default {
    const char* name;
    uint32_t channels;
    uint32_t builtIn;
    const char16_t* parameter;
    const ptParameterUse& (ptSourceColorProfile::*uri)() const noexcept;
    const ptParameterUse& (ptSourceColorProfile::*embedded)() const noexcept;
    bool (pntColorMgr::*install)(xpsProfile*);
};

constexpr Default defaults[] = {
    {"CMYK", 4, pntSpaceNone, ptSourceColorProfile::cmykParamName, &ptSourceColorProfile::cmykUri,
     &ptSourceColorProfile::cmykEmbedded, &pntColorMgr::setProfileCmyk},
    {"RGB", 3, pntSpaceSrgb, ptSourceColorProfile::rgbParamName, &ptSourceColorProfile::rgbUri,
     &ptSourceColorProfile::rgbEmbedded, &pntColorMgr::setProfileRgb},
};

// Null after an event.
xpsProfile* choose(xpsPackage& package, const ptTicket* ticket, const Default& wanted) {
    static constexpr char location[] = "xpsConsumer::setDefaultProfiles";
    const auto* setting = ticket ? ticket->get<ptPageSourceColorProfile>() : nullptr;
    xpsProfile* profile = package.builtInProfile(wanted.builtIn);
    if (!setting)
        return profile;
    if (const ptParameterUse& uri = (setting->*wanted.uri)()) {
        profile = profileAt(package, uri.string());
        if (!profile)
            refuse(0, location,
                   "Unable to locate default %s profile part referenced in ticket; uri: %ls",
                   wanted.name, uri.string());
    } else if (const ptParameterUse& data = (setting->*wanted.embedded)()) {
        profile = profileFrom(package, data.string(), wanted.parameter);
        if (!profile)
            refuse(0, location, "Failed to create a %s profile from embedded data; uri: %ls",
                   wanted.name, ticket->name());
    }
    if (!profile)
        return nullptr;

    uint32_t channels = 0;
    if (!profile->componentCount(channels)) {
        refuse(8, location, "Failed to retrieve component count from default %s profile; uri: %ls",
               wanted.name, profile->name());
    } else if (channels != wanted.channels) {
        refuse(8, location,
               "Default %s profile does not have requisite number of components; uri: %ls, cnt: %d",
               wanted.name, profile->name(), channels);
    } else {
        return profile;
    }
    return nullptr;
}

}  // namespace

bool xpsSetDefaultProfiles(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket) {
    // Both or none are changed.
    xpsProfile* profiles[2];
    for (uint32_t i = 0; i < 2; ++i)
        if (!(profiles[i] = choose(package, ticket, defaults[i])))
            return false;
    for (uint32_t i = 0; i < 2; ++i)
        if (!(colors.*defaults[i].install)(profiles[i]))
            return refuse(8, "xpsConsumer::setDefaultProfiles",
                          "Failed to add default %s profile to color manager; uri: %ls",
                          defaults[i].name, profiles[i]->name());
    return true;
}

bool xpsSetBlendProfile(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket) {
    static constexpr char location[] = "xpsConsumer::setBlendProfile";
    const auto* setting = ticket && !package.configuration->blendForceEnabled()
                              ? ticket->get<ptPageBlendColorSpace>()
                              : nullptr;
    xpsProfile* profile = nullptr;
    if (setting && setting->code() == ptBlendSRgb)
        profile = package.builtInProfile(pntSpaceSrgb);
    if (setting && setting->code() == ptBlendScRgb)
        profile = package.builtInProfile(pntSpaceScrgb);
    if (setting && setting->code() == ptBlendProfile) {
        const ptParameterUse& uri = setting->parameter(0);
        if (!uri)
            return refuse(8, location, "Failed to retrieve profile URI from blend feature");
        profile = profileAt(package, uri.string());
        if (!profile)
            return refuse(0, location, "Failed to locate blend profile in package; uri: %ls",
                          uri.string());
        uint32_t channels = 0;
        if (!profile->componentCount(channels))
            return refuse(8, location,
                          "Failed to retrieve component count from blend profile; uri: %ls",
                          profile->name());
        if (channels != 3)
            profile = nullptr;
    }
    if (colors.setProfileBlend(profile))
        return true;
    return refuse(8, location, "Failed to update blend format using profile; uri: %ls",
                  profile ? profile->name() : u"<nul>");
}

bool xpsSetDeviceProfile(xpsPackage& package, pntColorMgr& colors, const ptTicket* ticket) {
    static constexpr char location[] = "xpsConsumer::setDeviceProfile";
    const auto* setting = ticket ? ticket->get<ptPageDeviceColorSpaceUsage>() : nullptr;
    // Without one, that of the page before must not stay.
    if (!setting)
        return colors.setProfileDev(nullptr, false);
    const ptParameterUse& uri = setting->profileUri();
    xpsProfile* profile = uri ? profileAt(package, uri.string()) : nullptr;
    if (!profile)
        return refuse(0, location,
                      "Unable to locate referenced page device color space profile; uri: %ls",
                      uri ? uri.string() : u"<nul>");
    uint32_t channels = 0;
    if (!profile->componentCount(channels))
        return refuse(8, location,
                      "Failed to retrieve component count for page device color space profile; "
                      "uri: %ls",
                      profile->name());
    if (colors.setProfileDev(channels ? profile : nullptr, setting->code() == ptMatchToDefault))
        return true;
    return refuse(8, location, "Failed to set page device color space profile; uri: %ls",
                  profile->name());
}
