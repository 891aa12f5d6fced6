/*
 * Gives bitmaps their storage in four ways: a private heap buffer, planes borrowed from elsewhere,
 * a block of the memory budget, and a buffer obtained from the output. The kinds with memory of
 * their own measure the planes first, get that many bytes, and then have layoutPlanes() point the
 * planes into them. A new size or format therefore has to be stored before the planes are reset,
 * and the planes reset before memory is laid out. Bitmaps keep a pointer to their format, so a
 * format passed in must outlive them; pntBand holds copies instead.
 */
#include "bitmap/band.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "bitmap/output.h"
#include "config/config.h"
#include "foundation/failure.h"

// --------------------------------------------------------------------------------------- feral

pntBitmapFeral::pntBitmapFeral(const pntFormat_t& format, const cmnRectInt& rect,
                               const uint32_t* rowEnds, const uint16_t* runs, uint32_t runCount)
    : pntBitmap(format, rect) {
    // Runs store columns in 16 bits and an end may equal the width, so 65535 is the widest that
    // fits.
    if (width > 65535) {
        cmnErrorLog::Add(cmnAboutImages, cmnNotSupported, cmnRecordAndThrow,
                         "pntBitmapFeral::pntBitmapFeral", "coverage mask of %u pixels is too wide",
                         width);
    }
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        // Set before alloc(), because shapePlane() leaves the stride of a plane of runs alone.
        // Here it holds the number of run entries, not bytes per row.
        planes[i].flags = pntPlaneRuns;
        planes[i].stride = runCount;
    }
    alloc();
    for (uint32_t i = 0; i < format.planeCount; ++i) {
        const size_t tableBytes = static_cast<size_t>(planes[i].height) * sizeof *rowEnds;
        // The table of row ends comes first and the runs follow right behind it, as runBounds()
        // reads them. A null pointer leaves its section unfilled.
        if (rowEnds)
            std::memcpy(planes[i].data, rowEnds, tableBytes);
        if (runs)
            std::memcpy(planes[i].data + tableBytes, runs, runCount * sizeof *runs);
    }
}

void pntBitmapFeral::alloc() {
    freeLocalStorage();
    const uint64_t size = layoutPlanes(nullptr);
    // A buffer that is large enough is used again. Otherwise the old one goes before the new one
    // is requested, so that the two don't take memory together.
    if (!buffer_ || size > capacity_) {
        buffer_.reset();
        // At least 1 byte, so that a null buffer_ means failure or no alloc() yet, not a bitmap of
        // size 0.
        buffer_.reset(cmnAllocArray<uint8_t>(std::max<uint64_t>(size, 1)));
        capacity_ = size;
    }
    if (!buffer_) {
        cmnErrorLog::Add(cmnAboutImages, cmnNoMemory, cmnRecord, "pntBitmapFeral::alloc",
                         "could not allocate %u bytes", size);
        throw std::bad_alloc();
    }
    layoutPlanes(buffer_.get());
}

void pntBitmapFeral::resize(uint32_t newWidth, uint32_t newHeight) {
    width = newWidth;
    height = newHeight;
    // This drops the runs flag too, so a mask of runs becomes one of ordinary pixels.
    resetPlanes();
    alloc();
}

void pntBitmapFeral::setFormat(const pntFormat_t& newFormat) {
    // Compared before the pointer changes. With the same id, planes and pixels stay as they are.
    const bool changes = newFormat.id != format->id;
    format = &newFormat;
    if (changes) {
        resetPlanes();
        if (buffer_)
            alloc();
    }
}

// -------------------------------------------------------------------------------------- static

pntBitmapStatic::pntBitmapStatic(const pntFormat_t& format, uint32_t width, uint32_t height,
                                 const pntPlane_t* planeRecords)
    : pntBitmap(format, width, height) {
    for (uint32_t i = 0; planeRecords && i < format.planeCount; ++i)
        setPlaneRecord(i, planeRecords[i]);
}

pntBitmapStatic::pntBitmapStatic(const pntFormat_t& format, const cmnRectInt& rect,
                                 const pntPlane_t* planeRecords)
    : pntBitmap(format, rect) {
    for (uint32_t i = 0; planeRecords && i < format.planeCount; ++i)
        setPlaneRecord(i, planeRecords[i]);
}

