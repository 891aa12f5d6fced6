#pragma once

#include <cstdint>

#include "package/part.h"

// A managed part that markup refers to: an image, a font, a colour profile. Its data is a member of
// the package, or a stream that the maker hands in: an embedded profile, a converted image.
class opcPartManagedShell : public opcPartManaged {
  public:
    // The part takes a reference to `data`, which can be positioned; null means the package.
    opcPartManagedShell(const char16_t* name, uint32_t kind, opcPackage* package,
                        cmnStream* data = nullptr);
    ~opcPartManagedShell() override;

    // Read once; true when there is nothing to be read ahead.
    bool load() override;
    bool querySize(uint64_t& size) override;
    // Each stream has a position of its own, at the beginning.
    cmnRef<cmnStream> openStream(uint32_t mode) override;
    bool write(opcPackage& output) override;

  protected:
    // What load() does once; the part counts as loaded when it answers true.
    virtual bool loadNow() { return true; }

  private:
    cmnRef<cmnStream> data_;  // null: the package has it
};
