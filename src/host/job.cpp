#include "host/job.h"

#include <pthread.h>
#include <signal.h>

#include "host/objects.h"
#include "platform/path.h"
#include "platform/thread.h"

namespace {

constexpr size_t kStackSize = size_t{64} << 20;
constexpr uint32_t kJobId = 1;

// What a filter finds in its property bag.
void fillProperties(hostProperties& properties, hostPrinter& printer, hostProgress& progress) {
    properties.addNumber(u"PrinterHandle", VT_I8, reinterpret_cast<uintptr_t>(&printer));
    properties.addObject(u"ProgressReport", VT_UNKNOWN, progress);
    properties.addNumber(u"PrintJobId", VT_I4, kJobId);
    properties.addNumber(u"UserSecurityToken", VT_I8, 0);

    const std::u16string name = printer.jobText(u"PrinterName");
    properties.addText(u"PrinterName", name.empty() ? u"Lumidrax" : name);
    for (const char16_t* optional : {u"MergedDataFilePath", u"ResourceDLLPaths"}) {
        if (const std::u16string text = printer.jobText(optional); !text.empty())
            properties.addText(optional, text);
    }
    if (const std::u16string ticket = printer.jobText(u"PerUserPrintTicket"); !ticket.empty()) {
        const auto factory = hostMake<hostReaderFactory>(printer.pathOf(ticket));
        properties.addObject(u"PerUserPrintTicket", VT_UNKNOWN, *factory.get());
    }
    if (!printer.queueTexts().empty()) {
        const auto queue = hostMake<hostQueueProperties>(printer.queueTexts());
        properties.addObject(u"QueuePropertyBag", VT_DISPATCH, *queue.get());
    }
}

// The pages of an earlier job would pass for pages of this one.
void removeBitmaps(const std::u16string& folder) {
    std::vector<std::u16string> names;
    platformFolderFiles(folder + u'/', names);
    for (const std::u16string& name : names) {
        if (name.starts_with(u"job000.sht") && name.ends_with(u".bmp"))
            platformFileDelete(folder + u'/' + name);
    }
}

std::string hexadecimal(HRESULT result) {
    char text[16];
    snprintf(text, sizeof text, "0x%08X", unsigned(result));
    return text;
}

// Runs the function on the job's thread, while this one waits for its end or a signal. SIGUSR1 is
// the end. True when the function ran without interruption.
template <class Function>
bool runWatched(IPrintPipelineFilter& filter, Function function) {
    sigset_t awaited, before;
    sigemptyset(&awaited);
    for (const int signal : {SIGINT, SIGTERM, SIGUSR1})
        sigaddset(&awaited, signal);
    pthread_sigmask(SIG_BLOCK, &awaited, &before);

    const pthread_t watcher = pthread_self();
    platformThread thread;
    bool wasStopped = false;
    bool hasRun = thread.start(
        [&] {
            function();
            pthread_kill(watcher, SIGUSR1);
        },
        kStackSize);
    for (int signal = 0; hasRun && signal != SIGUSR1;) {
        sigwait(&awaited, &signal);
        if (signal != SIGUSR1) {
            wasStopped = true;
            filter.ShutdownOperation();
        }
    }
    thread.join();
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return hasRun && !wasStopped;
}

}  // namespace

bool hostRunJob(IPrintPipelineFilter& filter, hostPrinter& printer, std::u16string_view input,
                std::u16string_view output, std::string& error) {
    platformFile file;
    if (ImxFileOpen(input, IMX_FILE_READ, file) != ERROR_SUCCESS) {
        error = "cannot read " + platformNarrow(input);
        return false;
    }
    removeBitmaps(printer.bitmapFolder());
    const auto reader = hostMake<hostReader>(std::move(file));
    const auto writer = hostMake<hostWriter>(std::u16string(output));
    const auto communicator = hostMake<hostCommunicator>(*reader.get(), *writer.get());
    const auto properties = hostMake<hostProperties>();
    const auto progress = hostMake<hostProgress>();
    const auto control = hostMake<hostControl>();
    fillProperties(*properties.get(), printer, *progress.get());

    HRESULT result = filter.InitializeFilter(communicator.get(), properties.get(), control.get());
    if (FAILED(result)) {
        error = "the filter refused the job: " + hexadecimal(result);
        return false;
    }
    if (!runWatched(filter, [&] { result = filter.StartOperation(); })) {
        error = "stopped";
        return false;
    }
    if (FAILED(result) || FAILED(control->shutdownReason())) {
        error = "the job failed";
        return false;
    }
    if (!writer->isGood()) {
        error = "cannot write " + platformNarrow(output);
        return false;
    }
    return true;
}
