/*
 * Turns calls for elements, text and comments into markup. An operation builds its part in text_
 * as UTF-16, and writeText hands that to the transcoder in front of the target. A start tag is
 * left without its ">" until the next operation shows whether the element has content;
 * startTagOpen_ carries this from call to call. beginElement pushes a namespace scope and
 * endElement pops it, so the calls must pair up.
 */
#include "foundation/xml_writer.h"

#include "foundation/failure.h"
#include "foundation/transcode.h"
#include "foundation/xml_scan.h"

namespace {

// Runs work, which answers true when it succeeded; false for whatever it throws.
template <class Work>
bool attempt(Work&& work) noexcept {
    // The public operations are noexcept, so exceptions have to end here. One not derived from
    // std::exception would end the program.
    try {
        return work();
    } catch (const std::exception&) {
        return false;
    }
}

}  // namespace

// Copies the runs between special characters whole. For "a<b" it appends "a", then "&lt;", then
// "b", and stops because the last search reached the end. What out held before stays.
void xmlEscape(std::u16string_view text, cmnString* out) {
    const char16_t* at = text.data();
    const char16_t* const end = at + text.size();
    while (at < end) {
        const char16_t* const next = xmlFindAny(at, end, u'&', u'<', u'>', u'"', u'\'');
        out->append({at, static_cast<size_t>(next - at)});
        if (next == end)
            break;
        out->append(*next == u'&'   ? u"&amp;"
                    : *next == u'<' ? u"&lt;"
                    : *next == u'>' ? u"&gt;"
                    : *next == u'"' ? u"&quot;"
                                    : u"&apos;");
        at = next + 1;
    }
}

xmlWriter::xmlWriter(cmnStream* target, xmlNamespaceTbl& table, bool formatted, bool byteOrderMark)
    : formatted_(formatted),
      output_(cmnMake<cmnTranscodeUTF8>(target, cmnWrite, 4096u)),
      map_(table) {
    text_.reserve(4096);
    if (byteOrderMark) {
        text_.appendChar(0xFEFF);
        if (!writeText()) {
            throw cmnException("xmlWriter::xmlWriter",
                               "Failed to write byte order mark for encoding; code: %u", 1);
        }
    }
}

xmlWriter::~xmlWriter() {
    close();
}

// Writes and empties the work buffer.
bool xmlWriter::writeText() {
    // Half a character at the end would wait for its other half, which won't come.
    if (!text_.empty() && (text_.end()[-1] & 0xFC00) == 0xD800)
        text_[text_.length() - 1] = 0xFFFD;
    const bool written =
        output_ && output_->writeAll(text_.data(), uint64_t{text_.size()} * sizeof(char16_t));
    text_.clear();
    return written;
}

// Begins the text of an operation: it empties text_ first, so it must run before anything is
// appended. The line feed is for callers whose output may follow on a new line.
void xmlWriter::closeStartTag(bool lineFeed) {
    text_.clear();
    if (!startTagOpen_)
        return;
    startTagOpen_ = false;
    text_.appendChar(u'>');
    if (lineFeed)
        text_.appendChar(u'\n');
}

// The literal holds 16 tabs, so deeper levels are indented by 16.
void xmlWriter::indent(uint32_t tabs) {
    if (formatted_)
        text_.append({u"\t\t\t\t\t\t\t\t\t\t\t\t\t\t\t\t", std::min(tabs, 16u)});
}

bool xmlWriter::declaration() noexcept {
    return attempt([&] {
        text_.clear();
        text_.appendFormat("<?xml version=\"1.0\" encoding=\"%s\"?>\n", output_->encodingName());
        return writeText();
    });
}

