#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "foundation/ref.h"
#include "foundation/stream.h"
#include "foundation/text.h"
#include "package/options.h"

// How a part is opened: 1 or 2, with further bits.
enum opcOpenMode : uint32_t {
    opcOpenRead = 1,
    opcOpenWrite = 2,
    opcOpenRandom = 4,    // the reader will seek: the data is held decoded
    opcOpenForward = 8,   // the reader goes through once; a hint
    opcOpenArrived = 16,  // behind the part's first bytes, reads end where the next piece has not
                          // been met in the archive yet; nextSegment() then goes and looks for it
};

// How far an archive that is still arriving is read in search of a member.
inline constexpr uint32_t opcNoLimit = UINT32_MAX;

// The parts of a package as members of an archive. A part is one member, or a series of pieces
// between which other members may stand: "P/[0].piece", "P/[1].piece", ... "P/[n].last.piece".
//
// Names are part names (a leading "/" is dropped for the member), found without regard to ASCII
// case. Damaged archives throw cmnException.
class opcArchive : public cmnHeapObject {
  public:
    explicit opcArchive(const opcOptions& options) : options(options) {}
    virtual ~opcArchive() = default;
    opcArchive(const opcArchive&) = delete;
    opcArchive& operator=(const opcArchive&) = delete;

    // True when the part's member or its first piece is there. An archive that is still arriving is
    // read as far as needed.
    bool partExists(std::u16string_view part);
    // Null when there is no such part.
    cmnRef<cmnStream> partOpen(std::u16string_view part, uint32_t mode = opcOpenRead);
    // A stream to write the part; its close() tells whether all went well. With `pieces` every
    // flush() ends a piece. Parts are written one after the other. Null on failure.
    cmnRef<cmnStream> partCreate(std::u16string_view part, bool pieces, bool compress);
    // Copies a part of the source archive into this one.
    bool partCopy(opcArchive& source, std::u16string_view sourcePart, std::u16string_view part,
                  bool compress);
    // Visits the name of every part, without a leading "/"; of one in pieces, once for each. An
    // archive that is still arriving is read to its end.
    using Visit = std::function<void(std::string_view part)>;
    void eachPart(const Visit& visit);
    // Sums over all pieces; false when the part or a piece is missing.
    bool partSize(std::u16string_view part, uint64_t& compressed, uint64_t& uncompressed);

    // One piece of a part; a part that is one member is its own first and last piece. Null when the
    // piece is not met within `limit` members, or can't be made.
    cmnRef<cmnStream> pieceOpen(std::u16string_view part, uint32_t index, uint32_t mode, bool& last,
                                uint32_t limit);
    cmnRef<cmnStream> pieceCreate(std::u16string_view part, uint32_t index, bool last,
                                  bool compress);

    // Compares everything that was read on the way with the archive's directory.
    virtual bool checkIntegrity() = 0;
    // An archive that is read keeps no more than that of its members in memory from now on.
    virtual void limitMemory(size_t bytes) = 0;
    // Completes an archive that is written; true when every byte of it has been taken.
    virtual bool finish() = 0;
    // The text with its NUL in UTF-16, zero-padded to `minSize` bytes.
    virtual bool setComment(std::u16string_view text, uint32_t minSize) = 0;

    // The member operations take alternative names; `index` tells which one was found. Of several
    // that are there, it is the one that stands first in the archive.
    using Names = std::span<const std::u16string_view>;
    virtual bool memberFind(Names names, uint32_t& index, uint64_t& compressed,
                            uint64_t& uncompressed) = 0;
    virtual cmnRef<cmnStream> memberOpen(Names names, uint32_t mode, uint32_t& index,
                                         uint32_t limit) = 0;
    virtual void eachMember(const Visit& visit) = 0;
    virtual cmnRef<cmnStream> memberCreate(std::u16string_view name, bool compress) = 0;
    virtual bool memberCopy(opcArchive& source, std::u16string_view sourceName,
                            std::u16string_view name, bool compress) = 0;

    const opcOptions options;
};

// A part that comes in pieces as one stream. Reading: seeks and sizes go over all pieces. Writing:
// each flush() ends a piece; close() writes the final one, empty, or the whole part as one member
// when nothing was flushed or written before.
class opcPieceStream : public cmnStream {
  public:
    // `first` is the open stream of piece 0, or null. The archive must outlive the stream.
    opcPieceStream(opcArchive& archive, std::u16string_view part, uint32_t mode, bool compress,
                   cmnRef<cmnStream> first);
    ~opcPieceStream() override;

    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool getSize(uint64_t* size) override;
    // Reading: goes to the next piece, for which the archive is read on. Writing: as flush().
    bool nextSegment() override;
    bool flush() override;
    bool close() override;

  private:
    bool openPiece(uint32_t index, uint32_t limit);
    bool locatePiece(uint64_t target, uint32_t& index);
    void passPiece();
    template <class Operation>
    bool transfer(uint32_t* got, Operation&& operation);
    bool createPiece();
    bool closePiece();

    opcArchive& archive_;
    cmnString part_;
    cmnRef<cmnStream> piece_;  // the open piece, or null
    uint32_t index_ = 0;
    uint32_t mode_;
    bool compress_;
    bool closed_ = false;
    // Where each piece starts in the part; known up to the piece behind the last one measured.
    std::vector<uint64_t, cmnAllocator<uint64_t>> starts_{0};
    uint32_t lastPiece_ = UINT32_MAX;  // the final piece's index, once it was met
};

class opcZip;
struct opcZipMember;
class opcZipWriter;

// Parts in a zip archive, read or written.
class opcArchiveZip : public opcArchive {
  public:
    // `mode` is opcOpenRead or opcOpenWrite. Throws when the stream is no archive.
    opcArchiveZip(cmnStream* stream, uint32_t mode, const opcOptions& options);
    ~opcArchiveZip() override;

    bool checkIntegrity() override;
    void limitMemory(size_t bytes) override;
    bool finish() override;
    bool setComment(std::u16string_view text, uint32_t minSize) override;
    bool memberFind(Names names, uint32_t& index, uint64_t& compressed,
                    uint64_t& uncompressed) override;
    cmnRef<cmnStream> memberOpen(Names names, uint32_t mode, uint32_t& index,
                                 uint32_t limit) override;
    void eachMember(const Visit& visit) override;
    cmnRef<cmnStream> memberCreate(std::u16string_view name, bool compress) override;
    bool memberCopy(opcArchive& source, std::u16string_view sourceName, std::u16string_view name,
                    bool compress) override;

  private:
    struct MemberNames;
    opcZipMember* find(Names names, uint32_t& index, uint32_t limit);

    std::unique_ptr<opcZip> reader_;
    std::unique_ptr<opcZipWriter> writer_;
};
