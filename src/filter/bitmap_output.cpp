// The files are Windows bitmaps with the rows from top to bottom, each filled up to 32 bits. That
// is how the rows of a band lie in memory, so that a side goes into its file band by band as it is
// drawn.

#include "filter/bitmap_output.h"

#include <vector>

#include "bitmap/band.h"
#include "bitmap/bmp_file.h"
#include "config/config.h"
#include "filter/media_format.h"
#include "foundation/failure.h"
#include "foundation/memory.h"
#include "foundation/text.h"
#include "platform/printer.h"
#include "raster/texture.h"

namespace {

template <class... Args>
void report(cmnEventCode code, std::string_view text, const Args&... args) {
    cmnErrorLog::Add(cmnAboutStreams, code, cmnRecord, "rovOutBmp::outputBand", text, args...);
}

// Each pixel gets the grey that looks as light. Greys stay as they are.
void removeColor(uint8_t* row, int32_t pixels) {
    for (; pixels > 0; --pixels, row += 3) {
        const uint32_t gray = (29u * row[0] + 150u * row[1] + 77u * row[2] + 128) >> 8;
        row[0] = row[1] = row[2] = static_cast<uint8_t>(gray);
    }
}

}  // namespace

rovOutBmp::rovOutBmp(cfgBase& configuration, std::u16string folder)
    : configuration_(configuration), folder_(std::move(folder)) {}

rovOutBmp::~rovOutBmp() {
    if (!isPartial_)
        return;
    stream_.close();
    try {
        platformFileDelete(stream_.name());
    } catch (const std::exception&) {  // no memory for the path
    }
}

// ------------------------------------------------------------------------------------ the file

bool rovOutBmp::openFile() {
    const pntBmpHeaders headers{media.width, media.height, 24, 0, media.xRes, media.yRes};
    cmnString path(folder_);
    path.appendFormat("/job%03d.sht%02d.%d.%02d.bmp", job_, sheet_, side_, file_++);
    if (headers.fileSize() > UINT32_MAX) {
        report(cmnFailed, "A page of %d x %d pixels is too large for a bitmap file", media.width,
               media.height);
        return fail(pntOutWriteFailure);
    }

    if (platformPrinter* const printer = configuration_.printerHandle())
        printer->bitmapBegins();
    const auto header = headers.bytes();
    isPartial_ = stream_.open(path, cmnWrite, cmnCreateAlways, 0, nullptr);
    return isPartial_ && stream_.writeAll(header.data(), header.size()) ? succeed()
                                                                        : notWritten(cmnNotOpened);
}

bool rovOutBmp::notWritten(cmnEventCode code) {
    const char* const reason = platformReason(stream_.systemError());
    report(code, "%ls: Could not write the page's bitmap: %hs", stream_.name(), reason);
    if (platformPrinter* const printer = configuration_.printerHandle())
        printer->notWritten(stream_.name(), reason);
    return fail(pntOutWriteFailure);
}

bool rovOutBmp::closeFile() {
    if (stream_.close()) {
        isPartial_ = false;
        return succeed();
    }
    return notWritten(cmnNotTransferred);
}

bool rovOutBmp::outputBand(pntBand& band) {
    band.settle();
    const pntPlane_t& plane = band.planes[0];
    if (!inColor_) {
        for (uint32_t y = 0; y < band.height; ++y)
            removeColor(plane.data + y * plane.stride, media.width);
    }
    return writeRows(plane.data, plane.stride * band.height);
}

bool rovOutBmp::writeRows(const uint8_t* rows, uint64_t size) {
    return stream_.writeAll(rows, size) ? succeed() : notWritten(cmnNotTransferred);
}

