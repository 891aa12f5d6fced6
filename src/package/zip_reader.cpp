#include "package/zip_reader.h"

#include <algorithm>
#include <span>
#include <vector>

#include "foundation/attempt.h"
#include "package/archive_parts.h"

// An archive ends with its directory and, behind that, the end record, which says where the
// directory is. A comment may follow, so the record is searched from the end backwards and must end
// exactly where the stream does. Values that don't fit its fields stand in a Zip64 end record, to
// which a locator right before the end record leads.
//
// Others look for these records in ways of their own, and a file could show them another archive
// than the one that is printed. Against the usual ways,
// - the end record says what was read, or all ones where the Zip64 record says it;
// - from the directory to the end of the file no further record of a directory or its end begins,
//   but in fixed fields, which may hold any number (search);
// - ahead of the end record, the file's last 64 KB hold no Zip64 locator of the first disk but the
//   archive's own, and no end record that seems to end the file; none at all where an archive with
//   Zip64 doesn't end it (searchTail).

struct opcZip::Directory {
    uint64_t offset;
    uint64_t entries;
};

namespace {

template <class... Args>
void require(bool good, const char* format, const Args&... args) {
    if (!good)
        throw cmnException("opcZip::centralDirLoad", format, args...);
}

// The next `n` bytes of the directory, which `failure` is about; it is given offset and error.
const uint8_t* peek(zipInput& input, size_t n, const char* failure) {
    const bool there = input.need(n, zipInput::step);
    require(there, failure, input.position(), input.error());
    return input.data();
}

constexpr char noRecord[] = "Failed to peek archive record signature; offset: %lu, err: %d";

// The window's bytes from `begin` to `end` must hold no record of a directory or its end.
void search(const zipInput& input, size_t begin, size_t end) {
    for (size_t at = begin; at + 4 <= end; ++at) {
        const uint32_t signature = zipGet32(input.data() + at);
        require(signature != zipCentralHeader && signature != zipEnd64 &&
                    signature != zipLocator64 && signature != zipEnd,
                "Further record in the directory or behind it; offset: %lu", input.position() + at);
    }
}

// Reads on from the archive's end record to the end of the file.
void searchBehind(zipInput& input) {
    input.consume(1);
    while (input.need(zipLocator64Size, zipInput::step)) {
        const size_t places = input.available() - (zipLocator64Size - 1);
        search(input, 0, places + 3);
        input.consume(places);
    }
    require(!input.error(), "Failed to read what is behind the archive; err: %u", input.error());
}

// Looks at the file's last 64 KB up to the archive's end record, which begins at `end`. The input
// has read the file to its end.
void searchTail(const zipInput& input, uint64_t end, bool zip64) {
    const std::span<const uint8_t> tail = input.tail();
    const uint64_t fileSize = input.position() + input.available();
    const size_t own = tail.size() - std::min<uint64_t>(fileSize - end, tail.size());
    const auto endsFile = [tail](size_t at) {
        return tail.size() - at == zipEndSize + zipGet16(&tail[at + 20]);
    };
    // For some, an end record that doesn't end the file must stand right behind its directory.
    const bool passedOver = zip64 && !endsFile(own);
    for (size_t at = 0; at < own; ++at) {
        const uint8_t* record = &tail[at];
        const uint32_t signature = zipGet32(record), disk = zipGet32(record + 4);
        // Right before the end record, a locator counts whatever its disk is, and so does a further
        // end record.
        const size_t ahead = own - at;
        if (signature == zipLocator64 && (disk == 0 || ahead <= zipLocator64Size))
            require(zip64 && ahead == zipLocator64Size, "Further Zip64 end locator");
        // By an end record, so much stands before it.
        const uint64_t needed = uint64_t{zipGet32(record + 12)} + zipGet32(record + 16);
        if (signature == zipEnd)
            require(!endsFile(at) && !(passedOver && needed < fileSize) && ahead > zipLocator64Size,
                    "Further end record");
    }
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
      backing_(options.backingMemory, options.backingDistribute),
      inflatedAgain_(std::make_shared<uint64_t>(options.inflatedAgain)) {
    if (!(stream->access() & cmnRead))
        throw cmnException("opcZip::opcZip", "Failed to open archive");
    if (stream->state() & cmnStateRandomAccess) {
        openDirectory();
    } else {
        members_ = std::make_unique<Table>(16384);
        arriving_.emplace(stream, static_cast<uint64_t>(std::max<int64_t>(stream->tell(), 0)));
    }
}

opcZip::~opcZip() = default;

void opcZip::openDirectory() {
    try {
        const int64_t size = stream_->seek(0, cmnFromEnd);
        require(size >= static_cast<int64_t>(zipEndSize), "Archive is too short; sz: %d", size);
        const auto [directory, entries] = centralDirLocate(static_cast<uint64_t>(size));
        require(directory < static_cast<uint64_t>(size), "Directory outside the archive");
        members_ = std::make_unique<Table>(bucketsFor(entries));
        // The file's last 64 KB may begin ahead of the directory.
        const uint64_t ahead = std::min<uint64_t>(directory, zipTailSize);
        const auto start = static_cast<int64_t>(directory - ahead);
        require(stream_->seek(start, cmnFromBegin) == start, "Failed to seek to the directory");
        zipInput input(stream_.get(), directory - ahead);
        peek(input, ahead, noRecord);
        input.consume(ahead);
        centralDirLoad(*members_, input, directory);
        checkOverlaps(directory);
        dataEnd_ = directory;
        complete_ = true;
    } catch (const std::exception& failure) {
        cmnPassOn(failure);
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecord, "opcZip::open",
                         "Failed to load central directory from archive stream");
        throw cmnException("opcZip::opcZip", "Failed to open archive");
    }
}

opcZip::Directory opcZip::centralDirLocate(uint64_t archiveSize) {
    const size_t tail = std::min<uint64_t>(archiveSize, zipTailSize);
    const auto start = static_cast<int64_t>(archiveSize - tail);
    std::vector<uint8_t> bytes(tail);
    require(stream_->seek(start, cmnFromBegin) == start && stream_->readAll(bytes.data(), tail),
            "Failed to read the archive's end; err: %d", stream_->error());

    const uint8_t* end = nullptr;
    for (size_t at = tail - zipEndSize + 1; at-- > 0 && !end;)
        if (zipGet32(&bytes[at]) == zipEnd && at + zipEndSize + zipGet16(&bytes[at + 20]) == tail)
            end = &bytes[at];
    require(end, "No directory end record");
    const uint32_t offset = zipGet32(end + 16), entries = zipGet16(end + 10);
    if (offset != 0xFFFFFFFF && entries != 0xFFFF)
        return {offset, entries};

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
        require(offset != 0xFFFFFFFF, "No Zip64 end locator");
        return {offset, entries};
    }
    static constexpr char location[] = "opcZip::centralDirLocate";
    if (!readAt(zipGet64(record + 8), zipEnd64Size))
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, location,
                         "Could not read Zip64End; sz: %u, err: %u", zipEnd64Size,
                         stream_->error());
    if (zipGet32(record) != zipEnd64)
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, location,
                         "Signature mismatch on Zip64End; sig: 0x%08X", zipGet32(record));
    return {offset != 0xFFFFFFFF ? offset : zipGet64(record + 48), zipGet64(record + 32)};
}

