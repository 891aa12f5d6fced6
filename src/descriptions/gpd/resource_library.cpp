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
constexpr uint32_t kIsDirectory = 0x80000000;  // in an entry's target

// The sizes of records, each with the offsets of its fields.
constexpr uint32_t kPeOffset = 60;
constexpr uint32_t kFileHeader = 24, kSectionCount = 6, kOptionalSize = 20;  // with "PE\0\0"
constexpr uint32_t kResourceTable32 = 112, kResourceTable64 = 128;  // in the optional header
constexpr uint32_t kSectionHeader = 40, kSectionAddress = 12, kSectionLength = 16,
                   kSectionOffset = 20;
constexpr uint32_t kDirectoryHeader = 16, kNamedCount = 12, kNumberedCount = 14;
constexpr uint32_t kDirectoryEntry = 8, kEntryNumber = 0, kEntryTarget = 4;
constexpr uint32_t kDataAddress = 0, kDataLength = 4;

}  // namespace

gpdResourceLibrary::gpdResourceLibrary(gpdBytes file) : file_(file) {
    const gpdBytes headers = file.from(file.u32(kPeOffset));
    const uint32_t sectionCount = headers.u16(kSectionCount);
    if (file.u16(0) != kMz || headers.u32(0) != kPe || sectionCount > kMostSections)
        return;
    const gpdBytes optional = headers.part(kFileHeader, headers.u16(kOptionalSize));
    sections_ = headers.part(kFileHeader + optional.size(), sectionCount * kSectionHeader);
    resources_ =
        at(optional.u32(optional.u16(0) == kMagic64 ? kResourceTable64 : kResourceTable32));
}

gpdBytes gpdResourceLibrary::at(uint32_t address) const {
    for (gpdBytes section = sections_; section.size(); section = section.from(kSectionHeader)) {
        const uint32_t start = section.u32(kSectionAddress), length = section.u32(kSectionLength);
        if (address >= start && address - start < length)
            return file_.part(section.u32(kSectionOffset), length).from(address - start);
    }
    return {};
}

gpdBytes gpdResourceLibrary::subdirectory(gpdBytes directory, uint32_t number) const {
    const uint32_t named = directory.u16(kNamedCount);
    for (uint32_t low = named, high = named + directory.u16(kNumberedCount); low < high;) {
        const uint32_t middle = (low + high) / 2;
        const gpdBytes entry = directory.from(kDirectoryHeader + middle * kDirectoryEntry);
        const uint32_t found = entry.u32(kEntryNumber), target = entry.u32(kEntryTarget);
        if (found == number)
            return target & kIsDirectory ? resources_.from(target - kIsDirectory) : gpdBytes();
        if (found < number)
            low = middle + 1;
        else
            high = middle;
    }
    return {};
}

gpdBytes gpdResourceLibrary::find(uint32_t type, uint32_t number) const {
    const gpdBytes languages = subdirectory(subdirectory(resources_, type), number);
    const uint32_t count = languages.u16(kNamedCount) + languages.u16(kNumberedCount);
    if (count == 0 || !languages.holds(kDirectoryHeader + kDirectoryEntry))
        return {};
    const gpdBytes data = resources_.from(languages.u32(kDirectoryHeader + kEntryTarget));
    return at(data.u32(kDataAddress)).part(0, data.u32(kDataLength));
}
