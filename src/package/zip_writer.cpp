/*
 * Writes an archive to a stream that it only appends to. memberCreate() and memberCopy() have
 * begin() vet the name; an opcZipMemberStream then takes the data and its close() returns the
 * entry through complete(), except that memberCopy() puts data already in the wanted form out
 * directly. One member at a time can be open, in open_. finish() builds the directory from the
 * completed entries, and after the first failed put() nothing more goes out.
 */
#include "package/zip_writer.h"

#include <zlib.h>

#include <algorithm>
#include <ctime>

#include "foundation/failure.h"
#include "package/zip_member.h"
#include "package/zip_reader.h"

// With late headers a member's data goes out while it is made: header, data, then a descriptor with
// sizes and CRC. Without, the data waits in the backing store until all three are known, and the
// header is written complete. The archive's stream is never positioned.

namespace {

// Records without throwing, so callers must still return their own failure. Without an active log
// the message is dropped.
void report(const char* location, const char* format, std::string_view name) {
    if (cmnErrorLog* log = cmnErrorLog::active())
        log->addEvent(cmnAboutArchive, cmnInvalid, cmnRecord, location, format, name);
}

// complete() inserts and begin() looks up names in this form, so names that cmnLower() makes equal
// count as duplicates. Both sides must keep using it.
std::string lowered(std::string text) {
    for (char& c : text)
        c = cmnLower(c);
    return text;
}

// The format begins in 1980 and ends in 2107.
void stamp(zipEntry& entry) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    // tm_year counts from 1900, so 2024 gives 124 - 80 = 44. The clamp keeps the year within its 7
    // bits.
    const int year = std::clamp(local.tm_year - 80, 0, 127);
    // The day takes bits 0 to 4, the month 5 to 8 and the year the rest: 5 March 2024 becomes 44
    // << 9 | 3 << 5 | 5 = 0x5865.
    entry.date = static_cast<uint16_t>(year << 9 | (local.tm_mon + 1) << 5 | local.tm_mday);
    // Seconds are halved to fit 5 bits, so odd ones are rounded down: 13:45:30 becomes 13 << 11 |
    // 45 << 5 | 15 = 0x6DAF.
    entry.time = static_cast<uint16_t>(local.tm_hour << 11 | local.tm_min << 5 | local.tm_sec / 2);
}

}  // namespace

// The data of the member that is being written.
class opcZipMemberStream : public cmnStream {
  public:
    opcZipMemberStream(opcZipWriter& archive, zipEntry&& entry)
        : cmnStream(cmnWrite),
          archive_(&archive),
          entry_(std::move(entry)),
          held_(archive.backing_) {
        if (entry_.method == zipDeflated) {
            zipUseFront(codec_);
            // Negative window bits make zlib write raw deflate data without its own header and
            // checksum, as zip members need it.
            if (deflateInit2(&codec_, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -MAX_WBITS, 8,
                             Z_DEFAULT_STRATEGY) != Z_OK)
                throw std::bad_alloc();
        }
    }
    ~opcZipMemberStream() override {
        // A stream dropped without close() still completes its member here. An exception must not
        // leave the destructor, and open_ must not keep pointing to a stream that is gone.
        try {
            close();
        } catch (const std::exception&) {
            archive_->failed_ = true;
            archive_->open_ = nullptr;
        }
        // Comes after close(), which still needs the codec to flush the last output.
        if (entry_.method == zipDeflated)
            deflateEnd(&codec_);
    }

    // The archive goes: what is not closed yet is lost.
    void detach() { archive_ = nullptr; }

    bool write(const void* buffer, uint32_t n, uint32_t* put) override;
    bool close() override;
    bool getSize(uint64_t* size) override {
        *size = position_;
        return true;
    }
    bool peek(void*, uint32_t, uint32_t* got) override {
        *got = 0;
        return fail(cmnErrorAccess);
    }
    bool read(void* buffer, uint32_t n, uint32_t* got) override { return peek(buffer, n, got); }
    int64_t seek(int64_t offset, uint32_t origin) override {
        // Data is only appended, so the current position is also the end, and a zero offset from
        // either just asks where the stream stands.
        if (offset == 0 && origin != cmnFromBegin)
            return tellOwn();
        fail(cmnErrorUnsupported);
        return -1;
    }

  private:
    bool isLate() const { return entry_.flags & zipFlagDescriptor; }
    bool refuseSize();
    bool emit(const void* data, size_t n);
    bool deflateAll(int flush);
    bool end();

    // Descriptors have 32-bit sizes.
    static constexpr uint64_t mostBytes = 0xFFFFFFFE;

    opcZipWriter* archive_;
    zipEntry entry_;
    // Used only without late headers; otherwise emit() puts the data straight into the archive.
    zipBacking::Sink held_;
    z_stream codec_{};
    uint8_t output_[16384];
};

