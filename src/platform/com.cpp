/*
 * Gives variants their ownership of texts and object references: clearing frees or releases,
 * copying duplicates the text or adds a reference. Both ways of filling a variant get hold of the
 * new value before they clear the old one, since the two may depend on each other.
 */
#include "platform/com.h"

#include <cstdlib>
#include <cstring>

namespace {

bool holdsObject(const VARIANT& value) {
    return (value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH) && value.punkVal;
}

}  // namespace

// Texts come from malloc: host and module may have different operators new.

void VariantClear(VARIANT& value) {
    if (value.vt == VT_BSTR)
        free(value.bstrVal);
    else if (holdsObject(value))
        value.punkVal->Release();
    value.vt = VT_EMPTY;
    value.ullVal = 0;
}

HRESULT VariantSetText(VARIANT& to, std::u16string_view text) {
    auto* copy = static_cast<char16_t*>(malloc((text.size() + 1) * sizeof(char16_t)));
    if (copy) {
        if (!text.empty())
            memcpy(copy, text.data(), text.size() * sizeof(char16_t));
        copy[text.size()] = 0;
    }
    // Only now, as the text may be the one that the variant holds. This also empties it when there
    // was no memory.
    VariantClear(to);
    if (!copy)
        return E_OUTOFMEMORY;
    to.vt = VT_BSTR;
    to.bstrVal = copy;
    return S_OK;
}

HRESULT VariantCopy(VARIANT& to, const VARIANT& from) {
    if (&to == &from)
        return S_OK;
    if (from.vt == VT_BSTR && from.bstrVal)
        return VariantSetText(to, from.bstrVal);
    // Before the clearing: if both hold the same object, releasing first could destroy it. A null
    // text comes this way too and stays null.
    if (holdsObject(from))
        from.punkVal->AddRef();
    VariantClear(to);
    to = from;
    return S_OK;
}