// Reads the directory's headers into the table, and the records behind them.
void opcZip::centralDirLoad(Table& table, zipInput& input, uint64_t directoryOffset) {
    while (zipGet32(peek(input, 4, noRecord)) == zipCentralHeader) {
        const size_t length = zipCentralLength(peek(input, zipCentralSize, noRecord));
        auto member = std::make_unique<opcZipMember>();
        const zipFault fault = member->readCentralRecord(peek(input, length, noRecord));
        require(fault == zipFault::None, "Unsupported or malformed directory entry; nm: %s",
                member->name);
        requireNew(table, member->name);
        table.add(member.release());
        search(input, zipCentralSize, length);
        input.consume(length);
    }
    if (zipGet32(input.data()) == zipDirectorySignature) {
        static constexpr char failure[] = "Failed to skip digital signature; offset: %lu, err: %d";
        const size_t length = 6 + size_t{zipGet16(peek(input, 6, failure) + 4)};
        peek(input, length, failure);
        search(input, 1, length);
        input.consume(length);
    }
    centralEndLoad(input, table.count(), directoryOffset);
}

void opcZip::requireNew(const Table& table, const std::string& name) {
    if (table.find(name))
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, "opcZip::_memberAdd",
                         "Duplicate archive members not allowed; nm: %s", name);
}

