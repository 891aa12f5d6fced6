#include "package/zip_reader.h"

#include <algorithm>
#include <vector>

#include "foundation/attempt.h"
#include "package/archive_parts.h"

// An archive ends with its directory and, behind that, the end record, which says where the
// directory is. The end record's own comment may hold anything, so the record is searched from the
// end backwards and must end exactly where the stream does. Values that don't fit its fields stand
// in a Zip64 end record, to which a locator right before the end record leads.
//
// Others look for these records in ways of their own, and a file could show them another archive
// than the one that is printed. They begin with
// - the last end record, or the last one whose comment ends with the file or before;
// - the Zip64 locator right before it, or the last one in the file's tail, wherever that stands;
// - the Zip64 end record right before the locator.
// So the directory's records hold no signature of an end record (pass), the archive's comment is
// whole, and a file that is read front to back has nothing else to begin with (checkBehind,
// checkTail).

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

// The next `n` bytes of the directory, which `failure` is about; it is given offset and error.
const uint8_t* peek(zipInput& input, size_t n, const char* failure) {
    const bool there = input.need(n);
    require(there, failure, input.position(), input.error());
    return input.data();
}

constexpr char noRecord[] = "Failed to peek archive record signature; offset: %lu, err: %d";

// Passes a record of the directory, which stands in the window and holds no end record.
void pass(zipInput& input, size_t length) {
    const std::string_view fields = input.text().substr(1, length - 1);
    for (const char* signature : {"PK\5\6", "PK\6\6", "PK\6\7"})
        require(fields.find(signature) == fields.npos,
                "Directory end within a directory record; offset: %lu", input.position());
    input.consume(length);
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
        const Directory directory = centralDirLocate(static_cast<uint64_t>(size));
        require(directory.offset < static_cast<uint64_t>(size), "Directory outside the archive");
        members_ = std::make_unique<Table>(bucketsFor(directory.entries));
        require(stream_->seek(static_cast<int64_t>(directory.offset), cmnFromBegin) ==
                    static_cast<int64_t>(directory.offset),
                "Failed to seek to the directory");
        zipInput input(stream_.get(), directory.offset);
        centralDirLoad(*members_, input, directory.offset);
        checkOverlaps(directory.offset);
        dataEnd_ = directory.offset;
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
    static constexpr char location[] = "opcZip::centralDirLocate";
    if (!readAt(zipGet64(record + 8), zipEnd64Size))
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, location,
                         "Could not read Zip64End; sz: %u, err: %u", zipEnd64Size,
                         stream_->error());
    if (zipGet32(record) != zipEnd64)
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, location,
                         "Signature mismatch on Zip64End; sig: 0x%08X", zipGet32(record));
    directory.entries = zipGet64(record + 32);
    if (directory.offset == 0xFFFFFFFF)
        directory.offset = zipGet64(record + 48);
    return directory;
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
        pass(input, length);
    }
    if (zipGet32(input.data()) == zipDirectorySignature) {
        static constexpr char failure[] = "Failed to skip digital signature; offset: %lu, err: %d";
        const size_t length = 6 + size_t{zipGet16(peek(input, 6, failure) + 4)};
        peek(input, length, failure);
        pass(input, length);
    }
    centralEndLoad(input, table.count(), directoryOffset);
}

void opcZip::requireNew(const Table& table, const std::string& name) {
    if (table.find(name))
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, "opcZip::_memberAdd",
                         "Duplicate archive members not allowed; nm: %s", name);
}

// The end records must agree with what was found: others look for the directory where they say.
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
        // Extensible data may follow the known fields.
        const uint64_t size = zipGet64(end + 4);
        require(size >= zipEnd64Size - 12 && size <= zipInput::capacity && input.need(12 + size),
                "Failed to seek past 64b end record; offset: %lu, err: %d", input.position(),
                input.error());
        pass(input, 12 + size);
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
    // With Zip64 a field of all ones leaves the value to the record above.
    const auto agrees = [zip64](uint32_t field, uint64_t actual, uint32_t ones) {
        return field == actual || (zip64 && field == ones);
    };
    const uint32_t count = zipGet16(end + 10), size = zipGet32(end + 12),
                   offset = zipGet32(end + 16);
    require(agrees(count, entries, 0xFFFF), "Mismatch between end record count(%lu) and actual(%u)",
            count, entries);
    require(agrees(size, directorySize, 0xFFFFFFFF), wrongSize, size, directorySize);
    require(agrees(offset, directoryOffset, 0xFFFFFFFF),
            "Mismatch between end record directory offset(%lu) and actual(%lu)", offset,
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