bool opcZipMemberStream::refuseSize() {
    report("opcZipMemberStream::write", "%s: Members of 4 GB can't be written", entry_.name);
    return failHard(cmnErrorUnsupported);
}

bool opcZipMemberStream::emit(const void* data, size_t n) {
    // Checked apart from the limit in write(), since data that doesn't compress grows a little
    // when deflated. Subtracting from the limit avoids an overflow: with 0xFFFFFFF0 bytes counted,
    // 14 more fit and 15 don't.
    if (n > mostBytes - entry_.compressed)
        return refuseSize();
    entry_.compressed += n;
    if (isLate() ? archive_->put(data, n) : held_.append(data, n))
        return true;
    return failHard(cmnErrorIo);
}

bool opcZipMemberStream::deflateAll(int flush) {
    int result;
    do {
        codec_.next_out = output_;
        codec_.avail_out = sizeof output_;
        result = deflate(&codec_, flush);
        if (result == Z_STREAM_ERROR)
            return failHard(cmnErrorIo);
        if (!emit(output_, sizeof output_ - codec_.avail_out))
            return false;
    } while (!codec_.avail_out || (flush == Z_FINISH && result != Z_STREAM_END));
    return true;
}

bool opcZipMemberStream::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!allows(cmnWrite))
        return false;
    if (!archive_)
        return fail(cmnErrorNoLink);
    if (n > mostBytes - position_)
        return refuseSize();
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    // The CRC covers the bytes before compression, whatever the method.
    entry_.crc = static_cast<uint32_t>(crc32(entry_.crc, bytes, n));
    if (entry_.method == zipDeflated) {
        codec_.next_in = const_cast<uint8_t*>(bytes);
        codec_.avail_in = n;
        if (n && !deflateAll(Z_NO_FLUSH))
            return false;
    } else if (!emit(bytes, n)) {
        return false;
    }
    // Advanced only when the bytes were taken, because end() records this position as the
    // uncompressed size.
    position_ += n;
    *put = n;
    return true;
}

bool opcZipMemberStream::end() {
    // Finishing the codec comes first: its last output still adds to the compressed size that the
    // descriptor or header states.
    if (failed() || (entry_.method == zipDeflated && !deflateAll(Z_FINISH)))
        return false;
    entry_.uncompressed = position_;
    if (isLate()) {
        std::string descriptor;
        entry_.writeDataDescriptor(descriptor);
        return archive_->put(descriptor);
    }
    // Until now nothing of this member is in the archive. If the backing store can't deliver the
    // data, the header isn't written either.
    const zipDataRef data = held_.finish();
    std::string header;
    entry_.writeLocalRecord(header);
    return data && archive_->put(header) && archive_->putData(data);
}

bool opcZipMemberStream::close() {
    // Already closed or detached: nothing more is written, and the answer comes from the stream's
    // state.
    if (!archive_)
        return !failed() && atEnd();
    const bool good = end();
    // Only a good member enters the directory and uses up its name.
    if (good)
        archive_->complete(std::move(entry_));
    else if (isLate())
        archive_->failed_ = true;  // half a member is in the archive
    // Cleared after a failure too, or begin() would refuse every later member as if this one were
    // still open.
    archive_->open_ = nullptr;
    archive_ = nullptr;
    cmnStream::close();
    return good || fail(error_ ? error_ : uint32_t{cmnErrorIo});
}

opcZipWriter::opcZipWriter(cmnStream* stream, const opcOptions& options)
    : stream_(cmnRef<cmnStream>::share(stream)),
      options_(options),
      backing_(options.backingMemory, options.backingDistribute),
      position_(static_cast<uint64_t>(std::max<int64_t>(stream->tell(), 0))) {
    if (!(stream->access() & cmnWrite))
        throw cmnException("opcZip::opcZip", "Failed to open archive");
}

opcZipWriter::~opcZipWriter() {
    try {
        finish();
    } catch (const std::exception&) {
        // No directory. Whoever must know has called finish().
    }
}

bool opcZipWriter::put(const void* data, size_t n) {
    // A failure is final: a gap in the output would make all later offsets wrong. position_ moves
    // only by what was written.
    if (failed_ || !stream_->writeAll(data, n)) {
        failed_ = true;
        return false;
    }
    position_ += n;
    return true;
}

bool opcZipWriter::putData(const zipDataRef& data) {
    return data->eachBlock([this](const uint8_t* bytes, size_t n) { return put(bytes, n); });
}

