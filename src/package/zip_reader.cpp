#include "package/zip_reader.h"

#include <algorithm>
#include <vector>

#include "foundation/failure.h"
#include "package/archive_parts.h"
#include "package/zip_member.h"

// An archive ends with its directory and, behind that, the end record, which says where the
// directory is. The end record's own comment may hold anything, so the record is searched from the
// end backwards and must end exactly where the stream does. Values that don't fit its fields stand
// in a Zip64 end record, to which a locator right before the end record leads.

struct opcZip::Directory {
    uint64_t offset;
    uint64_t entries;
};

namespace {

[[noreturn]] void refuse(const char* what) {
    throw cmnException("opcZip::centralDirLoad", what);
}

template <class... Args>
void require(bool good, const char* format, const Args&... args) {
    if (!good)
        throw cmnException("opcZip::centralDirLoad", format, args...);
}

uint32_t bucketsFor(uint64_t entries) {
    uint32_t buckets = 1024;
    while (buckets < entries && buckets < 1u << 20)
        buckets *= 2;
    return buckets;
}

}  // namespace

opcZip::opcZip(cmnStream* stream, const opcOptions& options)
    : stream_(cmnRef<cmnStream>::share(stream)),
      options_(options),
      backing_(options.backingMemory, options.backingDistribute) {
    if (!(stream->access() & cmnRead))
        throw cmnException("opcZip::opcZip", "Failed to open archive");
    if (stream->state() & cmnStateRandomAccess) {
        openDirectory();
    } else {
        members_ = std::make_unique<Table>(16384, "cmnHash<class opcZipMember,char *>::cmnHash");
        arriving_.emplace(stream, static_cast<uint64_t>(std::max<int64_t>(stream->tell(), 0)));
    }
}

opcZip::~opcZip() = default;

void opcZip::openDirectory() {
    try {
        const int64_t size = stream_->seek(0, cmnFromEnd);
        require(size >= static_cast<int64_t>(zipEndSize), "Archive is too short; sz: %d", size);
        const Directory directory = centralDirLocate(static_cast<uint64_t>(size));
        require(directory.offset < static_cast<uint64_t>(size), "Directory outside the archive");
        members_ = std::make_unique<Table>(bucketsFor(directory.entries),
                                           "cmnHash<class opcZipMember,char *>::cmnHash");
        require(stream_->seek(static_cast<int64_t>(directory.offset), cmnFromBegin) ==
                    static_cast<int64_t>(directory.offset),
                "Failed to seek to the directory");
        zipInput input(stream_.get(), directory.offset);
        centralDirLoad(*members_, input, directory.offset);
        checkOverlaps(directory.offset);
        dataEnd_ = directory.offset;
        complete_ = true;
    } catch (const std::exception&) {
        cmnErrorLog::Add(13, 1, cmnRecord, "opcZip::open",
                         "Failed to load central directory from archive stream");
        throw cmnException("opcZip::opcZip", "Failed to open archive");
    }
}

