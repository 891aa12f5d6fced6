/*
 * Turns an archive's byte stream into a table of members, one for each successful call of walk().
 * walk() reads a local header and keepData() moves the data behind it to the backing store,
 * through copyKnown() or copyToDescriptor(); holdDecoded() may then swap compressed data for its
 * decoded form. They share arriving_, which must stand at the start of a record whenever walk()
 * begins, and damaged_, which bars further walking after a failure. checkIntegrity() walks on to
 * the directory and compares its entries with the local records kept on the way.
 */
#include <algorithm>
#include <cstring>

#include "foundation/attempt.h"
#include "package/zip_reader.h"

// Reading an archive front to back, as it arrives: each member's local header, then its data, which
// goes to the backing store, whoever has asked for what. A header may leave sizes and CRC to a data
// descriptor behind the data; then the data ends where a descriptor stands whose compressed size is
// the number of bytes before it, and behind which another record begins.

namespace {

constexpr char walkLocation[] = "opcZip::_memberFind";
constexpr char checkLocation[] = "opcZip::checkIntegrity";

template <class... Args>
void require(bool agrees, const char* format, const Args&... args) {
    // Callers rely on Add() not returning here: checkMember() dereferences a pointer right after
    // requiring it. The arguments are evaluated even when the check holds, so they must be valid
    // in both cases.
    if (!agrees)
        cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, checkLocation, format,
                         args...);
}

bool isRecord(uint32_t signature) {
    // Serves two callers: walk() refuses a record that starts otherwise, and readDescriptor()
    // takes such a signature as proof that the member's data has really ended.
    switch (signature) {
        case zipLocalHeader:
        case zipCentralHeader:
        case zipArchiveExtra:
        case zipDirectorySignature:
        case zipEnd64:
        case zipEnd:
            return true;
        default:
            return false;
    }
}

// The descriptor at `at`, with sizes of 4 or 8 bytes, when it fits the data before it.
bool readDescriptor(const uint8_t* at, size_t available, bool wide, uint64_t before,
                    zipEntry& entry) {
    // Signature and CRC take 4 bytes each, then come two sizes: 4 + 4 + 2 * 4 = 16, or 4 + 4 + 2 *
    // 8 = 24. The next record's signature must be there as well, so a narrow descriptor needs 20
    // bytes.
    const size_t length = wide ? 24 : 16;
    if (available < length + 4 || !isRecord(zipGet32(at + length)))
        return false;
    const uint64_t compressed = wide ? zipGet64(at + 8) : zipGet32(at + 8);
    const uint64_t uncompressed = wide ? zipGet64(at + 16) : zipGet32(at + 12);
    // Data may contain the descriptor's signature by chance, so the sizes decide. Behind 100 bytes
    // the compressed size must read 100, and for a stored member the uncompressed size too. The
    // entry is not touched until everything fits.
    if (compressed != before || (entry.method == zipStored && uncompressed != before))
        return false;
    entry.crc = zipGet32(at + 4);
    entry.compressed = compressed;
    entry.uncompressed = uncompressed;
    return true;
}

}  // namespace

