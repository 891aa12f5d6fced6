#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "foundation/containers.h"
#include "package/part.h"

// Makes parts. This base knows the parts of digital signatures; the document model derives from it.
// All answer null for a kind that they do not make, and when making it fails (after an event).
class opcPartFactory {
  public:
    virtual ~opcPartFactory() = default;
    // Over a part of the package.
    virtual opcPartOwner<opcPart> create(const char16_t* name, uint32_t kind, opcPackage* package);
    // Over the data of a stream, to which the part takes a reference.
    virtual opcPartOwner<opcPart> createStream(const char16_t* name, cmnStream* stream,
                                               uint32_t kind, opcPackage* package);
};

// The managed parts of a job, by name: whoever refers to a name gets the one part that stands for
// it. The table owns its parts.
class opcPartTable : public cmnHeapObject {
  public:
    // The factory must outlive the table; the bucket count is a power of two.
    explicit opcPartTable(opcPartFactory& factory, uint32_t buckets = 8192);
    ~opcPartTable();
    opcPartTable(const opcPartTable&) = delete;
    opcPartTable& operator=(const opcPartTable&) = delete;

    // The part of that name and kind, made when there is none. Null when the name belongs to a part
    // of another kind, and when the part can't be made. Only for kinds that are shared; for any
    // other null.
    opcPartManaged* partGet(const char16_t* name, uint32_t kind, opcPackage* package);
    opcPartManaged* find(std::u16string_view name) const noexcept { return parts_.find(name); }
    uint32_t count() const noexcept { return parts_.count(); }

    // Deletes the package's parts, or all for null: tickets and dictionaries first, which may refer
    // to the others until the end.
    void purgePackage(const opcPackage* package);

    opcPartFactory& factory() const noexcept { return factory_; }

  private:
    friend class opcPartManaged;
    void add(opcPartManaged* part);
    void remove(opcPartManaged* part) noexcept;
    template <class Chosen>
    void purge(Chosen&& chosen);

    opcPartFactory& factory_;
    cmnHash<opcPartManaged, std::u16string_view, cmnHashNoCase> parts_;
    std::vector<opcPartManaged*, cmnAllocator<opcPartManaged*>> all_;
};
