#include "host/job.h"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <new>

#include "host/file.h"
#include "host/objects.h"
#include "platform/file.h"
#include "platform/path.h"
#include "platform/thread.h"

namespace {

constexpr size_t kStackSize = size_t{64} << 20;
constexpr uint32_t kJobId = 1;

// What a filter finds in its property bag.
void fillProperties(hostProperties& properties, hostPrinter& printer, hostProgress& progress,
                    const hostStop& stop) {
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
        const auto factory = hostMake<hostReaderFactory>(platformNativePath(ticket), stop);
        properties.addObject(u"PerUserPrintTicket", VT_UNKNOWN, *factory.get());
    }
    if (!printer.queueTexts().empty()) {
        const auto queue = hostMake<hostQueueProperties>(printer.queueTexts());
        properties.addObject(u"QueuePropertyBag", VT_DISPATCH, *queue.get());
    }
}

std::string counted(uint64_t count, const std::string& thing) {
    return std::to_string(count) + " " + thing + (count == 1 ? "" : "s");
}

std::string summary(uint64_t bytes, const std::string& output, hostPrinter& printer) {
    if (bytes > 0)
        return counted(bytes, "byte") + " of printer data written to " + output;
    if (const uint64_t sides = printer.bitmaps())
        return counted(sides, "side") + " written to " + hostNameOf(printer.bitmapFolder());
    return "nothing written: the job gave no sides and no printer data";
}

std::string hexadecimal(HRESULT result) {
    char text[16];
    snprintf(text, sizeof text, "0x%08X", unsigned(result));
    return text;
}

// The filter hears of it before the waits end, so that it takes their failure for what it is.
void shutDown(IPrintPipelineFilter& filter, hostStop& stop) {
    platformThread waker;
    waker.start([&] {
        usleep(20'000);
        stop.request();
    });
    filter.ShutdownOperation();
    waker.join();
}

// Whether the program was started to ignore a signal, as by nohup or in a script's background.
bool isIgnored(int signal) {
    struct sigaction action {};
    sigaction(signal, nullptr, &action);
    return action.sa_handler == SIG_IGN;
}

// Runs the function on the job's thread, while this one waits for its end or a signal. SIGUSR1 is
// the end. The signals stay blocked: what comes later finds no job to stop, and must not keep the
// process from removing its files. False when there is no thread to be had.
template <class Function>
bool runWatched(IPrintPipelineFilter& filter, hostStop& stop, Function function) {
    sigset_t awaited;
    sigemptyset(&awaited);
    sigaddset(&awaited, SIGUSR1);
    for (const int signal : {SIGHUP, SIGINT, SIGTERM}) {
        if (!isIgnored(signal))  // else it would be taken, as blocked ones are kept
            sigaddset(&awaited, signal);
    }
    pthread_sigmask(SIG_BLOCK, &awaited, nullptr);

    const pthread_t watcher = pthread_self();
    platformThread thread;
    const bool hasRun = thread.start(
        [&] {
            function();
            pthread_kill(watcher, SIGUSR1);
        },
        kStackSize);
    for (int signal = 0; hasRun && signal != SIGUSR1;) {
        sigwait(&awaited, &signal);
        if (signal != SIGUSR1)
            shutDown(filter, stop);
    }
    thread.join();
    return hasRun;
}

// Runs the job; the reason why it failed, or nothing.
std::string process(IPrintPipelineFilter& filter, hostPrinter& printer, const std::string& input,
                    hostFile file, hostWriter& writer, const hostStop& stop) {
    const auto reader = hostMake<hostReader>(std::move(file));
    const auto communicator = hostMake<hostCommunicator>(*reader.get(), writer);
    const auto properties = hostMake<hostProperties>();
    const auto progress = hostMake<hostProgress>();
    const auto control = hostMake<hostControl>();
    fillProperties(*properties.get(), printer, *progress.get(), stop);

    HRESULT result = filter.InitializeFilter(communicator.get(), properties.get(), control.get());
    if (FAILED(result))
        return "the filter refused the job: " + hexadecimal(result);
    result = filter.StartOperation();
    if (writer.error())
        return hostFailure("write", writer.name(), writer.error());
    if (reader->error())
        return hostFailure("read", input, reader->error());
    if (!printer.writeFailure().empty())
        return printer.writeFailure();
    if (printer.wasCancelled())
        return "the job was cancelled";
    return FAILED(result) || FAILED(control->shutdownReason()) ? "the job failed" : "";
}

}  // namespace

bool hostRunJob(IPrintPipelineFilter& filter, hostPrinter& printer, const std::string& input,
                const std::string& output, std::string& outcome) {
    hostStop stop;
    const auto writer = hostMake<hostWriter>(output, stop);
    std::string failure;
    const bool hasRun = runWatched(filter, stop, [&] {
        try {
            hostFile file(stop);
            if (const int error = file.openToRead(input)) {
                failure = hostFailure("read", input, error);
                return;
            }
            failure = process(filter, printer, input, std::move(file), *writer.get(), stop);
        } catch (const std::bad_alloc&) {
            failure = "out of memory";
        }
    });
    if (!hasRun)
        failure = "no thread to be had for the job";
    else if (stop.isRequested())
        failure = "stopped";
    if (!failure.empty())
        outcome = failure;
    else if (!printer.storedOverlay().empty())
        outcome = "overlay stored as " + hostNameOf(printer.storedOverlay());
    else
        outcome = summary(writer->written(), output, printer);
    return failure.empty();
}
