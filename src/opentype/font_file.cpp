/*
 * Opens one face of a TrueType or OpenType file and answers questions about its characters, glyph
 * metrics, outlines and names. Both constructors set file_ and then run initializeObject(), which
 * picks the face's directory, finds the tables, chooses a character map, checks versions and reads
 * the basic numbers; a font that fails a required check is refused by an exception. The queries
 * rely on the state left by that setup: text goes through charToGlyph() to a glyph index, and the
 * index leads to advances, origins, boxes and outline data. Metrics stay in font units, while
 * boxes are divided by unitsPerEm_.
 */
#include "opentype/font_file.h"

#include <algorithm>
#include <cstring>

#include "foundation/failure.h"
#include "foundation/meter.h"
#include "foundation/stream.h"

// A font file is a directory of tables, each with a tag, a checksum, an offset and a length; a
// collection has one directory a face, and faces may share tables. Numbers are big-endian.

namespace {

// The place that failures during opening are reported under, also by initializeObject(),
// openCharacterMap() and checkVersions(), not just by the method it names.
constexpr char opening[] = "cmnOtf::initializeTables";

// Callers put no return behind a call, since it leaves by an exception. The explicit throw keeps
// the promise of [[noreturn]] should Add() come back.
template <class... Args>
[[noreturn]] void refuse(const char* location, const char* format, const Args&... args) {
    cmnErrorLog::Add(cmnAboutFonts, cmnInvalid, cmnRecordAndThrow, location, format, args...);
    throw cmnException(location, format, args...);  // the log threw already
}

// For what the reader can do without: an event only.
template <class... Args>
void remark(const char* format, const Args&... args) {
    cmnErrorLog::Add(cmnAboutFonts, cmnInvalid, cmnRecord, opening, format, args...);
}

// The sum of a table's words; the last one is filled up with zeros.
uint32_t checksum(otfTable table) {
    cmnMeter::charge(cmnCost::fontBytes, table.size());
    uint32_t sum = 0;
    // The part made of complete words. A table of 10 bytes has 8 here; its bytes 8 and 9 are added
    // below, shifted by 24 and 16 bits as if two zero bytes followed.
    const uint64_t whole = table.size() / 4 * 4;
    for (uint64_t at = 0; at < whole; at += 4) {
        uint32_t word;
        // Copied rather than read through a pointer cast, because the table may begin at an
        // address that isn't aligned for 32 bits. The swap below takes the machine to be
        // little-endian.
        std::memcpy(&word, table.data() + at, 4);
        sum += __builtin_bswap32(word);
    }
    for (uint64_t at = whole; at < table.size(); ++at)
        sum += uint32_t{table.u8(at)} << (24 - 8 * (at - whole));
    return sum;
}

// The first of `count` sorted entries whose key isn't below the wanted one.
template <class Key>
uint32_t firstNotBelow(uint32_t count, uint32_t wanted, Key&& key) {
    // Entries before `low` are known to be below the wanted key, and `count` entries from `low` on
    // are still open. With keys 10, 20, 30 and 20 wanted, the middle one isn't below, so one entry
    // stays open; 10 is below, and the result is 1. When all keys are below, the result is the
    // original count, so callers must check for that before they use the entry.
    uint32_t low = 0;
    while (count > 0) {
        const uint32_t half = count / 2;
        if (key(low + half) < wanted) {
            low += half + 1;
            count -= half + 1;
        } else {
            count = half;
        }
    }
    return low;
}

// Segments in parallel arrays: last codes, a blank word, first codes, deltas, offsets. An offset
// that isn't 0 leads from its own place into the glyph array behind.
uint32_t lookupSegments(otfTable map, uint32_t code) {
    // The field holds twice the number of segments, which is also the length of one array in
    // bytes; an odd value is rounded down. With 8 bytes there are 4 segments: last codes at 14,
    // the blank word at 22, first codes at 24, deltas at 32 and offsets at 40.
    const uint64_t bytes = map.u16(6) & ~1u;
    const uint32_t segments = static_cast<uint32_t>(bytes / 2);
    const uint64_t i =
        firstNotBelow(segments, code, [&](uint32_t at) { return map.u16(14 + uint64_t{at} * 2); });
    const uint64_t first = 16 + bytes + i * 2;
    // The search finds the first segment that ends at or behind the code. The code may still lie
    // in the gap before that segment, and then has no glyph.
    if (i >= segments || code < map.u16(first))
        return 0;
    // Deltas may stand for negative numbers, so sums are cut to 16 bits. Code 0x41 with delta
    // 0xFFE3 gives 0x10024, thus glyph 0x24.
    const uint32_t delta = map.u16(first + bytes);
    const uint64_t offsetAt = first + bytes * 2;
    const uint32_t offset = map.u16(offsetAt);
    if (offset == 0)
        return (code + delta) & 0xFFFF;
    // The offset counts bytes from where it is stored, and two bytes per code are added for the
    // place within the segment. A 0 in the glyph array means a missing character and must stay 0,
    // so the delta is left off.
    const uint32_t glyph = map.u16(offsetAt + offset + uint64_t{code - map.u16(first)} * 2);
    return glyph ? (glyph + delta) & 0xFFFF : 0;
}

// Groups {first code, last code, first glyph} of 32 bits each.
uint32_t lookupGroups(otfTable map, uint32_t code) {
    // The table's own count is capped by the groups that fit behind the 16-byte header, so a count
    // that is too large can't lead the search past the end.
    const uint64_t room = map.from(16).size() / 12;
    const uint32_t count = static_cast<uint32_t>(std::min<uint64_t>(map.u32(12), room));
    const uint64_t i =
        firstNotBelow(count, code, [&](uint32_t at) { return map.u32(20 + uint64_t{at} * 12); });
    const uint64_t first = 16 + i * 12;
    if (i >= count || code < map.u32(first))
        return 0;
    // Glyphs run on with the codes: in a group from 0x1F600 whose first glyph is 500, code 0x1F602
    // has glyph 502.
    return (map.u32(first + 8) + code - map.u32(first)) & 0xFFFF;
}

// Stands for whatever encoding a record has; mapChoices uses it for platform 0.
constexpr uint16_t any = 0xFFFF;

// Character maps in the order of preference.
struct MapChoice {
    uint16_t platform;
    uint16_t encoding;
    uint32_t codePage;  // 0: codes are Unicode
};
// The order decides which map a font with several gets, so moving a row changes the glyphs found.
// Rows with a code page make charToGlyph() convert characters first; {3, 0} has none, and its
// codes are tried again at 0xF000.
constexpr MapChoice mapChoices[] = {
    {3, 10, 0},  {3, 1, 0}, {3, 5, 20949}, {3, 4, 950},   {3, 3, 936},
    {3, 2, 932}, {3, 0, 0}, {0, any, 0},   {1, 0, 10000},
};

struct EncodingName {
    uint32_t number;
    std::string_view name;
};
constexpr EncodingName platform3Names[] = {
    {0, "adobe-symbol-encoding"},
    {1, "utf-16"},
    {2, "shift-jis"},
    {3, "gb2312"},
    {4, "big5"},
    {5, "euc-kr"},
    {6, "iso-2022-kr"},
    {10, "iso-10646-ucs-4"},
};
constexpr EncodingName characterSetNames[] = {
    {0, "windows-1252"},   {2, "adobe-symbol-encoding"},
    {77, "macintosh"},     {128, "shift-jis"},
    {129, "iso-2022-kr"},  {130, "iso-2022-kr"},
    {134, "gb2312"},       {136, "big5"},
    {161, "windows-1253"}, {162, "windows-1254"},
    {163, "windows-1258"}, {177, "windows-1255"},
    {178, "windows-1256"}, {186, "windows-1257"},
    {204, "windows-1251"}, {222, "iso-8859-15"},
    {238, "windows-1250"},
};

// The first entry with the number wins; `otherwise` is the answer for a number that the list
// lacks.
template <size_t count>
std::string_view nameOf(const EncodingName (&names)[count], uint32_t number,
                        std::string_view otherwise) {
    for (const EncodingName& entry : names)
        if (entry.number == number)
            return entry.name;
    return otherwise;
}

// Windows language numbers, compared with the language field of the 'name' records.
constexpr uint32_t languageEnglish = 1033;
constexpr uint32_t languageKorean = 1042;
constexpr uint32_t languageChinese = 2052;

}  // namespace

