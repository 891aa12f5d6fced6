#pragma once

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

#include "foundation/failure.h"
#include "foundation/file_streams.h"
#include "package/archive_parts.h"

// Helpers for tests of archives and packages.

// Data that arrives: it can only be read on, a few bytes at a time.
class ArrivingStream : public cmnStream {
  public:
    explicit ArrivingStream(std::string data, uint32_t step = 1000)
        : cmnStream(cmnRead), data_(std::move(data)), step_(step) {}
    bool peek(void*, uint32_t, uint32_t* got) override {
        *got = 0;
        return fail(cmnErrorUnsupported);
    }
    bool read(void* buffer, uint32_t n, uint32_t* got) override {
        *got = static_cast<uint32_t>(
            std::min<uint64_t>({n, step_, static_cast<uint64_t>(data_.size() - position_)}));
        data_.copy(static_cast<char*>(buffer), *got, position_);
        position_ += *got;
        return true;
    }
    int64_t seek(int64_t, uint32_t) override {
        fail(cmnErrorUnsupported);
        return -1;
    }
    bool write(const void*, uint32_t, uint32_t* put) override {
        *put = 0;
        return fail(cmnErrorAccess);
    }
    uint64_t arrived() const { return position_; }

  private:
    std::string data_;
    uint32_t step_;
};

// All that a stream gives in steps of `step`, or "(failed)".
inline std::string readWhole(cmnStream& stream, uint32_t step = 5000) {
    std::string text;
    std::string buffer(step, '\0');
    for (uint32_t got = 1; got;) {
        if (!stream.read(buffer.data(), step, &got))
            return "(failed)";
        text.append(buffer, 0, got);
    }
    return text;
}

// A log that is the thread's active one for a test.
struct TestLog : cmnErrorLog {
    TestLog() : cmnErrorLog(16) { activate(); }
    std::string text() const {
        std::string all;
        for (const Event& event : *this)
            all += std::string(event.text.get()) + "\n";
        return all;
    }
};

// A folder that goes with the test.
struct TestFolder {
    TestFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "packageXXXXXX").string();
        path = mkdtemp(name.data());
    }
    ~TestFolder() { std::filesystem::remove_all(path); }
    // Runs a shell command in the folder.
    bool run(const std::string& command) const {
        return std::system(("cd '" + path.string() + "' && { " + command + "; }").c_str()) == 0;
    }
    std::string read(const std::string& name) const {
        std::ostringstream text;
        text << std::ifstream(path / name, std::ios::binary).rdbuf();
        return text.str();
    }
    void write(const std::string& name, const std::string& content) const {
        std::filesystem::create_directories((path / name).parent_path());
        std::ofstream(path / name, std::ios::binary) << content;
    }
    std::filesystem::path path;
};

using Contents = std::map<std::string, std::string>;

// An archive of the given members, written by our own writer.
inline std::string makeArchive(const Contents& contents, bool compress = true,
                               opcOptions options = {}) {
    auto stream = cmnMake<cmnStreamMemGrow>();
    opcArchiveZip archive(stream.get(), opcOpenWrite, options);
    bool good = true;
    for (const auto& [name, content] : contents) {
        const auto member = archive.memberCreate(platformWide(name), compress);
        good =
            good && member && member->writeAll(content.data(), content.size()) && member->close();
    }
    return good && archive.finish() ? std::string(stream->text()) : std::string();
}
