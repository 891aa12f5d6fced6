/*
 * Reads and writes bytes over files, memory blocks, module resources and other streams, behind one
 * interface whose calls return false or -1 on failure and leave the error in the stream. A failure
 * set by fail leaves the stream usable; failHard puts it into the failed state, in which a file
 * isn't activated again and a shadow does nothing. File and shadow streams carry position_ beside
 * the real position, so that a handle or a shared stream can be put back. Block streams share one
 * reader over data_ and size_, which calls load first. An atomic write gathers in a temporary file
 * and copies at close.
 */
#include "foundation/file_streams.h"

#include <algorithm>
#include <cstring>

#include "platform/resources.h"
#include "platform/user.h"

namespace {
constexpr uint32_t chunk = 32768;
}

// --- files ---

cmnFileStream::cmnFileStream(std::u16string_view path, uint32_t access, uint32_t disposition,
                             const platformUser* user) {
    if (!cmnFileStream::open(path, access, disposition, 0, user))
        throw cmnException("cmnFileStream::cmnFileStream", "Open failed; nm: %ls", path);
}

cmnFileStream::~cmnFileStream() = default;

// The try around the whole body turns an exception thrown while opening into a hard failure, so
// callers have only the result to check.
bool cmnFileStream::open(std::u16string_view path, uint32_t access, uint32_t disposition,
                         uint32_t flags, const platformUser* user) try {
    constexpr uint32_t creations[] = {IMX_FILE_OPEN_EXISTING, IMX_FILE_OPEN_ALWAYS,
                                      IMX_FILE_CREATE_ALWAYS, IMX_FILE_CREATE_NEW};
    // State of an earlier use goes first, so one object can open several files in turn.
    file_.close();
    error_ = 0;
    position_ = 0;
    activations_ = 0;
    clearState(cmnStateFailed | cmnStateEnd);
    setState(cmnStateRandomAccess | cmnStateSeekable);
    access_ = access;
    flags_ = flags;
    user_ = user;
    name_ = path;
    // The mask keeps the index within the four entries: a disposition of 6 picks entry 2,
    // cmnCreateAlways.
    if (!openFile((access & cmnReadWrite) | creations[disposition & 3] | flags))
        return false;
    // A move by 0 asks the handle where it stands, so position_ is right for an appending file: 10
    // if it already holds 10 bytes.
    if (flags & IMX_FILE_APPEND && file_.seek(0, platformSeek::current, position_))
        return failHard(cmnErrorIo);
    return true;
} catch (const std::exception&) {
    return failHard(cmnErrorException);
}

bool cmnFileStream::openFile(uint32_t mode) {
    // Lasts until the function returns, so the file is opened under the user's identity. If taking
    // that identity fails, nothing is opened and its error is the one reported.
    const platformImpersonation asUser(user_);
    systemError_ = asUser.error();
    if (!systemError_)
        systemError_ = ImxFileOpen(name_, mode | IMX_FILE_REGULAR, file_);
    if (systemError_)
        return failHard(cmnErrorIo);
    activations_ = 1;
    return true;
}

// Activations are counted: the first after a rest opens the file again, the others only add one. A
// failed stream isn't reopened.
bool cmnFileStream::activate() {
    if (flags_ & IMX_FILE_TEMPORARY || activations_) {
        ++activations_;
        return true;
    }
    if (failed())
        return false;
    // Without a disposition: nothing is truncated or created again.
    if (!openFile((access_ & cmnReadWrite) | flags_))
        return false;
    uint64_t reached;
    // A fresh handle starts elsewhere, so it is moved to the position_ kept while the stream
    // rested.
    if (file_.seek(static_cast<int64_t>(position_), platformSeek::begin, reached))
        return failHard(cmnErrorIo);
    return true;
}

bool cmnFileStream::deactivate() {
    if (flags_ & IMX_FILE_TEMPORARY)
        return true;
    if (!activations_)
        return false;
    // Only the last holder closes the handle: after one open and one activate the count is 2, so
    // the first deactivate leaves 1 and the file stays open.
    if (--activations_)
        return true;
    systemError_ = file_.close();
    return systemError_ ? fail(cmnErrorIo) : true;
}