opcZip::Directory opcZip::centralDirLocate(uint64_t archiveSize) {
    const size_t tail = std::min<uint64_t>(archiveSize, zipEndSize + zipLongestComment);
    const auto start = static_cast<int64_t>(archiveSize - tail);
    std::vector<uint8_t> bytes(tail);
    require(stream_->seek(start, cmnFromBegin) == start && stream_->readAll(bytes.data(), tail),
            "Failed to read the archive's end; err: %d", stream_->error());

    const uint8_t* end = nullptr;
    for (size_t at = tail - zipEndSize + 1; at-- > 0 && !end;)
        if (zipGet32(&bytes[at]) == zipEnd && at + zipEndSize + zipGet16(&bytes[at + 20]) == tail)
            end = &bytes[at];
    if (!end)
        refuse("No directory end record");
    Directory directory{zipGet32(end + 16), zipGet16(end + 10)};
    if (directory.offset != 0xFFFFFFFF && directory.entries != 0xFFFF)
        return directory;

    // The comment may leave the locator outside what was read.
    const uint64_t endAt = archiveSize - tail + static_cast<uint64_t>(end - bytes.data());
    uint8_t record[zipEnd64Size];
    auto readAt = [&](uint64_t at, size_t n) {
        return at <= archiveSize && n <= archiveSize - at &&
               stream_->seek(static_cast<int64_t>(at), cmnFromBegin) == static_cast<int64_t>(at) &&
               stream_->readAll(record, n);
    };
    if (endAt < zipLocator64Size || !readAt(endAt - zipLocator64Size, zipLocator64Size) ||
        zipGet32(record) != zipLocator64) {
        // Just as many entries as the field can hold, in an archive without Zip64.
        require(directory.offset != 0xFFFFFFFF, "No Zip64 end locator");
        return directory;
    }
    require(readAt(zipGet64(record + 8), zipEnd64Size), "Could not read Zip64End; err: %u",
            stream_->error());
    require(zipGet32(record) == zipEnd64, "Signature mismatch on Zip64End; sig: 0x%08X",
            zipGet32(record));
    directory.entries = zipGet64(record + 32);
    if (directory.offset == 0xFFFFFFFF)
        directory.offset = zipGet64(record + 48);
    return directory;
}

// Reads the directory's headers into the table, and the records behind them, which must agree with
// what was found.
void opcZip::centralDirLoad(Table& table, zipInput& input, uint64_t directoryOffset) {
    auto next = [&input](size_t n) {
        if (!input.need(n))
            throw cmnException("opcZip::centralDirLoad",
                               "Failed to peek archive record signature; offset: %u, err: %d",
                               input.position(), input.error());
        return zipGet32(input.data());
    };

    while (next(4) == zipCentralHeader) {
        next(zipCentralSize);
        const size_t length = zipCentralLength(input.data());
        next(length);
        auto member = std::make_unique<opcZipMember>();
        const zipFault fault = zipReadCentral(input.data(), member->entry);
        require(fault == zipFault::None, "Unsupported or malformed directory entry; nm: %s",
                member->entry.name);
        require(!table.find(member->entry.name), "Duplicate archive members not allowed; nm: %s",
                member->entry.name);
        table.add(member.release());
        input.consume(length);
    }
    if (next(4) == zipDirectorySignature) {
        next(6);
        const size_t length = 6 + size_t{zipGet16(input.data() + 4)};
        next(length);
        input.consume(length);
    }

    bool zip64 = false;
    if (next(4) == zipEnd64) {
        zip64 = true;
        next(zipEnd64Size);
        const uint8_t* end = input.data();
        const uint64_t count = zipGet64(end + 32), offset = zipGet64(end + 48);
        require(count == table.count(), "Mismatch between 64b end record count(%u) and actual(%u)",
                count, table.count());
        require(offset == directoryOffset,
                "Mismatch between 64b end record directory offset(%u) and actual(%u)", offset,
                directoryOffset);
        // Extensible data may follow the known fields.
        const uint64_t size = zipGet64(end + 4);
        require(size >= zipEnd64Size - 12 && size <= zipInput::capacity,
                "Failed to seek past 64b end record; offset: %u, err: %d", input.position(), 0);
        next(12 + size);
        input.consume(12 + size);
        const uint32_t signature = next(zipLocator64Size);
        require(signature == zipLocator64,
                "Expected record encountered looking for 64b end location; sig: 0x%08X, offset: %u",
                signature, input.position());
        input.consume(zipLocator64Size);
    }

    const uint32_t signature = next(4);
    require(signature == zipEnd,
            "Unexpected record while looking for directory end; sig: 0x%08X, offset: %u", signature,
            input.position());
    next(zipEndSize);
    const uint32_t count = zipGet16(input.data() + 10), offset = zipGet32(input.data() + 16);
    require(zip64 || count == table.count(), "Mismatch between end record count(%u) and actual(%u)",
            count, table.count());
    require(zip64 || offset == directoryOffset,
            "Mismatch between end record directory offset(%u) and actual(%u)", offset,
            directoryOffset);
}

