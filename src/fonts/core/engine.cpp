/*
 * Runs the life cycle of a context: defaults, entering, selecting a font, fetching characters,
 * forgetting or purging, leaving. Selecting checks the request, reads the header that a font in
 * memory may carry, copies the request into the context and then picks an instance and a code
 * mapping for the copy. Fetching works on that stored selection: a cached record answers at once,
 * a miss is made and cached, and a failure is cached as a record that holds its error. Entering
 * and releasing are tied together by the bits of `stateFlags`, which tell whether the font and
 * instance lists exist.
 */
#include "fonts/core/engine.h"

#include <cstring>

#include "fonts/core/bytes.h"
#include "fonts/core/cache.h"
#include "fonts/core/character.h"
#include "fonts/core/symbol_sets.h"

namespace {

// Where a font header has its fields.
enum FzenFontHeader {
    headerFormat = 2,
    headerFontType = 3,
    headerName = 4,
    headerSymbolSet = 14,
    headerFontNumber = 44,
    headerDataKind = 70,
};

bool hasModuleName(const std::uint8_t* header) {
    // The comparison includes the closing zero, 21 bytes from offset 4, so a longer name that
    // merely begins like this does not match.
    static constexpr char name[] = "EXTERNAL FONT MODULE";
    return std::memcmp(header + headerName, name, sizeof name) == 0;
}

// What a font header in memory says about its codes.
struct HeaderCodes {
    bool special = false;  // its font type has codes of its own
    std::uint16_t symbolSet = 0;
};

// With fzenFlagHeaderKind the byte at 70 decides alone, and anything but 1 means bitmaps. Without
// it the format decides, and that byte matters only for format 16.
bool holdsBitmaps(const std::uint8_t* header, std::uint32_t flags) {
    const int format = header[headerFormat];
    if (flags & fzenFlagHeaderKind)
        return header[headerDataKind] != 1;
    return format == 0 || format == 20 || (format == 16 && header[headerDataKind] == 254);
}

// The headers of directory fonts are little-endian.
std::uint16_t readHeader(FzenContext& context, FzenFontRequest& request, HeaderCodes& codes) {
    const std::uint8_t* header = request.fontData;
    // The byte at 70 is the farthest one read, so a header needs at least 71 bytes. The reads
    // below and holdsBitmaps rely on this check and make none of their own.
    if (!header || request.fontDataSize <= headerDataKind)
        return fzenErrorNoData;
    if (fzenTechnologyOf(request) == fzenPostScript)
        return fzenErrorNotSupported;

    codes.special = header[headerFontType] > 2;
    const bool mapped = request.symbolSet != fzenSymbolSetNone &&
                        !(request.flags & fzenFlagGlyphCodes) && !codes.special;
    if (!hasModuleName(header)) {
        const bool little = fzenTechnologyOf(request) == fzenOwnFormat;
        // Goes into the caller's request, not only into the context's copy. The low 24 bits count:
        // 0x05000012 becomes 0x000012.
        request.fontNumber =
            (little ? fzenLittle32 : fzenBig32)(header + headerFontNumber) & 0xFFFFFF;
        if (mapped)
            codes.symbolSet = fzenSymbolSetLookup(
                context, request, (little ? fzenLittle16 : fzenBig16)(header + headerSymbolSet));
    }
    // A font type above 2 has skipped the lookup, because `mapped` is false for it, and gets its
    // symbol set here, even when the header carries the module name.
    if (codes.special && !(request.flags & fzenFlagGlyphCodes))
        codes.symbolSet = 56;
    return fzenOk;
}

// Prepares the mapping of codes for the selected request.
std::uint16_t selectSymbols(FzenContext& context, const HeaderCodes& codes) {
    // The symbol set in this request may already be the header's, put there by fzenFontSelect;
    // `codes.symbolSet` is 0 when the header gave none.
    const FzenFontRequest& request = context.selected;
    FzenSymbols& symbols = context.symbols;
    const bool header = request.typeBits & fzenTypeHeader;
    const bool glyphCodes = request.flags & fzenFlagGlyphCodes;
    const bool ownMap = codes.symbolSet == 0 || codes.symbolSet == 56;
    const bool mapped = request.symbolSet != fzenSymbolSetNone && !glyphCodes && !codes.special &&
                        !(header && (request.symbolSet == 0xFFFC || ownMap));
    symbols.wanted =
        !(header && codes.symbolSet == 0) && request.symbolSet != fzenSymbolSetNone && !glyphCodes;

    if (request.symbolSet == fzenSymbolSetNone)
        return fzenOk;
    // Stands before the return for glyph codes so that those requests get their code range, too,
    // unless the font type has codes of its own.
    if (!mapped && !codes.special)
        fzenCodeRange(context, request);
    if (glyphCodes)
        return fzenOk;
    return fzenSymbolSetSelect(context, request.symbolSet, request.typeBits) ? fzenOk
                                                                             : fzenErrorSymbolSet;
}

// The data of a collection's font is the collection in its slot. False when there is no such slot.
bool takeCollection(FzenContext& context) {
    FzenFontRequest& request = context.selected;
    // The slot is the upper half of the font number: 0x00020005 means slot 2. An empty slot still
    // counts as existing and gives null data.
    const std::uint32_t slot = request.fontNumber >> 16;
    const bool exists = slot < fzenCollectionSlots;
    request.fontData = fzenCollectionData(exists ? context.collections.slots[slot] : nullptr);
    request.fontDataSize = 0;
    return exists;
}

// Makes a character and keeps it in the cache. What can't be made is kept, too, and not tried
// again, unless the process was short of memory and the font may be sound.
std::uint16_t makeCached(FzenContext& context, std::uint32_t code, std::uint16_t escapement,
                         FzenChar*& character) {
    const std::uint16_t result = fzenCharMake(context, code, escapement, character);
    FzenChar* record = character;
    // After a failure a bare record is allocated just to hold the error. It is not handed out, so
    // the caller still gets null. If this allocation fails as well, nothing is kept and the next
    // request tries again.
    if (!record && !context.memory.refused) {
        record = static_cast<FzenChar*>(fzenCharAlloc(context, sizeof(FzenChar)));
        if (record)
            record->error = result;
    }
    if (record)
        fzenCharInsert(context, *record, code);
    return result;
}

// `failed`: the record of an earlier failure, or null.
std::uint16_t getUncached(FzenContext& context, std::uint32_t code, std::uint16_t escapement,
                          const FzenChar* failed, FzenChar*& character) {
    const std::uint16_t result =
        failed ? failed->error : makeCached(context, code, escapement, character);
    // Asked after a remembered failure, too. On a stop the caller gets no character, though a new
    // one may already be in the cache for the next request to find.
    if (context.meter.tell())
        return result;
    character = nullptr;
    return fzenErrorStopped;
}

// Calls every registered `leave`, also that of a technology whose `enter` failed or was not
// reached, so a `leave` must cope with state that was not set up.
void leaveTechnologies(FzenContext& context) {
    for (const FzenTechTable* technology : context.technologies)
        if (technology && technology->leave)
            technology->leave(context);
}

}  // namespace