bool cmnFileStream::close() {
    cmnStream::close();
    systemError_ = file_.close();
    return systemError_ ? fail(cmnErrorIo) : true;
}

// A missing handle is a soft failure on purpose of the count: a read from a resting stream fails,
// yet activate, which refuses failed streams, can still bring it back.
bool cmnFileStream::ready(uint32_t access) noexcept {
    if (!allows(access))
        return false;
    return file_.isOpen() ? true : fail(cmnErrorIo);
}

bool cmnFileStream::getSize(uint64_t* size) {
    if (!ready(cmnReadWrite))
        return false;
    return file_.size(*size) ? fail(cmnErrorIo) : true;
}

// Reads for real, then moves the handle back by the number of bytes received, not by n, since a
// read may come up short.
bool cmnFileStream::peek(void* buffer, uint32_t n, uint32_t* got) {
    const uint64_t before = position_;
    if (!read(buffer, n, got))
        return false;
    position_ = before;
    uint64_t reached;
    // Goes straight to the handle rather than through seek, which would clear the end state that
    // the read may have set.
    if (*got && file_.seek(-static_cast<int64_t>(*got), platformSeek::current, reached))
        return failHard(cmnErrorIo);
    return true;
}

bool cmnFileStream::read(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!ready(cmnRead))
        return false;
    size_t bytes = 0;
    if (file_.read(buffer, n, bytes))
        return failHard(cmnErrorIo);
    *got = static_cast<uint32_t>(bytes);
    position_ += bytes;
    // A short read isn't the end yet; only a read that asked for something and got nothing sets
    // the state. With n at 0 nothing can be concluded.
    if (!bytes && n)
        setState(cmnStateEnd);
    return true;
}

int64_t cmnFileStream::seek(int64_t offset, uint32_t origin) {
    constexpr platformSeek origins[] = {platformSeek::begin, platformSeek::current,
                                        platformSeek::end};
    uint64_t reached;
    if (!ready(cmnReadWrite))
        return -1;
    // The origin is tested first, because it is the index into the table on the right of the test.
    if (origin > cmnFromEnd || file_.seek(offset, origins[origin], reached))
        return fail(cmnErrorIo), -1;
    clearState(cmnStateEnd);
    if (origin == cmnFromEnd)
        setState(cmnStateEnd);
    position_ = reached;
    return static_cast<int64_t>(reached);
}

bool cmnFileStream::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!ready(cmnWrite))
        return false;
    size_t bytes = 0;
    // The bytes that did get out are counted even when the write fails, so put and position_ stay
    // in step with the handle. A short write without a system error is a hard failure too.
    systemError_ = file_.write(buffer, n, bytes);
    *put = static_cast<uint32_t>(bytes);
    position_ += bytes;
    return systemError_ || bytes != n ? failHard(cmnErrorIo) : true;
}

platformError cmnTempFileCreate(char16_t* path, const char16_t* prefix, platformFile& file) {
    // Someone else may take the name between its choice and the creation, though not for long.
    for (int attempt = 0;; ++attempt) {
        if (const platformError error = cmnTempFileName(path, prefix))
            return error;
        const platformError error = ImxFileOpen(path, IMX_FILE_WRITE | IMX_FILE_CREATE_NEW, file);
        // Only a name already taken leads to another try; success and other errors return at once.
        // Attempts run from 0 to 100, so the 101st clash is returned as the error.
        if (error != ERROR_FILE_EXISTS || attempt == 100)
            return error;
    }
}

cmnFileTempStream::cmnFileTempStream() {
    char16_t path[260] = {};
    systemError_ = cmnTempFileCreate(path, u"lx", file_);
    // The file made for writing only is closed and opened again by open for reading as well. If
    // that fails, the file is deleted here, because the destructor doesn't run for an object whose
    // constructor throws.
    if (!systemError_ && !open(path, cmnReadWrite, cmnOpenExisting, 0, nullptr))
        platformFileDelete(path);
    if (!file_.isOpen())
        throw cmnException("cmnFileTempStream::cmnFileTempStream",
                           "Failed to create temporary file; nm: %ls, err: %d, %hs", path,
                           systemError_, platformReason(systemError_));
}

