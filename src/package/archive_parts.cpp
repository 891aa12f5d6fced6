#include "package/archive_parts.h"

#include <algorithm>
#include <array>
#include <string>

#include "foundation/failure.h"
#include "package/zip_reader.h"
#include "package/zip_writer.h"

// A producer that cannot write a part in one go interleaves it: "P/[0].piece" holds its beginning,
// "P/[1].piece" what came next, and "P/[n].last.piece", often empty, ends it. The final piece is
// known by its name alone, so a reader asks for both names at each index.

namespace {

// The first bytes of a part tell its encoding: they come together, however the part is cut.
constexpr uint32_t headSize = 3;

// The names under which piece `index` of a part may stand; the first piece may be the whole part.
// For later ones that name is empty, as no member's is.
class PieceNames {
  public:
    enum Form : uint32_t { Whole, Piece, LastPiece };  // the index of each name

    PieceNames(std::u16string_view part, uint32_t index) {
        piece_.appendFormat("%ls/[%u]", part, index);
        last_.append(piece_.view());
        piece_.append(u".piece");
        last_.append(u".last.piece");
        names_ = {index ? std::u16string_view() : part, piece_, last_};
    }
    PieceNames(const PieceNames&) = delete;

    operator opcArchive::Names() const { return names_; }
    std::u16string_view operator[](Form form) const { return names_[form]; }

  private:
    cmnString piece_;
    cmnString last_;
    std::array<std::u16string_view, 3> names_;
};

// The part that a member is, or is a piece of.
std::string_view partOf(std::string_view member) {
    constexpr std::string_view ending = ".piece";
    const size_t piece = member.rfind("/[");
    return piece != member.npos &&
                   cmnEqualNoCase(member.substr(member.size() - ending.size()), ending)
               ? member.substr(0, piece)
               : member;
}

// Visits the members of a part up to its last one; false as soon as a visit is. A visit tells which
// of the names it has found.
template <class Visit>
bool eachPiece(std::u16string_view part, Visit&& visit) {
    uint32_t found = PieceNames::Piece;
    for (uint32_t index = 0; found == PieceNames::Piece; ++index)
        if (!visit(PieceNames(part, index), found))
            return false;
    return true;
}

std::u16string_view memberName(std::u16string_view name) {
    return name.starts_with(u'/') ? name.substr(1) : name;
}

}  // namespace

bool opcArchive::partExists(std::u16string_view part) {
    uint32_t found;
    uint64_t compressed, uncompressed;
    return memberFind(PieceNames(part, 0), found, compressed, uncompressed);
}

cmnRef<cmnStream> opcArchive::partOpen(std::u16string_view part, uint32_t mode) {
    bool last;
    cmnRef<cmnStream> stream = pieceOpen(part, 0, mode, last, opcNoLimit);
    if (!stream || last)
        return stream;
    return cmnMake<opcPieceStream>(*this, part, mode, false, std::move(stream));
}

cmnRef<cmnStream> opcArchive::pieceOpen(std::u16string_view part, uint32_t index, uint32_t mode,
                                        bool& last, uint32_t limit) {
    uint32_t found = PieceNames::Whole;
    cmnRef<cmnStream> stream = memberOpen(PieceNames(part, index), mode, found, limit);
    last = found != PieceNames::Piece;
    return stream;
}

cmnRef<cmnStream> opcArchive::pieceCreate(std::u16string_view part, uint32_t index, bool last,
                                          bool compress) {
    const PieceNames names(part, index);
    const auto form = !last ? PieceNames::Piece : index ? PieceNames::LastPiece : PieceNames::Whole;
    return memberCreate(names[form], compress);
}

cmnRef<cmnStream> opcArchive::partCreate(std::u16string_view part, bool pieces, bool compress) {
    if (!pieces)
        return memberCreate(part, compress);
    return cmnMake<opcPieceStream>(*this, part, opcOpenWrite, compress, nullptr);
}

bool opcArchive::partCopy(opcArchive& source, std::u16string_view sourcePart,
                          std::u16string_view part, bool compress) {
    uint32_t found;
    uint64_t compressed, uncompressed;
    if (source.memberFind(PieceNames(sourcePart, 0), found, compressed, uncompressed) &&
        found == PieceNames::Whole)
        return memberCopy(source, sourcePart, part, compress);

    const cmnRef<cmnStream> from = source.partOpen(sourcePart, opcOpenRead | opcOpenForward);
    const cmnRef<cmnStream> to = from ? memberCreate(part, compress) : nullptr;
    if (!to)
        return false;
    if (!to->copyAll(from.get()))
        to->abort();
    return to->close();
}

void opcArchive::eachPart(const Visit& visit) {
    eachMember([&visit](std::string_view member) { visit(partOf(member)); });
}

bool opcArchive::partSize(std::u16string_view part, uint64_t& compressed, uint64_t& uncompressed) {
    compressed = uncompressed = 0;
    return eachPiece(part, [&](Names names, uint32_t& found) {
        uint64_t pieceCompressed = 0, pieceUncompressed = 0;
        const bool there = memberFind(names, found, pieceCompressed, pieceUncompressed);
        compressed += pieceCompressed;
        uncompressed += pieceUncompressed;
        return there;
    });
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
    bool last;
    piece_ = archive_.pieceOpen(part_, index, mode_, last, limit);
    if (!piece_)
        return limit != opcNoLimit || failHard(cmnErrorIo);
    if (last)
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
    const uint32_t limit = mode_ & opcOpenArrived && position_ >= headSize ? 0 : opcNoLimit;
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
    if (!allows(cmnRead) ||
        (n && !transfer(got, [&](cmnStream& piece) { return piece.peek(buffer, n, got); })))
        return false;
    const uint32_t head = position_ ? 0 : std::min(n, headSize);
    return *got >= head || (read(buffer, head, got) && seek(0, cmnFromBegin) == 0);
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

// Opens the next piece to write: the final one when the stream is closing.
bool opcPieceStream::createPiece() {
    const bool last = state_ & cmnStateClosing;
    piece_ = archive_.pieceCreate(part_, index_, last, compress_);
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
                               uint64_t& uncompressed) {
    const opcZipMember* member = find(names, index, opcNoLimit);
    if (!member)
        return false;
    compressed = member->compressed;
    uncompressed = member->uncompressed;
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

void opcArchiveZip::eachMember(const Visit& visit) {
    if (reader_)
        reader_->eachMember(visit);
}

void opcArchiveZip::limitMemory(size_t bytes) {
    if (reader_)
        reader_->limitMemory(bytes);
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
