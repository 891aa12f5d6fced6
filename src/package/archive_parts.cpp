#include "package/archive_parts.h"

#include <algorithm>
#include <string>

#include "foundation/failure.h"
#include "package/zip_reader.h"
#include "package/zip_writer.h"

// A producer that cannot write a part in one go interleaves it: "P/[0].piece" holds its beginning,
// "P/[1].piece" what came next, and "P/[n].last.piece", often empty, ends it. The final piece is
// known by its name alone, so a reader asks for both names at each index.

namespace {

// The two names that piece `index` may have.
struct PieceNames {
    PieceNames(std::u16string_view part, uint32_t index) {
        piece.append(part);
        piece.appendMulti(u"/[");
        piece.appendUnsigned(index);
        piece.appendMulti(u"]");
        last.append(piece.view());
        piece.appendMulti(u".piece");
        last.appendMulti(u".last.piece");
    }
    cmnString piece;
    cmnString last;
};

std::u16string_view memberName(std::u16string_view name) {
    return name.starts_with(u'/') ? name.substr(1) : name;
}

}  // namespace

bool opcArchive::partExists(std::u16string_view part) {
    const PieceNames first(part, 0);
    const std::u16string_view names[] = {part, first.piece, first.last};
    uint32_t index;
    uint64_t compressed, uncompressed;
    return memberFind(names, index, compressed, uncompressed, opcNoLimit);
}

cmnRef<cmnStream> opcArchive::partOpen(std::u16string_view part, uint32_t mode, uint32_t limit) {
    const PieceNames first(part, 0);
    const std::u16string_view names[] = {part, first.piece, first.last};
    uint32_t index;
    cmnRef<cmnStream> stream = memberOpen(names, mode, index, limit);
    if (!stream || index != 1)
        return stream;
    return cmnMake<opcPieceStream>(*this, part, mode, false, std::move(stream));
}

cmnRef<cmnStream> opcArchive::partCreate(std::u16string_view part, bool pieces, bool compress) {
    if (!pieces)
        return memberCreate(part, compress);
    return cmnMake<opcPieceStream>(*this, part, opcOpenWrite, compress, nullptr);
}

bool opcArchive::partCopy(opcArchive& source, std::u16string_view sourcePart,
                          std::u16string_view part, bool compress) {
    const PieceNames first(sourcePart, 0);
    const std::u16string_view names[] = {sourcePart, first.piece, first.last};
    uint32_t index;
    uint64_t compressed, uncompressed;
    if (source.memberFind(names, index, compressed, uncompressed, opcNoLimit) && index == 0)
        return memberCopy(source, sourcePart, part, compress);

    const cmnRef<cmnStream> from = source.partOpen(sourcePart, opcOpenRead | opcOpenForward);
    const cmnRef<cmnStream> to = from ? memberCreate(part, compress) : nullptr;
    if (!to)
        return false;
    if (!to->copyAll(from.get()))
        to->abort();
    return to->close();
}

bool opcArchive::partDiscard(std::u16string_view part) {
    const PieceNames first(part, 0);
    const std::u16string_view names[] = {part, first.piece, first.last};
    uint32_t found;
    if (!memberDiscard(names, found))
        return false;
    for (uint32_t i = 1; found == 1; ++i) {
        const PieceNames next(part, i);
        const std::u16string_view pieces[] = {next.piece, next.last};
        if (!memberDiscard(pieces, found))
            return false;
        ++found;
    }
    return true;
}

bool opcArchive::partSize(std::u16string_view part, uint64_t& compressed, uint64_t& uncompressed) {
    const PieceNames first(part, 0);
    const std::u16string_view names[] = {part, first.piece, first.last};
    uint32_t found;
    if (!memberFind(names, found, compressed, uncompressed, opcNoLimit))
        return false;
    for (uint32_t i = 1; found == 1; ++i) {
        const PieceNames next(part, i);
        const std::u16string_view pieces[] = {next.piece, next.last};
        uint64_t pieceCompressed, pieceUncompressed;
        if (!memberFind(pieces, found, pieceCompressed, pieceUncompressed, opcNoLimit))
            return false;
        ++found;
        compressed += pieceCompressed;
        uncompressed += pieceUncompressed;
    }
    return true;
}

opcPieceStream::opcPieceStream(opcArchive& archive, std::u16string_view part, uint32_t mode,
                               bool compress, cmnRef<cmnStream> first)
    : cmnStream(mode & cmnReadWrite),
      archive_(archive),
      part_(part),
      piece_(std::move(first)),
      mode_(mode),
      compress_(compress) {}

opcPieceStream::~opcPieceStream() {
    try {
        close();
    } catch (const std::exception&) {
        // The archive's writer knows that a member is missing.
    }
}