cmnFileTempStream::~cmnFileTempStream() {
    // The handle is closed before the name is deleted; the base class would close it only after
    // this body. The catch keeps an exception from leaving the destructor.
    file_.close();
    try {
        platformFileDelete(name_);
    } catch (const std::exception&) {
        // The folder of temporary files goes with the process.
    }
}

// --- memory and resources ---

bool cmnStreamBlock::getSize(uint64_t* size) {
    // Must come before size_ is read: a resource has size 0 until it is loaded.
    const bool good = load();
    *size = size_;
    return good;
}

// The subtraction can't wrap, since seek, read and the writes keep position_ at or below size_.
// With 1 byte left and n at 5, got is 1; the end state comes only when nothing is left.
bool cmnStreamBlock::peek(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!allows(cmnRead) || !load())
        return false;
    *got = static_cast<uint32_t>(std::min<uint64_t>(n, size_ - position_));
    if (*got)
        std::memcpy(buffer, data_ + position_, *got);
    if (!*got && n)
        setState(cmnStateEnd);
    return true;
}

bool cmnStreamBlock::read(void* buffer, uint32_t n, uint32_t* got) {
    const bool good = cmnStreamBlock::peek(buffer, n, got);
    // On failure peek leaves got at 0, so the position doesn't move.
    position_ += *got;
    return good;
}

int64_t cmnStreamBlock::seek(int64_t offset, uint32_t origin) {
    if (failed() || !load())
        return -1;
    // Any origin other than begin and current counts from the end. At position 10 of 10, an offset
    // of -11 gives 2^64 - 1, which the comparison refuses.
    const uint64_t base = origin == cmnFromBegin ? 0 : origin == cmnFromCurrent ? position_ : size_;
    // Unsigned, so that a wild offset wraps to something beyond the size.
    const uint64_t target = base + static_cast<uint64_t>(offset);
    // A refused position is a soft failure and position_ stays put, so later seeks still work.
    if (target > size_)
        return fail(cmnErrorRange), -1;
    clearState(cmnStateEnd);
    position_ = target;
    return static_cast<int64_t>(target);
}

cmnStreamMem::cmnStreamMem(const void* data, uint64_t size) noexcept : cmnStreamBlock(cmnRead) {
    // The const is dropped only to fit the shared member; access is cmnRead, and write asks for
    // cmnWrite before it touches the block.
    data_ = static_cast<uint8_t*>(const_cast<void*>(data));
    size_ = size;
    setState(cmnStateRandomAccess | cmnStateSeekable);
}

cmnStreamMem::cmnStreamMem(cmnStream* source) : cmnStreamBlock(cmnRead) {
    // Marks the block as one the destructor must free; a stream over a caller's memory lacks this
    // state and leaves the block alone.
    setState(cmnStateOwnsBlock);
    if (!readWhole(source))
        throw cmnException("cmnStreamMem::cmnStreamMem", "ctor failed");
}

cmnStreamMem::~cmnStreamMem() {
    if (state() & cmnStateOwnsBlock)
        ImxMemFree(data_);
}

// Takes what lies between the source's position and its end. A known size gets one block of the
// exact length: size 3 at position 1 reads 2 bytes.
bool cmnStreamMem::readWhole(cmnStream* source) {
    uint64_t known = 0;
    if (source->getSize(&known) && known) {
        const int64_t at = source->tell();
        if (at > 0 && static_cast<uint64_t>(at) <= known)
            known -= static_cast<uint64_t>(at);
        if (!known)
            return true;
        cmnBlock<uint8_t[]> block(cmnAllocArray<uint8_t>(known));
        if (!block)
            throw std::bad_alloc();
        if (!source->readAll(block.get(), known))
            return false;
        // Ownership moves to data_ only after a complete read, so an earlier return or exception
        // frees the block here.
        data_ = block.release();
        size_ = known;
        return true;
    }
    // Without a usable size, and also for a size of 0, the source is copied piece by piece until
    // it ends.
    cmnStreamMemGrow collected(INT64_MAX);
    if (!collected.copyAll(source, chunk))
        return false;
    // The size is taken first, because take sets it to 0.
    size_ = collected.size();
    data_ = collected.take().release();
    return true;
}