pntBitmapStatic::pntBitmapStatic(const pntBitmap& source, const cmnRectInt& part)
    : pntBitmap(*source.format, cmnRectIntersectTo(part, source.rect())) {
    for (uint32_t i = 0; i < planeCount(); ++i) {
        const pntPlane_t& whole = source.planes[i];
        const cmnRectInt area = source.toPlane(i, rect());
        // Taken now, since setPlaneRecord() replaces the plane's size with that of the whole
        // source.
        const cmnRectInt own{0, 0, planes[i].width, planes[i].height};
        setPlaneRecord(i, whole);
        if (whole.flags & pntPlaneTile)
            continue;  // a tile keeps its size
        pntPlane_t& plane = planes[i];
        plane.width = own.x1;
        plane.height = own.y1;
        if (whole.isUniform() || !whole.data)
            continue;
        // At 1 bit per pixel, a part 8 pixels in begins at byte 1 of the row and can share the
        // source's memory. One 10 pixels in begins at bit 2 of that byte and has to be shifted
        // into a copy.
        const int64_t bit = int64_t{area.x0} * format->planes[i].storedBits();
        if (bit % 8 == 0) {
            plane.data += area.y0 * static_cast<int64_t>(whole.stride) + bit / 8;
        } else {
            // The record still points to the source's pixels, and the copy would be written over
            // them.
            plane.data = nullptr;
            plane.ropPlane(format->planes[i], whole, area, own, pntRopCopy);
        }
    }
}

void pntBitmapStatic::setPlaneRecord(uint32_t index, const pntPlane_t& record) {
    // The plane's own memory goes first, as the record overwrites the pointer to it. The Own flag
    // is masked out so that this bitmap doesn't free what belongs to the source.
    planes[index].freeLocalStorage();
    planes[index] = record;
    planes[index].flags = (record.flags & ~pntPlaneOwn) | pntPlaneForeign;
}

void pntBitmapStatic::resize(uint32_t newWidth, uint32_t newHeight) {
    width = newWidth;
    height = newHeight;
    for (uint32_t i = 0; i < planeCount(); ++i) {
        // Rows in foreign memory stay as far apart as before, while shapePlane() would compute the
        // stride for the new width. The data pointer stays too, so that memory has to cover the
        // new size.
        const uint64_t stride = planes[i].stride;
        shapePlane(i);
        planes[i].stride = stride;
    }
}

void pntBitmapStatic::setPlane(uint32_t index, const void* value) {
    planes[index].setSolid(value);
}

// ------------------------------------------------------------------------------------- managed

pntBitmapManaged::pntBitmapManaged(const pntFormat_t& format, uint32_t width, uint32_t height,
                                   pntMemUser& owner, uint8_t priority)
    : pntBitmap(format, width, height), pntMemBlk(owner, priority) {
    if (width != 0 && height != 0)
        load();
}

pntBitmapManaged::pntBitmapManaged(const pntFormat_t& format, const cmnRectInt& rect,
                                   pntMemUser& owner, uint8_t priority)
    : pntBitmap(format, rect), pntMemBlk(owner, priority) {
    if (width != 0 && height != 0)
        load();
}

void pntBitmapManaged::change(const pntFormat_t& newFormat, uint32_t newWidth, uint32_t newHeight) {
    const bool newId = newFormat.id != format->id;
    if (!newId && newWidth == width && newHeight == height) {
        format = &newFormat;
        return;
    }
    // Noted before the memory goes, as it decides below whether to get some again.
    const bool wasLocked = isLocked(), wasLoaded = isLoaded();
    pntMemBlk::unload();
    setSize(0);
    format = &newFormat;
    width = newWidth;
    height = newHeight;
    resetPlanes();
    // dataSize() measures with the current format and size, so both must be the new ones by now.
    if (wasLocked)
        lock();
    else if (wasLoaded && newId)
        load();
}

void pntBitmapManaged::setFormatAndSize(const pntFormat_t& newFormat, uint32_t newWidth,
                                        uint32_t newHeight) {
    change(newFormat, newWidth, newHeight);
}

void pntBitmapManaged::resize(uint32_t newWidth, uint32_t newHeight) {
    change(*format, newWidth, newHeight);
}

void pntBitmapManaged::setFormat(const pntFormat_t& newFormat) {
    change(newFormat, width, height);
}

void pntBitmapManaged::setPlane(uint32_t index, const void* value) {
    pntPlane_t& plane = planes[index];
    plane.freeLocalStorage();
    plane.data = nullptr;
    plane.setSolid(value);
    if (std::all_of(planes, planes + planeCount(), [](const pntPlane_t& p) { return p.isSolid(); }))
        unlock();
}

void pntBitmapManaged::setPriority(uint32_t priorityClass) {
    // The low 8 bits stay and bits 8 and 9 come from the class: 32 with class 512 gives 544.
    pntMemBlk::setPriority((priority() & 0xFF) | (priorityClass & 0x300));
}

void pntBitmapManaged::loadNotify() {
    // layoutPlanes() overwrites the data pointers and clears the Own flag, so local storage would
    // leak if it weren't freed before.
    freeLocalStorage();
    layoutPlanes(data());
}

// ---------------------------------------------------------------------------------------- band

// Rows for which the resolutions of all planes come out even.
static constexpr uint32_t kMeasuredRows = 64;

// The fewest rows, a multiple of those given, that are whole rows of all planes.
static uint64_t wholeRows(uint64_t rows, const pntFormat_t& format) {
    // With 600 rows per unit in the format and 400 in a plane, 600 / gcd 200 = 3 rows make 2 whole
    // plane rows. Stopping above 32 bits keeps the next lcm within 64; the caller ignores so large
    // a result.
    for (uint32_t i = 0; i < format.planeCount && rows <= UINT32_MAX; ++i) {
        if (format.yRes != 0 && format.planes[i].yRes != 0)
            rows = std::lcm(rows, format.yRes / std::gcd(format.yRes, format.planes[i].yRes));
    }
    return rows;
}