std::uint16_t fzenInit(FzenContext& context) {
    // Clears the table of technologies as well, so they have to be added after this.
    context = {};
    context.rowAlignBits = 32;
    context.largeCharLimit = 0xFFFF;
    context.substitution.code = fzenNoSubstitution;
    context.stateFlags = fzenNoFontList | fzenNoInstanceList | fzenNoDirectory;
    context.memory.budgets[static_cast<int>(FzenBudget::characters)] = {384000, 384000};
    context.memory.budgets[static_cast<int>(FzenBudget::font)] = {1024000, 1024000};
    context.memory.budgets[static_cast<int>(FzenBudget::work)] = {384000, 384000};
    return fzenOk;
}

void fzenTechnologyAdd(FzenContext& context, const FzenTechTable& technology) {
    // The top four bits of the number are the index, 0x2000 giving entry 2, so it must stay below
    // 0x4000. Just the address is kept: the table must outlive its use by the context.
    context.technologies[technology.technology >> 12] = &technology;
}

std::uint16_t fzenEnter(FzenContext& context) {
    if (!(context.stateFlags & fzenNoFontList))
        return fzenErrorFontsExist;
    for (const FzenTechTable* technology : context.technologies) {
        if (!technology || !technology->enter)
            continue;
        // A failure leaves `stateFlags` as it was, so entering can be tried again.
        if (const std::uint16_t error = technology->enter(context)) {
            leaveTechnologies(context);
            return error;
        }
    }
    context.collections = {};
    // fzenNoDirectory stays set, and while it is, fzenFontSelect refuses own-format requests.
    context.stateFlags &= ~(fzenNoFontList | fzenNoInstanceList);
    return fzenOk;
}

