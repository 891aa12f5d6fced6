#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "config/config.h"

// The first of the driver's files, its data file last, that passes the test of (file, name); its
// whole path, or an empty text.
using cmnFileTest = bool (*)(std::u16string_view file, std::u16string_view name);
std::u16string cmnDriverFileFind(platformPrinter* printer, std::u16string_view name,
                                 cmnFileTest test);
// The printer's description among the driver's files; empty when there is none.
std::u16string cmnDriverDataFileGet(platformPrinter* printer);

// Tests. Both ignore case and refuse paths of 260 units and more.
// The file has that name, in whatever folder.
bool cmnFileNameEquals(std::u16string_view file, std::u16string_view name);
bool cmnFilePathContains(std::u16string_view file, std::u16string_view part);

// A text stored for the printer, by its user or for all; empty when there is none or it is longer
// than a path.
std::u16string cmnPrinterText(platformPrinter* printer, const platformUser* user,
                              std::u16string_view name);
// Only that stored for all.
std::u16string cmnPrinterOwnText(platformPrinter* printer, std::u16string_view name);

// The configuration of the job's printer: from an XML file, from the driver's description, or the
// defaults. `mergedDataFile` takes the place of the driver's description when it isn't empty.
// Throws when the file that it should come from can't be read.
std::unique_ptr<cfgBase> cfgChoose(const cfgCreationBlock_t& creation,
                                   std::u16string_view mergedDataFile);
// The configuration that a file holds, which its ending tells; an empty path gives the defaults.
std::unique_ptr<cfgBase> cfgFromFile(std::u16string_view path, const cfgCreationBlock_t& creation);
