#pragma once

#include <cstdint>
#include <span>

#include "bitmap/format.h"
#include "resource_parts/resource.h"

class xpsProfile;

// The colour manager as profiles know it.
class xpsProfileOwner {
  public:
    // The profile is about to go: it is forgotten here and in the output. Must not throw.
    virtual void profileGone(xpsProfile& profile) = 0;

  protected:
    ~xpsProfileOwner() = default;
};

// A signature of four characters as profiles hold it: xpsSignature("RGB ").
constexpr uint32_t xpsSignature(const char (&text)[5]) {
    return uint32_t{static_cast<uint8_t>(text[0])} << 24 |
           uint32_t{static_cast<uint8_t>(text[1])} << 16 |
           uint32_t{static_cast<uint8_t>(text[2])} << 8 | static_cast<uint8_t>(text[3]);
}

// An ICC colour profile.
class xpsProfile : public opcPartManagedShell {
  public:
    xpsProfile(const char16_t* name, opcPackage* package, cmnStream* data = nullptr);
    ~xpsProfile() override;

    // Makes it one of the package's built-in profiles, whose header need not be read. `space` is
    // its fixed id, pntSpaceNone for that of CMYK.
    void setBuiltIn(uint32_t space, uint32_t signature, uint32_t channels) noexcept;

    // The id under which colours and formats name the profile (pntColorSpace); pntSpaceNone until
    // a colour manager gives one.
    uint32_t colorSpace() const noexcept { return id_; }
    xpsProfileOwner* owner() const noexcept { return owner_; }
    // For colour managers.
    void setRegistered(uint32_t id, xpsProfileOwner* owner) noexcept {
        id_ = id;
        owner_ = owner;
    }

    // Reads the header, once. False after an event when it can't be had; a header that does not fit
    // the data leaves signature and channel count 0.
    bool _query();
    // Both are 0 until _query. The signature is that of the data's colour space, "sRGB" for the
    // published sRGB profile and "RGBd" for the built-in scRGB profile.
    uint32_t signature() const noexcept { return signature_; }
    uint32_t channels() const noexcept { return channels_; }
    // The number of channels, 0 when the header does not tell; false as _query.
    bool componentCount(uint32_t& channels);

    cmnString makeName(uint32_t number) const override;

  private:
    bool readHeader();

    uint32_t id_ = pntSpaceNone;
    uint32_t signature_ = 0;
    uint32_t channels_ = 0;
    xpsProfileOwner* owner_ = nullptr;
    bool queried_ = false;
    bool good_ = false;  // what _query answers
};

// A package that has built-in profiles.
class xpsProfileSource {
  public:
    // pntSpaceSrgb to pntSpaceScgray, or pntSpaceNone for CMYK; null for any other.
    virtual xpsProfile* builtInProfile(uint32_t space) = 0;

  protected:
    ~xpsProfileSource() = default;
};

// The package's built-in profile; null when the package has none.
xpsProfile* xpsBuiltInProfile(opcPackage* package, uint32_t space);

// The part for a profile that came inside an image. The same bytes give the same part: whatever is
// made for a profile is made once, however many images bring it along.
xpsProfile& xpsEmbeddedProfile(opcPackage& package, std::span<const uint8_t> data);
