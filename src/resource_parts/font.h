#pragma once

#include <cstdint>

#include "resource_parts/resource.h"

// A font of a package, plain or obfuscated. Whoever reads it gets the font file as it was before
// obfuscation; written into another package it is obfuscated for its new name.
class xpsFont : public opcPartManagedShell {
  public:
    // Kind opcKindFont or opcKindObfuscatedFont; any other throws, and so does an obfuscated font
    // whose name holds no key. Data that is handed in is plain.
    xpsFont(const char16_t* name, uint32_t kind, opcPackage* package, cmnStream* data = nullptr);
    ~xpsFont() override;

    // The printer's own font that stands for this one, or null; known once the part is loaded.
    const char16_t* deviceFontName() const noexcept {
        return deviceFont_.empty() ? nullptr : deviceFont_.c_str();
    }

    cmnRef<cmnStream> openStream(uint32_t mode) override;
    cmnString makeName(uint32_t number) const override;
    bool write(opcPackage& output) override;

  protected:
    bool loadNow() override;

  private:
    cmnString deviceFont_;
};
