#pragma once

#include <memory>

#include "bitmap/output.h"

class cfgBase;
class cmnProgress;
class cmnStream;
class imoProvider;
class pntMemMgr;

// The output that drives a device module, synchronously or with a worker thread for the bands, as
// the configuration says. Printer data that the module writes goes to `data`. Everything must
// outlive the output, which ends the module when it is destroyed. Throws when the module can't be
// started.
std::unique_ptr<pntOut> rovOutCreate(pntMemMgr& memory, imoProvider& provider, cmnStream& data,
                                     cfgBase& configuration, cmnProgress& progress);
