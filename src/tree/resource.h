#pragma once

#include <string_view>
#include <utility>

#include "foundation/text.h"
#include "tree/node.h"

// Element as it stands in a resource dictionary under a key. Copies are plain elements, clones are
// resources again. Element needs a constructor (const Element&) and one (const Element&,
// xamlStClone&).
template <class Element>
class xamlResourceOf final : public Element {
  public:
    template <class... Args>
    explicit xamlResourceOf(std::u16string_view key, Args&&... args)
        : Element(std::forward<Args>(args)...), key_(key) {}

    bool isShared() const override { return true; }
    std::u16string_view resourceKey() const override { return key_.view(); }
    cmnRef<xamlNode> clone(xamlStClone& walker) const override {
        return cmnMake<xamlResourceOf>(key_.view(), static_cast<const Element&>(*this), walker);
    }

  private:
    cmnString key_;
};
