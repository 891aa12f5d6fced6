#pragma once

#include <cstdint>

#include "fonts/core/char_record.h"
#include "fonts/core/request.h"

struct FzenContext;

// The cached characters of one selection: one font at one size, transform and kind of output.
// An instance without characters is kept only while it is selected.
struct FzenInstance {
    FzenInstance* next;
    FzenInstance* prev;
    FzenInstance* alike;  // the next one whose request has the same hash
    std::uint32_t charCount;
    FzenFontRequest request;
    FzenChar* buckets[256];  // by the low byte of the code
};

// Makes the instance of the request current; 92 when there is no memory for a new one.
std::uint16_t fzenInstanceSelect(FzenContext& context, const FzenFontRequest& request);

// Frees the instance with its characters.
void fzenInstanceFree(FzenContext& context, FzenInstance& instance);

// The cached character of the current instance, or null. Marks it as used.
FzenChar* fzenCharFind(FzenContext& context, std::uint32_t code);

// Enters a new character into the current instance.
void fzenCharInsert(FzenContext& context, FzenChar& character, std::uint32_t code);

// Frees one cached character, and its instance when that was the last one and is not current.
void fzenCharFree(FzenContext& context, FzenChar& character);