// The end records must agree with what was found.
void opcZip::centralEndLoad(zipInput& input, uint32_t entries, uint64_t directoryOffset) {
    static constexpr char wrongSize[] =
        "Mismatch between end record directory size(%lu) and actual(%lu)";
    const uint64_t directoryEnd = input.position(), directorySize = directoryEnd - directoryOffset;
    const bool zip64 = zipGet32(peek(input, 4, noRecord)) == zipEnd64;
    if (zip64) {
        const uint8_t* end = peek(input, zipEnd64Size,
                                  "Failed to read 64b directory end record; offset: %lu, err: %d");
        const uint64_t count = zipGet64(end + 32), offset = zipGet64(end + 48);
        require(count == entries, "Mismatch between 64b end record count(%lu) and actual(%u)",
                count, entries);
        require(offset == directoryOffset,
                "Mismatch between 64b end record directory offset(%lu) and actual(%lu)", offset,
                directoryOffset);
        require(zipGet64(end + 40) == directorySize, wrongSize, zipGet64(end + 40), directorySize);
        // Extensible data may follow the known fields. Some take the last 56 bytes for the record.
        const uint64_t size = zipGet64(end + 4);
        require(size >= zipEnd64Size - 12 && size <= zipInput::capacity && input.need(12 + size),
                "Failed to seek past 64b end record; offset: %lu, err: %d", input.position(),
                input.error());
        search(input, size > zipEnd64Size - 12 ? 1 : zipEnd64Size, 12 + size);
        input.consume(12 + size);
        const uint8_t* locator =
            peek(input, zipLocator64Size,
                 "Failed to read 64b end location record; offset: %lu, err: %d");
        const uint32_t signature = zipGet32(locator);
        require(
            signature == zipLocator64,
            "Expected record encountered looking for 64b end location; sig: 0x%08X, offset: %lu",
            signature, input.position());
        require(zipGet64(locator + 8) == directoryEnd,
                "Mismatch between 64b end location(%lu) and actual(%lu)", zipGet64(locator + 8),
                directoryEnd);
        input.consume(zipLocator64Size);
    }

    const uint32_t signature =
        zipGet32(peek(input, 4, "Failed to peek record signature; offset: %lu, err: %d"));
    require(signature == zipEnd,
            "Unexpected record while looking for directory end; sig: 0x%08X, offset: %lu",
            signature, input.position());
    static constexpr char cut[] = "Failed to read directory end record; offset: %lu, err: %d";
    const size_t comment = zipGet16(peek(input, zipEndSize, cut) + 20);
    const uint8_t* end = peek(input, zipEndSize + comment, cut);
    // With Zip64 a field of all ones leaves the value to the record above. Disks and entries have
    // two each.
    const auto says = [zip64](uint32_t field, uint64_t actual) {
        return field == actual || (zip64 && field == 0xFFFFFFFF);
    };
    const uint32_t counts = zipGet32(end + 8), size = zipGet32(end + 12),
                   offset = zipGet32(end + 16);
    require(says(zipGet32(end + 4), 0), "Archive on several disks");
    require(says(counts, entries * uint64_t{0x10001}),
            "Mismatch between end record count(%lu) and actual(%u)", counts >> 16, entries);
    require(says(size, directorySize), wrongSize, size, directorySize);
    require(says(offset, directoryOffset),
            "Mismatch between end record directory offset(%lu) and actual(%lu)", offset,
            directoryOffset);

    const uint64_t endAt = input.position();
    searchBehind(input);
    searchTail(input, endAt, zip64);
}

