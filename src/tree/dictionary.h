#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "package/part.h"
#include "tree/node.h"

class xamlResourceDictionary;
class xamlStParse;

// A dictionary part of the package, which many pages may name. The document model implements it.
class xamlDictionaryPart : public opcPartManaged {
  public:
    using opcPartManaged::opcPartManaged;
    // The dictionary of the part, or null before it is parsed. The part owns it.
    virtual xamlResourceDictionary* dictionary() const = 0;
};

// The keyed resources of a page, a canvas or a dictionary part, in document order. One that belongs
// to a part is shared by all pages that name the part.
class xamlResourceDictionary final : public xamlNode {
  public:
    explicit xamlResourceDictionary(xamlDictionaryPart* part)
        : xamlNode(xamlKindDictionary), part_(part) {}

    // False when the key is taken.
    bool add(cmnRef<xamlNode> resource);
    xamlNode* find(std::u16string_view key) const;
    bool empty() const noexcept { return entries_.empty(); }
    const std::vector<cmnRef<xamlNode>>& entries() const noexcept { return entries_; }
    xamlDictionaryPart* part() const noexcept { return part_; }

    // The "Source" attribute: the dictionary of another part, related to the page.
    static void ParseDictUri(xamlStParse& walker, std::u16string_view value,
                             cmnRef<xamlResourceDictionary>& out);

    cmnRef<xamlNode> copy() const override;
    // An entry sees the entries before it. The walker's scopes are as before afterwards.
    cmnRef<xamlNode> clone(xamlStClone& walker) const override;
    void rescope(xamlStClone& walker) override;
    bool isShared() const override { return part_ != nullptr; }
    // Drops the resources that are not in the set.
    void trackResources(xamlTrackSet& used) override;
    void addRefParts() override;
    void releaseParts() override;
    bool collectPendingParts(std::vector<opcPart*>& parts) override;
    void collectParts(xamlStWrite& walker) override;
    bool writeAttributes(xamlStWrite& walker) override;

  private:
    std::vector<cmnRef<xamlNode>> entries_;
    std::unordered_map<std::u16string_view, xamlNode*> byKey_;  // the nodes own their keys
    xamlDictionaryPart* part_;
};

// The name in "{StaticResource name}"; without data when the value is something else.
std::u16string_view xamlParseStaticResource(std::u16string_view value);
