// A job has a log, a memory budget and a device module; what is bound to one package is made anew
// for each pass. There is a second pass when errors are to be printed: its package is a page that
// lists them.
//
// The objects of a pass refer to each other and are destroyed in the reverse order: the consumer
// with the tickets and pages that it holds, the package with its parts, then all that the parts
// draw with, at last the output, which ends the device module.

#include "filter/job.h"

#include <memory>

#include "bitmap/memory_budget.h"
#include "filter/bitmap_output.h"
#include "filter/device_module.h"
#include "filter/device_output/band_output.h"
#include "filter/job_log.h"
#include "filter/part_factory.h"
#include "filter/printer_choice.h"
#include "filter/raster_consumer.h"
#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "foundation/meter.h"
#include "foundation/progress.h"
#include "foundation/trace_log.h"
#include "foundation/xml_names.h"
#include "package/archive_parts.h"
#include "platform/printer.h"
#include "raster/color_manager.h"
#include "raster/glyphs/rasterizer.h"
#include "xps/package.h"

namespace {

constexpr const char* kLocation = "StreamProcess";

class Job {
  public:
    Job(cmnStream& output, uint32_t id, cfgBase& configuration, cmnProgress& progress,
        rovJobLog& log)
        : output_(output),
          id_(id),
          configuration_(configuration),
          progress_(progress),
          log_(log),
          memory_(configuration.memoryPoolSize()),
          provider_(ProviderLocate(configuration)) {}

    bool run(cmnStream& input);

  private:
    // One package; false after an event or when the job was cancelled.
    bool pass(cmnStream& input, bool isErrorPage);
    bool process(cmnStream& input, bool isErrorPage);
    bool printErrors();
    std::unique_ptr<rovJobOut> makeOutput();
    // Adds a reason only to an empty log, so a more exact event from deeper down is not followed
    // by a general one. pass() can therefore call it after each failure.
    void explain(cmnEventCategory category, const char* reason) {
        if (log_.empty())
            log_.addEvent(category, cmnInvalid, cmnRecord, kLocation, reason);
    }

    cmnStream& output_;
    const uint32_t id_;
    cfgBase& configuration_;
    cmnProgress& progress_;
    rovJobLog& log_;
    xmlNamespaceTbl namespaces_;
    pntMemMgr memory_;
    // Declared after memory_, so it is destroyed first. It serves both passes, while makeOutput()
    // is called anew for each.
    platformPointer<imoProvider> provider_;
};

std::unique_ptr<rovJobOut> Job::makeOutput() {
    if (provider_)
        return rovOutCreate(memory_, *provider_.get(), output_, configuration_, progress_);
    // Without a provider the pages become bitmaps, in the printer's folder or, without a printer,
    // in the current one.
    platformPrinter* const printer = configuration_.printerHandle();
    return std::make_unique<rovOutBmp>(configuration_, printer ? printer->bitmapFolder() : u".");
}

bool Job::process(cmnStream& input, bool isErrorPage) {
    const std::unique_ptr<rovJobOut> output = makeOutput();
    pntColorMgr colors(configuration_, *output, memory_);
    const std::unique_ptr<pntFontRip> glyphs =
        pntFontRip::create(memory_, configuration_, output.get());
    rovPartFactory factory(colors, *glyphs);
    opcPartTable parts(factory);
    opcArchiveZip archive(&input, opcOpenRead, opcOptions::of(configuration_));
    xpsPackage package(archive, configuration_, parts, namespaces_, &log_, &progress_);
    // Gives the error page access to the events of the first pass, which it is to list.
    if (isErrorPage)
        package.errors.emplace(log_);
    rovConsumer consumer(*output, id_, colors, configuration_, memory_, progress_);
    if (!package.process(consumer))
        return false;
    // The check comes last because it matters only once the package has been processed; by then
    // the consumer has already had its pages. The error page is a resource of the program and is
    // not checked.
    if (isErrorPage || !configuration_.checkZipIntegrityEnabled() || archive.checkIntegrity())
        return true;
    explain(cmnAboutContent, "Corrupt archive data encountered");
    return false;
}

bool Job::pass(cmnStream& input, bool isErrorPage) {
    bool good = false;
    // Exceptions end here, so that run() can still print the error page after a failed first pass.
    try {
        good = process(input, isErrorPage);
    } catch (const std::exception& failure) {
        cmnReport("XpsProcess", failure, cmnAboutJob);
    }
    if (!good) {
        log_.tellNewest();
        explain(cmnAboutJob, "Source package could not be processed");
    }
    return good;
}

bool Job::printErrors() {
    constexpr char16_t name[] = u"errorPage_enus.xps", type[] = u"ErrorPages";
    const auto page =
        cmnMake<cmnStreamResource>(configuration_.resourceDirectory().view(), name, type);
    // The stream must live until pass() returns, as the archive reads from it.
    return pass(*page, true);
}

bool Job::run(cmnStream& input) {
    const bool good = pass(input, false);
    // Errors are printed after a good pass as well, if it logged events, but not for a cancelled
    // job.
    const bool wantsErrors =
        configuration_.errorPagesEnabled() && !log_.empty() && !progress_.cancelled();
    // printErrors() stands first so that it runs even when the first pass was good. The job counts
    // as good if either pass was, so a failed package with a printed error page gives true.
    return wantsErrors ? printErrors() || good : good;
}

// The thread's trace log for the length of the job: the given one, or a new one.
class JobTrace {
  public:
    // Relies on the order of the members: own_ is declared before log, which reads it.
    explicit JobTrace(ImxLog* given)
        : own_(given ? nullptr : ImxLogCreate(nullptr, "xps.txt")), log(given ? given : own_) {
        ImxLogSetCurrent(log);
    }
    // Destroys only a log made here; for a given one own_ is null.
    ~JobTrace() { ImxLogDestroy(own_); }