// The result is an empty view for a character set that isn't in the list.
std::string_view cmnCharsetEncodingName(uint32_t characterSet) {
    return nameOf(characterSetNames, characterSet, {});
}

// Leaves ownData_ unset: file_ is made straight from the caller's pointer and size, whereas the
// stream constructor reads the file into a buffer of its own.
cmnOtf::cmnOtf(std::u16string_view uri, const uint8_t* data, uint64_t size, uint32_t faceIndex)
    : file_(data, size) {
    initializeObject(uri, faceIndex);
}

cmnOtf::cmnOtf(std::u16string_view uri, cmnStream* file, uint32_t faceIndex) {
    static constexpr char location[] = "cmnOtf::cmnOtf";
    uint64_t size = 0;
    // A null stream passes this check with size 0 and is refused below, together with streams that
    // can't be read.
    if (file && !file->getSize(&size))
        refuse(location, "%ls: Failed to reckon font size", uri);
    // At least one byte is asked for, so that a null result means lack of memory and not an empty
    // file.
    ownData_.reset(cmnAllocArray<uint8_t>(std::max<uint64_t>(size, 1)));
    if (!ownData_)
        throw std::bad_alloc();
    // The null check must come first. The stream may stand anywhere, so it is set to the beginning
    // before the whole size is read.
    if (!file || file->seek(0, cmnFromBegin) != 0 || !file->readAll(ownData_.get(), size))
        refuse(location, "%ls: Failed to read font data", uri);
    // The tables found from here on point into ownData_, which must therefore stay as it is for as
    // long as they are used.
    file_ = {ownData_.get(), size};
    initializeObject(uri, faceIndex);
}