// Writes what fits and still returns true, so callers must look at put: at position 8 of 10, five
// bytes give 2.
bool cmnStreamMem::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!allows(cmnWrite))
        return false;
    *put = static_cast<uint32_t>(std::min<uint64_t>(n, size_ - position_));
    if (*put)
        std::memcpy(data_ + position_, buffer, *put);
    position_ += *put;
    return true;
}

cmnStreamMemGrow::cmnStreamMemGrow(uint64_t limit) noexcept
    : cmnStreamBlock(cmnReadWrite), limit_(limit) {
    setState(cmnStateRandomAccess | cmnStateSeekable);
}

cmnStreamMemGrow::~cmnStreamMemGrow() {
    ImxMemFree(data_);
}

cmnBlock<uint8_t[]> cmnStreamMemGrow::take() noexcept {
    cmnBlock<uint8_t[]> block(data_);
    data_ = nullptr;
    // The capacity goes to 0 with the rest; otherwise the next write would take the null data_ for
    // a block with room.
    size_ = capacity_ = position_ = 0;
    return block;
}

bool cmnStreamMemGrow::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!allows(cmnWrite))
        return false;
    const uint64_t end = position_ + n;
    // Checked before anything is stored, so a write past the limit is refused whole: with a limit
    // of 3 that is full, one more byte makes end 4.
    if (end > limit_)
        return failHard(cmnErrorIo);
    if (end > capacity_) {
        // Doubling keeps many small writes from reallocating each time. A first write of 3 bytes
        // gets 512, or just 3 if that is the limit.
        const uint64_t wanted = std::min(std::max({end, capacity_ * 2, uint64_t{512}}), limit_);
        void* block = ImxMemRealloc(data_, wanted);
        if (!block)
            throw std::bad_alloc();
        data_ = static_cast<uint8_t*>(block);
        capacity_ = wanted;
    }
    if (n)
        std::memcpy(data_ + position_, buffer, n);
    position_ = end;
    // An overwrite inside the content leaves the size alone; only writing past the end raises it.
    size_ = std::max(size_, end);
    *put = n;
    return true;
}

cmnStreamResource::cmnStreamResource(std::u16string_view directory, std::u16string_view name,
                                     std::u16string_view type)
    : cmnStreamBlock(cmnRead),
      directory_(directory.empty() ? std::u16string_view(u".") : directory),
      name_(name),
      type_(type) {
    setState(cmnStateRandomAccess | cmnStateSeekable);
}

// data_ doubles as the mark that the lookup is done. The plain accessors data, size and text don't
// call this, so they show nothing until a getSize, peek, read or seek has.
bool cmnStreamResource::load() {
    if (data_)
        return true;
    std::span<const uint8_t> found;
    if (ImxResourceLoad(type_, name_, found))
        return failHard(cmnErrorIo);
    // The bytes belong to the module: nothing here frees them, and write refuses before using
    // them.
    data_ = const_cast<uint8_t*>(found.data());
    size_ = found.size();
    return true;
}

bool cmnStreamResource::write(const void*, uint32_t, uint32_t* put) {
    *put = 0;
    return fail(cmnErrorUnsupported);
}

// --- streams over a shared or a guarded target ---

cmnStreamAtomicWrite::cmnStreamAtomicWrite(cmnStream* target)
    : cmnStreamLinked(target, cmnWrite), collected_(cmnMake<cmnFileTempStream>()) {
    // position_ counts in the target's coordinates, start_ plus the place in the collected file. A
    // target that can't tell its position counts as 0.
    if (target)
        start_ = static_cast<uint64_t>(std::max<int64_t>(target->tell(), 0));
    position_ = start_;
}

// A failure in this implicit close goes unreported, so a caller who needs the outcome has to call
// close first.
cmnStreamAtomicWrite::~cmnStreamAtomicWrite() {
    try {
        cmnStreamAtomicWrite::close();
    } catch (const std::exception&) {
    }
}

