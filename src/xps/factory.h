#pragma once

#include "resource_parts/factory.h"

// Makes all parts of XPS packages that others relate to; documents and pages are made by those who
// list them. Derived factories override make() for richer classes of images and fonts, and call
// this one for the rest.
class xpsDocumentFactory : public xpsPartFactory {
  protected:
    opcPartOwner<opcPart> make(const char16_t* name, uint32_t kind, opcPackage* package,
                               cmnStream* data) override;
};