cmnOtf::~cmnOtf() = default;

// The order of steps matters: trueType_ decides which tables are needed, the map and the versions
// are read from tables found before, and the outline checks need glyphCount_ and longLoca_.
void cmnOtf::initializeObject(std::u16string_view uri, uint32_t faceIndex) {
    static constexpr char location[] = "cmnOtf::initializeObject";
    constexpr uint32_t tagCollection = 0x74746366;  // 'ttcf'
    constexpr uint32_t tagCff = 0x4F54544F;         // 'OTTO'
    faceIndex_ = faceIndex;
    otfTable directory = file_;
    collection_ = file_.u32(0) == tagCollection;
    if (collection_) {
        // The face must be within the collection's count, and its 4-byte offset within the file.
        // For face 2 that offset is at 12 + 2 * 4 = 20.
        if (faceIndex >= file_.u32(8) || !file_.holds(12 + uint64_t{faceIndex} * 4, 4))
            refuse(location, "%ls: [M2.38]: Invalid face selection; face: %u", uri, faceIndex);
        // Just the directory moves. The table offsets in it count from the beginning of the file,
        // so file_ stays whole.
        directory = file_.from(file_.u32(12 + uint64_t{faceIndex} * 4));
    }
    const uint32_t version = directory.u32(0);
    if (version != tagCff && version != 0x10000)
        refuse(location, "%ls: [M2.39]: Invalid font; sfntVersion: %04X.%04X", uri, version >> 16,
               version & 0xFFFF);
    trueType_ = version != tagCff;
    initializeTables(uri, directory);
    openCharacterMap(uri);
    checkVersions(uri);

    // initializeTables() has made sure that 'maxp' has 6 bytes and 'head' has 54, so these fields
    // are there. unitsPerEm_ is a divisor later and must not be 0.
    glyphCount_ = maxp_.u16(4);
    unitsPerEm_ = head_.u16(18);
    if (unitsPerEm_ == 0)
        refuse(opening, "%ls: [M2.39]: Invalid 'head' table; unitsPerEm: 0", uri);
    if (trueType_) {
        // Must be set before outlineOffset() is called below, as it selects the width of the
        // 'loca' entries.
        longLoca_ = head_.u16(50) != 0;
        mayTurnContours_ =
            hasName(0, languageKorean, u"HanYang") || hasName(0, languageChinese, u"ZHONGYI");
        // But for the sign of missing characters.
        if (eblc_ && outlineOffset(1) == outlineOffset(glyphCount_))
            remark(
                "%ls: The font has bitmaps of some sizes and no outlines; its text may be missing",
                uri);
        return;
    }
    // The message of cmnCFF doesn't tell which font it is about, so it is wrapped in one that has
    // the uri. Other exceptions, such as lack of memory, pass through unchanged.
    try {
        cff_ = std::make_unique<cmnCFF>(cffTable_);
    } catch (const cmnException& e) {
        refuse(opening, "%ls: [M2.39]: Invalid 'CFF' table; %s", uri, e.message());
    }
}

