#include "package/zip_format.h"

#include <initializer_list>

// Sizes and offsets stand in 32-bit fields. One that does not fit holds all ones, and the value
// stands in the extra field, block 0x0001: in a local header always both sizes, in a central one
// those values whose fields hold all ones, in the order uncompressed size, compressed size, offset.

namespace {

constexpr uint16_t zip64Block = 0x0001;
constexpr uint16_t nameBlock = 0x7075;  // the name once more, behind five other bytes
constexpr uint32_t ones = 0xFFFFFFFF;
constexpr uint16_t version64 = 45;

// Splits the extra field into the Zip64 block's data and everything else, which the entry keeps.
zipFault takeExtra(std::string_view extra, zipEntry& entry, std::string_view& zip64) {
    bool has = false;
    size_t at = 0;
    while (extra.size() - at >= 4) {
        const auto* block = reinterpret_cast<const uint8_t*>(extra.data() + at);
        const uint16_t kind = zipGet16(block);
        const size_t length = 4 + size_t{zipGet16(block + 2)};
        const bool isCut = length > extra.size() - at;
        // Others go by that name, and could find one part under another's.
        if (kind == nameBlock && (isCut || length != 9 + entry.name.size() ||
                                  !extra.substr(at, length).ends_with(entry.name)))
            return zipFault::Name;
        // Others take the last of several, or what follows a cut one.
        if (kind == zip64Block && (isCut || has))
            return zipFault::Zip64;
        if (isCut)
            break;
        if (kind == zip64Block) {
            zip64 = extra.substr(at + 4, length - 4);
            has = true;
        } else {
            entry.extra.append(extra, at, length);
        }
        at += length;
    }
    // What follows the last whole block is kept as it is; some tools pad there.
    entry.extra.append(extra, at);
    return zipFault::None;
}

bool take64(std::string_view& block, uint64_t& value) {
    if (block.size() < 8)
        return false;
    value = zipGet64(reinterpret_cast<const uint8_t*>(block.data()));
    block.remove_prefix(8);
    return true;
}

// The fields from "version needed" to the extra field's length are the same in both headers. Name
// and extra field stand at `text`.
zipFault readCommon(const uint8_t* at, const uint8_t* text, zipEntry& entry,
                    std::string_view& zip64) {
    entry.version = zipGet16(at);
    entry.flags = zipGet16(at + 2);
    entry.method = zipGet16(at + 4);
    entry.time = zipGet16(at + 6);
    entry.date = zipGet16(at + 8);
    entry.crc = zipGet32(at + 10);
    entry.compressed = zipGet32(at + 14);
    entry.uncompressed = zipGet32(at + 18);
    const auto* name = reinterpret_cast<const char*>(text);
    entry.name.assign(name, zipGet16(at + 22));
    if (entry.flags & zipFlagEncrypted)
        return zipFault::Encrypted;
    if (entry.method != zipStored && entry.method != zipDeflated)
        return zipFault::Method;
    // A name that ends early for some readers could pose as another part.
    if (entry.name.empty() || entry.name.find('\0') != std::string::npos)
        return zipFault::Name;
    return takeExtra({name + entry.name.size(), zipGet16(at + 24)}, entry, zip64);
}

void put16(std::string& out, uint32_t value) {
    out += static_cast<char>(value);
    out += static_cast<char>(value >> 8);
}
void put32(std::string& out, uint32_t value) {
    put16(out, value);
    put16(out, value >> 16);
}
void put64(std::string& out, uint64_t value) {
    put32(out, static_cast<uint32_t>(value));
    put32(out, static_cast<uint32_t>(value >> 32));
}
void putBlock64(std::string& out, std::initializer_list<uint64_t> values) {
    put16(out, zip64Block);
    put16(out, static_cast<uint32_t>(8 * values.size()));
    for (uint64_t value : values)
        put64(out, value);
}

void putCommon(std::string& out, const zipEntry& entry, bool zip64, bool later) {
    put16(out, zip64 ? version64 : entry.version);
    put16(out, entry.flags);
    put16(out, entry.method);
    put16(out, entry.time);
    put16(out, entry.date);
    put32(out, later ? 0 : entry.crc);
    put32(out, later ? 0 : zip64 ? ones : static_cast<uint32_t>(entry.compressed));
    put32(out, later ? 0 : zip64 ? ones : static_cast<uint32_t>(entry.uncompressed));
    put16(out, static_cast<uint32_t>(entry.name.size()));
}

bool sizesNeed64(const zipEntry& entry) {
    return entry.compressed >= ones || entry.uncompressed >= ones;
}

}  // namespace

