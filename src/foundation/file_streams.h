#pragma once

#include <cstdint>
#include <string_view>

#include "foundation/stream.h"
#include "foundation/text.h"
#include "platform/file.h"

struct platformUser;

enum cmnDisposition : uint32_t {
    cmnOpenExisting = 0,
    cmnOpenAlways = 1,
    cmnCreateAlways = 2,
    cmnCreateNew = 3,  // exclusively
};

// A file, opened on behalf of a user when one is given (he must outlive the stream). While nobody
// has it activated it holds no handle; the next activate opens it again at the same position.
class cmnFileStream : public cmnStream {
  public:
    // Throws when the file can't be opened.
    cmnFileStream(std::u16string_view path, uint32_t access, uint32_t disposition = cmnOpenExisting,
                  const platformUser* user = nullptr);
    // Closed until open.
    cmnFileStream() noexcept = default;
    ~cmnFileStream() override;

    // `flags`: IMX_FILE_APPEND, IMX_FILE_TEMPORARY (which keeps its handle while deactivated).
    virtual bool open(std::u16string_view path, uint32_t access, uint32_t disposition,
                      uint32_t flags, const platformUser* user);
    std::u16string_view name() const noexcept { return name_; }
    // Why the last opening, writing or closing failed.
    platformError systemError() const noexcept { return systemError_; }

    bool activate() override;
    bool deactivate() override;
    bool close() override;
    bool getSize(uint64_t* size) override;
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  protected:
    bool openFile(uint32_t mode);
    bool ready(uint32_t access) noexcept;

    cmnString name_;
    platformFile file_;
    const platformUser* user_ = nullptr;
    uint32_t flags_ = 0;
    uint32_t activations_ = 0;
    platformError systemError_ = ERROR_SUCCESS;
};

// Creates an empty temporary file and opens it for writing. `path` has room for 260 units; after a
// failure it is what could not be made, or the folder that could take no file.
platformError cmnTempFileCreate(char16_t* path, const char16_t* prefix, platformFile& file);

// A new file of its own, readable and writable, deleted with the stream. Throws when there is none
// to be had.
class cmnFileTempStream : public cmnFileStream {
  public:
    cmnFileTempStream();
    ~cmnFileTempStream() override;
};

// Base of the streams whose whole content lies in one block.
class cmnStreamBlock : public cmnStream {
  public:
    bool getSize(uint64_t* size) override;
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    // Positions outside the content are refused.
    int64_t seek(int64_t offset, uint32_t origin) override;

    const uint8_t* data() const noexcept { return data_; }  // null while there is nothing
    uint64_t size() const noexcept { return size_; }
    std::string_view text() const noexcept {
        return {reinterpret_cast<const char*>(data_), static_cast<size_t>(size_)};
    }

  protected:
    explicit cmnStreamBlock(uint32_t access) noexcept : cmnStream(access) {}
    // Called before the block is used; false when there is none to be had.
    virtual bool load() { return true; }

    uint8_t* data_ = nullptr;
    uint64_t size_ = 0;
};

// Memory to read from.
class cmnStreamMem : public cmnStreamBlock {
  public:
    // Reads the source to its end into a block of its own; throws when that fails.
    explicit cmnStreamMem(cmnStream* source);
    // Over a block that must outlive the stream.
    cmnStreamMem(const void* data, uint64_t size) noexcept;
    explicit cmnStreamMem(std::string_view text) noexcept
        : cmnStreamMem(text.data(), text.size()) {}
    ~cmnStreamMem() override;

    // Overwrites, where the access mode allows it; the block never grows.
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    bool readWhole(cmnStream* source);
};

// Memory that grows as it is written; readable at any time. Growth beyond `limit` bytes fails the
// stream.
class cmnStreamMemGrow : public cmnStreamBlock {
  public:
    explicit cmnStreamMemGrow(uint64_t limit = INT32_MAX) noexcept;
    ~cmnStreamMemGrow() override;

    // Hands the block to the caller; the stream is empty afterwards.
    cmnBlock<uint8_t[]> take() noexcept;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    uint64_t capacity_ = 0;
    uint64_t limit_;
};

// A file built into the module, found at the first read, peek or seek.
class cmnStreamResource : public cmnStreamBlock {
  public:
    // The directory is kept with the stream; the lookup uses the module only.
    cmnStreamResource(std::u16string_view directory, std::u16string_view name,
                      std::u16string_view type);

    std::u16string_view directory() const noexcept { return directory_; }
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    bool load() override;

    cmnString directory_;
    cmnString name_;
    cmnString type_;
};

// Collects what is written and hands it to its target only when it closes, whole; its destructor
// closes, too. After a failure or abort() the target receives nothing: writers that fail abort.
class cmnStreamAtomicWrite : public cmnStreamLinked {
  public:
    explicit cmnStreamAtomicWrite(cmnStream* target);
    ~cmnStreamAtomicWrite() override;

    bool close() override;
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    cmnRef<cmnFileTempStream> collected_;
    uint64_t start_ = 0;  // the target's position at the beginning
};

// Shares one stream with others and keeps a position of its own. One thread at a time for all
// shadows of a stream.
class cmnStreamShadow : public cmnStreamLinked {
  public:
    explicit cmnStreamShadow(cmnStream* shared);

    bool getSize(uint64_t* size) override;
    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    bool place();
};