void cmnOtf::initializeTables(std::u16string_view uri, otfTable directory) {
    // Never marks tables that may be missing: a font without them still opens, and the queries
    // fall back on other sources.
    enum Need { Always, Never, WithTrueType, WithCff };
    struct Entry {
        const char* tag;
        // The member to fill, which lets one loop serve all tables.
        otfTable cmnOtf::*table;
        uint32_t smallest;  // a shorter table counts as missing
        Need need;
        bool found;
    };
    // clang-format off
    Entry entries[] = {
        {"cmap", &cmnOtf::cmap_, 4, Always, false},
        {"head", &cmnOtf::head_, 54, Always, false},
        {"hhea", &cmnOtf::hhea_, 36, Always, false},
        {"hmtx", &cmnOtf::hmtx_, 0, Always, false},
        {"maxp", &cmnOtf::maxp_, 6, Always, false},
        {"name", &cmnOtf::name_, 6, Always, false},
        {"post", &cmnOtf::post_, 4, Always, false},
        {"glyf", &cmnOtf::glyf_, 0, WithTrueType, false},
        {"loca", &cmnOtf::loca_, 0, WithTrueType, false},
        {"CFF ", &cmnOtf::cffTable_, 4, WithCff, false},
        {"OS/2", &cmnOtf::os2_, 2, Never, false},
        {"EBLC", &cmnOtf::eblc_, 8, Never, false},
        {"vhea", &cmnOtf::vhea_, 36, Never, false},
        {"vmtx", &cmnOtf::vmtx_, 4, Never, false},
        {"VORG", &cmnOtf::vorg_, 8, Never, false},
    };
    // clang-format on

    const uint32_t count = directory.u16(4);
    // The header takes 12 bytes and a record 16, so 10 tables need 172 bytes. With this checked,
    // the loop below can take its records without further tests.
    if (!directory.holds(12, uint64_t{count} * 16))
        refuse(opening, "%ls: [M2.39]: Bad font; the table directory is cut off", uri);
    const uint8_t* previous = nullptr;
    for (uint32_t i = 0; i < count; ++i) {
        const otfTable record = directory.from(12 + uint64_t{i} * 16, 16);
        const uint8_t* tag = record.data();
        // Tags must consist of printable ASCII; this also lets the checksum remark print them as
        // characters.
        if (std::any_of(tag, tag + 4, [](uint8_t c) { return c < 32 || c > 126; }))
            refuse(opening, "%ls: [M2.39]: Invalid table tag: %02X%02X%02X%02X", uri, tag[0],
                   tag[1], tag[2], tag[3]);
        // Equal neighbours pass. Of records with the same tag, the first usable one is taken,
        // since `found` then shuts out the others.
        if (previous && std::memcmp(previous, tag, 4) > 0)
            refuse(opening,
                   "%ls: [M2.39]: Tables out of order; tag #%u: %02X%02X%02X%02X; tag #%u: "
                   "%02X%02X%02X%02X",
                   uri, i - 1, previous[0], previous[1], previous[2], previous[3], i, tag[0],
                   tag[1], tag[2], tag[3]);
        previous = tag;

        const uint32_t offset = record.u32(8);
        const uint32_t length = record.u32(12);
        // A record that points outside the file or is too short is passed over, not refused here.
        // If the table is needed, the loop at the end reports it as missing; if not, the font does
        // without it.
        for (Entry& entry : entries) {
            if (std::memcmp(entry.tag, tag, 4) != 0 || entry.found ||
                !file_.holds(offset, length) || length < entry.smallest)
                continue;
            entry.found = true;
            this->*entry.table = file_.from(offset, length);
            // A real sum is reckoned for 'glyf' alone, which means reading the whole table. The
            // others are given their recorded sum and so can't differ.
            const uint32_t sum = entry.table == &cmnOtf::glyf_ ? checksum(glyf_) : record.u32(4);
            // A program that changed glyphs may have left the old sum.
            if (sum != record.u32(4))
                remark(
                    "%ls: [M2.39]: Invalid checksum; table: %c%c%c%c; expected: 0x%08X; "
                    "actual: 0x%08X",
                    uri, tag[0], tag[1], tag[2], tag[3], record.u32(4), sum);
        }
    }
    for (const Entry& entry : entries) {
        const bool needed =
            entry.need == Always || entry.need == (trueType_ ? WithTrueType : WithCff);
        // Done after the whole directory is read, for a later record may still supply a table
        // whose first record was unusable.
        if (needed && !entry.found)
            refuse(opening, "%ls: [M2.39]: Missing '%s' table.", uri,
                   entry.need == WithCff ? "CFF" : entry.tag);
    }
}