std::uint16_t fzenFontSelect(FzenContext& context, FzenFontRequest& request) {
    const std::uint16_t technology = fzenTechnologyOf(request);
    if (technology == fzenOwnFormat && (context.stateFlags & fzenNoDirectory))
        return fzenErrorNoDirectory;
    if (!context.technologies[technology >> 12])
        return fzenErrorNotSupported;
    if (request.emboldenFraction == 0)
        request.emboldenFraction = fzenUsualEmboldenFraction;
    // Checked after the default is filled in, so 0 passes. Both bounds are valid values.
    if (request.emboldenFraction < 256 || request.emboldenFraction > 8192)
        return fzenErrorEmboldenRange;

    HeaderCodes codes;
    if (request.typeBits & fzenTypeHeader) {
        if (const std::uint16_t error = readHeader(context, request, codes))
            return error;
    } else if (!fzenIsOwnFormat(technology)) {
        request.fontNumber = 0;
    }
    if (request.flags & fzenFlagGlyphCodes) {
        // A selector of 0x31 gives platform 1 and encoding 3.
        context.symbols.platform = request.cmapSelector & 15;
        context.symbols.encoding = request.cmapSelector >> 4 & 15;
    }
    // The returns above come before the stored request is replaced. From here on changes go into
    // the copy, so the caller's request keeps the symbol set it asked for.
    context.selected = request;
    if (codes.symbolSet)
        context.selected.symbolSet = codes.symbolSet;
    context.presetMode =
        (request.typeBits & fzenTypeHeader) && holdsBitmaps(request.fontData, request.flags);
    // A missing slot is reported only after the instance is selected, so the context then stands
    // on a request with null data and not on the previous font. An error of fzenInstanceSelect
    // takes precedence.
    const bool hasData = technology != fzenCollection || takeCollection(context);
    if (const std::uint16_t error = fzenInstanceSelect(context, context.selected))
        return error;
    if (!hasData)
        return fzenErrorSlot;
    return selectSymbols(context, codes);
}

std::uint16_t fzenCharGet(FzenContext& context, std::uint32_t code, FzenChar*& character,
                          std::uint16_t escapement) {
    character = nullptr;
    if (!context.instance)
        return fzenErrorNoFont;
    if (context.presetMode) {
        character = context.presetBlock;
        return character ? fzenErrorPresetBlock : fzenErrorNotFound;
    }
    // Must come before the lookup, since the cache is searched and filled by the replaced code.
    if ((context.selected.flags & fzenFlagGlyphCodes) &&
        !(context.selected.typeBits & fzenTypeHeader))
        code = context.substitutionCode;
    FzenChar* const cached = fzenCharFind(context, code);
    // A record with an error takes this path, too; getUncached then repeats the error without
    // making the character again.
    if (!cached || cached->error)
        return getUncached(context, code, escapement, cached, character);
    character = cached;
    return cached->dataSize ? fzenOk : fzenErrorBlank;
}

std::uint32_t fzenCachePurge(FzenContext& context) {
    // The work budget is left out, because the purge does not trim the work buffers.
    const auto remaining = [&context] {
        return context.memory.budgets[static_cast<int>(FzenBudget::characters)].remaining +
               context.memory.budgets[static_cast<int>(FzenBudget::font)].remaining;
    };
    const std::uint32_t before = remaining();
    while (context.memory.instances.last)
        fzenInstanceFree(context, *context.memory.instances.last);
    fzenFontCacheFree(context);
    return remaining() - before;
}

std::uint16_t fzenFontForget(FzenContext& context, const FzenFontRequest& request) {
    for (FzenInstance* instance = context.memory.instances.first; instance;) {
        // Read before the instance is freed, as its link is gone afterwards. The loop over the
        // fonts does the same.
        FzenInstance* const next = instance->next;
        if (instance->request.fontData == request.fontData)
            fzenInstanceFree(context, *instance);
        instance = next;
    }
    for (FzenFont* font = context.memory.fonts.first; font;) {
        FzenFont* const next = font->next;
        if (font->fontData == request.fontData)
            fzenFontClose(context, *font);
        font = next;
    }
    // Otherwise the stored request would go on pointing at data that the caller may now remove.
    if (context.selected.fontData == request.fontData)
        context.selected = {};
    return fzenOk;
}

std::uint16_t fzenScratchRelease(FzenContext& context) {
    fzenBuffersTrim(context, 0);
    // The installed collections are dropped here, so they have to be installed again after the
    // next fzenEnter.
    context.collections = {};
    return fzenOk;
}

void fzenFontsRelease(FzenContext& context) {
    while (context.memory.instances.last)
        fzenInstanceFree(context, *context.memory.instances.last);
    context.stateFlags |= fzenNoInstanceList;
}

void fzenFontListRelease(FzenContext& context) {
    // Makes a second call do nothing. Setting the flag at the end is what lets fzenEnter accept
    // the context again.
    if (context.stateFlags & fzenNoFontList)
        return;
    // The fonts are freed while their technologies are still entered; `leave` may free the record
    // a technology keeps in the context.
    fzenFontCacheFree(context);
    leaveTechnologies(context);
    context.stateFlags |= fzenNoFontList;
}
