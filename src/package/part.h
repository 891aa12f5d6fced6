#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/containers.h"
#include "foundation/memory.h"
#include "foundation/ref.h"
#include "foundation/stream.h"
#include "foundation/text.h"

class opcPackage;
class opcPartTable;

// Part kinds. The first twenty are also the indices of the known content types, so that the content
// type of a relationship's target tells what part to create.
enum opcPartKind : uint32_t {
    opcKindCoreProperties = 0,
    opcKindCertificate = 1,
    opcKindSignatureOrigin = 2,
    opcKindSignature = 3,
    opcKindRelationships = 4,
    opcKindFixedDocument = 5,
    opcKindDocumentSequence = 6,
    opcKindFixedPage = 7,
    opcKindDiscardControl = 8,
    opcKindDocumentStructure = 9,
    opcKindFont = 10,
    opcKindProfile = 11,
    opcKindJpeg = 12,
    opcKindObfuscatedFont = 13,
    opcKindPng = 14,
    opcKindTicket = 15,
    opcKindStoryFragments = 16,
    opcKindTiff = 17,
    opcKindJpegXr = 18,
    opcKindDictionary = 19,
    opcKindUnknown = 20,  // a content type outside the list
    opcKindRoot = 21,     // the package itself, "/"
    opcKindContentTypes = 22,
    opcKindImage = 23,  // an image whose format its data tells
};

// The flag word of a part. Bits from 0x1000 on mean something else in each class of parts.
enum opcPartFlag : uint32_t {
    opcPartWritten = 0x1,         // is in the output package
    opcPartLoaded = 0x2,          // content present: read to its end, or made here
    opcPartOpen = 0x4,            // open for writing: children added now are appended
    opcPartUnwritable = 0x10,     // never written, nor are relationships to it
    opcPartCompress = 0x20,       // compressed when written
    opcPartBuiltIn = 0x40,        // a colour profile of the module
    opcPartDeleteWritten = 0x80,  // deleted once written and unreferenced
    opcPartDiscarded = 0x100,     // frees its memory with its last release

    // Managed parts:
    opcPartSizeKnown = 0x2000,
    opcPartUnnamed = 0x4000,  // not to be found by name: made without one, or a copy
};

// Everything in a package that has a name: an absolute part URI such as
// "/Documents/1/Pages/1.fpage".
//
// Counting references and uses is the business of whoever hands parts on: the base never deletes.
// Parts derived from opcPartManaged belong to the job's part table, all others to whoever created
// them; opcPartOwner keeps to that.
class opcPart : public cmnHeapObject {
  public:
    // Without a name the part is called "@no-name".
    opcPart(const char16_t* name, uint32_t kind, opcPackage* package);
    // Kind, flags, package and related parts (one reference more on each); named "@nul", counts 0.
    opcPart(const opcPart& other);
    opcPart& operator=(const opcPart&) = delete;
    virtual ~opcPart();  // releases the related parts

    uint32_t kind() const noexcept { return kind_; }
    const char16_t* name() const noexcept { return name_.c_str(); }
    opcPackage* package() const noexcept { return package_; }
    uint32_t references() const noexcept { return references_; }
    uint32_t uses() const noexcept { return uses_; }
    bool has(uint32_t flag) const noexcept { return flags & flag; }
    void set(uint32_t flag, bool on = true) noexcept { flags = on ? flags | flag : flags & ~flag; }

    // Parts that this one has relationships to; entries may be null.
    using Related = std::vector<opcPart*, cmnAllocator<opcPart*>>;
    const Related& related() const noexcept { return related_; }

    // A part of the same content; throws when this kind of part has no copies.
    virtual opcPart* clone() const;
    // The content is here and complete; nothing is read from the archive any more.
    virtual bool complete();
    // Reads the part's data, once.
    virtual bool load() { return false; }
    // A fresh part name with the given number, for a package that is written.
    virtual cmnString makeName(uint32_t number) const;
    // The type of relationships to this part, or null when nothing may relate to it.
    virtual const char16_t* relationshipType() const { return nullptr; }
    virtual void setName(std::u16string_view name);
    // Writes the part into an output package, once.
    virtual bool write(opcPackage& output);

