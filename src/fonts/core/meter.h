#pragma once

#include <cstdint>
#include <utility>

// Counts the engine's work, in steps of about a nanosecond. A document may ask for any number of
// glyphs, so whoever uses the engine for it hears of the work as it goes and may stop it. The
// engine itself only sees to it that no single task takes for ever.
struct FzenMeter {
    // Set by the caller: takes the work done since the last call and answers whether to go on; if
    // not, fzenCharGet ends with fzenErrorStopped. Null: nobody counts. Called on the thread that
    // uses the context.
    bool (*spend)(void* caller, std::uint64_t steps);
    void* caller;

    std::uint64_t done;  // and not yet told
    std::uint64_t most;  // value of `done` at which the task in hand has had enough

    // A task is the opening of a font, one of its own programs, or a glyph: milliseconds.
    void begin() { most = done + 4'000'000; }
    // For work of which a font can ask any amount. False when the task has had enough: it fails.
    bool take(std::uint64_t steps) {
        done += steps;
        return done <= most;
    }
    // For work that has its bounds elsewhere.
    void add(std::uint64_t steps) { done += steps; }

    // Tells the caller, once there is something to tell. False: he wants no more.
    bool tell() { return done < 10'000 || !spend || spend(caller, std::exchange(done, 0)); }
};

// In steps, for one of each. bench/fonts.cpp measures them.
namespace fzenCost {
constexpr std::uint64_t character = 500;  // made
constexpr std::uint64_t instance = 10;    // on the way to the one for a request
// TrueType.
constexpr std::uint64_t instruction = 4;
constexpr std::uint64_t passed = 1;    // a point, byte or entry that an instruction goes through
constexpr std::uint64_t element = 60;  // of a composite glyph
constexpr std::uint64_t elementPoint = 8;
constexpr std::uint64_t packedByte = 4;     // in a compressed container
constexpr std::uint64_t listedTable = 15;   // of a font file
constexpr std::uint64_t searchedEntry = 1;  // on the way to an embedded bitmap
constexpr std::uint64_t imagePixel = 1;     // of one
constexpr std::uint64_t strokePoint = 100;
constexpr std::uint64_t strokePixel = 4;
// PostScript.
constexpr std::uint64_t charString = 10;  // or a subroutine, and for each of its bytes
constexpr std::uint64_t charStringByte = 1;
constexpr std::uint64_t encryptedByte = 2;
constexpr std::uint64_t name = 1;  // on the way to the wanted one
constexpr std::uint64_t fittedPoint = 16;
constexpr std::uint64_t stem = 20;
constexpr std::uint64_t stemEdge = 1;  // among which a stem finds its place
constexpr std::uint64_t passedEdge = 1;
constexpr std::uint64_t token = 20;  // of a font program
constexpr std::uint64_t textByte = 2;
constexpr std::uint64_t skippedByte = 1;  // white space or a comment
constexpr std::uint64_t eexecByte = 2;
constexpr std::uint64_t dictByte = 3;
// Outlines and bitmaps.
constexpr std::uint64_t line = 8;
constexpr std::uint64_t run = 30;  // of an edge that only rises or only falls
constexpr std::uint64_t crossing = 4;
constexpr std::uint64_t sortMove = 1;
constexpr std::uint64_t recordedPoint = 8;
// Memory.
constexpr std::uint64_t block = 40;
constexpr std::uint64_t blockBytes = 32;  // for one step
}  // namespace fzenCost
