#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// The records of a zip archive as bytes in memory: little-endian, packed.

inline uint16_t zipGet16(const uint8_t* at) {
    return static_cast<uint16_t>(at[0] | at[1] << 8);
}
inline uint32_t zipGet32(const uint8_t* at) {
    return zipGet16(at) | uint32_t{zipGet16(at + 2)} << 16;
}
inline uint64_t zipGet64(const uint8_t* at) {
    return zipGet32(at) | uint64_t{zipGet32(at + 4)} << 32;
}

enum zipSignature : uint32_t {
    zipLocalHeader = 0x04034b50,
    zipCentralHeader = 0x02014b50,
    zipDescriptor = 0x08074b50,
    zipArchiveExtra = 0x08064b50,
    zipDirectorySignature = 0x05054b50,
    zipEnd64 = 0x06064b50,
    zipLocator64 = 0x07064b50,
    zipEnd = 0x06054b50,
};

// Sizes of the fixed part of each record.
inline constexpr size_t zipLocalSize = 30;
inline constexpr size_t zipCentralSize = 46;
inline constexpr size_t zipEndSize = 22;
inline constexpr size_t zipEnd64Size = 56;
inline constexpr size_t zipLocator64Size = 20;
inline constexpr size_t zipLongestComment = 65535;
// So many of a file's last bytes may hold the end record.
inline constexpr size_t zipTailSize = zipEndSize + zipLongestComment;

// Bits of the general purpose flags.
inline constexpr uint16_t zipFlagEncrypted = 0x1;
inline constexpr uint16_t zipFlagDescriptor = 0x8;
inline constexpr uint16_t zipFlagUtf8 = 0x800;

inline constexpr uint16_t zipStored = 0;
inline constexpr uint16_t zipDeflated = 8;

enum class zipFault { None, Signature, Method, Encrypted, Zip64, Name };

// What the headers say about a member.
struct zipEntry {
    std::string name;   // as stored
    std::string extra;  // as stored, without the Zip64 block
    uint16_t version = 20;
    uint16_t flags = 0;
    uint16_t method = zipStored;
    uint16_t time = 0;
    uint16_t date = 0;
    uint32_t crc = 0;
    uint64_t compressed = 0;
    uint64_t uncompressed = 0;
    uint64_t headerOffset = 0;

    // Read a whole header. With a data descriptor the local header's sizes and CRC mean nothing.
    zipFault readLocalRecord(const uint8_t* at);
    zipFault readCentralRecord(const uint8_t* at);

    // Append a record. Sizes of 4 GiB and more go into a Zip64 block. With the descriptor flag the
    // local header leaves sizes and CRC to the descriptor, which takes 32-bit sizes only.
    void writeLocalRecord(std::string& out) const;
    void writeDataDescriptor(std::string& out) const;
    void writeCentralRecord(std::string& out) const;
};

// The length of a whole header from its fixed part.
inline size_t zipLocalLength(const uint8_t* at) {
    return zipLocalSize + zipGet16(at + 26) + zipGet16(at + 28);
}
inline size_t zipCentralLength(const uint8_t* at) {
    return zipCentralSize + zipGet16(at + 28) + zipGet16(at + 30) + zipGet16(at + 32);
}

// The records behind the directory's headers.
void zipWriteEnd(std::string& out, uint64_t entries, uint64_t offset, uint64_t size,
                 std::string_view comment);
