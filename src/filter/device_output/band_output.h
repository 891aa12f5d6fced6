#pragma once

#include <memory>

#include "filter/job_output.h"

class cfgBase;
class cmnProgress;
class cmnStream;
class imoProvider;
class pntMemMgr;

// The output that drives a device module; with a worker thread for the bands when the configuration
// allows it and there is a processor for it. Printer data that the module writes goes to `data`.
// Everything must outlive the output, which ends the module when it is destroyed. Throws when the
// module can't be started.
//
// With the worker, a band's failure is told by the next band or the end of the side.
std::unique_ptr<rovJobOut> rovOutCreate(pntMemMgr& memory, imoProvider& provider, cmnStream& data,
                                        cfgBase& configuration, cmnProgress& progress);