    // All answer the new count.
    virtual void resetUses() { uses_ = 0; }
    virtual uint32_t addUse() { return ++uses_; }
    virtual uint32_t addRef(uint32_t n = 1) { return references_ += n; }
    virtual uint32_t release(uint32_t n = 1);

    // The bytes that the part takes in the archive; 0 when that cannot tell.
    uint64_t storedSize() const;

    // Adds a part to the related ones with one reference, unless it is there already.
    virtual bool relate(opcPart* part);
    // Relates all related parts of another part but those of one kind.
    bool copyRelations(const opcPart& other, uint32_t excludedKind);
    virtual void relationshipsClear();

    // "/a/b.xml" has its relationships in "/a/_rels/b.xml.rels".
    cmnString relationshipsUri() const;
    // The way back; empty when no part has its relationships under this name.
    static cmnString relationshipsSource(std::u16string_view uri);
    // Writes the relationships part. A related part that names no relationship type fails it.
    bool relationshipsWrite(opcPackage& output);

    // The absolute part name that a reference in this part means. Throws for a malformed one.
    cmnString resolvePartUri(std::u16string_view uri) const;
    static cmnString resolvePartUri(std::u16string_view base, std::u16string_view uri);

    // True while a part table owns the part.
    virtual bool tableOwned() const noexcept { return false; }

    uint32_t flags = opcPartCompress;  // bits of opcPartFlag and those of the derived class

  protected:
    cmnString name_;
    Related related_;

  private:
    uint32_t kind_;
    uint32_t references_ = 0;
    uint32_t uses_ = 0;
    opcPackage* package_;
};

// Owns a part as far as no table does: parts of a table stay when the owner goes.
struct opcPartDeleter {
    void operator()(opcPart* part) const noexcept {
        if (!part->tableOwned())
            delete part;
    }
};
template <class Part>
using opcPartOwner = std::unique_ptr<Part, opcPartDeleter>;

// A part that many others may refer to: fonts, images, profiles, tickets, dictionaries. It stands
// in its package's part table from construction to destruction.
class opcPartManaged : public opcPart, public cmnHashNode<std::u16string_view> {
  public:
    // Without a name the part is never found by one.
    opcPartManaged(const char16_t* name, uint32_t kind, opcPackage* package);
    // Copies are never found by name. One that is not entered in the table belongs to whoever made
    // it.
    opcPartManaged(const opcPartManaged& other, bool enter = true);
    ~opcPartManaged() override;

    // The name under which the archive holds the data, and the table the part: a new name changes
    // neither.
    std::u16string_view sourceName() const noexcept { return key(); }

    // The data's size; false when the archive cannot tell.
    virtual bool querySize(uint64_t& size);
    // The same, remembered; throws when it cannot be learnt.
    virtual uint64_t getSize();
    // The part's data with a mode of opcOpenMode; null when there is none.
    virtual cmnRef<cmnStream> openStream(uint32_t mode);
    // The first `count` bytes, or all when there are fewer.
    virtual bool readHead(uint32_t count, void* buffer);
    // The part is not expected to be needed again: what it holds in memory goes now, or with the
    // last release. The archive keeps the data, so that the part can still be used.
    void discard();

    cmnString makeName(uint32_t number) const override;
    const char16_t* relationshipType() const override;
    uint32_t release(uint32_t n = 1) override;
    void setName(std::u16string_view name) override;
    bool write(opcPackage& output) override;
    bool tableOwned() const noexcept override { return table_ != nullptr; }

    bool matches(std::u16string_view wanted) const override;
    std::u16string_view key() const override { return renamed_ ? source_.view() : name_.view(); }

  protected:
    // Frees what can be read or made again; nothing refers to the part. Must not throw.
    virtual void discardNow() {}

  private:
    friend class opcPartTable;
    opcPartTable* table_ = nullptr;
    uint32_t tableIndex_ = 0;
    uint64_t size_ = 0;
    cmnString source_;  // the first name, once the part has another
    bool renamed_ = false;
};

// In lower case: one key for all spellings of a part's name or a relationship's type.
std::u16string opcFolded(std::u16string_view name);
// One key for all members of an archive that somebody may take for the same part. Here "1.png",
// "%31.png" and "1.png." are three parts, since references keep what they encode.
std::u16string opcMeaningOf(std::string_view name);
