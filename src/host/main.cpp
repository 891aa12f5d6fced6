// The program behind ./print.

#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <new>

#include "host/file.h"
#include "host/heap.h"
#include "host/job.h"
#include "host/objects.h"
#include "platform/module.h"
#include "platform/path.h"

namespace {

constexpr char kUsage[] =
    "usage: ./print [--printer DIR] [--out DIR] [--output FILE] FILE.xps\n"
    "\n"
    "  --printer DIR   the printer: a folder with the driver's files and printer.txt\n"
    "  --out DIR       where page bitmaps go when the printer has no device module (out)\n"
    "  --output FILE   where the printer data goes (printer.data in the --out folder)\n";

struct Arguments {
    std::string printer, out = "out", output, input;
    bool wantsHelp = false;
};

bool readArguments(int count, char** texts, Arguments& arguments) {
    for (int i = 1; i < count; ++i) {
        const std::string_view text = texts[i];
        std::string* const value = text == "--printer"  ? &arguments.printer
                                   : text == "--out"    ? &arguments.out
                                   : text == "--output" ? &arguments.output
                                                        : nullptr;
        if (text == "--help" || text == "-h")
            arguments.wantsHelp = true;
        else if (value && i + 1 < count)
            *value = texts[++i];
        else if (!value && !text.starts_with("--") && arguments.input.empty())
            arguments.input = text;
        else
            return false;
    }
    return arguments.wantsHelp || !arguments.input.empty();
}

// For the last line. A job leaves the signals blocked, so that its files are removed whatever
// comes; they are gone by now, and a signal may end the wait for a reader that reads no more.
void say(FILE* file, const char* begin, const char* line) {
    pollfd ready{fileno(file), POLLOUT, 0};
    sigset_t none;
    sigemptyset(&none);
    ppoll(&ready, 1, nullptr, &none);
    fprintf(file, "%s%s\n", begin, line);
}

// Also without memory.
int fail(const char* reason) {
    say(stderr, "print: ", reason);
    return 1;
}

// The filter of the library beside this program; null with the reason in `error`.
platformPointer<IPrintPipelineFilter> openFilter(platformModule& module, std::string& error) {
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string library = program.parent_path() / "liblumidrax.so";
    void* filter = nullptr;
    if (!std::filesystem::exists(library)) {
        error = "the print filter isn't built yet (no " + library + ")";
    } else if (module.load(platformWide(library)) != ERROR_SUCCESS) {
        error = "cannot load " + library + ": " + module.reason();
    } else {
        const auto make = module.entry<DllGetClassObjectFunction>("DllGetClassObject");
        if (!make || FAILED(make(platformFilterClass, IPrintPipelineFilter::id, &filter)))
            error = library + " offers no print filter";
    }
    return platformPointer(static_cast<IPrintPipelineFilter*>(filter));
}

bool print(const Arguments& arguments, std::string& outcome) {
    namespace fs = std::filesystem;
    platformModule module;
    const auto filter = openFilter(module, outcome);
    if (!filter)
        return false;

    std::error_code problem;
    const bool isNewFolder = fs::create_directories(arguments.out, problem);
    if (problem) {
        outcome = hostFailure("make the folder", arguments.out, problem.value());
        return false;
    }
    const std::string out = fs::canonical(arguments.out);
    hostPrinter printer(hostPathOf(out));
    if (!arguments.printer.empty()) {
        if (!printer.load(fs::absolute(arguments.printer), outcome))
            return false;
        if (printer.isBare())
            fprintf(stderr, "print: %s has no description and no device module; defaults serve\n",
                    arguments.printer.c_str());
    }
    const std::string output = arguments.output.empty() ? out + "/printer.data" : arguments.output;
    if (fs::equivalent(arguments.input, output, problem)) {
        outcome = "the printer data would replace the document";
        return false;
    }
    const bool isPrinted = hostRunJob(*filter.get(), printer, arguments.input, output, outcome);
    if (isNewFolder)
        rmdir(out.c_str());  // stays when there is something in it
    return isPrinted;
}

}  // namespace

int main(int count, char** texts) try {
    hostPrepareHeap();
    // A reader that has gone and a limit on files are failed writes.
    signal(SIGPIPE, SIG_IGN);
    signal(SIGXFSZ, SIG_IGN);
    Arguments arguments;
    if (!readArguments(count, texts, arguments)) {
        fputs(kUsage, stderr);
        return 1;
    }
    if (arguments.wantsHelp) {
        fputs(kUsage, stdout);
        return 0;
    }
    std::string outcome;
    if (!print(arguments, outcome))
        return fail(outcome.c_str());
    // Printer data on the standard output must stay pure.
    say(hostIsStandardOutput(arguments.output) ? stderr : stdout, "", outcome.c_str());
    return 0;
} catch (const std::bad_alloc&) {
    return fail("out of memory");
} catch (const std::exception& failure) {
    return fail(failure.what());
}
