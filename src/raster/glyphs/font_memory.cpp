/*
 * Keeps a document font's bytes in memory that can be discarded, and lends out its faces and their
 * system names. dataSize counts the faces and says how much room the block needs, loadNotify fills
 * it, and refFace locks it and creates faces as they are asked for. getLogfontName renames the
 * font and installs it when a name is first wanted. Unloading ends all of this together, so faces
 * and names are to be used only under the lock.
 */
#include "raster/glyphs/font_memory.h"

#include <algorithm>
#include <cstring>

#include "foundation/failure.h"
#include "foundation/meter.h"
#include "opentype/table.h"
#include "package/archive_parts.h"
#include "platform/fonts.h"
#include "platform/uuid.h"

// The operating system finds fonts by family name, and two documents' fonts, or two subsets of one
// font, may have the same. So each face gets a name of its own before its font is installed: a new
// 'name' table stands behind the font file, one area a face, and the face's table directory leads
// there.

namespace {

// A table takes 6 bytes of header, 15 records of 12 and 105 bytes of text, 291 in all; the rest
// stays 0. As a multiple of 4, the size keeps the next area aligned and lets the checksum run over
// whole words.
constexpr uint32_t nameAreaSize = 308;
// The system opens every face of a collection; large ones have some dozens.
constexpr uint32_t facesMax = 1000;

// Room for the new tables begins here.
uint64_t nameAreaOffset(uint64_t fontSize) {
    return (fontSize + 3) / 4 * 4;
}

// "GxFt" and 24 characters that stand for 16 random bytes, six bits each.
cmnString makeUniqueName() {
    static constexpr char digits[] =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+_";
    const GUID id = platformUuidCreate();
    uint8_t bytes[18] = {};
    std::memcpy(bytes, &id, sizeof id);
    cmnString name(u"GxFt");
    for (uint32_t i = 0; i < sizeof bytes; i += 3) {
        const uint32_t group = bytes[i] << 16 | bytes[i + 1] << 8 | bytes[i + 2];
        for (int shift = 18; shift >= 0; shift -= 6)
            name.appendChar(static_cast<char16_t>(digits[group >> shift & 63]));
    }
    return name;
}

// Big-endian, as font files are: 0x1234 in 2 bytes becomes 12 34. Bits beyond `size` are dropped,
// which loses nothing in the one-byte texts, as they are ASCII.
void put(uint8_t* to, uint32_t value, int size) {
    for (int i = 0; i < size; ++i)
        to[i] = static_cast<uint8_t>(value >> (8 * (size - 1 - i)));
}

struct NameGroup {
    uint16_t platform;
    uint16_t encoding;
    uint32_t unit;     // bytes a character
    bool regularName;  // style names say "Regular"
};
constexpr NameGroup nameGroups[] = {{1, 0, 1, true}, {3, 1, 2, true}, {3, 0, 2, false}};
constexpr uint16_t nameIds[] = {1, 2, 3, 4, 6};

// Writes a 'name' table in which the family, full and other names are `name`.
void writeNameTable(uint8_t* table, std::u16string_view name) {
    static constexpr std::u16string_view regular = u"Regular";
    constexpr uint32_t count = std::size(nameGroups) * std::size(nameIds);
    constexpr uint32_t stringOffset = 6 + count * 12;
    std::memset(table, 0, nameAreaSize);
    put(table + 2, count, 2);
    put(table + 4, stringOffset, 2);

    // Both texts in UTF-16, then both in bytes.
    uint32_t end = 0;
    const auto addText = [&](std::u16string_view text, uint32_t unit) {
        const uint32_t at = end;
        for (const char16_t c : text) {
            put(table + stringOffset + end, c, static_cast<int>(unit));
            end += unit;
        }
        return at;
    };
    uint32_t nameAt[3] = {}, regularAt[3] = {};  // by bytes a character
    // With a name of 28 characters the texts begin at 0 and 56 in UTF-16, then at 70 and 98 in
    // bytes. This order keeps the UTF-16 at even places.
    for (const uint32_t unit : {2u, 1u}) {
        nameAt[unit] = addText(name, unit);
        regularAt[unit] = addText(regular, unit);
    }
    uint8_t* record = table + 6;
    for (const NameGroup& group : nameGroups) {
        for (const uint16_t id : nameIds) {
            const bool style = id == 2 && group.regularName;
            put(record, group.platform, 2);
            put(record + 2, group.encoding, 2);
            put(record + 6, id, 2);
            put(record + 8,
                static_cast<uint32_t>(style ? regular.size() : name.size()) * group.unit, 2);
            put(record + 10, style ? regularAt[group.unit] : nameAt[group.unit], 2);
            record += 12;
        }
    }
}

}  // namespace

// Only the use that found the font unlocked gives the lock back, so a use taken within another
// must end before it.
void pntFontRelease::operator()(const pntFontFace* face) const {
    if (!wasLocked)
        face->font.unlock();
}

pntFont::pntFont(pntFontRip& rip, const char16_t* name, uint32_t kind, opcPackage* package,
                 cmnStream* data)
    : xpsFont(name, kind, package, data), pntMemBlk(rip, 128), rip(rip) {}

pntFont::~pntFont() {
    // Done here because unloadNotify needs faces_, names_ and installed_, which are gone after
    // this body.
    unlock();
    unload();
}

void pntFont::discardNow() {
    if (!isLocked())
        unload();
}

