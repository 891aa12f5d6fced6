// Rates of the foundation's inner loops, each beside a plain copy of the same bytes.

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "foundation/file_streams.h"
#include "foundation/transcode.h"
#include "foundation/xml_reader.h"
#include "measure.h"

namespace {

constexpr double megabyte = 1e6;

// Markup of a page: ASCII with a few other characters.
std::string pageText(size_t size) {
    std::string text;
    // Only whole elements are added, so the text can be longer than asked; callers go by its own
    // size.
    while (text.size() < size) {
        text += "<Glyphs Fill=\"#FF000000\" OriginX=\"120.48\" OriginY=\"96.31\" UnicodeString=\"";
        // The size modulo 5 is 3 at the first test (73 bytes) and moves on by 2 with each element,
        // as they are 97 or 87 bytes long. So one element in five, beginning with the second, gets
        // the accented text.
        text +=
            text.size() % 5 ? "plain words of a page\"/>" : "\xC3\xA9t\xC3\xA9 \xE2\x82\xAC 5\"/>";
    }
    return text;
}

void transcoding() {
    const std::string text = pageText(1 << 20);
    const uint32_t size = static_cast<uint32_t>(text.size());
    // Twice the bytes suffice for UTF-16: a sequence of one to three bytes becomes one unit of two
    // bytes, and one of four bytes becomes two units.
    std::vector<char> wide(text.size() * 2), copy(text.size()), narrow(text.size());
    uint32_t wideSize = 0;
    const double plain = bestSeconds([&] {
        std::memcpy(copy.data(), text.data(), size);
        // Emits no instruction, but tells the compiler that the copy may be read, so that it
        // cannot drop the memcpy.
        asm volatile("" ::"r"(copy.data()) : "memory");
    });
    const double widening = bestSeconds([&] {
        // Both sizes are passed by address, so they are set again in every round. What is left in
        // wideSize is the input size of the narrowing below, which therefore has to come second.
        uint32_t in = size;
        wideSize = static_cast<uint32_t>(wide.size());
        cmnUtf8ToUtf16(&in, text.data(), &wideSize, wide.data());
    });
    const double narrowing = bestSeconds([&] {
        uint32_t in = wideSize, out = size;
        cmnUtf16ToUtf8(&in, wide.data(), &out, narrow.data());
    });
    const auto line = [&](const char* what, double seconds) {
        // Both directions are rated by the bytes of UTF-8, so that they can be compared with each
        // other and with the copy.
        report(what, size / seconds / megabyte, "MB/s", plain / seconds, "memcpy");
    };
    line("UTF-8 to UTF-16, bytes of UTF-8", widening);
    line("UTF-16 to UTF-8, bytes of UTF-8", narrowing);
}

// Takes everything into a block made beforehand, so that no growth is measured.
class Sink : public cmnStream {
  public:
    explicit Sink(size_t size) : cmnStream(cmnWrite), block(size) {}
    bool peek(void*, uint32_t, uint32_t*) override { return false; }
    bool read(void*, uint32_t, uint32_t*) override { return false; }
    // The origin is ignored: the offset counts from the beginning, which is the only way streams()
    // uses it.
    int64_t seek(int64_t offset, uint32_t) override {
        position_ = static_cast<uint64_t>(offset);
        return offset;
    }
    // Takes what fits and reports it in *put; a full block gives 0 and still returns true. The
    // position must not lie beyond the end of the block, or the subtraction would wrap.
    bool write(const void* buffer, uint32_t n, uint32_t* put) override {
        *put = static_cast<uint32_t>(std::min<uint64_t>(n, block.size() - position_));
        std::memcpy(block.data() + position_, buffer, *put);
        position_ += *put;
        return true;
    }
    std::vector<char> block;
};

void streams() {
    const size_t size = 1 << 20;
    const std::vector<char> data(size, 'x');
    Sink sink(size);
    const double plain = bestSeconds([&] {
        std::memcpy(sink.block.data(), data.data(), size);
        asm volatile("" ::"r"(sink.block.data()) : "memory");
    });
    // 4096 fills the buffers exactly. 500 does not divide it: eight chunks make 4000 bytes, and
    // the ninth crosses the end of the buffer.
    for (const uint32_t chunk : {4096u, 500u}) {
        const double copying = bestSeconds([&] {
            cmnStreamMem source(data.data(), size);
            // Each round fills the whole block, so without going back the next one would find no
            // room.
            sink.seek(0, cmnFromBegin);
            cmnStreamBuffered reader(&source, cmnRead, 4096);
            cmnStreamBuffered writer(&sink, cmnWrite, 4096);
            char buffer[4096];
            uint32_t got;
            while (reader.read(buffer, chunk, &got) && got)
                writer.writeAll(buffer, got);
            // Closing belongs to the timed work, as the writer may still hold the last bytes.
            writer.close();
        });
        const std::string what =
            "Buffered to buffered stream, " + std::to_string(chunk) + "-byte chunks";
        report(what.c_str(), size / copying / megabyte, "MB/s", plain / copying, "memcpy");
    }
}

// Takes everything in and does nothing with it.
class Idle : public xmlConsumer {
  public:
    uint32_t elements = 0;
    uint32_t beginElement(const xmlName_t&, xmlDeclarations, const xmlAttributes&, void*) override {
        ++elements;
        return xmlContinue;
    }
};

void xmlReading() {
    const std::string text = "<FixedPage>" + pageText(20000000) + "</FixedPage>";
    // The process number keeps two runs at the same time from sharing a file.
    const std::filesystem::path file =
        std::filesystem::temp_directory_path() / ("bench_" + std::to_string(getpid()) + ".xml");
    // The temporary stream is closed at the end of the statement, before xmllint reads the file.
    std::ofstream(file, std::ios::binary) << text;
    const std::string command = "xmllint --stream --noout " + file.string();
    // Gathers the failures of both programs; a single one is enough to suppress the rates.
    int status = 0;
    const double other = bestSeconds([&] { status |= std::system(command.c_str()); });

    const std::u16string path = platformWide(file.string());
    const double reading = bestSeconds([&] {
        // Table, stream and reader are new in each round, so opening the file counts here as it
        // does for xmllint, whose time also holds the start of its process.
        xmlNamespaceTbl table;
        Idle idle;
        cmnFileStream source(path, cmnRead);
        xmlReader reader(u"page", &source, table);
        status |= reader.parse(idle) != xmlParseDone;
    });
    // Removed before the status is looked at, so that a failure leaves no file behind.
    std::filesystem::remove(file);
    if (status) {
        std::puts("XML reading: failed");
    } else {
        report("XML reading from a file", text.size() / reading / megabyte, "MB/s", other / reading,
               "xmllint --stream --noout");
    }
}

}  // namespace

int main() {
    transcoding();
    streams();
    xmlReading();
}
