#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "device/imo.h"

// Bytes on their way into the buffers of a module's callback. Each is handed over once.
class JbigOutput {
  public:
    JbigOutput(ImxJBIGOutput callback, uint64_t user) : callback_(callback), user_(user) {}

    void put(uint8_t byte) {
        if (used_ < size_ || renew())
            buffer_[used_++] = byte;
    }
    // Does not wait for the next byte to hand over a buffer that these fill.
    void write(std::span<const uint8_t> bytes);
    // Hands over what the buffer holds, when there is one, and drops it.
    void flush();
    // The next byte asks for a new buffer.
    void dropBuffer();
    // The callback has given no room, time and again. For good: all later bytes are lost.
    bool hasFailed() const { return hasFailed_; }

  private:
    bool renew();

    const ImxJBIGOutput callback_;
    const uint64_t user_;
    uint8_t* buffer_ = nullptr;
    uint32_t size_ = 0;
    uint32_t used_ = 0;
    bool hasFailed_ = false;
};

struct JbigDecision {
    uint32_t context;  // below JbigCoder::kContexts
    uint32_t pixel;    // 0 or 1
};

// The adaptive arithmetic coder of ITU-T T.82. A stripe is begin(), its decisions, end().
class JbigCoder {
  public:
    static constexpr uint32_t kContexts = 1024;

    explicit JbigCoder(JbigOutput& output) : output_(output) { forget(); }

    // Every context is as if nothing had been coded in it.
    void forget();
    void begin();
    // Writes the last bytes of the stripe's data, not the marker behind them.
    void end();

    // Codes decisionAt(0) to decisionAt(count - 1).
    template <uint32_t count, class DecisionAt>
    void codeEach(DecisionAt&& decisionAt) {
        uint32_t interval = interval_;
#pragma GCC unroll 8
        for (uint32_t i = 0; i < count; ++i) {
            const JbigDecision decision = decisionAt(i);
            const Estimate& estimate = estimates_[decision.context];
            interval -= estimate.lessProbableSize;
            if (decision.pixel != estimate.moreProbable || interval < kLeastInterval) [[unlikely]]
                interval = adapt(interval, decision);
        }
        interval_ = interval;
    }
    void code(JbigDecision decision) {
        codeEach<1>([&](uint32_t) { return decision; });
    }
    // The same as `count` times code().
    void codeRun(JbigDecision decision, uint32_t count);

  private:
    static constexpr uint32_t kLeastInterval = 0x8000;

    // What is known of a context.
    struct Estimate {
        uint16_t lessProbableSize;  // Qe
        uint8_t moreProbable;       // the pixel value
        uint8_t state;
    };

    uint32_t adapt(uint32_t interval, JbigDecision decision);
    void byteOut();
    void releasePending(bool carry);
    void putStuffed(uint8_t byte);

    JbigOutput& output_;
    std::array<Estimate, kContexts> estimates_;
    uint32_t interval_ = 0;     // A
    uint32_t base_ = 0;         // C
    uint32_t freeBits_ = 0;     // CT: shifts until the next byte of the base is complete
    uint64_t pendingOnes_ = 0;  // SC: bytes 0xFF behind the pending one
    uint8_t pending_ = 0;       // BUFFER: the last byte that a carry can reach
    bool hasPending_ = false;   // not at the start of a stripe
};
