#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "foundation/ref.h"
#include "xps/page.h"
#include "xps/part_ticketed.h"

class ptPageRanges;

// Bits of the flag word of sequences and documents beside those of opcPartFlag.
enum xpsParentFlag : uint32_t {
    xpsReread = 0x1000,    // all children have been seen before
    xpsHasChild = 0x2000,  // at least one was added
};

// What sequences and documents have in common: a part whose markup lists other parts, its children.
// It is read piece by piece as it arrives, and each child waits in a queue until it is taken.
class xpsPartParent : public xpsPartTicketed {
  public:
    ~xpsPartParent() override;

    // Reads the next piece of the markup, with the first one also the part's ticket. True at once
    // when all has been read (opcPartLoaded). False after an event.
    bool digest();
    bool load() override { return digest(); }
    // Reads to the end.
    bool digestAll();
    // For the relationships that were read before the job knew that signatures count.
    bool rereadRelations();
    // Back to the state before the first digest; children are not taken for duplicates then.
    virtual void reread();

    uint32_t count() const noexcept { return static_cast<uint32_t>(children_.size()); }

    // Writes what is there. As long as the part is not complete, children that are added later
    // are appended to what has been written.
    bool write(opcPackage& output) override;
    bool complete() override;

    cmnString makeName(uint32_t number) const override;
    const char16_t* relationshipType() const override;

  protected:
    using Children = std::deque<cmnRef<xpsPartTicketed>>;
    struct Kind;  // all that differs between the two

    xpsPartParent(const char16_t* name, const Kind& kind, opcPackage* package);
    // With another ticket, without children.
    xpsPartParent(const xpsPartParent& other, ptTicket* ticket);

    // False after an event.
    bool add(cmnRef<xpsPartTicketed> child);
    // The child that a new element names.
    virtual cmnRef<xpsPartTicketed> makeChild(const char16_t* name) = 0;
    // False when the package has met the child before.
    virtual bool markChild(std::u16string_view name) = 0;

    static const Kind sequence;
    static const Kind document;
    Children children_;

  private:
    class Reading;
    struct Writing;
    bool readPiece();
    bool readTicket();
    bool writeQueued();
    bool writeChild(const xpsPartTicketed& child);
    template <class... Args>
    bool writeFailed(const char* format, const Args&... args) const;

    const Kind& kind_;
    std::unique_ptr<Reading> reading_;  // an unfinished read
    std::unique_ptr<Writing> writing_;  // as long as children may be appended
    bool failed_ = false;
};

// A fixed document: a list of pages.
class xpsDocument final : public xpsPartParent {
  public:
    xpsDocument(const char16_t* name, opcPackage* package);
    // New and empty.
    explicit xpsDocument(opcPackage* package);

    // A copy without pages, for the consumer; the ticket may be null.
    cmnRef<xpsDocument> cloneWithTicket(ptTicket* ticket) const;

    // Takes the next page out of the queue, and reads on for it; null at the end. False after an
    // event.
    bool pageQuery(cmnRef<xpsPage>& page);
    bool pageAdd(cmnRef<xpsPage> page) { return add(std::move(page)); }
    // Drops the pages that the setting leaves out; the document must be read to its end.
    void pageRangesApply(const ptPageRanges& ranges);
    void reread() override;

  private:
    xpsDocument(const xpsDocument& other, ptTicket* ticket) : xpsPartParent(other, ticket) {}
    cmnRef<xpsPartTicketed> makeChild(const char16_t* name) override;
    bool markChild(std::u16string_view name) override;

    uint32_t nextPage_ = 1;
};

// The fixed document sequence: the package's list of documents.
class xpsDocumentSeq final : public xpsPartParent {
  public:
    xpsDocumentSeq(const char16_t* name, opcPackage* package);
    explicit xpsDocumentSeq(opcPackage* package);

    cmnRef<xpsDocumentSeq> cloneWithTicket(ptTicket* ticket) const;

    // Takes the first or the last document out of the queue, as xpsDocument::pageQuery. For the
    // last one the sequence is read to its end.
    bool documentQuery(cmnRef<xpsDocument>& document, bool last);
    bool documentAdd(cmnRef<xpsDocument> document) { return add(std::move(document)); }

  private:
    xpsDocumentSeq(const xpsDocumentSeq& other, ptTicket* ticket) : xpsPartParent(other, ticket) {}
    cmnRef<xpsPartTicketed> makeChild(const char16_t* name) override;
    bool markChild(std::u16string_view name) override;
};
