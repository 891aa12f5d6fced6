#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/errors.h"

// Bits of the mode word of ImxFileOpen.
inline constexpr uint32_t IMX_FILE_READ = 0x1;
inline constexpr uint32_t IMX_FILE_WRITE = 0x2;
// Creation, one of these five.
inline constexpr uint32_t IMX_FILE_OPEN_EXISTING = 0x00;
inline constexpr uint32_t IMX_FILE_OPEN_ALWAYS = 0x10;
inline constexpr uint32_t IMX_FILE_TRUNCATE_EXISTING = 0x20;
inline constexpr uint32_t IMX_FILE_CREATE_ALWAYS = 0x30;
// Fails with ERROR_FILE_EXISTS when there is anything of that name, a dangling link included. The
// file belongs to its user alone (mode 0600). For temporary files.
inline constexpr uint32_t IMX_FILE_CREATE_NEW = 0x50;
inline constexpr uint32_t IMX_FILE_CREATION = 0x70;
// Position at the end after opening.
inline constexpr uint32_t IMX_FILE_APPEND = 0x100;
// The file is gone when this handle closes, also when the process dies.
inline constexpr uint32_t IMX_FILE_TEMPORARY = 0x200;
// Refuses devices and pipes with ERROR_ACCESS_DENIED. For paths that come from documents: reading
// must end, and opening must not wait.
inline constexpr uint32_t IMX_FILE_REGULAR = 0x400;

enum class platformSeek { begin, current, end };

// An open file. Closed by its destructor; not shared between threads.
class platformFile {
  public:
    platformFile() = default;
    platformFile(platformFile&& other) noexcept;
    platformFile& operator=(platformFile&& other) noexcept;
    ~platformFile();

    bool isOpen() const { return descriptor_ >= 0; }

    // Reads up to count bytes; fewer only at the end of the file, where got is 0 in the end.
    platformError read(void* data, size_t count, size_t& got);
    // Writes all bytes; on a failure written tells how many were taken.
    platformError write(const void* data, size_t count, size_t& written);
    // Moves the file position and answers the new one.
    platformError seek(int64_t offset, platformSeek origin, uint64_t& position);
    // The file's length; the position stays.
    platformError size(uint64_t& bytes) const;
    // Closing a closed file succeeds.
    platformError close();

  private:
    friend platformError ImxFileOpen(std::u16string_view path, uint32_t mode, platformFile& file);
    int descriptor_ = -1;
};

// Opens a file by its path. A file that was open in `file` is closed first; after a failure `file`
// is closed. Sharing between openers is not restricted.
platformError ImxFileOpen(std::u16string_view path, uint32_t mode, platformFile& file);

// A regular file's whole content, as it was when it was read. Others may write to the file.
class platformFileContent {
  public:
    static constexpr uint64_t mostBytes = 256 << 20;

    // ERROR_FILE_TOO_LARGE beyond mostBytes; throws std::bad_alloc without memory. After a failure
    // there is no content.
    platformError open(std::u16string_view path);
    void close() { bytes_ = {}; }
    const uint8_t* data() const { return bytes_.data(); }
    size_t size() const { return bytes_.size(); }

  private:
    std::vector<uint8_t> bytes_;
};

// True for anything that exists under the path, folders included.
bool platformFileExists(std::u16string_view path);
platformError platformFileDelete(std::u16string_view path);

// The path with all links and ".." resolved, and a closing separator, when that is the folder or
// lies below it. False when it doesn't, and when either is empty or not there.
bool platformResolveInside(std::u16string_view path, std::u16string_view folder,
                           std::u16string& resolved);

// Names (no paths) of the files in a folder, sorted; without the folders in it.
platformError platformFolderFiles(std::u16string_view folder, std::vector<std::u16string>& names);

// The folder for temporary files, ending in a separator. It belongs to this process and user alone
// and vanishes with its files when the process ends; of what a crashed process left, the next one
// removes the files with names of cmnTempFileName's form. It is another one after someone has
// removed it. Where none can be made, it is the one that should have held it.
platformError platformTemporaryFolder(std::u16string& folder);
