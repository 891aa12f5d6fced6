// How a page's colours are produced.
#pragma once

#include "ticket/settings/option.h"

enum ptOutputColorOption : uint32_t { ptColor, ptGrayscale, ptMonochrome };
enum ptBlackTextOption : uint32_t { ptBlackTextNone, ptBlackTextOn };
enum ptColorSpaceUsage : uint32_t { ptMatchToDefault, ptOverrideDeviceDefault };
enum ptDestinationOption : uint32_t { ptDestinationApplication, ptDestinationDriver };
enum ptBlendOption : uint32_t { ptBlendSRgb, ptBlendScRgb, ptBlendProfile };

extern const ptOptions ptBlackTextOptions;

class ptOutputColor : public ptOptionSetting {
  public:
    ptOutputColor(uint32_t id, const ptNode& feature);
    ptOutputColor(uint32_t id, const ptOutputColor& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner),
          deviceBits_(source.deviceBits_),
          driverBits_(source.driverBits_) {}

    // Per pixel; 0 when the ticket doesn't say.
    int32_t deviceBits() const noexcept { return deviceBits_; }
    int32_t driverBits() const noexcept { return driverBits_; }

    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    int32_t deviceBits_;
    int32_t driverBits_;
};

// The profiles for colours that come without one. Each is named by the URI of its part, or stands
// in the ticket as Base64 text.
class ptSourceColorProfile : public ptElement {
  public:
    ptSourceColorProfile(uint32_t id, const ptNode& feature);
    ptSourceColorProfile(uint32_t id, const ptSourceColorProfile& source, ptTicket& owner);

    // None when the ticket doesn't name it.
    const ptParameterUse& rgbUriGet() const noexcept { return parameters_[RgbUri]; }
    const ptParameterUse& rgbEmbedded() const noexcept { return parameters_[RgbEmbedded]; }
    const ptParameterUse& cmykUriGet() const noexcept { return parameters_[CmykUri]; }
    const ptParameterUse& cmykEmbedded() const noexcept { return parameters_[CmykEmbedded]; }

    xmlName_t optionName(const xmlNamespaceTbl& names) const override;
    ptNode::Owner buildNode(const xmlNamespaceTbl& names) const override;

  private:
    enum Parameter { RgbUri, RgbEmbedded, CmykUri, CmykEmbedded, ParameterCount };
    std::array<ptParameterUse, ParameterCount> parameters_;
};

// Takes the URI from a parameter of a fixed name.
class ptDeviceColorSpaceUsage : public ptOptionSetting {
  public:
    ptDeviceColorSpaceUsage(uint32_t id, const ptNode& feature, const ptTicket& ticket);
    ptDeviceColorSpaceUsage(uint32_t id, const ptDeviceColorSpaceUsage& source, ptTicket& owner);

    const ptParameterUse& profileUriGet() const noexcept { return profileUri_; }

  private:
    ptParameterUse profileUri_;
};

// The profile that the device is to convert to; only the device reads it.
class ptDestinationColorProfile : public ptOptionSetting {
  public:
    ptDestinationColorProfile(uint32_t id, const ptNode& feature);
    ptDestinationColorProfile(uint32_t id, const ptDestinationColorProfile& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner) {}

    enum Parameter { Uri, Embedded };
    const ptParameterUse& profileUriGet() const noexcept { return parameter(Uri); }
};

class ptBlendColorSpace : public ptOptionSetting {
  public:
    ptBlendColorSpace(uint32_t id, const ptNode& feature);
    ptBlendColorSpace(uint32_t id, const ptBlendColorSpace& source, ptTicket& owner)
        : ptOptionSetting(id, source, owner) {}

    enum Parameter { Uri };
    // There for ptBlendProfile only.
    const ptParameterUse& profileUriGet() const noexcept { return parameter(Uri); }
};

using ptPageOutputColor = ptSettingOf<ptOutputColor, ptIdPageOutputColor>;
using ptPageBlackText = ptSettingOf<ptOptionOf<ptBlackTextOptions>, ptIdPageBlackText>;
using ptPageSourceColorProfile = ptSettingOf<ptSourceColorProfile, ptIdPageSourceColorProfile>;
using ptPageDeviceColorSpaceUsage =
    ptSettingOf<ptDeviceColorSpaceUsage, ptIdPageDeviceColorSpaceUsage>;
using ptPageDestinationColorProfile =
    ptSettingOf<ptDestinationColorProfile, ptIdPageDestinationColorProfile>;
using ptPageBlendColorSpace = ptSettingOf<ptBlendColorSpace, ptIdPageBlendColorSpace>;