// Maps the namespace in the current scope and appends its declaration, unless names in it can be
// written already.
void xmlWriter::declare(const xmlNamespace* ns) {
    std::u16string_view live;
    if (!ns || map_.findLive(ns, &live))
        return;
    // Stays empty for the default declaration, which needs no search for a free prefix: an inner
    // element may bind xmlns anew.
    xmlPrefix prefix{};
    if (ns != default_ && !ns->uri().empty()) {  // xmlns="" exists, xmlns:p="" does not
        prefix = xmlPrefixFor(ns->id());
        // Two known namespaces share a prefix: the one that comes second gets a numbered one.
        for (uint32_t number = ns->id(); map_.find(prefix.text); number += 10000) {
            prefix = xmlGeneratedPrefix(number);
        }
    }
    // Mapped at once, so a second declare of the same namespace for this element returns early and
    // xmlns is not written twice.
    map_.addMap(prefix.text, *ns);
    declarations_.append(prefix.text[0] ? u" xmlns:" : u" xmlns");
    declarations_.append(prefix.text);
    declarations_.append(u"=\"");
    xmlEscape(ns->uri(), &declarations_);
    declarations_.appendChar(u'"');
}

// The order matters. The scope is pushed first so that the declarations belong to this element,
// and they are all made before the name is written, because names look up their prefixes in map_.
// They gather in declarations_ since they stand behind the name in the tag.
bool xmlWriter::beginElement(std::u16string_view name, const xmlNamespace* ns,
                             const xmlAttributes* attributes,
                             std::span<const xmlNamespace* const> declarations) noexcept {
    return attempt([&] {
        map_.scopePush();
        closeStartTag(formatted_);
        // Two scopes do not count: the outermost one and the element's own. The root element gets
        // no tabs.
        indent(map_.scopeCount() - 2);
        declarations_.clear();
        for (const xmlNamespace* declared : declarations)
            declare(declared);
        declare(ns);
        if (attributes)
            for (const xmlAttribute_t& attribute : *attributes)
                declare(attribute.ns);
        text_.appendChar(u'<');
        xmlAppendQualified({name, ns}, map_, &text_);
        text_.append(declarations_);
        if (attributes) {
            for (const xmlAttribute_t& attribute : *attributes) {
                text_.appendChar(u' ');
                xmlAppendQualified(attribute, map_, &text_);
                text_.append(u"=\"");
                xmlEscape(attribute.value, &text_);
                text_.appendChar(u'"');
            }
        }
        startTagOpen_ = true;
        return writeText();
    });
}

bool xmlWriter::elementData(std::u16string_view text) noexcept {
    return attempt([&] {
        closeStartTag(false);
        xmlEscape(text, &text_);
        // Set for empty text too, which then ends as <a></a> and not as <a />.
        hasText_ = true;
        return writeText();
    });
}

bool xmlWriter::comment(std::u16string_view text) noexcept {
    return attempt([&] {
        closeStartTag(formatted_);
        indent(map_.scopeCount() - 1);
        text_.append(u"<!-- ");
        text_.append(text);
        text_.append(u" -->\n");
        return writeText();
    });
}

bool xmlWriter::endElement(std::u16string_view name, const xmlNamespace* ns) noexcept {
    const bool written = attempt([&] {
        text_.clear();
        if (startTagOpen_) {
            startTagOpen_ = false;
            text_.append(u" />");
        } else {
            // Tabs in front of the end tag would become part of the element's text.
            if (!hasText_)
                indent(map_.scopeCount() - 2);
            hasText_ = false;
            text_.append(u"</");
            xmlAppendQualified({name, ns}, map_, &text_);
            text_.appendChar(u'>');
        }
        if (formatted_)
            text_.appendChar(u'\n');
        return writeText();
    });
    // The pop comes first in the condition so that it also happens after a failed write; otherwise
    // later elements would see this one's prefixes. It must follow the end tag, whose prefix may
    // be declared in this scope.
    return map_.scopePop() && written;
}

bool xmlWriter::flush() noexcept {
    return attempt([&] {
        closeStartTag(formatted_);
        // After close writeText answers false, so the empty output_ is not used.
        return writeText() && output_->flush();
    });
}

bool xmlWriter::close() noexcept {
    return attempt([&] {
        // Moved out before closing, so a further close finds nothing to do, even if this one
        // fails.
        const cmnRef<cmnTranscode> output = std::move(output_);
        return !output || output->close();
    });
}