pntBand::pntBand(const pntFormat_t& color, const pntFormat_t& gray, const cmnRectInt& area,
                 const cfgBase& configuration, pntOut& output)
    : pntBitmap(color, 0, 0), color_(color), gray_(gray), area_(area), output_(output) {
    // The base class got the caller's object; from here on the pointer leads to the copy.
    format = &color_;
    const int64_t areaWidth = int64_t{area.x1} - area.x0;
    int64_t areaHeight = std::max<int64_t>(int64_t{area.y1} - area.y0, 0);
    if (areaWidth <= 0) {
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow, "pntBand::pntBand",
                         "Page area has no width; x0 %d, x1 %d", area.x0, area.x1);
    }
    maxWidth_ = static_cast<uint32_t>(areaWidth);
    const auto bytesFor = [&](uint32_t rows) {
        // The larger of both formats, so that setFormat() can switch without new memory.
        return std::max(layoutSize(color_, maxWidth_, rows), layoutSize(gray_, maxWidth_, rows));
    };

    // The step also enters wholeRows() below, so that rounding to whole plane rows keeps the
    // device's multiple.
    uint32_t rows = 0, step = 1;
    if (!output.getBandHeight(rows) || rows == 0) {
        uint64_t budget = configuration.bandMemorySize();
        uint64_t largest = 0;
        if (output.getBandSizeMax(largest))
            budget = std::min(budget, largest);
        // Measured over 64 rows, as a single one may round to none in a plane of lower resolution.
        // A budget of 60299 bytes at 300 a row gives 60299 * 64 / 19200 = 200.
        const uint64_t fitting =
            budget * kMeasuredRows / std::max<uint64_t>(bytesFor(kMeasuredRows), 1);
        rows = static_cast<uint32_t>(std::clamp<uint64_t>(fitting, 8, INT32_MAX));
        uint32_t multiple = 1;
        if (output.getBandHeightMultiple(multiple) && multiple > 1)
            step = multiple;
        // Rounded down, but to one step at least, even beyond the budget: with a step of 64, 200
        // becomes 192 and 40 becomes 64.
        rows = std::max(rows - rows % step, step);
    }
    // A row that a plane of lower resolution has only a part of would stay white.
    if (const uint64_t whole = wholeRows(wholeRows(step, color_), gray_); whole <= rows)
        rows -= static_cast<uint32_t>(rows % whole);
    cmnRectInt alignment;
    if (output.getAlignedTrimRect(alignment) && alignment.y1 > 1)
        areaHeight = (areaHeight + alignment.y1 - 1) / alignment.y1 * alignment.y1;
    maxHeight_ = static_cast<uint32_t>(std::min<int64_t>(rows, areaHeight));
    memorySize_ = bytesFor(maxHeight_);
}

pntBand::~pntBand() {
    if (memory_)
        output_.bandFree(memory_);
}

void pntBand::layout() {
    resetPlanes();
    if (memory_)
        layoutPlanes(memory_);
}

void pntBand::resize(uint32_t newWidth, uint32_t newHeight) {
    if (newWidth > maxWidth_ || newHeight > maxHeight_) {
        cmnErrorLog::Add(cmnAboutImages, cmnFailed, cmnRecordAndThrow, "pntBand::resize",
                         "Cannot resize band beyond maximum dimensions; max:(%u,%u), dim(%u,%u)",
                         maxWidth_, maxHeight_, newWidth, newHeight);
    }
    // Without memory the same size still has to go on, or a band would have none after
    // takeMemory().
    if (memory_ && newWidth == width && newHeight == height)
        return;
    width = newWidth;
    height = newHeight;
    if (!memory_ && width != 0 && height != 0) {
        // Sized for the largest band, so later resizes just lay the planes out anew.
        memory_ = static_cast<uint8_t*>(output_.bandAlloc(memorySize_, 4));
        if (!memory_) {
            cmnErrorLog::Add(cmnAboutMemory, cmnNoMemory, cmnRecordAndThrow, "pntBand::resize",
                             "Output module failed to allocate band memory; err: %d",
                             output_.status);
        }
    }
    layout();
}

void pntBand::setFormat(const pntFormat_t& newFormat) {
    // Colour wins when both ids are equal, and for an id that matches neither.
    const pntFormat_t* own =
        newFormat.id == gray_.id && newFormat.id != color_.id ? &gray_ : &color_;
    if (own == format)
        return;
    format = own;
    layout();
}

uint8_t* pntBand::takeMemory() {
    uint8_t* memory = memory_;
    // Now the destructor won't free it, and resetPlanes() removes the planes' pointers into it.
    memory_ = nullptr;
    resetPlanes();
    return memory;
}
