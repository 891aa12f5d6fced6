// Whole jobs at 600 dpi, as processes of their own: the pages of a PDF against pdftoppm, which
// writes them as PPM, and a long text document against a short one.

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "measure.h"

namespace fs = std::filesystem;

namespace {

// What a process took. The times start out huge and the memory at 0, so that the first run
// replaces them when the least and the highest are taken.
struct Cost {
    double seconds = 1e30;
    double work = 1e30;    // seconds of the program itself, without the system's for its files
    double megabytes = 0;  // of memory, at its highest
};

// Starts the command, waits for it and returns its cost. A command that fails ends the whole
// benchmark, so callers needn't check.
Cost runOnce(const std::vector<std::string>& command) {
    std::vector<char*> arguments;
    // The pointers borrow the words' own storage, so the command has to outlive them. The cast is
    // there because execvp wants pointers to non-const characters, and the list must end with a
    // null.
    for (const std::string& word : command)
        arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    const auto start = std::chrono::steady_clock::now();
    const pid_t child = fork();
    if (child == 0) {
        const int nowhere = open("/dev/null", O_WRONLY);
        dup2(nowhere, STDOUT_FILENO);
        dup2(nowhere, STDERR_FILENO);
        execvp(arguments[0], arguments.data());
        // Reached only if the program could not be started. _exit leaves out the exit handlers and
        // the flushing of buffers, which the child has as copies of its parent's.
        _exit(127);
    }
    int status = 0;
    rusage usage{};
    // Gives the usage of this child, where getrusage would mix in the children that ran before it.
    wait4(child, &status, 0, &usage);
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    // The raw status is 0 only after a normal exit with code 0, so death by a signal counts as
    // failure too.
    if (status != 0) {
        std::fprintf(stderr, "%s failed\n", command[0].c_str());
        std::exit(1);
    }
    const double work = static_cast<double>(usage.ru_utime.tv_sec) +
                        1e-6 * static_cast<double>(usage.ru_utime.tv_usec);
    // Linux gives the peak memory in kilobytes: 204800 becomes 200 MB.
    return {time.count(), work, static_cast<double>(usage.ru_maxrss) / 1024};
}

// The best of three.
Cost run(const std::vector<std::string>& command) {
    Cost best;
    // Each figure is chosen by itself, so the three may come from different runs; for memory it is
    // the highest, not the least.
    for (int i = 0; i < 3; ++i) {
        const Cost cost = runOnce(command);
        best.seconds = std::min(best.seconds, cost.seconds);
        best.work = std::min(best.work, cost.work);
        best.megabytes = std::max(best.megabytes, cost.megabytes);
    }
    return best;
}

class Bench {
  public:
    // Makes a printer of 600 dpi out of the sample's configuration. The sample has to contain
    // "300x300": if it isn't found, replace throws.
    Bench() {
        fs::create_directories(folder_ / "printer");
        std::ifstream from(SOURCE_DIR "/samples/printer/bitmap_cfg.xml");
        std::string text{std::istreambuf_iterator<char>(from), {}};
        text.replace(text.find("300x300"), 7, "600x600");
        std::ofstream(folder_ / "printer/cfg.xml") << text;
    }
    ~Bench() { fs::remove_all(folder_); }

    std::string path(const char* name) const { return folder_ / name; }
    // Every document is printed into the same "out".
    Cost print(const char* document) const {
        return run({PRINT, "--printer", path("printer"), "--out", path("out"), path(document)});
    }

    void againstPdf() const {
        // The stream is a temporary, so the file is closed at the end of this statement, before
        // Ghostscript reads it.
        std::ofstream(path("text.ps")) << kPages;
        convert("pdfwrite", "text.ps", "text.pdf");
        // The XPS is made from the PDF, not from the PostScript, so that both programs draw the
        // same pages. None of the converting is timed.
        convert("xpswrite", "text.pdf", "text.xps");
        const Cost pdf = run({"pdftoppm", "-r", "600", path("text.pdf"), path("page")});
        const Cost ours = print("text.xps");
        // The 8 is the number of pages that kPages draws and has to change with it.
        report("pages of a PDF", 8 / ours.seconds, "pages/s", pdf.seconds / ours.seconds,
               "pdftoppm");
    }

    void steadily() const {
        runOnce({"/usr/bin/python3", "-c", kTextDocuments, SOURCE_DIR "/samples", path("")});
        const Cost few = print("10.xps"), many = print("100.xps");
        // Compares the work for a page: if 10 pages take 0.5 s and 100 take 4 s, the figure is 5 /
        // 4 = 1.25. One much below 1 would mean that pages get dearer as the document grows.
        report("text, own time", 100 / many.work, "pages/s", 10 * few.work / many.work,
               "the rate of 10 pages");
        // A figure near 1 means that memory doesn't grow with the number of pages.
        report("their memory", many.megabytes, "MB", many.megabytes / few.megabytes,
               "that of 10 pages");
    }

  private:
    void convert(const std::string& device, const char* source, const char* target) const {
        runOnce({"gs", "-q", "-r600", "-dNEWPDF=false", "-dNOCACHE", "-dNOPAUSE", "-dBATCH",
                 "-sDEVICE=" + device, "-sOutputFile=" + path(target), path(source)});
    }

    // Eight pages, each with a tinted bar and 50 numbered lines, whose baselines go from 726 down
    // to 40 points in steps of 14.
    static constexpr char kPages[] = R"(%!PS
/Times-Roman findfont 11 scalefont setfont
1 1 8 { pop
  0.8 0.9 1 setrgbcolor 60 740 480 30 rectfill 0 setgray
  1 1 50 { dup 14 mul 740 exch sub 60 exch moveto 20 string cvs show
    (  The quick brown fox jumps over the lazy dog while the five boxing wizards look on.) show
  } for showpage
} for
)";
    // Gets the folder with the xps module and the target folder as arguments, and saves 10.xps and
    // 100.xps. Page and line numbers start each line, so no two lines of a document are the same.
    static constexpr char kTextDocuments[] = R"(
import sys
sys.path.insert(0, sys.argv[1])
from xps import Document
line = "Sphinx of black quartz, judge my vow: the five boxing wizards jump quickly. "
for pages in (10, 100):
    document = Document()
    font = document.font("/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf")
    for number in range(pages):
        page = document.page()
        for i in range(60):
            page.text(font, 13, 60, 60 + 17 * i, f"{number}.{i} " + line)
    document.save(f"{sys.argv[2]}/{pages}.xps")
)";

    // The process number keeps benchmarks that run at the same time out of each other's folder.
    const fs::path folder_ = fs::temp_directory_path() / ("bench_job." + std::to_string(getpid()));
};

}  // namespace

int main() {
    const Bench bench;
    bench.againstPdf();
    bench.steadily();
}