void cmnOtf::openCharacterMap(std::u16string_view uri) {
    const uint32_t count = cmap_.u16(2);
    // The choices are the outer loop, so preference beats the order of records: a {3, 10} map wins
    // even when it stands behind a {3, 1} map.
    for (const MapChoice& choice : mapChoices) {
        for (uint32_t i = 0; i < count; ++i) {
            const otfTable record = cmap_.from(4 + uint64_t{i} * 8, 8);
            const uint32_t offset = record.u32(4);
            // The count may promise more records than the table holds, hence the size check. The
            // subtable must have at least the 2 bytes of its format, which checkVersions() reads.
            if (record.size() < 8 || record.u16(0) != choice.platform ||
                (choice.encoding != any && record.u16(2) != choice.encoding) ||
                !cmap_.holds(offset, 2))
                continue;
            // The view reaches to the end of 'cmap' and not to the end of the subtable; the
            // subtable's own length isn't consulted.
            map_ = cmap_.from(offset);
            mapPlatform_ = record.u16(0);
            mapEncoding_ = record.u16(2);
            // Setting codePage_ is what makes charToGlyph() convert. A page unknown to the system
            // leaves the font open, with just an event in the log.
            if (choice.codePage && !codePage_.emplace(choice.codePage).isKnown())
                cmnErrorLog::Add(cmnAboutFonts, cmnInvalid, cmnRecord, opening,
                                 "%ls: The system has no code page %u; text needs glyph indices",
                                 uri, choice.codePage);
            return;
        }
    }
    refuse(opening, "%ls: [M2.55]: No valid 'cmap' subtable is present.", uri);
}

void cmnOtf::checkVersions(std::u16string_view uri) const {
    if (const uint32_t version = cmap_.u16(0))
        refuse(opening, "%ls: [M2.39]: Invalid 'cmap' table; tableVersion: %04X", uri, version);
    const uint32_t format = map_.u16(0);
    if (format != 0 && format != 2 && format != 4 && format != 12)
        refuse(opening, "%ls: [M2.39]: Invalid 'cmap' subtable; format: %04X", uri, format);
    if (const uint32_t nameFormat = name_.u16(0))
        refuse(opening, "%ls: [M2.39]: Invalid 'name' table; format: %04X", uri, nameFormat);
    if (const uint32_t version = os2_.u16(0); version > 5)
        refuse(opening, "%ls: [M2.39]: Invalid 'OS/2' table; version: %04X", uri, version);

    // The reader depends on a version where others may have other fields; of 'post' it reads
    // nothing else, and the fields of 'vhea' are the same in all.
    struct Versions {
        otfTable table;
        const char* tag;
        const char* field;
        // Places left out of a list are 0. That is why the loop below rejects version 0 before it
        // counts matches; otherwise it would match the filling.
        uint32_t accepted[4];
        bool matters;
    };
    const Versions all[] = {
        {head_, "head", "tableVersion", {0x10000}, true},
        {hhea_, "hhea", "version", {0x10000}, true},
        {maxp_, "maxp", "tableVersion", {0x10000, 0x5000}, true},
        {post_, "post", "formatType", {0x10000, 0x20000, 0x25000, 0x30000}, false},
        {vhea_, "vhea", "version", {0x10000, 0x11000}, false},
        {vorg_, "VORG", "version", {0x10000}, true},
    };
    for (const Versions& one : all) {
        const uint32_t version = one.table.u32(0);
        // Tables that the font doesn't have are skipped, so an absent 'vhea' or 'VORG' causes no
        // message.
        if (!one.table || (version && std::count(one.accepted, one.accepted + 4, version) != 0))
            continue;
        static constexpr char format[] = "%ls: [M2.39]: Invalid '%s' table; %s: %04X.%04X";
        if (one.matters)
            refuse(opening, format, uri, one.tag, one.field, version >> 16, version & 0xFFFF);
        remark(format, uri, one.tag, one.field, version >> 16, version & 0xFFFF);
    }
}

uint32_t cmnOtf::lookup(uint32_t code) const {
    switch (map_.u16(0)) {
        case 0:
            // The glyphs are single bytes behind a 6-byte header, so code 65 is at byte 71.
            return code < 256 ? map_.u8(6 + uint64_t{code}) : 0;
        case 4:
            // This format has 16-bit codes. A larger one must not reach the search.
            return code <= 0xFFFF ? lookupSegments(map_, code) : 0;
        case 12:
            return lookupGroups(map_, code);
        default:
            return 0;
    }
}

