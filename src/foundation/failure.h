#pragma once

#include <cstdint>
#include <exception>
#include <string_view>

#include "foundation/format.h"
#include "foundation/memory.h"

class cmnProgress;
struct ImxLog;

// The one exception of the class layers. Its text is the location, ": " and the message.
// `location` names the failing method and is a string literal (it is kept, not copied). It knows
// whether the log has its event, so that whoever ends on it can see to that (attempt.h).
// Constructing, copying and what() never throw; without memory what() is the bare location.
class cmnException : public std::exception {
  public:
    template <class... Args>
    explicit cmnException(const char* location, std::string_view format,
                          const Args&... args) noexcept
        : location_(location) {
        const cmnFormatArg list[] = {cmnFormatArg(args)..., cmnFormatArg(nullptr)};
        build(format, cmnFormatArgs{list, sizeof...(args)});
    }
    cmnException(const cmnException& other) noexcept;
    cmnException& operator=(const cmnException& other) noexcept;
    ~cmnException() override;

    const char* what() const noexcept override;
    const char* location() const noexcept { return location_; }
    // The text without the location.
    const char* message() const noexcept;

    bool isRecorded() const noexcept { return recorded_; }
    // For a throw behind an event that tells the same.
    cmnException& recorded() noexcept {
        recorded_ = true;
        return *this;
    }

  private:
    struct Shared;  // the text, shared by the copies
    void build(std::string_view format, cmnFormatArgs args) noexcept;

    const char* location_;
    Shared* shared_ = nullptr;
    bool recorded_ = false;
};

// What an event is about. The numbers reach the host.
enum cmnEventCategory : uint32_t {
    cmnAboutParts = 0,  // parts of the package, their relationships and tickets
    cmnAboutLayout = 1,
    cmnAboutMarkup = 2,   // what is written wrongly
    cmnAboutStreams = 3,  // data read and written, also by the device
    cmnAboutMemory = 4,
    cmnAboutContent = 5,  // what is written rightly and cannot be, or not be printed
    cmnAboutJob = 6,
    cmnAboutImages = 7,
    cmnAboutColors = 8,
    cmnAboutFonts = 9,
    cmnAboutGlyphs = 10,
    cmnAboutXml = 11,
    cmnAboutCompatibility = 12,  // markup that is only for some readers
    cmnAboutArchive = 13,
    cmnAboutSignatures = 14,
};

// What has happened.
enum cmnEventCode : uint32_t {
    cmnInvalid = 1,
    cmnNotFound = 2,
    cmnDuplicate = 3,
    cmnNotSupported = 4,
    cmnNoMemory = 5,
    cmnFailed = 6,  // for another reason, which the text tells
    cmnNotOpened = 7,
    cmnCancelled = 8,
    cmnNotTransferred = 9,  // not read, or not written
};

// What Add does besides recording the event.
enum cmnErrorAction : uint32_t {
    cmnRecord = 1,
    cmnRecordAndThrow = 2,
};

// What a job reports: the first events, up to the capacity, and when it fails the newest ones, too,
// since they tell why. One log at a time is active on a thread and only that thread uses it.
// Storing events never throws: without memory the listener alone hears of an event.
class cmnErrorLog {
  public:
    struct Event {
        const char* location;  // a string literal
        cmnEventCategory category;
        cmnEventCode code;
        cmnBlock<char[]> text;  // UTF-8
    };
    // Called for each event that is kept, at the moment when that is clear; must not throw.
    using Listener = void (*)(void* context, uint32_t category, uint32_t code, const char* text);

    explicit cmnErrorLog(uint32_t capacity = 16, ImxLog* trace = nullptr) noexcept;
    ~cmnErrorLog();  // the thread's active log is none afterwards, when it was this one
    cmnErrorLog(const cmnErrorLog&) = delete;
    cmnErrorLog& operator=(const cmnErrorLog&) = delete;

    // The job has failed: the newest events that found no room are told and kept, after all.
    void tellNewest() noexcept;

    // The calling thread's active log, or null.
    static cmnErrorLog* active() noexcept;
    // Makes this the calling thread's active log.
    void activate() noexcept;
    static void setActive(cmnErrorLog* log) noexcept;

    void setListener(Listener listener, void* context) noexcept;
    // Once the job is cancelled, its steps fail for that alone, and no event is kept any more.
    void endWith(const cmnProgress& job) noexcept { job_ = &job; }
    ImxLog* trace() const noexcept { return trace_; }

    uint32_t count() const noexcept { return count_; }
    bool empty() const noexcept { return count_ == 0; }
    const Event& operator[](uint32_t i) const noexcept { return events_[i]; }
    const Event* begin() const noexcept { return events_.get(); }
    const Event* end() const noexcept { return events_.get() + count_; }

    // Adds an event to the active log. With cmnRecordAndThrow it then throws a cmnException of the
    // same location and text, whether or not the event was kept. Without an active log it throws.
    template <class... Args>
    static void Add(cmnEventCategory category, cmnEventCode code, uint32_t action,
                    const char* location, std::string_view format, const Args&... args) {
        const cmnFormatArg list[] = {cmnFormatArg(args)..., cmnFormatArg(nullptr)};
        addActiveV(category, code, action, location, format, cmnFormatArgs{list, sizeof...(args)});
    }
    template <class... Args>
    void addEvent(cmnEventCategory category, cmnEventCode code, uint32_t action,
                  const char* location, std::string_view format, const Args&... args) {
        const cmnFormatArg list[] = {cmnFormatArg(args)..., cmnFormatArg(nullptr)};
        addEventV(category, code, action, location, format, cmnFormatArgs{list, sizeof...(args)});
    }
    void addEventV(cmnEventCategory category, cmnEventCode code, uint32_t action,
                   const char* location, std::string_view format, cmnFormatArgs args);

  private:
    static void addActiveV(cmnEventCategory category, cmnEventCode code, uint32_t action,
                           const char* location, std::string_view format, cmnFormatArgs args);
    void keep(cmnEventCategory category, cmnEventCode code, const char* location,
              const char* text) noexcept;

    static constexpr uint32_t newestKept = 8;

    // Room for capacity_ events, then for the newest of those that came too late, as a ring. Made
    // with the first event.
    cmnBlock<Event[]> events_;
    uint32_t count_ = 0;
    uint32_t late_ = 0;
    bool failed_ = false;
    uint32_t capacity_;
    ImxLog* trace_;
    Listener listener_ = nullptr;
    void* context_ = nullptr;
    const cmnProgress* job_ = nullptr;
};