// Members that share data make a small archive into an endless one.
void opcZip::checkOverlaps(uint64_t directoryOffset) const {
    struct Extent {
        uint64_t start, size;
    };
    std::vector<Extent> extents;
    extents.reserve(members_->count());
    members_->forEach([&extents](const opcZipMember& member) {
        extents.push_back({member.headerOffset, member.compressed});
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
    std::vector<std::string> wanted;
    wanted.reserve(names.size());
    for (std::u16string_view name : names)
        wanted.push_back(platformNarrow(name));

    // The answer must not change as more of the archive arrives: else one member could be printed,
    // and another be checked against a signature.
    opcZipMember* first = nullptr;
    for (uint32_t i = 0; i < wanted.size(); ++i) {
        opcZipMember* member = members_->find(wanted[i]);
        if (member && (!first || member->headerOffset < first->headerOffset)) {
            first = member;
            index = i;
        }
    }
    if (first)
        return first;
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

void opcZip::eachMember(const std::function<void(std::string_view name)>& visit) {
    while (!complete_)
        walk();
    members_->forEach([&visit](const opcZipMember& member) { visit(member.name); });
}

zipDataRef opcZip::memberData(opcZipMember& member) {
    if (member.data)
        return member.data;
    // Known from the directory only: the header before the data has a length of its own.
    static constexpr char location[] = "opcZipMember::readLocalRecord";
    const auto at = static_cast<int64_t>(member.headerOffset);
    uint8_t header[zipLocalSize];
    if (stream_->seek(at, cmnFromBegin) != at || !stream_->readAll(header, zipLocalSize))
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, location,
                         "Failed to peek archive local header; offset: %u, err: %d", at,
                         stream_->error());
    if (zipGet32(header) != zipLocalHeader)
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, location,
                         "Archive local header signature invalid; sig: 0x%08X", zipGet32(header));
    const uint64_t start = member.headerOffset + zipLocalLength(header);
    if (start > dataEnd_ || member.compressed > dataEnd_ - start)
        throw cmnException(location,
                           "Failed to seek to member data offset; nm: %s, ofs: %lu, err: %u",
                           member.name, start, cmnErrorRange);
    setData(member, zipRange(stream_.get(), start, member.compressed));
    return member.data;
}

// The data as the archive holds it.
void opcZip::setData(opcZipMember& member, zipDataRef data) const {
    if (options_.checkCrc)
        member.check = std::make_shared<zipCheck>(member.crc);
    member.again = inflatedAgain_;
    member.data = std::move(data);
    member.plain = member.method == zipStored;
}

cmnRef<cmnStream> opcZipMember::streamOpen() {
    if (check && check->failed())
        return {};
    if (!plain)
        return cmnMake<opcZipStreamDeflate>(data, uncompressed, name, check, again);
    if (data->size != uncompressed || (check && check->pending() && !check->compare(*data, name)))
        return {};
    return cmnMake<opcZipStreamStored>(data, name);
}

cmnRef<cmnStream> opcZip::memberOpen(opcZipMember& member, bool random) {
    static constexpr char location[] = "opcZip::memberOpen";
    if (!memberData(member))
        return {};
    // Beyond the budget, data is decoded again whenever its reader goes back.
    const uint64_t inFiles = member.uncompressed > backing_.freeMemory() ? member.uncompressed : 0;
    if (random && !member.plain && inFiles <= options_.backingDecoded - decodedInFiles_) {
        decodedInFiles_ += inFiles;
        if (!holdDecoded(member))
            throw cmnException(location, "Failed to backing store member for random access; nm: %s",
                               member.name);
    }
    cmnRef<cmnStream> stream = member.streamOpen();
    if (!stream)
        throw cmnException(location, "Could not open member stream; nm: %s", member.name);
    return stream;
}