// Gives 0, the glyph for missing characters, when nothing is found. `retry` allows a second look
// in symbol fonts.
uint16_t cmnOtf::charToGlyph(char32_t c, bool retry) const {
    const bool wide = c > 0xFFFF;  // only maps of Unicode know these
    // Conversion to a code page takes one 16-bit unit, so a larger character would be cut to a
    // different one.
    if (wide && codePage_)
        return 0;
    const uint32_t code = codePage_ ? codePage_->encode(static_cast<char16_t>(c)) : c;
    // A converted code of 0 counts as no conversion and isn't looked up.
    uint32_t glyph = codePage_ && code == 0 ? 0 : lookup(code);
    const bool symbols = mapPlatform_ == 3 && mapEncoding_ == 0;
    // Symbol maps often have character 0x41 at 0xF041; the plain code is tried first.
    if (glyph == 0 && retry && symbols && !wide)
        glyph = lookup(code + 0xF000);  // where symbol fonts keep their characters
    return static_cast<uint16_t>(glyph);
}

// Where in 'glyf' the glyph begins, and the one before it ends.
uint64_t cmnOtf::outlineOffset(uint32_t glyph) const {
    // The short form stores half of the offset: an entry of 150 means byte 300.
    return longLoca_ ? uint64_t{loca_.u32(uint64_t{glyph} * 4)}
                     : uint64_t{loca_.u16(uint64_t{glyph} * 2)} * 2;
}

otfTable cmnOtf::glyphGet(uint32_t glyph) const {
    // Throws on an index out of range, so the callers here that accept arbitrary glyphs compare
    // with glyphCount_ first.
    if (glyph >= glyphCount_)
        refuse("cmnOtf::glyphGet", "[M5.24]: Invalid glyph index: %u; max: %u", glyph, glyphCount_);
    const uint64_t width = longLoca_ ? 4 : 2;
    // A glyph needs its own entry and the next one, which marks its end. Glyph 5 in the short form
    // uses bytes 10 to 13; if they are cut off, it counts as empty.
    if (!loca_.holds(glyph * width, width * 2))
        return {};
    const uint64_t begin = outlineOffset(glyph);
    const uint64_t end = outlineOffset(glyph + 1);
    // Equal offsets are normal for a glyph without an outline, such as a space. Descending ones
    // are treated alike, which also keeps the unsigned difference from wrapping.
    return end > begin ? glyf_.from(begin, end - begin) : otfTable();
}

bool cmnOtf::hasGlyph(uint32_t glyph) const {
    return glyph < glyphCount_ && (cff_ ? cff_->hasGlyph(glyph) : bool(glyphGet(glyph)));
}

// Charges the meter for the outline and, in TrueType fonts, for its components too, by recursion.
// False means that the program is endless or the nesting too deep; what was charged until then
// stays charged.
bool cmnOtf::chargeOutline(uint32_t glyph, uint32_t depth) const {
    constexpr uint32_t depthMax = 16;
    if (cff_) {
        const uint32_t work = cff_->work(glyph);
        if (work == cmnCFF::endless)
            return false;
        cmnMeter::charge(cmnCost::outlineByte, work);
        return true;
    }
    // A component may name any glyph number. One beyond the font counts as empty here instead of
    // making glyphGet() throw.
    const otfTable record = glyph < glyphCount_ ? glyphGet(glyph) : otfTable();
    cmnMeter::charge(cmnCost::outlineByte, record.size());
    // The first field is the number of contours; a negative one marks a glyph made of components.
    if (record.i16(0) >= 0)
        return true;
    // Components: flags, a glyph, its place in bytes or words, and up to four scales.
    uint32_t flags = 0x20;
    // Components begin behind the 10-byte header. Flag 0x20 says that another follows, and its
    // starting value lets the first one in.
    for (uint64_t at = 10; flags & 0x20 && at < record.size();) {
        flags = record.u16(at);
        // The limit also ends the recursion when a glyph contains itself, directly or through
        // others.
        if (depth == depthMax || !chargeOutline(record.u16(at + 2), depth + 1))
            return false;
        // Flags and glyph take 4 bytes, the place 4 more as words or 2 as bytes. Then come one
        // scale (flag 8), two (0x40) or four (0x80) of 2 bytes each. Flags 0x29 thus make 8 + 2 =
        // 10 bytes, and the next component begins at 20.
        at += (flags & 1 ? 8 : 6) + (flags & 8 ? 2 : flags & 0x40 ? 4 : flags & 0x80 ? 8 : 0);
    }
    return true;
}

// 'hmtx' and 'vmtx' hold pairs {advance, side bearing}; the glyphs behind the last pair have its
// advance, and side bearings of their own.

