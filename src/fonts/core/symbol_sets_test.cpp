/*
 * Runs lookup and select against one hand-made table of a single entry, and checks the fields that
 * select derives from it.
 */
#include "fonts/core/symbol_sets.h"

#include <doctest/doctest.h>

#include "fonts/core/test_technology.h"

TEST_CASE("symbol sets come from the table of their technology") {
    // One set: code 0x0115, named 0x0277 by headers, codes 32 to 127, map 3, 1.
    const std::uint8_t table[] = {0, 0,  0, 0, 0, 1, 0, 28, 0x15, 1, 2, 0x77, 0, 0,  0, 0, 0, 32,
                                  0, 96, 0, 0, 0, 0, 0, 0,  0,    0, 0, 0,    0, 36, 0, 3, 0, 1};
    FakeEngine engine;
    FzenContext& context = engine.context;
    context.symbolSetTables[1] = table;
    FzenFontRequest request{};
    request.typeBits = fzenTrueType;
    CHECK(fzenSymbolSetLookup(context, request, 0x277) == 0x115);
    CHECK(fzenSymbolSetLookup(context, request, 0x278) == 0);
    CHECK(fzenSymbolSetSelect(context, 0x115, fzenTrueType));
    CHECK(context.symbols.firstCode == 32);
    CHECK(context.symbols.lastCode == 127);
    CHECK(context.symbols.mapping == table + 36);
    CHECK(context.symbols.platform == 3);
    // This failure also puts the set 0x0115 out of force. The next select must therefore search,
    // and it looks in table 0, which the test leaves unset; without this line the early return for
    // a set already in force would answer true.
    CHECK(!fzenSymbolSetSelect(context, 0x115 + 1, fzenTrueType));
    CHECK(!fzenSymbolSetSelect(context, 0x115, fzenPostScript));
    // Those that name a map of the font need no table.
    for (const std::uint16_t set : {0x8100, 0x8200, 0xFF11, 0xFFFC})
        CHECK(fzenSymbolSetSelect(context, set, fzenPostScript));
}
