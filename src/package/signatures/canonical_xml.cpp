// Canonical XML 1.0 of the W3C is UTF-8 without a declaration. Every element has a start and an end
// tag; in the start tag come first the namespace declarations that change something, by prefix, and
// then the attributes, by namespace URI and local name, all in double quotes. A fixed few
// characters are written as references. Outside the root only comments and processing instructions
// remain, a line feed between each and the root. The exclusive form differs in its declarations
// alone.
#include "package/signatures/canonical_xml.h"

#include <algorithm>

#include "platform/utf.h"

namespace {

constexpr struct {
    std::u16string_view algorithm;
    dsCanonicalForm form;
} algorithms[] = {
    {u"http://www.w3.org/TR/2001/REC-xml-c14n-20010315", {}},
    {u"http://www.w3.org/TR/2001/REC-xml-c14n-20010315#WithComments", {.withComments = true}},
    {u"http://www.w3.org/2001/10/xml-exc-c14n#WithComments",
     {.withComments = true, .exclusive = true}},
};

// Without a namespace the URI is empty.
std::u16string_view uriOf(const xmlNamespace* ns) {
    return ns ? ns->uri().view() : std::u16string_view();
}

// The reference for a character in a text or an attribute's value; null where it stands as it is.
const char* referenceFor(char32_t c, bool inValue) {
    switch (c) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '\r':
            return "&#xD;";
        case '>':
            return inValue ? nullptr : "&gt;";
        case '"':
            return inValue ? "&quot;" : nullptr;
        case '\t':
            return inValue ? "&#x9;" : nullptr;
        case '\n':
            return inValue ? "&#xA;" : nullptr;
        default:
            return nullptr;
    }
}

}  // namespace

std::optional<dsCanonicalForm> dsCanonicalForm::of(std::u16string_view algorithm) {
    for (const auto& known : algorithms)
        if (known.algorithm == algorithm)
            return known.form;
    return {};
}

dsTransformC14n::dsTransformC14n(cmnStream& output, xmlNamespaceTbl& table, dsCanonicalForm form)
    : output_(output), form_(form), declared_(table) {}

uint32_t dsTransformC14n::beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes&,
                                       void*) {
    return startTag(name, reader_->spelling());
}

uint32_t dsTransformC14n::endElement(const xmlName_t& name, void*) {
    return endTag(name, reader_->spelling().prefix);
}

uint32_t dsTransformC14n::elementData(std::u16string_view text, void*) {
    put(text, Escape::Text);
    return pass();
}

uint32_t dsTransformC14n::comment(std::u16string_view text, void*) {
    return form_.withComments ? putAside({u"<!--", text, u"-->"}) : xmlContinue;
}

uint32_t dsTransformC14n::instruction(std::u16string_view target, std::u16string_view data, void*) {
    if (target == u"xml" && !rootSeen_)
        return xmlConsumer::instruction(target, data, nullptr);
    return putAside({u"<?", target, data.empty() ? u"" : u" ", data, u"?>"});
}

uint32_t dsTransformC14n::startTag(const xmlName_t& name, const xmlSpelling& spelling) {
    rootSeen_ = true;
    pending_ += '<';
    putName(spelling.prefix, name.text);
    declared_.scopePush();
    declare(name, spelling);
    putAttributes(spelling.attributes);
    pending_ += '>';
    return pass();
}

uint32_t dsTransformC14n::endTag(const xmlName_t& name, std::u16string_view prefix) {
    pending_ += "</";
    putName(prefix, name.text);
    pending_ += '>';
    declared_.scopePop();
    return pass();
}

// Of the bindings that the tag brings, or uses, writes those that the output does not have yet.
void dsTransformC14n::declare(const xmlName_t& name, const xmlSpelling& spelling) {
    if (form_.exclusive) {
        bindings_.assign({{spelling.prefix, name.ns}});
        for (const xmlSpelledAttribute& attribute : spelling.attributes)
            if (attribute.ns)
                bindings_.push_back({attribute.prefix, attribute.ns});
    } else {
        bindings_.assign(spelling.bindings.begin(), spelling.bindings.end());
    }
    std::ranges::stable_sort(bindings_, {}, &xmlBinding::prefix);
    for (size_t i = 0; i < bindings_.size(); ++i) {
        const auto [prefix, ns] = bindings_[i];
        const bool hidden = i + 1 < bindings_.size() && bindings_[i + 1].prefix == prefix;
        const xmlNamespace* const before = declared_.find(prefix);
        if (hidden || !ns || before == ns || uriOf(before) == uriOf(ns))
            continue;
        declared_.addMap(prefix, *ns);
        pending_ += prefix.empty() ? " xmlns" : " xmlns:";
        put(prefix);
        pending_ += "=\"";
        put(uriOf(ns), Escape::Value);
        pending_ += '"';
    }
}

void dsTransformC14n::putAttributes(std::span<const xmlSpelledAttribute> attributes) {
    attributes_.assign(attributes.begin(), attributes.end());
    std::ranges::sort(attributes_, [](const xmlSpelledAttribute& a, const xmlSpelledAttribute& b) {
        return a.ns == b.ns ? a.local < b.local : uriOf(a.ns) < uriOf(b.ns);
    });
    for (const xmlSpelledAttribute& attribute : attributes_) {
        pending_ += ' ';
        putName(attribute.prefix, attribute.local);
        pending_ += "=\"";
        put(attribute.value, Escape::Value);
        pending_ += '"';
    }
}

void dsTransformC14n::putName(std::u16string_view prefix, std::u16string_view local) {
    put(prefix);
    if (!prefix.empty())
        pending_ += ':';
    put(local);
}

void dsTransformC14n::put(std::u16string_view text, Escape escape) {
    for (const char16_t *at = text.data(), *end = at + text.size(); at < end;) {
        const char16_t unit = *at;
        const char32_t c = platformDecodeCharacter(at, end);
        malformed_ |= c == 0xFFFD && unit != c;
        if (const char* reference =
                escape == Escape::Nothing ? nullptr : referenceFor(c, escape == Escape::Value))
            pending_ += reference;
        else
            platformEncodeCharacter<char>(c, [this](char unit) { pending_ += unit; });
    }
}

// A comment or a processing instruction.
uint32_t dsTransformC14n::putAside(std::initializer_list<std::u16string_view> parts) {
    if (isOutside() && rootSeen_)
        pending_ += '\n';
    for (const std::u16string_view part : parts)
        put(part);
    if (!rootSeen_)
        pending_ += '\n';
    return pass();
}

// Hands what is pending to the output, when there is enough of it or no more may come.
uint32_t dsTransformC14n::pass() {
    constexpr size_t enough = 4096;
    if (pending_.size() < enough && !isOutside())
        return xmlContinue;
    const bool written = !malformed_ && output_.writeAll(pending_.data(), pending_.size());
    pending_.clear();
    return written ? xmlContinue : xmlFail;
}