// Reads the next member and keeps it; null at the directory.
opcZipMember* opcZip::walk() {
    // After a failure the input may stand in the middle of a member, where the next bytes are no
    // record. The flag is therefore tested before anything is read.
    if (damaged_)
        throw cmnException(walkLocation, "Invalid archive data encountered");
    damaged_ = true;  // unless all goes well
    try {
        zipInput& input = *arriving_;
        const bool more = input.need(4);
        if (!more && input.error())
            throw cmnException(walkLocation, "Could not peek next signature in archive; err: %u",
                               input.error());
        if (!more)
            cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, walkLocation,
                             "Unexpected EOS while looking for signature in archive stream");
        // Anything else would hide the members behind it.
        if (!isRecord(zipGet32(input.data())))
            throw cmnException(walkLocation, "Invalid archive data encountered");
        // The signature has been looked at but not consumed, so the input still stands at this
        // record. checkDirectory() depends on that when it passes position() on as the place to
        // load from.
        if (zipGet32(input.data()) != zipLocalHeader) {
            damaged_ = false;
            complete_ = true;
            return nullptr;
        }
        // The fixed part must be there before zipLocalLength() can work out the full length from
        // it, hence two calls in this order.
        if (!input.need(zipLocalSize) || !input.need(zipLocalLength(input.data())))
            throw cmnException("opcZipMember::opcZipMember", "failed to construct from stream");

        auto member = std::make_unique<opcZipMember>();
        zipEntry& entry = *member;
        const zipFault fault = member->readLocalRecord(input.data());
        static constexpr char header[] = "opcZipMember::readLocalRecord";
        if (fault == zipFault::Method)
            cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, header,
                             "%s: Unsupported archive compression method; mth: %u", entry.name,
                             entry.method);
        if (fault == zipFault::Encrypted)
            cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, header,
                             "%s: Archive encryption is unsupported", entry.name);
        if (fault != zipFault::None)
            cmnErrorLog::Add(cmnAboutArchive, cmnInvalid, cmnRecordAndThrow, header,
                             "Malformed archive header; nm: %s", entry.name);
        // Taken before the header is consumed, since checkMember() compares it with the offset of
        // the header in the directory.
        entry.headerOffset = input.position();
        input.consume(zipLocalLength(input.data()));
        // A name that is already known is refused before its data is copied.
        requireNew(*members_, entry.name);
        if (!keepData(*member))
            throw cmnException(walkLocation, "Failed to backing store archive member; nm: %s",
                               entry.name);
        damaged_ = false;
        // The table gets the member only when its data is complete, and the unique_ptr lets go of
        // it only once add() has returned.
        members_->add(member.get());
        return member.release();
    } catch (const std::exception& failure) {
        cmnPassOn(failure);
        // The general event is a fallback: a log that already holds something more precise is left
        // as it is.
        if (cmnErrorLog* log = cmnErrorLog::active(); log && log->empty())
            log->addEvent(cmnAboutArchive, cmnInvalid, cmnRecord, walkLocation,
                          "Invalid archive data encountered");
        throw;
    }
}

bool opcZip::keepData(opcZipMember& member) {
    const bool later = member.flags & zipFlagDescriptor;
    // With a descriptor the header's sizes can't be relied on, so the sink starts without an
    // expected size.
    zipBacking::Sink sink(backing_, later ? 0 : member.compressed);
    if (!(later ? copyToDescriptor(sink, member) : copyKnown(sink, member.compressed)))
        return false;
    setData(member, sink.finish());
    if (!member.data)
        return false;
    // Data that is held plain can be compared with its check at once. Compressed data stays as it
    // is unless decoding is asked for and the uncompressed size fits the free memory.
    if (member.plain)
        return !member.check || member.check->compare(*member.data, member.name);
    // Beyond the memory budget compressed data is the better thing to keep.
    return !options_.backingDecode || member.uncompressed > backing_.freeMemory() ||
           holdDecoded(member);
}

bool opcZip::copyKnown(zipBacking::Sink& sink, uint64_t size) {
    zipInput& input = *arriving_;
    // Goes in steps so that a large member need not fit the input's buffer. A size of 0 succeeds
    // without reading.
    while (size) {
        const size_t n = std::min<uint64_t>(size, zipInput::step);
        if (!input.need(n) || !sink.append(input.data(), n))
            return false;
        input.consume(n);
        size -= n;
    }
    return true;
}

bool opcZip::copyToDescriptor(zipBacking::Sink& sink, zipEntry& entry) {
    static constexpr uint8_t signature[4] = {'P', 'K', 7, 8};
    constexpr size_t longest = 24 + 4;  // descriptor and next signature
    const bool wide = entry.version >= 21;
    zipInput& input = *arriving_;
    auto pass = [&](size_t n) {
        const bool kept = sink.append(input.data(), n);
        input.consume(n);
        return kept;
    };
    while (input.need(sizeof signature, zipInput::step)) {
        const size_t window = input.available();
        const auto* found =
            static_cast<const uint8_t*>(memmem(input.data(), window, signature, sizeof signature));
        // A signature may begin in the window's last bytes.
        const size_t before =
            found ? static_cast<size_t>(found - input.data()) : window - (sizeof signature - 1);
        if (!pass(before))
            return false;
        if (!found)
            continue;
        (void)input.need(longest);
        // The version only decides which width is tried first. sink.size() is the number of data
        // bytes so far, which the descriptor must confirm.
        for (const bool sizes : {wide, !wide})
            if (readDescriptor(input.data(), input.available(), sizes, sink.size(), entry)) {
                input.consume(sizes ? 24 : 16);
                return true;
            }
        // The match was part of the data. Passing on just its first byte lets the search resume
        // right behind it, so that a real descriptor close by isn't skipped.
        if (!pass(1))
            return false;
    }
    return false;
}