// Members that share data make a small archive into an endless one.
void opcZip::checkOverlaps(uint64_t directoryOffset) const {
    struct Extent {
        uint64_t start, size;
    };
    std::vector<Extent> extents;
    extents.reserve(members_->count());
    members_->forEach([&extents](const opcZipMember& member) {
        const zipEntry& entry = member.entry;
        extents.push_back({entry.headerOffset, entry.compressed});
    });
    std::sort(extents.begin(), extents.end(),
              [](const Extent& a, const Extent& b) { return a.start < b.start; });
    for (size_t i = 0; i < extents.size(); ++i) {
        const auto [start, size] = extents[i];
        const uint64_t limit = i + 1 < extents.size() ? extents[i + 1].start : directoryOffset;
        require(
            start <= limit && limit - start >= zipLocalSize && size <= limit - start - zipLocalSize,
            "Members overlap; offset: %u", start);
    }
}

opcZipMember* opcZip::memberFind(Names names, uint32_t& index, uint32_t limit) {
    opcZipMember* member = findRecord(names, index, limit);
    return member && !member->discarded ? member : nullptr;
}

opcZipMember* opcZip::findRecord(Names names, uint32_t& index, uint32_t limit) {
    std::vector<std::string> wanted;
    wanted.reserve(names.size());
    for (std::u16string_view name : names)
        wanted.push_back(platformNarrow(name));

    for (index = 0; index < wanted.size(); ++index)
        if (opcZipMember* member = members_->find(wanted[index]))
            return member;
    for (; limit && !complete_; limit -= limit != UINT32_MAX) {
        opcZipMember* member = walk();
        if (!member)
            break;
        for (index = 0; index < wanted.size(); ++index)
            if (member->matches(wanted[index]))
                return member;
    }
    return nullptr;
}

zipDataRef opcZip::memberData(opcZipMember& member) {
    if (member.data || member.discarded)
        return member.data;
    // Known from the directory only: the header before the data has a length of its own.
    const zipEntry& entry = member.entry;
    const auto at = static_cast<int64_t>(entry.headerOffset);
    uint8_t header[zipLocalSize];
    const bool good = stream_->seek(at, cmnFromBegin) == at &&
                      stream_->readAll(header, zipLocalSize) && zipGet32(header) == zipLocalHeader;
    const uint64_t start = entry.headerOffset + (good ? zipLocalLength(header) : 0);
    if (!good || start > dataEnd_ || entry.compressed > dataEnd_ - start) {
        cmnErrorLog::Add(13, 1, cmnRecordAndThrow, "opcZipMember::readLocalRecord",
                         "Archive local header signature invalid; nm: %s, sig: 0x%08X", entry.name,
                         good ? zipGet32(header) : 0);
    }
    member.data = zipRange(stream_.get(), start, entry.compressed);
    member.plain = entry.method == zipStored;
    return member.data;
}

cmnRef<cmnStream> opcZip::memberOpen(opcZipMember& member, bool random) {
    if (!memberData(member))
        return {};
    // What is larger is decoded again whenever its reader goes back.
    constexpr uint64_t mostDecoded = uint64_t{1} << 30;
    if (random && !member.plain && member.entry.uncompressed <= mostDecoded)
        holdDecoded(member);
    const zipEntry& entry = member.entry;
    if (!member.plain)
        return cmnMake<opcZipStreamDeflate>(member.data, entry.uncompressed, entry.name);
    if (member.data->size != entry.uncompressed)
        cmnErrorLog::Add(13, 1, cmnRecordAndThrow, "opcZip::memberOpen",
                         "Could not open member stream; nm: %s", entry.name);
    return cmnMake<opcZipStreamStored>(member.data, entry.name);
}

bool opcZip::memberDiscard(Names names, uint32_t& index) {
    opcZipMember* member = findRecord(names, index, opcNoLimit);
    if (!member)
        return false;
    member->data.reset();
    member->discarded = true;
    return true;
}