uint32_t cmnOtf::advanceWidth(uint32_t glyph) const {
    const uint32_t pairs = hhea_.u16(34);
    // With 3 pairs, glyph 10 uses the pair at byte 8. The test for 0 pairs keeps `pairs - 1` from
    // wrapping around.
    return pairs ? hmtx_.u16(uint64_t{std::min(glyph, pairs - 1)} * 4) : 0;
}

namespace {

int32_t sideBearing(otfTable metrics, uint32_t pairs, uint32_t glyph) {
    // With 3 pairs, glyph 1 has its bearing at byte 6, and glyph 10 at 3 * 4 + 7 * 2 = 26.
    return glyph < pairs ? metrics.i16(uint64_t{glyph} * 4 + 2)
                         : metrics.i16(uint64_t{pairs} * 4 + uint64_t{glyph - pairs} * 2);
}

}  // namespace

int32_t cmnOtf::typographic(uint64_t os2Offset, uint64_t hheaOffset) const {
    // An 'OS/2' table of 78 bytes has the typographic fields, while short old ones end before
    // them. Ascender and descender are chosen by the same test, so they come from the same table.
    return os2_.size() >= 78 ? os2_.i16(os2Offset) : hhea_.i16(hheaOffset);
}

// The height of the origin for vertical text, from the best source there is: 'VORG', then the top
// side bearing, then the ascender.
int32_t cmnOtf::verticalOrigin(uint32_t glyph) const {
    if (cff_ && vorg_) {
        const uint32_t count = vorg_.u16(6);
        const uint64_t at = 8 + uint64_t{4} * firstNotBelow(count, glyph, [&](uint32_t i) {
                                    return vorg_.u16(8 + uint64_t{i} * 4);
                                });
        // The search gives the place where the glyph would be, so the entry must be compared.
        // Glyphs without an entry have the default at byte 4.
        const bool found = at < 8 + uint64_t{count} * 4 && vorg_.u16(at) == glyph;
        return found && vorg_.holds(at, 4) ? vorg_.i16(at + 2) : vorg_.i16(4);
    }
    if (vhea_ && vmtx_) {
        // The bearing is measured down from the origin to the top of the outline, so adding the
        // two gives the origin: 120 + 760 = 880.
        const int32_t yMax = cff_                  ? cff_->yMax(glyph)
                             : glyph < glyphCount_ ? glyphGet(glyph).i16(8)
                                                   : 0;
        return sideBearing(vmtx_, vhea_.u16(34), glyph) + yMax;
    }
    return typographic(68, 4);
}

float cmnOtf::originX(uint32_t glyph, bool sideways, bool rightToLeft) const {
    const float width = static_cast<float>(advanceWidth(glyph));
    // Sideways glyphs are centred on the vertical line, hence half the width.
    return sideways ? width * 0.5f : rightToLeft ? -width : 0;
}

float cmnOtf::originY(uint32_t glyph, bool sideways) const {
    return sideways ? static_cast<float>(verticalOrigin(glyph)) : 0;
}

float cmnOtf::advance(uint32_t glyph, bool sideways, bool rightToLeft) const {
    if (!sideways) {
        const float width = static_cast<float>(advanceWidth(glyph));
        return rightToLeft ? -width : width;
    }
    const uint32_t pairs = vhea_.u16(34);
    // Without usable vertical metrics, the advance is the origin's height plus the depth of the
    // descender: 880 and -120 give 1000. The absolute value also serves fonts that store the
    // descender as positive.
    if (vmtx_ && pairs)
        return vmtx_.u16(uint64_t{std::min(glyph, pairs - 1)} * 4);
    return static_cast<float>(verticalOrigin(glyph) + std::abs(typographic(70, 6)));
}

cmnRect cmnOtf::glyphBox(uint32_t glyph) const {
    const otfTable record = trueType_ && glyph < glyphCount_ ? glyphGet(glyph) : otfTable();
    const int32_t xMin = record.i16(2);
    // Glyphs of CFF fonts, empty ones and those with a box turned inside out get the box of the
    // whole font.
    if (record.size() < 10 || record.i16(6) <= xMin || record.i16(8) <= record.i16(4))
        return fontBox();
    const bool atBearing = !(head_.u16(16) & 2);  // the outline is moved to its side bearing
    const int32_t left = atBearing ? sideBearing(hmtx_, hhea_.u16(34), glyph) : xMin;
    // The width of the outline is kept when it moves: xMin 50, xMax 550 and a bearing of 80 give
    // 80 to 580.
    const int32_t right = left + record.i16(6) - xMin;
    return {left / unitsPerEm_, record.i16(8) / unitsPerEm_, right / unitsPerEm_,
            record.i16(4) / unitsPerEm_};
}