void pntFont::enumFaces() {
    static constexpr char location[] = "pntFont::enumFaces";
    uint8_t bytes[12] = {};
    const uint64_t fontSize = getSize();
    if (fontSize >= sizeof bytes && !readHead(sizeof bytes, bytes))
        cmnErrorLog::Add(cmnAboutFonts, cmnFailed, cmnRecordAndThrow, location,
                         "Could not check font header; uri: %ls", name());
    faceCount_ = 1;
    if (std::memcmp(bytes, "ttcf", 4) != 0)
        return;
    const uint32_t count = otfTable(bytes, sizeof bytes).u32(8);
    // Each face has a 4-byte offset behind the 12-byte header, so a file of 20 bytes has 2 at
    // most. Files under 12 bytes have left above as single fonts, so the subtraction can't wrap.
    if (count == 0 || count > facesMax || count > (fontSize - 12) / 4)
        cmnErrorLog::Add(cmnAboutFonts, cmnFailed, cmnRecordAndThrow, location,
                         "%ls: [M2.39]: Bad font; %u faces", name(), count);
    faceCount_ = count;
}

// A count of 0 means that the header hasn't been looked at yet. With name areas, a font of 1001
// bytes and 2 faces needs 1004 + 2 * 308 = 1620 bytes.
uint64_t pntFont::dataSize() {
    if (faceCount_ == 0)
        enumFaces();
    const uint64_t fontSize = getSize();
    return rip.usesRawFontData() ? fontSize
                                 : nameAreaOffset(fontSize) + uint64_t{faceCount_} * nameAreaSize;
}

void pntFont::loadNotify() {
    const uint64_t fontSize = std::min(getSize(), size());
    cmnMeter::charge(cmnCost::fontBytes, fontSize);
    const cmnRef<cmnStream> stream = openStream(opcOpenRead | opcOpenForward);
    if (!stream || !stream->readAll(data(), fontSize))
        cmnErrorLog::Add(cmnAboutFonts, cmnFailed, cmnRecordAndThrow, "pntFont::loadNotify",
                         "Could not load font; uri: %ls", name());
    std::memset(data() + fontSize, 0, size() - fontSize);
}

void pntFont::unloadNotify() {
    faces_.clear();
    names_.clear();
    if (installed_)
        RemoveFontMemResourceEx(std::exchange(installed_, nullptr));
}

pntFontFaceUse pntFont::refFace(uint32_t index) {
    // Has to be read before lock(), as it decides who unlocks, both on release and after a failure
    // here.
    const bool wasLocked = isLocked();
    lock();
    try {
        for (const std::unique_ptr<pntFontFace>& face : faces_)
            if (face->index == index)
                return {face.get(), {wasLocked}};
        if (index >= faceCount_)
            cmnErrorLog::Add(cmnAboutContent, cmnFailed, cmnRecordAndThrow, "pntFont::refFace",
                             "[M2.38]: face reference %ls#%d invalid; %d faces", name(), index,
                             faceCount_);
        // Held by pointer, so that faces already lent out stay where they are when the vector
        // grows.
        faces_.push_back(std::make_unique<pntFontFace>(*this, index));
        return {faces_.back().get(), {wasLocked}};
    } catch (...) {
        if (!wasLocked)
            unlock();
        throw;
    }
}

const cmnString& pntFont::getLogfontName(uint32_t index) {
    // As long as nothing is installed, each call makes new names and tries again. A failure other
    // than a lack of memory is logged, and the name is returned all the same.
    if (!installed_) {
        rewriteNameTables();
        uint32_t count = 0;
        if (const platformError error = AddFontMemResourceEx(data(), size(), installed_, count)) {
            cmnErrorLog::Add(cmnAboutFonts, cmnFailed, cmnRecord, "pntFont::getLogfontName",
                             "AddFontMemResourceEx failed; err: %d", error);
            if (error == ERROR_NOT_ENOUGH_MEMORY)
                throw std::bad_alloc();
        }
    }
    return names_.at(index);
}

void pntFont::rewriteNameTables() {
    names_.clear();
    // Only what lies inside the font file itself is looked at and changed.
    const otfTable font(data(), std::min(getSize(), size()));
    const uint64_t areas = nameAreaOffset(font.size());
    const bool collection = std::memcmp(data(), "ttcf", std::min<uint64_t>(size(), 4)) == 0;
    for (uint32_t i = 0; i < faceCount_; ++i) {
        names_.push_back(makeUniqueName());
        const uint64_t area = areas + uint64_t{i} * nameAreaSize;
        uint8_t* table = data() + area;
        writeNameTable(table, names_.back());
        uint32_t checksum = 0;
        // A table's checksum is the sum of its big-endian 32-bit words, with the overflow dropped.
        for (uint32_t at = 0; at < nameAreaSize; at += 4)
            checksum += otfTable(table, nameAreaSize).u32(at);

        const uint64_t directory = collection ? font.u32(12 + uint64_t{i} * 4) : 0;
        for (uint32_t entry = 0, count = font.u16(directory + 4); entry < count; ++entry) {
            const uint64_t record = directory + 12 + uint64_t{entry} * 16;
            // The count comes from the file, so the walk ends at the first record that isn't
            // wholly inside it.
            if (!font.holds(record, 16))
                break;
            if (std::memcmp(data() + record, "name", 4) == 0) {
                // Behind the tag a record holds checksum, offset and length. The offset counts
                // from the start of the file, in collections too, so `area` fits as it is.
                put(data() + record + 4, checksum, 4);
                put(data() + record + 8, static_cast<uint32_t>(area), 4);
                put(data() + record + 12, nameAreaSize, 4);
            } else if (std::memcmp(data() + record, "head", 4) == 0 &&
                       font.holds(font.u32(record + 8), 12)) {
                // The field takes bytes 8 to 11 of 'head', hence the test for 12 bytes. Its old
                // value no longer fits the changed file.
                put(data() + font.u32(record + 8) + 8, 0, 4);  // the file's checksum
            }
        }
    }
}
