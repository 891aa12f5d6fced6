#pragma once

#include <cstdint>

#include "config/config.h"
#include "device/imo.h"

class cmnProgress;
class cmnStream;
struct ImxLog;

extern "C" {
// Prints one document on the printer that the configuration describes: through its device module
// into `output`, or as bitmap files when it has none. True when the whole document was printed, or
// a page that tells what went wrong; otherwise the printer's host has been told, or the job was
// cancelled. What it writes may still stand in the output's buffer. The trace log may be null.
IMO_EXPORT bool XpsProcess(cmnStream* input, cmnStream* output, uint32_t jobId,
                           cfgBase* configuration, ImxLog* trace, cmnProgress* progress);

// The same with a configuration made from a file (null: the defaults). True means that all printer
// data has reached the output. Input, output and trace log may be null.
IMO_EXPORT bool XpsTestProcess(cmnStream* input, cmnStream* output, uint32_t jobId,
                               const char16_t* configurationPath,
                               const cfgCreationBlock_t* creation, ImxLog* trace,
                               cmnProgress* progress);
}
