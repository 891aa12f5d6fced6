/*
 * Supplies tests with whole font files as strings. testFont() reads an installed one,
 * TestFontTables splits it into tables that a test can change and file() joins them again with
 * fresh offsets and checksums, so that a change doesn't bring others with it. testPrograms()
 * builds on both: it writes a small 'CFF ' table and puts it in the place of an installed font's
 * own.
 */
#pragma once

#include <cstdint>
#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "opentype/table.h"

// Font files for tests: the system's, and altered ones.

inline std::string testFont(const std::string& name) {
    std::ifstream file("/usr/share/fonts/" + name, std::ios::binary);
    std::string data{std::istreambuf_iterator<char>(file), {}};
    if (data.empty())
        throw std::runtime_error("no font " + name);
    return data;
}

inline constexpr char testDejaVu[] = "truetype/dejavu/DejaVuSans.ttf";
inline constexpr char testNimbus[] = "opentype/urw-base35/NimbusSans-Regular.otf";
inline constexpr char testNoto[] = "opentype/noto/NotoSansCJK-Regular.ttc";
inline constexpr char testDroid[] = "truetype/droid/DroidSansFallbackFull.ttf";

// A font file taken to pieces: its tables can be changed before it is put together again.
struct TestFontTables {
    std::string version;
    // The map keeps the tags in ascending order, in which file() then writes the directory.
    std::map<std::string, std::string> tables;

    // Expects a single font: the directory is read at the start of the file, where a collection
    // has a header of its own.
    explicit TestFontTables(const std::string& file) : version(file.substr(0, 4)) {
        const otfTable data(reinterpret_cast<const uint8_t*>(file.data()), file.size());
        for (uint32_t i = 0; i < data.u16(4); ++i) {
            const uint32_t at = 12 + i * 16;
            tables[file.substr(at, 4)] = file.substr(data.u32(at + 8), data.u32(at + 12));
        }
    }

    // Writes the highest byte first: 10 in four bytes becomes 0, 0, 0, 10. It overwrites and never
    // extends; a place beyond the end throws.
    static void put(std::string& bytes, size_t at, uint32_t value, int size) {
        for (int i = 0; i < size; ++i)
            bytes.at(at + i) = static_cast<char>(value >> (8 * (size - 1 - i)));
    }
    void put16(const std::string& table, size_t at, uint32_t value) {
        put(tables.at(table), at, value, 2);
    }

    std::string file() const {
        std::string out = version + std::string(8 + 16 * tables.size(), '\0');
        put(out, 4, static_cast<uint32_t>(tables.size()), 2);
        size_t record = 12;
        for (const auto& [tag, bytes] : tables) {
            uint32_t sum = 0;
            // The checksum adds up big-endian words modulo 2^32. A last word that is incomplete
            // counts as if filled with zeros.
            for (size_t i = 0; i < bytes.size(); ++i)
                sum += uint32_t{static_cast<uint8_t>(bytes[i])} << (24 - i % 4 * 8);
            out.replace(record, 4, tag);
            put(out, record + 4, sum, 4);
            // The table is appended further down, so the present size is its offset. Padding to
            // four bytes follows it and isn't part of the length.
            put(out, record + 8, static_cast<uint32_t>(out.size()), 4);
            put(out, record + 12, static_cast<uint32_t>(bytes.size()), 4);
            out += bytes;
            out.resize((out.size() + 3) / 4 * 4);
            record += 16;
        }
        return out;
    }
};

// A font of PostScript outlines: Type 2 programs, the subroutines that they share, and what else
// its Top dictionary says.
inline std::string testPrograms(const std::vector<std::string>& glyphs,
                                const std::vector<std::string>& subroutines,
                                const std::string& remark = {}) {
    const auto number = [](size_t value, int size) {
        std::string bytes(size, '\0');
        TestFontTables::put(bytes, 0, static_cast<uint32_t>(value), size);
        return bytes;
    };
    // Offsets count from 1 and there is one more than items, as each also ends the item before:
    // lengths 2 and 3 give 1, 3, 6.
    const auto list = [&](const std::vector<std::string>& items) {
        std::string data, offsets = number(1, 4);
        for (const std::string& item : items) {
            data += item;
            offsets += number(data.size() + 1, 4);
        }
        return number(items.size(), 2) + '\4' + offsets + data;
    };
    const std::string names = "\1" + number(4 << 8 | 4, 3) + list({"A"});
    const std::string shared = list({"A"}) + list(subroutines);
    const std::string charset = '\2' + number(1, 2) + number(glyphs.size(), 2);
    // Where charset and glyphs are, and an empty Private dictionary.
    const auto top = [&](size_t at) {
        return list({'\x1D' + number(at, 4) + "\x0F\x1D" + number(at + charset.size(), 4) +
                     "\x11\x8B\x8B\x12" + remark});
    };
    // Numbers in the dictionary take five bytes whatever their value, so top(0) is as long as the
    // final one and can be measured before the offset is known.
    const size_t at = names.size() + top(0).size() + shared.size();
    TestFontTables font(testFont(testNimbus));
    font.tables["CFF "] = names + top(at) + shared + charset + list(glyphs);
    // The other tables remain those of the installed font, so the glyph count has to be brought in
    // line with the new programs.
    font.put16("maxp", 4, static_cast<uint32_t>(glyphs.size()));
    return font.file();
}