// Checks the name and sets the entry up for a header at this position.
bool opcZipWriter::begin(std::u16string_view name, zipEntry& entry) {
    static constexpr char location[] = "opcZip::memberCreate";
    entry.name = platformNarrow(name);
    const char* fault = nullptr;
    // Members can't be interleaved, since each one's data must directly follow its header.
    if (finished_ || open_)
        fault = "Another archive member is still being written; nm: %s";
    else if (entry.name.empty() || entry.name.size() > 0xFFFF)
        fault = "WideCharString could not be converted; str: %s";
    else if (names_.count(lowered(entry.name)))
        fault = "Duplicate archive members not allowed; nm: %s";
    else if (entry.extra.size() + 32 > 0xFFFF)
        fault = "Extra data of archive member is too long; nm: %s";
    if (fault) {
        report(location, fault, entry.name);
        return false;
    }
    // Version, flags and offset are set anew because memberCopy() passes a source member's entry.
    // Clearing the flags also drops a descriptor flag that no longer applies.
    entry.version = 20;  // readers take the length of a descriptor from it
    entry.flags = 0;
    for (char c : entry.name)
        if (c & 0x80)
            entry.flags = zipFlagUtf8;
    // Stays right for a header that is written only at close(), because an open member keeps
    // others from moving position_.
    entry.headerOffset = position_;
    return !failed_;
}

void opcZipWriter::complete(zipEntry&& entry) {
    // The name must be read before the entry is moved away.
    names_.insert(lowered(entry.name));
    entries_.push_back(std::move(entry));
}

cmnRef<cmnStream> opcZipWriter::memberCreate(std::u16string_view name, bool compress) {
    zipEntry entry;
    stamp(entry);
    return create(name, std::move(entry), compress);
}

cmnRef<cmnStream> opcZipWriter::create(std::u16string_view name, zipEntry&& entry, bool compress) {
    if (!begin(name, entry))
        return {};
    entry.method = compress ? zipDeflated : zipStored;
    // The entry may be a copy with the source's values, while the stream counts up from zero.
    entry.crc = 0;
    entry.compressed = entry.uncompressed = 0;
    std::string header;
    if (options_.lateHeaders) {
        entry.flags |= zipFlagDescriptor;
        entry.writeLocalRecord(header);
    }
    auto stream = cmnMake<opcZipMemberStream>(*this, std::move(entry));
    // Without late headers the header is empty here. When put() fails, detaching keeps the
    // stream's destructor from trying to write the member's end.
    if (!put(header)) {
        stream->detach();
        return {};
    }
    // Not an owner: the caller holds the stream, and close() or finish() clears this pointer.
    open_ = stream.get();
    return stream;
}

bool opcZipWriter::memberCopy(opcZip& source, opcZipMember& member, std::u16string_view name,
                              bool compress) {
    const zipDataRef data = source.memberData(member);
    if (!data)
        return false;
    zipEntry entry = member;
    // Equal values mean that the data is held in the other form: plain but to be compressed, or
    // compressed but to be plain. It then has to go through a member stream; otherwise the bytes
    // are copied as they are.
    if (member.plain == compress) {
        const cmnRef<cmnStream> from = source.memberOpen(member, false);
        const cmnRef<cmnStream> to = create(name, std::move(entry), compress);
        if (!from || !to)
            return false;
        if (!to->copyAll(from.get()))
            to->abort();
        return to->close();
    }
    if (!begin(name, entry))
        return false;
    entry.method = compress ? zipDeflated : zipStored;
    // CRC and uncompressed size carry over, but the compressed size must be that of the data held.
    // A member of 1000 bytes packed into 300 may have been decoded by holdDecoded() and now counts
    // 1000.
    entry.compressed = data->size;
    std::string header;
    entry.writeLocalRecord(header);
    if (!put(header) || !putData(data)) {
        failed_ = true;
        return false;
    }
    complete(std::move(entry));
    return true;
}

bool opcZipWriter::setComment(std::string_view bytes) {
    if (bytes.size() > zipLongestComment)
        return false;
    comment_ = bytes;
    return true;
}

bool opcZipWriter::finish() {
    if (finished_)
        return false;
    if (open_) {
        // Its owner can no longer learn whether all of it arrived.
        failed_ = true;
        std::exchange(open_, nullptr)->detach();
    }
    // Set before writing, so that the destructor's call can't start a second directory.
    finished_ = true;
    const uint64_t start = position_;
    std::string records;
    for (const zipEntry& entry : entries_) {
        entry.writeCentralRecord(records);
        // Written in portions of about 64 KiB to bound the memory for many members. The results
        // can be ignored, as put() remembers a failure and the last call reports it.
        if (records.size() >= size_t{1} << 16) {
            put(records);
            records.clear();
        }
    }
    put(records);
    records.clear();
    // The last records must be out by now, for the directory's size is the distance from start:
    // 5000 to 5300 gives 300.
    zipWriteEnd(records, entries_.size(), start, position_ - start, comment_);
    const bool good = put(records) && stream_->flush();
    stream_.reset();
    return good;
}
