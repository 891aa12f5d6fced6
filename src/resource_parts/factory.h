#pragma once

#include <cstdint>

#include "package/part_table.h"

// Makes the resource parts: images, fonts and colour profiles. Higher layers derive from it and
// override make() for their own kinds, and for richer classes of these ones.
class xpsPartFactory : public opcPartFactory {
  public:
    // Null when the kind is not made here, and when making fails, after an event. With
    // createStream the kind may be opcKindImage: the data tells which one it is.
    opcPartOwner<opcPart> create(const char16_t* name, uint32_t kind, opcPackage* package) override;
    opcPartOwner<opcPart> createStream(const char16_t* name, cmnStream* stream, uint32_t kind,
                                       opcPackage* package) override;

  protected:
    // A part over the package's data, or over `data` unless that is null; null for kinds not made.
    // May throw.
    virtual opcPartOwner<opcPart> make(const char16_t* name, uint32_t kind, opcPackage* package,
                                       cmnStream* data);
};
