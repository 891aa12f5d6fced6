// The colour engine turns colours and images of one colour space into another.
//
// How the pieces fit. A profile (transform/profile_object.h) holds an ICC profile, a WCS document
// (wcs/) or the name of a colour space. A list of profiles becomes a world (transform/world.h):
// their tags turn into stages (core/stage.h), small float functions chained in an object list; the
// chain is sampled once on a grid into a pair of tables (transform/evaluator.h,
// transform/sampling.h), and from then on only the tables run, through integer kernels (kernels/)
// over pixel buffers (core/pixel_buffer.h), large images in bands on worker threads
// (core/workers.h). Callers outside the engine use core/entry.h.
//
// Objects are ordinary C++: shared through std::shared_ptr, copied by clone(). Whatever is shared
// is not changed any more, and evaluation keeps its working state on the caller's stack, so that
// one object may serve many threads. Nothing in here knows the rest of the system.
//
// Failures are status codes, returned. Sizes that come from data are checked before anything is
// allocated for them (CMM_TOO_LARGE); a real lack of memory is a std::bad_alloc, which the
// operations of core/entry.h and every operation marked "guarded" turn into CMM_OUT_OF_MEMORY. The
// end of what the caller grants travels in the same way.
#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <stdexcept>

enum [[nodiscard]] CmmStatus : uint32_t{
    CMM_OK = 0,
    CMM_UNSUPPORTED_KIND = 0x10100000,  // a kind of device without stages
    CMM_UNSUPPORTED = 0x10200000,       // not possible for these objects
    CMM_OUT_OF_MEMORY = 0x10204000,
    CMM_OPEN_FAILED = 0x10206000,
    CMM_BAD_TEXT = 0x10207000,      // malformed text data
    CMM_FILE_CREATED = 0x10209000,  // not a failure: the file did not exist before
    CMM_READ_FAILED = 0x1020b000,   // the data end too early
    CMM_WRITE_FAILED = 0x1020c000,  // no room for the data
    CMM_INVALID = 0x1020d000,       // unusable argument or data
    CMM_BAD_OBJECT = 0x1020e000,    // a stored object with a wrong signature
    CMM_TOO_LARGE = 0x1020f000,     // the data ask for more than the engine ever gives
    CMM_STOPPED = 0x10210000,       // the caller wants no more work done (core/work.h)
    CMM_SINGULAR = 0x10300000,      // a matrix without inverse
    CMM_BAD_MODEL = 0x10301000,     // a plug-in model that cannot be used
    CMM_BAD_CURVE = 0x10400000,     // a curve element of an unknown type
    CMM_BAD_TABLE = 0x10401000,     // a lookup-table tag of an unknown type
    CMM_CANNOT_JOIN = 0x10403000,   // these profiles cannot follow each other
    CMM_NOT_A_PROFILE = 0x10404000,
    CMM_TAG_MISSING = 0x10406000,  // the profile lacks a tag that its class needs
    CMM_NO_WCS_MODEL = 0x10407000,
    CMM_WRONG_MODEL = 0x10408000,
    CMM_WRONG_GAMUT_MODEL = 0x1040a000,
    CMM_TAG_TOO_SMALL = 0x1040b000,
    CMM_FIT_UNDERDETERMINED = 0x10500000,
    CMM_NO_CONVERGENCE = 0x10501000,
};

// The small result number (0 to 7, or 9) by which callers outside the engine know a status.
int32_t CmmResultFromError(CmmStatus status);

// Whether a failure is that of the data. Only then may something else of theirs serve instead.
constexpr bool CmmIsFaultOfData(CmmStatus status) {
    return status != CMM_OK && status != CMM_OUT_OF_MEMORY && status != CMM_STOPPED;
}

// Leaves the calling function when a step has failed.
#define CMM_TRY(expression)                                                      \
    do {                                                                         \
        if (const CmmStatus cmmTryStatus = (expression); cmmTryStatus != CMM_OK) \
            return cmmTryStatus;                                                 \
    } while (false)

// Thrown where the engine stops; CMM_STOPPED behind a guard.
struct CmmStopped {};

// Runs a function that returns a status; lack of memory and a stop become one, too.
template <class Function>
CmmStatus CmmGuard(Function&& function) noexcept {
    try {
        return function();
    } catch (const std::bad_alloc&) {
        return CMM_OUT_OF_MEMORY;
    } catch (const CmmStopped&) {
        return CMM_STOPPED;
    } catch (const std::length_error&) {
        return CMM_TOO_LARGE;
    }
}

// Signatures of tags, classes and colour spaces are four characters in a number, first one highest.
constexpr uint32_t CmmSignature(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 |
           uint32_t(uint8_t(text[2])) << 8 | uint32_t(uint8_t(text[3]));
}

// The most channels that a pixel, a colour or a stage of this engine has.
constexpr uint32_t CMM_MAX_CHANNELS = 64;
// The most inputs that a sampled table takes.
constexpr uint32_t CMM_MAX_TABLE_INPUTS = 15;
// The most grid nodes of a sampled table, whatever the data ask for.
constexpr uint64_t CMM_MAX_GRID_NODES = uint64_t(1) << 24;
constexpr uint64_t CMM_MAX_GRID_SAMPLES = uint64_t(1) << 28;