// Decodes the data once and for all.
bool opcZip::holdDecoded(opcZipMember& member) {
    const cmnRef<cmnStream> source = member.streamOpen();
    zipBacking::Sink sink(backing_, member.uncompressed);
    bool good = bool{source};
    // Decodes at most 1 MiB a round, until the size stated by the header or the descriptor is
    // reached. A source that ends earlier fails the whole member.
    while (good && sink.size() < member.uncompressed) {
        size_t n = static_cast<size_t>(
            std::min<uint64_t>(member.uncompressed - sink.size(), size_t{1} << 20));
        uint8_t* room = sink.room(n);
        good = room && source->readAll(room, n) && sink.commit(n);
    }
    const zipDataRef decoded = good ? sink.finish() : nullptr;
    if (!decoded)
        return false;
    // The compressed data is replaced only now, when the decoded form is complete. data and plain
    // must change together, as plain tells how data is to be read.
    member.data = decoded;
    member.plain = true;
    return true;
}

bool opcZip::checkIntegrity() try {
    // Without an arriving input there is nothing to walk, and only the members' own checks count.
    // A member that has no check passes.
    if (arriving_)
        checkDirectory();
    bool sound = true;
    members_->forEach([&sound](const opcZipMember& member) {
        sound = sound && !(member.check && member.check->failed());
    });
    return sound;
} catch (const cmnException&) {
    return false;  // why a directory cannot be read stays inside
} catch (const std::exception& failure) {
    return cmnCaught(checkLocation, failure);
}

void opcZip::checkDirectory() {
    // Members nobody has asked for are read here too. The loop can't spin on a damaged archive,
    // because walk() then throws.
    while (!complete_)
        walk();
    Table directory(members_->bucketCount());
    centralDirLoad(directory, *arriving_, arriving_->position());
    // The comparison below starts from the directory, so a local record without a directory entry
    // shows only in the count: with 3 locals and 2 entries, both entries could match.
    require(directory.count() == members_->count(),
            "Archive entry count mismatch between central directory and locals; %d vs. %d",
            directory.count(), members_->count());
    directory.forEach([this](const opcZipMember& central) { checkMember(central); });
}

void opcZip::checkMember(const zipEntry& central) const {
    const std::string_view path = central.name;
    const char* name = central.name.c_str();
    const opcZipMember* member = members_->find(central.name);
    require(member, "Archive central directory entry missing from local records; nm: %s", name);
    const zipEntry& local = *member;
    require(central.method == local.method,
            "Archive member compression method mismatch; nm: %s, mthd: %d vs. %d", name,
            central.method, local.method);
    // For a member with a descriptor the local sizes and CRC are those readDescriptor() stored, so
    // this compares the directory with the descriptor.
    require(central.uncompressed == local.uncompressed && central.compressed == local.compressed,
            "Archive member data size mismatch; nm: %s, sz: (%ld, %ld) vs. (%ld, %ld)", name,
            central.uncompressed, central.compressed, local.uncompressed, local.compressed);
    require(central.crc == local.crc, "Archive member CRC mismatch; nm: %s, crc: 0x%X vs. 0x%X",
            name, central.crc, local.crc);
    // A member far behind in a large archive needs Zip64 in the directory only, and a folder has no
    // data that could need anything.
    require(central.version == local.version || central.version == 45 || path.ends_with('/'),
            "Archive member mismatched version information; nm: %s, ver: %d vs. %d", name,
            central.version, local.version);
    require(central.headerOffset == local.headerOffset,
            "Archive member offset mismatch; nm: %s, ofs: %ld vs. %ld", name, central.headerOffset,
            local.headerOffset);
    require(central.date == local.date && central.time == local.time,
            "Archive member with mismatched time stamps; nm: %s, date/time: (0x%04X, 0x%04X) vs. "
            "(0x%04X, 0x%04X)",
            name, central.date, central.time, local.date, local.time);

    // A member can't also serve as a folder: "a/b" is refused when "a" is a member. A path ending
    // in a slash is exempt, as is one without a slash.
    const size_t slash = path.rfind('/');
    require(
        slash == path.npos || slash + 1 == path.size() || !members_->find(path.substr(0, slash)),
        "Interior leaf not allowed in member path; nm: %s", name);
}
