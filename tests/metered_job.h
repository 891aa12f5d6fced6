// Jobs whose work is counted: one page to a recording device that keeps nothing.
#pragma once

#include <sys/resource.h>

#include <span>
#include <string>
#include <vector>

#include "descriptions/test_printer.h"
#include "filter/job.h"
#include "foundation/file_streams.h"
#include "foundation/meter.h"
#include "foundation/progress.h"
#include "xps/test_document.h"

// A page, and the files that it uses, by their names in the package.
struct MeteredPage {
    std::string content;
    Contents files;
    int width = 1123, height = 1587;  // A3
};

inline std::string repeated(const std::string& text, int count) {
    std::string all;
    while (count-- > 0)
        all += text;
    return all;
}

// A TIFF file of so many 8-bit samples a pixel, `sampleAt(x, y, channel)`: colour, and opacity as a
// fourth.
template <class SampleAt>
std::string tiffOf(uint32_t width, uint32_t height, uint32_t samples, const SampleAt& sampleAt) {
    // The mark of a file with the low byte first; the zero that completes it is added apart, since
    // it would end the literal.
    std::string file = "II*";
    const auto put = [&](uint32_t value, int bytes) {
        for (int i = 0; i < bytes; ++i)
            file += static_cast<char>(value >> 8 * i);
    };
    file += '\0';
    put(8, 4);
    // Tag, type (3: 16 bits, 4: 32 bits), value.
    const uint32_t size = width * height * samples,
                   entries[][3] = {
                       {256, 4, width},   {257, 4, height}, {258, 3, 8},
                       {259, 3, 1},       {262, 3, 2},      {273, 4, 8 + 2 + 11 * 12 + 4},
                       {277, 3, samples}, {278, 4, height}, {279, 4, size},
                       {284, 3, 1},       {338, 3, 2}};
    // The last entry says what the fourth sample is, so it is left out when there are only
    // colours.
    const uint32_t count = samples == 4 ? std::size(entries) : std::size(entries) - 1;
    put(count, 2);
    for (const auto& [tag, type, value] : std::span(entries, count)) {
        put(tag, 2);
        put(type, 2);
        put(1, 4);
        // Four bytes serve both types: with the low byte first, a 16-bit value stands in the first
        // two and the rest are zero.
        put(value, 4);
    }
    // Fills up with zeros to the place named in entry 273. They are also the offset of the next
    // directory, of which there is none, and the room of an entry left out.
    file.resize(8 + 2 + 11 * 12 + 4);
    // Calls sampleAt once a sample in the order of the file, which the noise of pictureTiff
    // depends on.
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            for (uint32_t c = 0; c < samples; ++c)
                put(sampleAt(x, y, c), 1);
    return file;
}

// Soft shapes with some noise.
inline std::string pictureTiff(uint32_t width, uint32_t height) {
    uint32_t random = 1;
    return tiffOf(width, height, 3, [&](uint32_t x, uint32_t y, uint32_t c) {
        random = random * 1664525 + 1013904223;
        // The value is folded at 128, so brightness rises and falls without a jump: 200 becomes
        // 55. With 60 added and noise of 0 to 7, a sample lies between 60 and 194 and fits in its
        // byte.
        const uint32_t shape = (x * x + y * y * (c + 1)) >> 12 & 255;
        return (shape < 128 ? shape : 255 - shape) + 60 + (random >> 29);
    });
}

// A spot in the middle; the rest is clear.
inline std::string spotTiff(uint32_t size) {
    return tiffOf(size, size, 4, [&](uint32_t x, uint32_t y, uint32_t c) {
        // Left of the middle the difference wraps, but its square comes out right: 4294967246,
        // which stands for -50, gives 2500.
        const uint32_t dx = x - size / 2, dy = y - size / 2;
        // The radius is a twentieth of the size, 20 pixels of 400. Inside, the samples are 200,
        // 180, 160 and the opacity 140; outside all are 0.
        return dx * dx + dy * dy < size * size / 400 ? 200 - 20 * c : 0;
    });
}

inline std::string documentOf(const MeteredPage& page) {
    TestDocument document({1});
    std::string& types = document.parts["[Content_Types].xml"];
    types.insert(types.find("<Default"),
                 "<Default Extension='tif' ContentType='image/tiff'/>"
                 "<Default Extension='wdp' ContentType='image/vnd.ms-photo'/>"
                 "<Default Extension='jpg' ContentType='image/jpeg'/>"
                 "<Default Extension='ttf' ContentType='application/vnd.ms-opentype'/>");
    for (const auto& [name, data] : page.files) {
        // Parts are named without a slash at the front, relationships with one.
        document.parts[name] = data;
        document.relate("1/1.fpage", opcRelRequiredResource, "/" + name);
    }
    document.parts["1/1.fpage"] = pageXml(page.content, page.width, page.height);
    return makeArchive(document.parts);
}

// What this process and those that it has ended took of the processor.
inline double processorSeconds() {
    double seconds = 0;
    for (const auto who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
        // The figure for the process takes in all its threads, so it may grow faster than the
        // clock.
        rusage usage{};
        getrusage(who, &usage);
        for (const timeval& time : {usage.ru_utime, usage.ru_stime})
            seconds += static_cast<double>(time.tv_sec) + 1e-6 * static_cast<double>(time.tv_usec);
    }
    return seconds;
}

// The constructor runs the whole job; afterwards the fields hold its outcome and nothing more
// happens.
struct MeteredJob {
    bool printed = false;
    std::string events;
    uint64_t steps = 0;
    // 1 means that all the work allowed was used.
    double share = 0;    // of the allowance
    double seconds = 0;  // of the processor

    // With the recorder's settings, at 300 dpi.
    MeteredJob(const std::string& document, const std::string& recorder,
               cmnAllowance allowance = cmnAllowance::ofPage(0), cfgSettings settings = {}) {
        // Holds a reference to the field outside, so that each event the job logs lands in this
        // object, one a line.
        struct Printer : TestPrinter {
            std::string& events;
            explicit Printer(std::string& events) : events(events) {}
            void logged(uint32_t, uint32_t, std::u16string_view text) override {
                events += platformNarrow(text) + "\n";
            }
        } printer(events);
        // Without calls.txt and without events as data the recorder doesn't compute its sums,
        // which would be counted as processor time. The caller's settings come last, so they
        // replace those before them.
        const std::u16string text = platformWide("files=none;data=none;resolution=300;" + recorder);
        cfgCreationBlock_t block = printer.creation();
        // The block keeps a pointer, so text has to outlive the configuration and the job.
        block.printerName = text.c_str();
        block.deviceModule = u"" RECORDER;
        // Set whatever the caller passes.
        settings.flattenThinStrokesEnabled = true;
        TestConfiguration configuration(settings, block);
        const auto input = cmnMake<cmnStreamMem>(std::string_view(document));
        const auto output = cmnMake<cmnStreamMemGrow>();
        cmnProgress progress;
        // Kept apart, since allowance.work goes down while the job runs.
        const int64_t given = allowance.work;
        // Taken after the configuration and the streams are made, so that only the job itself is
        // timed.
        const double start = processorSeconds();
        {
            // The meter ends with this block, before the results are read.
            const cmnMeter meter(allowance);
            printed = XpsProcess(input.get(), output.get(), 1, &configuration, nullptr, &progress);
        }
        seconds = processorSeconds() - start;
        steps = static_cast<uint64_t>(given - allowance.work);
        share = static_cast<double>(steps) / static_cast<double>(given);
    }
};
