#pragma once

#include <string_view>

#include "ticket/nodes.h"

// A file that a ticket carries as Base64 text, in the property "Embedded" below the scored property
// that names it. Copies share the text.
class ptEmbedded {
  public:
    ptEmbedded() = default;
    // From below the scored property; null has none.
    explicit ptEmbedded(const ptNode* property);

    // Empty when the ticket carries no file; valid as long as a copy lives.
    std::u16string_view text() const noexcept { return text_ ? text_->view() : u""; }
    // Adds the property below the option's scored property of that name, when there is a text.
    void build(ptNode& option, const ptWord& property, const xmlNamespaceTbl& names) const;

  private:
    ptShared<cmnString> text_;
};