cmnRect cmnOtf::fontBox() const {
    const cmnRect box{head_.i16(36) / unitsPerEm_, head_.i16(42) / unitsPerEm_,
                      head_.i16(40) / unitsPerEm_, head_.i16(38) / unitsPerEm_};
    // Fonts that leave the box out must not lose their text.
    return box.x0 < box.x1 && box.y0 > box.y1 ? box : cmnRect{-1, 2, 2, -1};
}

// Appends the matching names to `list` and tells whether this call added one; what was in the list
// before stays and doesn't count towards the limit.
bool cmnOtf::getName(Names& list, uint32_t nameId, uint32_t platform, uint32_t encoding,
                     uint32_t language) const {
    const auto matches = [](uint32_t wanted, uint32_t value) {
        return wanted == anyOf || wanted == value;
    };
    constexpr size_t namesMax = 1000;  // of one kind; more than any font has
    const size_t before = list.size();
    const otfTable strings = name_.from(name_.u16(4));
    cmnMeter::charge(cmnCost::compare, name_.u16(2));
    for (uint32_t i = 0, count = name_.u16(2); i < count && list.size() - before < namesMax; ++i) {
        const otfTable record = name_.from(6 + uint64_t{i} * 12, 12);
        // The table may end before its count is reached; the records behind would be cut off as
        // well.
        if (record.size() < 12)
            break;
        if (!matches(platform, record.u16(0)) || !matches(encoding, record.u16(2)) ||
            !matches(language, record.u16(4)) || record.u16(6) != nameId)
            continue;
        const otfTable text = strings.from(record.u16(10), record.u16(8));
        cmnMeter::charge(cmnCost::compare, text.size());
        const uint32_t unit = record.u16(0) == 1 ? 1 : 2;  // Macintosh names are bytes
        cmnString name;
        // An odd byte at the end of a two-byte name is dropped: 7 bytes give 3 characters.
        for (uint64_t at = 0; at + unit <= text.size(); at += unit)
            name.appendChar(unit == 1 ? text.u8(at) : text.u16(at));
        list.push_back(std::move(name));
    }
    return list.size() > before;
}

bool cmnOtf::hasName(uint32_t nameId, uint32_t language, std::u16string_view part) const {
    Names names;
    // The result can be ignored, since an empty list has no match below. Just Windows names in
    // Unicode (platform 3, encoding 1) are searched.
    getName(names, nameId, 3, 1, language);
    return std::any_of(names.begin(), names.end(), [&](const cmnString& name) {
        return name.view().find(part) != std::u16string_view::npos;
    });
}

cmnFaceInfo cmnOtf::getFaceInfo() const {
    cmnFaceInfo info;
    // Takes the first match in table order, from any platform, provided that its language number
    // is the English one; else the name stays empty.
    const auto first = [&](uint32_t nameId) {
        Names names;
        return getName(names, nameId, anyOf, anyOf, languageEnglish) ? names[0] : cmnString();
    };
    info.family = first(1);
    info.postScriptName = first(6);
    info.bold = os2_.u16(62) & 0x20;
    info.italic = os2_.u16(62) & 1;
    // Describes the map that openCharacterMap() chose, not all the maps that the font has.
    info.encoding = mapPlatform_ == 1   ? "macintosh"
                    : mapPlatform_ == 3 ? nameOf(platform3Names, mapEncoding_, "unknown-8bit")
                                        : "unknown-8bit";
    return info;
}

// Tells how many characters go on a line of this width. With advances of 5 and width 22, "ab cd"
// passes the limit at 'd' with 25, and the result is 2, the index of the space.
uint32_t cmnOtf::textFit(std::u16string_view text, float width, float size) const {
    float sum = 0;
    uint32_t lastBreak = 0;
    for (uint32_t i = 0; i < text.size(); ++i) {
        const char16_t c = text[i];
        sum += static_cast<float>(advanceWidth(charToGlyph(c))) / unitsPerEm_ * size;
        // Text that fills the width exactly counts as too long. The result is 0 when no blank came
        // before, so the caller must deal with a first word that doesn't fit.
        if (sum >= width)
            return lastBreak;
        // Noted after the width check, so a blank that itself goes over the edge isn't taken as
        // the break.
        if (c == u' ' || c == u'\t' || c == u'\r' || c == u'\n')
            lastBreak = i;
    }
    return static_cast<uint32_t>(text.size());
}
