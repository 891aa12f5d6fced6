// What all kernels share: the walk over the images and the access to samples. A kernel is a
// function of one row; there is one file for each number of inputs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <vector>

#include "color/core/pixel_buffer.h"
#include "color/transform/evaluator.h"

// Calls row(from, to, columns) for every row that both images have; the pointers are the row's
// first samples. In place the result is that of separate images: where the pixels or rows of the
// two differ in size, the source row is copied first and the rows are taken in the order that
// leaves the unread ones alone.
template <class Row>
CmmStatus CmmForEachRow(const CmmPixelBuffer& source, const CmmPixelBuffer& destination, Row row) {
    const uint32_t columns = std::min(source.width, destination.width);
    const uint32_t rows = std::min(source.height, destination.height);
    const bool inPlace = source.data == destination.data;
    const bool copies = inPlace && (source.pixelBytes() != destination.pixelBytes() ||
                                    source.rowBytes() != destination.rowBytes());
    const bool upwards = inPlace && destination.rowBytes() > source.rowBytes();
    if (columns == 0)
        return CMM_OK;
    std::vector<uint8_t> copy(copies ? size_t(source.pixelBytes()) * columns : 0);
    for (uint32_t i = 0; i < rows; i++) {
        const uint32_t y = upwards ? rows - 1 - i : i;
        const uint8_t* from = source.row(y);
        if (copies) {
            std::memcpy(copy.data(), from, copy.size());
            from = copy.data();
        }
        row(from, destination.row(y), columns);
    }
    return CMM_OK;
}

// Picks the instance for the sample types of the two images: run.template operator()<From, To>().
template <class Run>
CmmStatus CmmForSampleTypes(const CmmPixelBuffer& source, const CmmPixelBuffer& destination,
                            Run run) {
    if (source.sampleBytes == 1)
        return destination.sampleBytes == 1 ? run.template operator()<uint8_t, uint8_t>()
                                            : run.template operator()<uint8_t, uint16_t>();
    return destination.sampleBytes == 1 ? run.template operator()<uint16_t, uint8_t>()
                                        : run.template operator()<uint16_t, uint16_t>();
}

// A sample as a table of B bits takes it, and back.
template <class Sample, class From>
constexpr uint32_t CmmWiden(From value) {
    return sizeof(Sample) > sizeof(From) ? value * 257u : value;
}
template <class To, class Sample>
constexpr To CmmNarrow(Sample value) {
    return To(sizeof(To) < sizeof(Sample) ? value >> 8 : value);
}

// Any number of inputs but one; the kernels of their own that some numbers have give the same
// colours faster.
CmmStatus CmmTable8ApplyGeneral(const CmmTable8& table, const CmmPixelBuffer& source,
                                const CmmPixelBuffer& destination);
CmmStatus CmmTable16ApplyGeneral(const CmmTable16& table, const CmmPixelBuffer& source,
                                 const CmmPixelBuffer& destination);

// One, three and four inputs. `Outputs` is 1, 3, 4 or, for any number, 0.
template <uint32_t Outputs, class Sample>
CmmStatus CmmApplyOneInput(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                           const CmmPixelBuffer& destination);
template <uint32_t Outputs, class Sample>
CmmStatus CmmApplyThreeInputs(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                              const CmmPixelBuffer& destination);
template <uint32_t Outputs, class Sample>
CmmStatus CmmApplyFourInputs(const CmmTableEvaluator<Sample>& table, const CmmPixelBuffer& source,
                             const CmmPixelBuffer& destination);

#define CMM_KERNEL(function, outputs, Sample)                                                     \
    template CmmStatus function<outputs>(const CmmTableEvaluator<Sample>&, const CmmPixelBuffer&, \
                                         const CmmPixelBuffer&);
#define CMM_KERNELS(function, Sample) \
    CMM_KERNEL(function, 0, Sample)   \
    CMM_KERNEL(function, 1, Sample)   \
    CMM_KERNEL(function, 3, Sample)   \
    CMM_KERNEL(function, 4, Sample)