bool cmnStreamAtomicWrite::close() {
    // An empty collected_ marks a stream already closed; a second close copies nothing and repeats
    // the verdict.
    if (!collected_)
        return !failed();
    bool good = !failed();
    if (good && !link_)
        good = fail(cmnErrorNoLink);
    // Writing left the collected file at its last position, and the copy starts where its source
    // stands.
    if (good && collected_->seek(0, cmnFromBegin) < 0)
        good = failAs(*collected_);
    // The target isn't moved first, so the data go where it stands now. On failure its own error
    // has precedence over that of the collected file.
    if (good && !link_->copyAll(collected_.get(), chunk))
        good = failAs(link_->error() ? *link_ : *collected_);
    // Dropped on success and failure alike, which deletes the temporary file.
    collected_.reset();
    cmnStream::close();
    return good;
}

bool cmnStreamAtomicWrite::peek(void*, uint32_t, uint32_t* got) {
    *got = 0;
    return fail(cmnErrorUnsupported);
}

bool cmnStreamAtomicWrite::read(void*, uint32_t, uint32_t* got) {
    *got = 0;
    return fail(cmnErrorUnsupported);
}

// With start_ at 5 and 4 bytes written, position_ is 9; an offset of -3 from there becomes 6, or 1
// in the collected file, and 6 is returned. From the end the base is 4 + 5.
int64_t cmnStreamAtomicWrite::seek(int64_t offset, uint32_t origin) {
    if (failed())
        return -1;
    if (!link_ || !collected_)
        return fail(cmnErrorRange), -1;
    // Everything in the target's coordinates first, then in those of the collected data.
    if (origin == cmnFromCurrent)
        offset += static_cast<int64_t>(position_);
    if (origin == cmnFromEnd) {
        uint64_t size;
        if (!collected_->getSize(&size))
            return failAs(*collected_), -1;
        offset += static_cast<int64_t>(size + start_);
    }
    const int64_t reached = collected_->seek(offset - static_cast<int64_t>(start_), cmnFromBegin);
    if (reached < 0)
        return failAs(*collected_), -1;
    position_ = static_cast<uint64_t>(reached) + start_;
    return static_cast<int64_t>(position_);
}

bool cmnStreamAtomicWrite::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!allows(cmnWrite))
        return false;
    if (!collected_)
        return fail(cmnErrorNoLink);
    const bool good = collected_->write(buffer, n, put);
    // Asked of the collected file rather than added up, so it is right after a partial write too.
    position_ = start_ + static_cast<uint64_t>(collected_->tell());
    return good || failAs(*collected_);
}

// The shared stream must not be null, as its access mode is read at once.
cmnStreamShadow::cmnStreamShadow(cmnStream* shared) : cmnStreamLinked(shared, shared->access()) {
    position_ = static_cast<uint64_t>(std::max<int64_t>(shared->tell(), 0));
}

// Another shadow may have moved the shared stream since the last call, so each operation that
// depends on the position first puts it back to this shadow's own.
bool cmnStreamShadow::place() {
    if (failed())
        return false;
    if (!link_)
        return fail(cmnErrorNoLink);
    const int64_t here = static_cast<int64_t>(position_);
    return link_->seek(here, cmnFromBegin) == here || failAs(*link_);
}

bool cmnStreamShadow::getSize(uint64_t* size) {
    if (!link_)
        return fail(cmnErrorNoLink);
    return link_->getSize(size) || failAs(*link_);
}

bool cmnStreamShadow::peek(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    return place() && (link_->peek(buffer, n, got) || failAs(*link_));
}

bool cmnStreamShadow::read(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!place())
        return false;
    const bool good = link_->read(buffer, n, got);
    // Advances by what arrived even if the read failed, since got is 0 or the true count.
    position_ += *got;
    if (good && !*got && n)
        setState(cmnStateEnd);
    return good || failAs(*link_);
}

int64_t cmnStreamShadow::seek(int64_t offset, uint32_t origin) {
    // Needed even for a seek: an offset from the current position must count from this shadow's
    // place, not from where another left the stream.
    if (!place())
        return -1;
    const int64_t reached = link_->seek(offset, origin);
    if (reached < 0)
        return failAs(*link_), -1;
    clearState(cmnStateEnd);
    position_ = static_cast<uint64_t>(reached);
    return reached;
}

bool cmnStreamShadow::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!place())
        return false;
    const bool good = link_->write(buffer, n, put);
    position_ += *put;
    return good || failAs(*link_);
}