zipFault zipEntry::readLocalRecord(const uint8_t* at) {
    if (zipGet32(at) != zipLocalHeader)
        return zipFault::Signature;
    std::string_view block;
    if (const zipFault fault = readCommon(at + 4, at + zipLocalSize, *this, block);
        fault != zipFault::None)
        return fault;
    if (flags & zipFlagDescriptor)
        return zipFault::None;
    if (uncompressed == ones || compressed == ones) {
        uint64_t uncompressed64, compressed64;
        if (!take64(block, uncompressed64) || !take64(block, compressed64))
            return zipFault::Zip64;
        if (uncompressed == ones)
            uncompressed = uncompressed64;
        if (compressed == ones)
            compressed = compressed64;
    }
    return zipFault::None;
}

zipFault zipEntry::readCentralRecord(const uint8_t* at) {
    if (zipGet32(at) != zipCentralHeader)
        return zipFault::Signature;
    std::string_view block;
    if (const zipFault fault = readCommon(at + 6, at + zipCentralSize, *this, block);
        fault != zipFault::None)
        return fault;
    headerOffset = zipGet32(at + 42);
    for (uint64_t* value : {&uncompressed, &compressed, &headerOffset})
        if (*value == ones && !take64(block, *value))
            return zipFault::Zip64;
    return zipFault::None;
}

void zipEntry::writeLocalRecord(std::string& out) const {
    const bool later = flags & zipFlagDescriptor;
    const bool zip64 = !later && sizesNeed64(*this);
    put32(out, zipLocalHeader);
    putCommon(out, *this, zip64, later);
    put16(out, static_cast<uint32_t>(extra.size() + (zip64 ? 4 + 16 : 0)));
    out += name;
    if (zip64)
        putBlock64(out, {uncompressed, compressed});
    out += extra;
}

void zipEntry::writeDataDescriptor(std::string& out) const {
    put32(out, zipDescriptor);
    put32(out, crc);
    put32(out, static_cast<uint32_t>(compressed));
    put32(out, static_cast<uint32_t>(uncompressed));
}

void zipEntry::writeCentralRecord(std::string& out) const {
    const bool zip64 = sizesNeed64(*this) || headerOffset >= ones;
    put32(out, zipCentralHeader);
    put16(out, version64);  // made by
    putCommon(out, *this, zip64, false);
    put16(out, static_cast<uint32_t>(extra.size() + (zip64 ? 4 + 24 : 0)));
    put16(out, 0);  // comment
    put16(out, 0);  // disk
    put16(out, 0);  // internal attributes
    put32(out, 0);  // external attributes
    put32(out, zip64 ? ones : static_cast<uint32_t>(headerOffset));
    out += name;
    if (zip64)
        putBlock64(out, {uncompressed, compressed, headerOffset});
    out += extra;
}

void zipWriteEnd(std::string& out, uint64_t entries, uint64_t offset, uint64_t size,
                 std::string_view comment) {
    const bool zip64 = entries >= 0xFFFF || offset >= ones || size >= ones;
    if (zip64) {
        put32(out, zipEnd64);
        put64(out, zipEnd64Size - 12);
        put16(out, version64);
        put16(out, version64);
        put32(out, 0);  // disks
        put32(out, 0);
        put64(out, entries);
        put64(out, entries);
        put64(out, size);
        put64(out, offset);

        put32(out, zipLocator64);
        put32(out, 0);
        put64(out, offset + size);
        put32(out, 1);
    }
    put32(out, zipEnd);
    put32(out, 0);  // disks
    put16(out, zip64 ? 0xFFFF : static_cast<uint32_t>(entries));
    put16(out, zip64 ? 0xFFFF : static_cast<uint32_t>(entries));
    put32(out, zip64 ? ones : static_cast<uint32_t>(size));
    put32(out, zip64 ? ones : static_cast<uint32_t>(offset));
    put16(out, static_cast<uint32_t>(comment.size()));
    out += comment;
}
