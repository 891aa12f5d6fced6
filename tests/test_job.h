// Whole jobs in this process, whose results can be compared.
#pragma once

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>

#include "descriptions/test_printer.h"
#include "filter/job.h"
#include "foundation/file_streams.h"
#include "foundation/progress.h"
#include "platform/path.h"

inline std::string contentOf(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// What one of the scripts beside jobs/ writes when it runs as a program.
inline std::string documentBy(const std::string& script) {
    const std::string command = "/usr/bin/python3 -B '" SOURCE_DIR "/tests/jobs/'" + script;
    FILE* const output = popen(command.c_str(), "r");
    REQUIRE(output);
    std::string bytes;
    for (int c; (c = fgetc(output)) != EOF;)
        bytes += static_cast<char>(c);
    REQUIRE(pclose(output) == 0);
    return bytes;
}

// Prints a document with the printer of the samples, into bitmaps or through the recording module.
class PrintJob : public TestPrinter {
  public:
    explicit PrintJob(std::string document, bool withModule = false)
        : document_(std::move(document)), withModule_(withModule) {
        std::string name = std::filesystem::temp_directory_path() / "job-XXXXXX";
        REQUIRE(mkdtemp(name.data()));
        folder_ = name;
    }
    ~PrintJob() { std::filesystem::remove_all(folder_); }

    std::u16string bitmapFolder() override { return platformWide(folder_.string()); }
    void logged(uint32_t, uint32_t, std::u16string_view text) override {
        events += platformNarrow(text) + "\n";
    }

    bool run() {
        events.clear();
        cfgCreationBlock_t block = creation();
        const std::u16string module = platformWide(RECORDER);
        if (withModule_) {
            block.printerName = u"files=none;data=pixels";
            block.deviceModule = module.c_str();
        }
        const auto input = cmnMake<cmnStreamMem>(std::string_view(document_));
        const auto output = cmnMake<cmnStreamMemGrow>();
        const bool good = process(*input, *output, block);
        data_ = output->text();
        return good;
    }
    // What the last run has printed: the data for the printer, or the bitmaps one behind the other.
    std::string pages() const {
        std::set<std::filesystem::path> files;
        for (const auto& entry : std::filesystem::directory_iterator(folder_))
            files.insert(entry.path());
        std::string bytes = data_;
        for (const std::filesystem::path& file : files) {
            bytes += contentOf(file);
            std::filesystem::remove(file);
        }
        return bytes;
    }

    std::u16string printer = u"" SOURCE_DIR "/samples/printer/bitmap_cfg.xml";
    std::string events;

  protected:
    // The job itself.
    virtual bool process(cmnStream& input, cmnStream& output, const cfgCreationBlock_t& block) {
        cmnProgress progress;
        return XpsTestProcess(&input, &output, 1, printer.c_str(), &block, nullptr, &progress);
    }

  private:
    const std::string document_;
    const bool withModule_;
    std::filesystem::path folder_;
    std::string data_;
};