// Opens a piece to read from its start. Behind the final piece, and where the piece has not been
// met within the limit, there is success without a piece.
bool opcPieceStream::openPiece(uint32_t index, uint32_t limit) {
    if (piece_ && index_ == index)
        return true;
    piece_.reset();
    index_ = index;
    position_ = starts_[index];
    if (index > lastPiece_ && lastPiece_ != UINT32_MAX)
        return true;
    const PieceNames piece(part_, index);
    const std::u16string_view names[] = {piece.piece, piece.last};
    uint32_t found;
    piece_ = archive_.memberOpen(names, mode_, found, limit);
    if (!piece_)
        return limit != opcNoLimit || failHard(cmnErrorIo);
    if (found == 1)
        lastPiece_ = index;
    return true;
}

// The open piece has been read to its end: the next one starts here.
void opcPieceStream::passPiece() {
    if (index_ + 1 == starts_.size())
        starts_.push_back(position_);
    if (index_ == lastPiece_) {
        setState(cmnStateEnd);
        return;
    }
    piece_.reset();
    ++index_;
}

// Lets a piece with unread data do the operation, which says how many bytes it gave. Gives none at
// the end of the part, and where the next piece has not arrived in the mode that waits for it.
template <class Operation>
bool opcPieceStream::transfer(uint32_t* got, Operation&& operation) {
    const uint32_t limit = mode_ & opcOpenArrived ? 0 : opcNoLimit;
    *got = 0;
    while (!*got && !atEnd()) {
        if (!openPiece(index_, limit))
            return false;
        if (!piece_)
            return true;
        if (!operation(*piece_))
            return failAs(*piece_);
        if (!*got)
            passPiece();
    }
    return true;
}

bool opcPieceStream::peek(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    return allows(cmnRead) &&
           (!n || transfer(got, [&](cmnStream& piece) { return piece.peek(buffer, n, got); }));
}

bool opcPieceStream::read(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (!allows(cmnRead))
        return false;
    auto* out = static_cast<uint8_t*>(buffer);
    for (uint32_t some = 1; some && *got < n; *got += some) {
        if (!transfer(&some,
                      [&](cmnStream& piece) { return piece.read(out + *got, n - *got, &some); }))
            return false;
        position_ += some;
    }
    return true;
}

// Finds the piece that holds a position, measuring pieces as far as needed. A position behind the
// data gives the index behind the final piece.
bool opcPieceStream::locatePiece(uint64_t target, uint32_t& index) {
    for (index = 0; index <= lastPiece_ || lastPiece_ == UINT32_MAX; ++index) {
        if (index + 1 == starts_.size()) {
            uint64_t size;
            if (!openPiece(index, opcNoLimit) || !piece_->getSize(&size))
                return false;
            starts_.push_back(starts_[index] + size);
        }
        if (target < starts_[index + 1])
            return true;
    }
    return true;
}

int64_t opcPieceStream::seek(int64_t offset, uint32_t origin) {
    if (failed() || !(access_ & cmnRead)) {
        fail(failed() ? error_ : uint32_t{cmnErrorUnsupported});
        return -1;
    }
    uint64_t size = 0;
    if (origin == cmnFromEnd && !getSize(&size)) {
        fail(cmnErrorRange);
        return -1;
    }
    const uint64_t base = origin == cmnFromBegin ? 0 : origin == cmnFromCurrent ? position_ : size;
    int64_t target;
    uint32_t index = 0;
    if (__builtin_add_overflow(static_cast<int64_t>(base), offset, &target) || target < 0 ||
        !locatePiece(static_cast<uint64_t>(target), index) ||
        static_cast<uint64_t>(target) > starts_.back()) {
        fail(cmnErrorRange);
        return -1;
    }
    clearState(cmnStateEnd);
    if (!openPiece(index, opcNoLimit))
        return -1;
    if (piece_ && piece_->seek(target - static_cast<int64_t>(starts_[index]), cmnFromBegin) < 0) {
        failAs(*piece_);
        return -1;
    }
    if (!piece_)
        setState(cmnStateEnd);
    position_ = static_cast<uint64_t>(target);
    return target;
}

bool opcPieceStream::getSize(uint64_t* size) {
    if (!allows(cmnRead))
        return false;
    const uint64_t here = position_;
    uint32_t index;
    if (!locatePiece(UINT64_MAX, index))
        return false;
    *size = starts_.back();
    return seek(static_cast<int64_t>(here), cmnFromBegin) >= 0;
}

bool opcPieceStream::nextSegment() {
    if (access_ & cmnWrite)
        return flush();
    if (failed())
        return false;
    // Only from the end of a piece on: the rest of an open one would be lost.
    if (piece_ || atEnd())
        return fail(cmnErrorIo);
    return openPiece(index_, opcNoLimit) && piece_;
}

