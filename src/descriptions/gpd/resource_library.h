#pragma once

#include <cstdint>
#include <span>

// Little-endian numbers at byte offsets of a piece of a file. What lies beyond its end reads as 0;
// whoever must know the difference asks holds(). Refers to the file's memory.
class gpdBytes {
  public:
    gpdBytes() = default;
    gpdBytes(const uint8_t* data, size_t size) : bytes_(data, size) {}

    size_t size() const { return bytes_.size(); }
    bool holds(uint64_t length) const { return length <= size(); }
    // Exactly so many bytes from an offset on, else none.
    gpdBytes part(uint64_t offset, uint64_t length) const {
        return offset <= size() && length <= size() - offset
                   ? gpdBytes(bytes_.data() + offset, length)
                   : gpdBytes();
    }
    gpdBytes from(uint64_t offset) const { return part(offset, size() - offset); }

    uint8_t u8(uint64_t at) const { return at < size() ? bytes_[at] : 0; }
    uint16_t u16(uint64_t at) const { return uint16_t(u8(at) | u8(at + 1) << 8); }
    uint32_t u32(uint64_t at) const { return u16(at) | uint32_t{u16(at + 2)} << 16; }

  private:
    std::span<const uint8_t> bytes_;
};

// The numbered resources of a driver's library, a Portable Executable file of 32 or 64 bits. The
// file is only read; none of its code is loaded.
class gpdResourceLibrary {
  public:
    explicit gpdResourceLibrary(gpdBytes file);

    bool isLibrary() const { return sections_.size() != 0; }
    // In the first language that it has; no bytes when there is none.
    gpdBytes find(uint32_t type, uint32_t number) const;

  private:
    // The file's bytes from an address of the loaded image to the end of its section.
    gpdBytes at(uint32_t address) const;
    gpdBytes subdirectory(gpdBytes directory, uint32_t number) const;

    gpdBytes file_;
    gpdBytes sections_;
    gpdBytes resources_;
};
