// Archives, beside what unzip needs for the same files: reading every member of a 200 MB archive in
// both ways, and opening one of 50,000 members.

#include <cstdlib>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "foundation/failure.h"
#include "foundation/file_streams.h"
#include "measure.h"
#include "package/zip_reader.h"
#include "package/zip_writer.h"

namespace {

// A file that can only be read on, as a job arrives.
struct Pipe : cmnFileStream {
    // The same file on disk, but with a state that denies seeking, so both ways of reading are
    // compared on equal data.
    explicit Pipe(const std::u16string& path) : cmnFileStream(path, cmnRead) {
        clearState(cmnStateRandomAccess | cmnStateSeekable);
    }
};

// Seeded with a constant, so each run of the benchmark gets the same archive. The text may exceed
// `size` by part of an element, as the length is tested before each one is added.
std::string makeText(size_t size) {
    std::minstd_rand random(1);
    std::string text;
    while (text.size() < size)
        text += "<Path Data=\"M " + std::to_string(random() % 9999) + "," +
                std::to_string(random() % 9999) + " L 0,0\" Fill=\"#ff000000\"/>";
    return text;
}

std::string makeNoise(size_t size) {
    std::minstd_rand random(2);
    std::string noise(size, '\0');
    for (char& c : noise)
        c = static_cast<char>(random() >> 8);
    return noise;
}

// `count` members in turn of page markup, deflated, and images, stored.
std::vector<std::u16string> writeArchive(const std::u16string& path, int count, size_t size) {
    // The text is four times as long as the noise, since it shrinks when deflated. For a size of
    // 550,000 a pair holds 2.2 MB and 0.55 MB, so 500 members make about 687 MB of data.
    const std::string contents[] = {makeText(size * 4), makeNoise(size)};
    // A small archive in memory holds one member of each sort, from which the large one is then
    // filled.
    const auto parts = cmnMake<cmnStreamMemGrow>();
    {
        // The block ends the life of this writer before the bytes in `parts` are read as an
        // archive.
        opcZipWriter writer(parts.get(), {});
        for (const bool compress : {true, false}) {
            const auto member = writer.memberCreate(compress ? u"0" : u"1", compress);
            // The text, at 0, belongs to the deflated member, and the noise, at 1, to the stored
            // one.
            const std::string& content = contents[!compress];
            member->writeAll(content.data(), content.size());
            member->close();
        }
    }
    const auto from = cmnMake<cmnStreamMem>(parts->text());
    opcZip source(from.get(), {});
    const auto file = cmnMake<cmnFileStream>(path, cmnWrite, cmnCreateAlways);
    const auto out = cmnMake<cmnStreamBuffered>(file.get(), cmnWrite, 1u << 16);
    opcZipWriter writer(out.get(), {});
    std::vector<std::u16string> names;
    for (int i = 0; i < count; ++i) {
        // Even numbers are copies of the text, odd ones of the noise; the last argument of
        // memberCopy repeats that choice.
        const std::u16string_view wanted = i & 1 ? u"1" : u"0";
        uint32_t index;
        names.push_back(platformWide("Documents/1/Pages/" + std::to_string(i)));
        writer.memberCopy(source, *source.memberFind({&wanted, 1}, index, 0), names.back(),
                          !(i & 1));
    }
    // Has to come before the buffer is closed, as the writer's output goes through it.
    writer.finish();
    out->close();
    // In the order in which they were written, on which reading from a Pipe depends, as it can't
    // go back.
    return names;
}

uint64_t readAll(cmnStream* stream, const std::vector<std::u16string>& names) {
    // Outlives the call, so that timed runs after the first don't allocate it again.
    static std::vector<char> buffer(1 << 16);
    opcZip zip(stream, {});
    uint64_t total = 0;
    for (const std::u16string_view name : names) {
        uint32_t index, got;
        const auto member = zip.memberOpen(*zip.memberFind({&name, 1}, index, UINT32_MAX), false);
        // A member ends when a read fails or yields nothing. The total counts the bytes as read,
        // after inflating.
        while (member->read(buffer.data(), static_cast<uint32_t>(buffer.size()), &got) && got)
            total += got;
    }
    return total;
}

}  // namespace

int main() {
    cmnErrorLog log;
    log.activate();
    const std::string folder = std::filesystem::temp_directory_path().string();
    const std::string large = folder + "/bench_package_large.zip";
    const std::string many = folder + "/bench_package_many.zip";
    // The time includes starting a shell and the program. Output is discarded, so that no terminal
    // slows it, and a failed command ends the benchmark rather than yield a time that means
    // nothing.
    const auto run = [](const std::string& command) {
        return bestSeconds([&] {
            if (std::system((command + " > /dev/null").c_str()))
                std::abort();
        });
    };

    const auto names = writeArchive(platformWide(large), 500, 550000);
    const double unzip = run("unzip -p " + large);
    uint64_t bytes = 0;
    const double directory = bestSeconds([&] {
        const auto stream = cmnMake<cmnFileStream>(platformWide(large), cmnRead);
        bytes = readAll(stream.get(), names);
    });
    const double arriving = bestSeconds([&] {
        const auto stream = cmnMake<Pipe>(platformWide(large));
        readAll(stream.get(), names);
    });
    std::printf("%.0f MB archive, %.0f MB of data\n", std::filesystem::file_size(large) / 1e6,
                bytes / 1e6);
    // A ratio below 1 is faster than unzip: 687 MB in 2 seconds are 344 MB/s, and 0.50 x if unzip
    // took 4.
    report("read through the directory", bytes / 1e6 / directory, "MB/s", directory / unzip,
           "the time of unzip -p");
    report("read as it arrives", bytes / 1e6 / arriving, "MB/s", arriving / unzip,
           "the time of unzip -p");

    writeArchive(platformWide(many), 50000, 100);
    const double list = run("unzip -l " + many);
    // Just opening the file and constructing the opcZip is timed; no member is read.
    const double open = bestSeconds([&] {
        const auto stream = cmnMake<cmnFileStream>(platformWide(many), cmnRead);
        opcZip zip(stream.get(), {});
    });
    // In thousands of members a second: 0.02 seconds give 50000 / 0.02 / 1000 = 2500 k/s.
    report("open 50,000 members", 50000 / open / 1000, "k/s", open / list, "the time of unzip -l");
    std::filesystem::remove(large);
    std::filesystem::remove(many);
}