// Opens the next piece to write: the final one when the stream is closing, and then the whole part
// as one member when it is also the first.
bool opcPieceStream::createPiece() {
    const bool last = state_ & cmnStateClosing;
    const PieceNames piece(part_, index_);
    const std::u16string_view name = last && !index_ ? part_.view()
                                     : last          ? piece.last.view()
                                                     : piece.piece.view();
    piece_ = archive_.memberCreate(name, compress_);
    if (!piece_)
        return failHard(cmnErrorIo);
    if (last)
        lastPiece_ = index_;
    return true;
}

bool opcPieceStream::closePiece() {
    if (!piece_)
        return true;
    const bool good = piece_->close() || failHard(piece_->error());
    piece_.reset();
    ++index_;
    return good;
}

bool opcPieceStream::write(const void* buffer, uint32_t n, uint32_t* put) {
    *put = 0;
    if (!allows(cmnWrite))
        return false;
    if (closed_ || (!piece_ && (lastPiece_ != UINT32_MAX || !createPiece())))
        return fail(cmnErrorRange);
    const bool good = piece_->write(buffer, n, put) || failAs(*piece_);
    position_ += *put;
    return good;
}

bool opcPieceStream::flush() {
    return access_ & cmnWrite ? closePiece() : true;
}

bool opcPieceStream::close() {
    if (closed_)
        return !failed();
    closed_ = true;
    if (!(access_ & cmnWrite)) {
        piece_.reset();
        return true;
    }
    bool good = closePiece() && !failed();
    if (good && lastPiece_ == UINT32_MAX) {
        setState(cmnStateClosing);
        good = createPiece() && closePiece();
    }
    clearState(cmnStateClosing);
    return good;
}

opcArchiveZip::opcArchiveZip(cmnStream* stream, uint32_t mode, const opcOptions& options)
    : opcArchive(options) {
    if (mode & opcOpenWrite)
        writer_ = std::make_unique<opcZipWriter>(stream, options);
    else
        reader_ = std::make_unique<opcZip>(stream, options);
}

opcArchiveZip::~opcArchiveZip() = default;

bool opcArchiveZip::checkIntegrity() {
    return reader_ && reader_->checkIntegrity();
}

bool opcArchiveZip::finish() {
    return writer_ && writer_->finish();
}

bool opcArchiveZip::setComment(std::u16string_view text, uint32_t minSize) {
    std::string bytes;
    for (char16_t unit : text) {
        bytes += static_cast<char>(unit);
        bytes += static_cast<char>(unit >> 8);
    }
    bytes.append(2, '\0');
    if (bytes.size() < minSize)
        bytes.resize(minSize);
    return writer_ && writer_->setComment(bytes);
}

// Names of members have no leading slash.
struct opcArchiveZip::MemberNames {
    explicit MemberNames(Names names) : count(std::min(names.size(), std::size(stripped))) {
        std::transform(names.begin(), names.begin() + count, stripped, memberName);
    }
    operator Names() const { return {stripped, count}; }

    std::u16string_view stripped[3];
    size_t count;
};

opcZipMember* opcArchiveZip::find(Names names, uint32_t& index, uint32_t limit) {
    return reader_ ? reader_->memberFind(MemberNames(names), index, limit) : nullptr;
}

bool opcArchiveZip::memberFind(Names names, uint32_t& index, uint64_t& compressed,
                               uint64_t& uncompressed, uint32_t limit) {
    const opcZipMember* member = find(names, index, limit);
    if (!member)
        return false;
    compressed = member->entry.compressed;
    uncompressed = member->entry.uncompressed;
    return true;
}

cmnRef<cmnStream> opcArchiveZip::memberOpen(Names names, uint32_t mode, uint32_t& index,
                                            uint32_t limit) {
    if (!reader_)
        throw cmnException("opcZip::memberOpen",
                           "Archive opened for writing only; nm: %ls, ucnt: %u", names[0],
                           names.size());
    opcZipMember* member = find(names, index, limit);
    return member ? reader_->memberOpen(*member, mode & opcOpenRandom) : nullptr;
}

bool opcArchiveZip::memberDiscard(Names names, uint32_t& index) {
    return reader_ && reader_->memberDiscard(MemberNames(names), index);
}

cmnRef<cmnStream> opcArchiveZip::memberCreate(std::u16string_view name, bool compress) {
    return writer_ ? writer_->memberCreate(memberName(name), compress) : nullptr;
}

bool opcArchiveZip::memberCopy(opcArchive& source, std::u16string_view sourceName,
                               std::u16string_view name, bool compress) {
    auto* archive = dynamic_cast<opcArchiveZip*>(&source);
    uint32_t index;
    opcZipMember* member = archive ? archive->find({&sourceName, 1}, index, opcNoLimit) : nullptr;
    return writer_ && member &&
           writer_->memberCopy(*archive->reader_, *member, memberName(name), compress);
}
