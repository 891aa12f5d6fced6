// A library begins with "MZ" and, at byte 60, the offset of "PE\0\0". Behind that stand a file
// header, an optional header that ends with the addresses of tables (the third is that of the
// resources), and the section headers, which tell where the bytes for an address lie in the file.
// Resources are three levels of directories: by type, by number, by language. A directory has first
// its named entries, then the numbered ones in ascending order, each with an offset from the
// beginning of the resources.
#include "descriptions/gpd/resource_library.h"

namespace {

constexpr uint32_t kMz = 0x5A4D;
constexpr uint32_t kPe = 0x4550;
constexpr uint32_t kMagic64 = 0x20B;
constexpr uint32_t kMostSections = 96;
constexpr uint32_t kSectionHeader = 40;
constexpr uint32_t kDirectoryHeader = 16;
constexpr uint32_t kDirectoryEntry = 8;
constexpr uint32_t kIsDirectory = 0x80000000;

}  // namespace

gpdResourceLibrary::gpdResourceLibrary(gpdBytes file) : file_(file) {
    const gpdBytes headers = file.from(file.u32(60));
    const uint32_t sectionCount = headers.u16(6);
    if (file.u16(0) != kMz || headers.u32(0) != kPe || sectionCount > kMostSections)
        return;
    const gpdBytes optional = headers.part(24, headers.u16(20));
    const gpdBytes tables = optional.from(optional.u16(0) == kMagic64 ? 112 : 96);
    sections_ = headers.part(24 + optional.size(), sectionCount * kSectionHeader);
    resources_ = at(tables.u32(2 * 8));
}

gpdBytes gpdResourceLibrary::at(uint32_t address) const {
    for (gpdBytes section = sections_; section.size(); section = section.from(kSectionHeader)) {
        const uint32_t start = section.u32(12), length = section.u32(16), offset = section.u32(20);
        if (address >= start && address - start < length)
            return file_.part(offset, length).from(address - start);
    }
    return {};
}

gpdBytes gpdResourceLibrary::subdirectory(gpdBytes directory, uint32_t number) const {
    const uint32_t named = directory.u16(12);
    for (uint32_t low = named, high = named + directory.u16(14); low < high;) {
        const uint32_t middle = (low + high) / 2;
        const gpdBytes entry = directory.from(kDirectoryHeader + middle * kDirectoryEntry);
        if (entry.u32(0) == number)
            return entry.u32(4) & kIsDirectory ? resources_.from(entry.u32(4) - kIsDirectory)
                                               : gpdBytes();
        if (entry.u32(0) < number)
            low = middle + 1;
        else
            high = middle;
    }
    return {};
}

gpdBytes gpdResourceLibrary::find(uint32_t type, uint32_t number) const {
    const gpdBytes languages = subdirectory(subdirectory(resources_, type), number);
    if (languages.u32(12) == 0 || !languages.holds(kDirectoryHeader + kDirectoryEntry))
        return {};
    const gpdBytes data = resources_.from(languages.u32(kDirectoryHeader + 4));
    return at(data.u32(0)).part(0, data.u32(4));
}