// A side without content is a white one.
bool rovOutBmp::writeBlank() {
    if (!openFile())
        return false;
    const uint64_t rowBytes =
        media.colorBand.planes[0].strideOf(static_cast<uint32_t>(media.width));
    const std::vector<uint8_t> row(rowBytes, 0xFF);
    for (int32_t y = 0; y < media.height; ++y) {
        if (!writeRows(row.data(), row.size()))
            return false;
    }
    return closeFile();
}

// -------------------------------------------------------------------------------------- events

bool rovOutBmp::jobBegin(ptTicket*, uint32_t, uint32_t flags) {
    job_ = flags & IMO_JOBINFO_ERROR_PAGE ? 1 : 0;
    return succeed();
}

bool rovOutBmp::queryMediaFormat(xpsPage& page, ptTicket* ticket) {
    cfgResolution resolution;
    configuration_.resolution(&resolution, ticket);
    const rovMediaQuery query = rovMediaAsk(page, ticket, {resolution.x, resolution.y}, true);
    IMO_MEDIAFORMAT answer = rovMediaBuiltIn(query.info);
    answer.orientation = 0;  // files lie as their pages do
    return rovMediaAccept(query, answer, ticket, configuration_, false, media)
               ? succeed()
               : fail(pntOutUnspecified);
}

bool rovOutBmp::sheetBegin(xpsPage&, ptTicket*, uint32_t) {
    side_ = 0;
    return succeed();
}

bool rovOutBmp::sheetEnd() {
    ++sheet_;
    return succeed();
}

bool rovOutBmp::blankSheet(xpsPage& page, ptTicket* ticket, uint32_t copies) {
    return sheetBegin(page, ticket, copies) && blankSide(page, ticket) && sheetEnd();
}

bool rovOutBmp::sideBegin(xpsPage&, ptTicket*, bool color, cmnRectInt& rect) {
    inColor_ = color;
    rect = {0, 0, media.width, media.height};
    return openFile();
}

bool rovOutBmp::sideEnd() {
    ++side_;
    return closeFile();
}

bool rovOutBmp::blankSide(xpsPage&, ptTicket*) {
    const bool good = writeBlank();
    ++side_;
    return good;
}

// ------------------------------------------------------------------------------ colours, memory

bool rovOutBmp::convertColor(uint32_t sourceSpace, const pntColor_t& source,
                             uint32_t destinationSpace, pntColor_t& destination, const cmnRect&,
                             uint32_t&) {
    return colors_.convertColor(sourceSpace, source, destinationSpace, destination)
               ? succeed()
               : fail(pntOutConversion);
}

bool rovOutBmp::convertImage(const pntBitmap& source, pntBitmap& destination, const cmnRect&,
                             uint32_t&) {
    return colors_.convertImage(source, destination) ? succeed() : fail(pntOutConversion);
}

bool rovOutBmp::solidTexture(uint32_t, const pntColor_t& color, uint32_t& hints,
                             const pntFormat_t& format, const cmnRect&,
                             std::unique_ptr<pntTexture>& texture) {
    texture = std::make_unique<pntTextureStaticSolid>(format, color, hints);
    return succeed();
}

bool rovOutBmp::imageTexture(const pntBitmap& image, uint32_t& hints, const pntFormat_t& format,
                             const cmnRect&, std::unique_ptr<pntTexture>& texture) {
    texture = std::make_unique<pntTextureStaticImage>(format, image, hints);
    return succeed();
}

bool rovOutBmp::profileAdd(xpsProfile& profile) {
    return colors_.profileAdd(profile) ? succeed() : fail(pntOutColorSystem);
}

void rovOutBmp::profileRemove(xpsProfile& profile) {
    colors_.profileRemove(profile);
}

void* rovOutBmp::bandAlloc(uint64_t size, uint32_t) {
    return memAlloc(size);
}

void rovOutBmp::bandFree(void* memory) {
    memFree(memory);
}

void* rovOutBmp::memAlloc(size_t size) {
    return ImxMemAlloc(size);
}

void rovOutBmp::memFree(void* memory) {
    ImxMemFree(memory);
}