  private:
    // Declared first, so it takes the thread's current log before the constructor's body sets
    // another.
    const rovTraceScope before_{ImxLogCurrent()};
    ImxLog* const own_;

  public:
    ImxLog* const log;
};

}  // namespace

bool XpsProcess(cmnStream* input, cmnStream* output, uint32_t jobId, cfgBase* configuration,
                ImxLog* trace, cmnProgress* progress) try {
    // Set up ahead of the job log, which writes to this trace, and so destroyed after it.
    const JobTrace current(trace);
    rovJobLog log(configuration->printerHandle(), current.log);
    log.endWith(*progress);
    const cmnMeter meter(*progress);
    // The inner block catches while the log is still alive and can tell of the failure. The outer
    // one is for failures in setting up the trace, the log or the meter, when there may be no log
    // to use.
    try {
        configuration->setXpsProcessFlag(1);
        // The job is a temporary and is gone, with its memory and provider, before the log that it
        // refers to.
        return Job(*output, jobId, *configuration, *progress, log).run(*input);
    } catch (const std::exception& failure) {
        cmnReport("XpsProcess", failure, cmnAboutJob);
        log.tellNewest();
        return false;
    }
} catch (const std::exception&) {
    return false;
}

bool XpsTestProcess(cmnStream* input, cmnStream* output, uint32_t jobId,
                    const char16_t* configurationPath, const cfgCreationBlock_t* creation,
                    ImxLog* trace, cmnProgress* progress) try {
    const cfgCreationBlock_t block = creation ? *creation : cfgCreationBlock_t();
    // A log apart from the one in XpsProcess(), for what happens outside it: reading the
    // configuration and flushing the output.
    rovJobLog log(block.printer, trace);
    try {
        const std::unique_ptr<cfgBase> configuration =
            cfgFromFile(configurationPath ? configurationPath : u"", block);
        // The configuration must be read first, because it gives the sizes of both buffers.
        const auto source =
            cmnMake<cmnStreamBuffered>(input, cmnRead, configuration->inputBufferSize());
        const auto target =
            cmnMake<cmnStreamBuffered>(output, cmnWrite, configuration->outputBufferSize());
        if (!XpsProcess(source.get(), target.get(), jobId, configuration.get(), trace, progress))
            return false;
        // Printer data may still sit in the buffer after a good job, so only the flush shows
        // whether it was written. Without an output there is nothing to flush, and the job counts
        // as good.
        if (!output || target->flush())
            return true;
        log.addEvent(cmnAboutContent, cmnNotTransferred, cmnRecord, "XpsTestProcess",
                     "Failed to write the printer data; err: %u", target->error());
        return false;
    } catch (const std::exception& failure) {
        cmnReport("XpsProcess", failure, cmnAboutJob);
        return false;
    }
} catch (const std::exception&) {
    return false;
}
