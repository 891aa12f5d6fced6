#pragma once

#include <string>

#include "host/printer.h"
#include "platform/pipeline.h"

// Runs one document through a filter, as the print pipeline does: input file, printer and output
// file, which is made only when there is printer data. Everything happens on a thread of its own
// with a large stack, as documents may nest deeply. SIGHUP, SIGINT and SIGTERM, unless they are
// ignored, shut the job down, also one that waits for a pipe. `outcome` tells what a good job has
// written or, after false, a reason that the filter hasn't logged itself.
bool hostRunJob(IPrintPipelineFilter& filter, hostPrinter& printer, const std::string& input,
                const std::string& output, std::string& outcome);
