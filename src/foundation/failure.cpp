/*
 * Builds exception texts and keeps a job's events. An exception formats its text once into a
 * counted block that its copies share. An event is formatted on the stack, handed to keep() and
 * then, on demand, thrown as an exception. The log stores the first events in order and later ones
 * in a ring behind them, of which the listener hears nothing until tellNewest() reports the
 * failure. The active log is a pointer per thread, which a log clears when it is destroyed.
 */
#include "foundation/failure.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>

#include "foundation/progress.h"
#include "foundation/text.h"

// The text of an exception and of its copies, in one block.
struct cmnException::Shared {
    std::atomic<uint32_t> holders;
    // Offset of the message in the text, behind the location and ": "; 14 for "opcZip::open".
    uint32_t messageAt;
    char text[1];
};

void cmnException::build(std::string_view format, cmnFormatArgs args) noexcept {
    // The first pass only measures; the second, below, writes into a block of the right size.
    ptrdiff_t length = cmnFormatV(static_cast<char*>(nullptr), 0, format, args);
    // Made before `format` is replaced, since it has to hold the original text.
    const cmnFormatArg unformatted(format);
    if (length < 0) {
        // The bare format still says more than nothing.
        format = "%s";
        args = {&unformatted, 1};
        length = cmnFormatV(static_cast<char*>(nullptr), 0, format, args);
    }
    const size_t prefix = std::strlen(location_) + 2;
    // The one element of text[] within sizeof(Shared) pays for the terminating null.
    void* block = ImxMemAlloc(sizeof(Shared) + prefix + length);
    if (!block)
        return;
    shared_ = new (block) Shared{{1}, static_cast<uint32_t>(prefix), {}};
    std::memcpy(shared_->text, location_, prefix - 2);
    std::memcpy(shared_->text + prefix - 2, ": ", 2);
    cmnFormatV(shared_->text + prefix, length + 1, format, args);
}

cmnException::cmnException(const cmnException& other) noexcept
    : std::exception(other),
      location_(other.location_),
      shared_(other.shared_),
      recorded_(other.recorded_) {
    if (shared_)
        shared_->holders.fetch_add(1, std::memory_order_relaxed);
}

cmnException& cmnException::operator=(const cmnException& other) noexcept {
    // The copy takes its share first and, after the swap, gives up the old one in its destructor.
    // Assigning an exception to itself therefore works, too.
    cmnException copy(other);
    std::swap(location_, copy.location_);
    std::swap(shared_, copy.shared_);
    recorded_ = copy.recorded_;
    return *this;
}

cmnException::~cmnException() {
    // fetch_sub returns the count before the subtraction, so 1 means that this was the last
    // holder.
    if (shared_ && shared_->holders.fetch_sub(1, std::memory_order_acq_rel) == 1)
        ImxMemFree(shared_);
}

const char* cmnException::what() const noexcept {
    return shared_ ? shared_->text : location_;
}

const char* cmnException::message() const noexcept {
    return shared_ ? shared_->text + shared_->messageAt : "";
}

namespace {
// One variable of this kind has the system make those of the whole module along with each thread.
// Else they would be allocated at their first use, which ends the process when there is no memory.
[[gnu::tls_model("initial-exec")]] thread_local cmnErrorLog* activeLog = nullptr;
}  // namespace

cmnErrorLog::cmnErrorLog(uint32_t capacity, ImxLog* trace) noexcept
    : capacity_(capacity), trace_(trace) {}

cmnErrorLog::~cmnErrorLog() {
    // keep() constructs every slot at once, used or not, so the same number is destroyed here.
    if (events_)
        std::destroy_n(events_.get(), capacity_ + newestKept);
    if (activeLog == this)
        activeLog = nullptr;
}

cmnErrorLog* cmnErrorLog::active() noexcept {
    return activeLog;
}
void cmnErrorLog::activate() noexcept {
    activeLog = this;
}
void cmnErrorLog::setActive(cmnErrorLog* log) noexcept {
    activeLog = log;
}

void cmnErrorLog::setListener(Listener listener, void* context) noexcept {
    listener_ = listener;
    context_ = context;
}

void cmnErrorLog::addActiveV(cmnEventCategory category, cmnEventCode code, uint32_t action,
                             const char* location, std::string_view format, cmnFormatArgs args) {
    if (!activeLog)
        throw cmnException("cmnErrorLog::Add", "No active log to add event to");
    activeLog->addEventV(category, code, action, location, format, args);
}

void cmnErrorLog::addEventV(cmnEventCategory category, cmnEventCode code, uint32_t action,
                            const char* location, std::string_view format, cmnFormatArgs args) {
    char text[2048];
    const ptrdiff_t length = cmnFormatV(text, sizeof text, format, args);
    // A text that doesn't fit with its null is replaced as a whole, not cut.
    if (length < 0 || static_cast<size_t>(length) >= sizeof text)
        std::strcpy(text, "Generic Exception (Invalid Error Format)");
    keep(category, code, location, text);
    // The finished text goes in as an argument: a "%" in it must not be formatted again.
    if (action == cmnRecordAndThrow)
        throw cmnException(location, "%s", text).recorded();
}

void cmnErrorLog::keep(cmnEventCategory category, cmnEventCode code, const char* location,
                       const char* text) noexcept {
    // Only the record is skipped; addEventV still throws when it was asked to.
    if (job_ && job_->cancelled())
        return;
    if (!events_) {
        events_.reset(cmnAllocArray<Event>(capacity_ + newestKept));
        if (events_)
            std::uninitialized_value_construct_n(events_.get(), capacity_ + newestKept);
    }
    const bool late = count_ >= capacity_;
    cmnBlock<char[]> copy(events_ ? cmnStrDup(text) : nullptr);
    // After a failure the ring belongs to the events already told, so later ones go to the
    // listener alone and overwrite nothing.
    if (copy && !(late && failed_)) {
        Event& kept = events_[late ? capacity_ + late_++ % newestKept : count_++];
        kept = {location, category, code, std::move(copy)};
        if (late)
            return;
    }
    if (listener_)
        listener_(context_, category, code, text);
}

void cmnErrorLog::tellNewest() noexcept {
    failed_ = true;
    if (!late_)
        return;
    Event* const newest = &events_[capacity_];
    const uint32_t n = std::min(late_, newestKept);
    // Once the ring has wrapped, its oldest event is at late_ % 8. With 28 late events that is
    // slot 4, which moves to the front; with fewer than 8 the order is right already and the shift
    // is 0.
    std::rotate(newest, newest + late_ % n, newest + n);
    late_ = 0;
    // Events come late only when the first capacity_ slots are full, so the ring follows on
    // directly and a higher count is enough to make it visible to operator[] and end().
    count_ += n;
    if (listener_)
        std::for_each_n(newest, n, [this](const Event& event) {
            listener_(context_, event.category, event.code, event.text.get());
        });
}
