#pragma once

#include "tree/dictionary.h"

// A resource dictionary in a part of its own, which pages name as the source of theirs. Its related
// parts are those that its resources use. They hold as many references as it does, so that they are
// needed as long as a page uses the dictionary.
class xpsResourceDict final : public xamlDictionaryPart {
  public:
    xpsResourceDict(const char16_t* name, opcPackage* package);
    ~xpsResourceDict() override;

    xamlResourceDictionary* dictionary() const override { return dictionary_.get(); }

    // Parses the part, once. False after an event.
    bool load() override;
    cmnString makeName(uint32_t number) const override;
    uint32_t addRef(uint32_t n = 1) override;
    uint32_t release(uint32_t n = 1) override;
    bool relate(opcPart* part) override;
    void relationshipsClear() override;
    bool write(opcPackage& output) override;

  private:
    void discardNow() override;

    cmnRef<xamlResourceDictionary> dictionary_;
};
