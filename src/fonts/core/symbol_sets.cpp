/*
 * Resolves symbol sets against the tables in context.symbolSetTables by linear search, either by
 * the caller's code or by the name that font headers use. fzenSymbolSetSelect leaves its result in
 * context.symbols, where inForce tells which set the other fields belong to. fzenSymbolMap ignores
 * that state and searches again for context.selected.symbolSet. fzenCodeRange, and a lookup that
 * searches in vain, set inForce to 0, so that the next select of a set does its work anew.
 */
#include "fonts/core/symbol_sets.h"

#include "fonts/core/bytes.h"
#include "fonts/core/context.h"

// A symbol-set table: bytes 4..5 entry count, 6..7 entry size, entries from byte 8. An entry:
//   0  code of the symbol set, low byte first     10  number of codes
//   2  the set as font headers name it            20  offset of the mapping data in the table
//   8  first code                                 24  TrueType: platform, encoding of the map
// All values but the first are big-endian. Table 0 serves own and PostScript fonts, table 1
// TrueType and collections.

namespace {

int tableOf(std::uint16_t typeBits) {
    const int technology = typeBits & fzenTypeTechnology;
    return technology == fzenTrueType || technology == fzenCollection;
}

std::uint16_t codeOf(const std::uint8_t* entry) {
    return fzenLittle16(entry);
}

// The two sets below 0xFF00 that need no table are named one by one: 0xFEFF is searched for, while
// 0x8100 and 0xFF00 are not.
bool needsTable(std::uint16_t symbolSet) {
    return symbolSet < 0xFF00 && symbolSet != 0x8100 && symbolSet != 0x8200;
}

// The first match wins when entries repeat, and a null table counts as empty. The stride is the
// table's own entry size, so entries may hold more fields than are read here.
template <class Matches>
const std::uint8_t* findEntry(const std::uint8_t* table, Matches matches) {
    if (!table)
        return nullptr;
    const unsigned count = fzenBig16(table + 4);
    const unsigned size = fzenBig16(table + 6);
    for (unsigned i = 0; i < count; ++i)
        if (matches(table + 8 + i * size))
            return table + 8 + i * size;
    return nullptr;
}

const std::uint8_t* findSet(const std::uint8_t* table, std::uint16_t symbolSet) {
    return findEntry(table, [symbolSet](const std::uint8_t* e) { return codeOf(e) == symbolSet; });
}

}  // namespace

bool fzenSymbolSetSelect(FzenContext& context, std::uint16_t symbolSet, std::uint16_t typeBits) {
    FzenSymbols& symbols = context.symbols;
    if (symbols.inForce == symbolSet)
        return true;
    // Cleared before the search: after a failure the fields must not pass for those of the set
    // asked for or of the one before.
    symbols.inForce = 0;
    if (needsTable(symbolSet)) {
        const int index = tableOf(typeBits);
        const std::uint8_t* table = context.symbolSetTables[index];
        const std::uint8_t* entry = findSet(table, symbolSet);
        if (!entry)
            return false;
        symbols.firstCode = fzenBig16(entry + 8);
        // The last code is inclusive: first code 32 and 96 codes give 32 + 96 - 1 = 127.
        symbols.lastCode =
            static_cast<std::uint16_t>(symbols.firstCode + fzenBig16(entry + 10) - 1);
        symbols.mapping = table + fzenBig32(entry + 20);
        if (index == 1) {
            symbols.platform = fzenBig16(entry + 24);
            symbols.encoding = fzenBig16(entry + 26);
        }
    }
    symbols.inForce = symbolSet;
    return true;
}

std::uint32_t fzenSymbolMap(const FzenContext& context, std::uint16_t technology,
                            std::uint32_t code) {
    const std::uint16_t symbolSet = context.selected.symbolSet;
    if (!needsTable(symbolSet))
        return code;
    const std::uint8_t* table = context.symbolSetTables[tableOf(technology)];
    const std::uint8_t* entry = findSet(table, symbolSet);
    if (!entry)
        return 0;
    // Unsigned on purpose of the range test below: with first code 32, code 31 gives 0xFFFFFFFF,
    // which fails the same comparison as a code past the end. The mapping data holds two bytes a
    // code.
    const std::uint32_t index = code - fzenBig16(entry + 8);
    return index < fzenBig16(entry + 10) ? fzenBig16(table + fzenBig32(entry + 20) + 2 * index) : 0;
}

void fzenCodeRange(FzenContext& context, const FzenFontRequest& request) {
    FzenSymbols& symbols = context.symbols;
    symbols.inForce = 0;
    symbols.mapping = nullptr;
    // The last word read ends at byte 40, so shorter data leaves the old range in place, though
    // the set in force and its mapping are gone already.
    if (!(request.typeBits & fzenTypeHeader) || request.fontDataSize < 40)
        return;
    const auto word = fzenTechnologyOf(request) == fzenOwnFormat ? fzenLittle16 : fzenBig16;
    symbols.firstCode = word(request.fontData + 36);
    symbols.lastCode = word(request.fontData + 38);
}

std::uint16_t fzenSymbolSetLookup(FzenContext& context, const FzenFontRequest& request,
                                  std::uint16_t headerSymbolSet) {
    if (fzenTechnologyOf(request) == fzenCollection)
        return 0;
    const std::uint8_t* entry =
        findEntry(context.symbolSetTables[tableOf(request.typeBits)],
                  [&](const std::uint8_t* e) { return fzenBig16(e + 2) == headerSymbolSet; });
    if (entry)
        return codeOf(entry);
    // Reached when no entry bears the name; a collection returns above without touching the state.
    context.symbols.inForce = 0;
    return 0;
}
