#include "fonts/core/cache.h"

#include <utility>

#include "fonts/core/context.h"
#include "fonts/core/errors.h"

// Characters stand in two orders: in the hash chains of their instance, to be found, and in one
// list for the whole engine by last use, to be evicted. A hit moves its character to the front of
// both only once after each selection of a font: selecting marks the characters as stale. Instances
// are found by a hash of their request: a map or a drawing has thousands, each turned its own way.

namespace {

// The head of the chain that a request's instance stands in.
FzenInstance*& chainOf(FzenContext& context, const FzenFontRequest& request) {
    std::uint64_t hash = reinterpret_cast<std::uintptr_t>(request.fontData);
    for (const std::int32_t number : {request.matrix[0], request.matrix[1], request.matrix[2],
                                      request.matrix[3], request.sizeX, request.sizeY})
        hash = (hash ^ static_cast<std::uint32_t>(number)) * 0x9E3779B97F4A7C15;
    return context.memory.instancesByHash[hash >> 54];
}

void removeFromBucket(FzenInstance& instance, FzenChar& character) {
    if (character.bucketPrev)
        character.bucketPrev->bucketNext = character.bucketNext;
    else
        instance.buckets[character.code & 255] = character.bucketNext;
    if (character.bucketNext)
        character.bucketNext->bucketPrev = character.bucketPrev;
}

void addToBucket(FzenInstance& instance, FzenChar& character) {
    FzenChar*& head = instance.buckets[character.code & 255];
    character.bucketPrev = nullptr;
    character.bucketNext = head;
    if (head)
        head->bucketPrev = &character;
    head = &character;
}

void dropChar(FzenContext& context, FzenChar& character) {
    FzenMemory& memory = context.memory;
    if (memory.largeChar == &character)
        memory.largeChar = nullptr;
    removeFromBucket(*character.instance, character);
    --character.instance->charCount;
    memory.chars.remove(character);
    fzenBlockFree(context, &character);
}

}  // namespace

void fzenCharFree(FzenContext& context, FzenChar& character) {
    FzenInstance& instance = *character.instance;
    dropChar(context, character);
    if (instance.charCount == 0 && &instance != context.instance)
        fzenInstanceFree(context, instance);
}

void fzenInstanceFree(FzenContext& context, FzenInstance& instance) {
    for (FzenChar*& bucket : instance.buckets)
        while (bucket)
            dropChar(context, *bucket);
    if (context.instance == &instance)
        context.instance = nullptr;
    FzenInstance** link = &chainOf(context, instance.request);
    while (*link != &instance)
        link = &(*link)->alike;
    *link = instance.alike;
    context.memory.instances.remove(instance);
    fzenBlockFree(context, &instance);
}

std::uint16_t fzenInstanceSelect(FzenContext& context, const FzenFontRequest& request) {
    if (context.instance) {
        if (context.instance->request == request)
            return fzenOk;
        if (context.instance->charCount == 0)
            fzenInstanceFree(context, *context.instance);
    }
    // Not current while a new one is allocated: eviction may free it.
    context.instance = nullptr;

    FzenInstance*& chain = chainOf(context, request);
    FzenInstance* instance = chain;
    for (; instance && !(instance->request == request); instance = instance->alike)
        context.meter.add(fzenCost::instance);
    if (!instance) {
        instance = fzenRecords<FzenInstance>(context, 1, FzenBudget::characters);
        if (!instance)
            return fzenErrorNoListMemory;
        instance->request = request;
        instance->alike = std::exchange(chain, instance);
        context.memory.instances.addFirst(*instance);
    }
    for (FzenChar* c = context.memory.chars.first; c && !c->stale; c = c->next)
        c->stale = true;
    context.instance = instance;
    return fzenOk;
}

FzenChar* fzenCharFind(FzenContext& context, std::uint32_t code) {
    FzenInstance& instance = *context.instance;
    FzenChar* character = instance.buckets[code & 255];
    while (character && character->code != code)
        character = character->bucketNext;
    if (character && character->stale) {
        character->stale = false;
        context.memory.chars.moveFirst(*character);
        removeFromBucket(instance, *character);
        addToBucket(instance, *character);
    }
    return character;
}

void fzenCharInsert(FzenContext& context, FzenChar& character, std::uint32_t code) {
    character.code = code;
    character.instance = context.instance;
    character.stale = false;
    context.memory.chars.addFirst(character);
    addToBucket(*context.instance, character);
    ++context.instance->charCount;
    if (character.dataSize > context.largeCharLimit)
        context.memory.largeChar = &character;
}
