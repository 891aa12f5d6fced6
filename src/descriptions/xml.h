#pragma once

#include <string_view>

#include "descriptions/common.h"

// The configuration of a printer that has an XML file ("CFG.XML"): a document of the printer's
// capabilities, with the system's own settings in its header.
//
// Throws cmnException, with the path in its message, when the file can't be opened, isn't such a
// document or has a setting that can't be understood. What the system has no use for is passed
// over.
class cfgUPDF2 : public cfgCommon {
  public:
    // An empty path gives the defaults.
    cfgUPDF2(std::u16string_view path, const cfgCreationBlock_t& creation);

  private:
    class Reader;
};
