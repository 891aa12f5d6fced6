// Tickets for tests, given by the entries that they hold. Names have the prefixes that the writer
// gives them, so that what is written can be compared with what was read: psk (keywords), kel
// (private), ns0000 (a printer's own words).
#pragma once

#include <string>

#include "foundation/file_streams.h"
#include "package/test_package.h"
#include "ticket/ticket.h"

// The entries are put in as they are, without escaping, so they must be well-formed. `attributes`
// goes into the root's start tag, for instance to declare another prefix.
inline std::string ticketXml(const std::string& entries, const std::string& attributes = "") {
    return "<psf:PrintTicket version='1' "
           "xmlns:psf='http://schemas.microsoft.com/windows/2003/08/printing/printschemaframework' "
           "xmlns:psk='http://schemas.microsoft.com/windows/2003/08/printing/printschemakeywords' "
           "xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' "
           "xmlns:xsd='http://www.w3.org/2001/XMLSchema' xmlns:kel='" XML_PRIVATE_HOST
           "/ptpc/2006/1' xmlns:ns0000='http://printer.example/words' " +
           attributes + ">" + entries + "</psf:PrintTicket>";
}

// F(name, content) is a Feature, O an Option, S a ScoredProperty, P a Property, V a Value.
inline std::string element(const std::string& tag, const std::string& name,
                           const std::string& content) {
    // An empty name leaves the attribute out, as for the unnamed option of a poster. Empty content
    // gives a closed element with a blank before the slash, just as the writer puts it.
    const std::string start = "<psf:" + tag + (name.empty() ? "" : " name=\"" + name + "\"");
    return content.empty() ? start + " />" : start + ">" + content + "</psf:" + tag + ">";
}
inline std::string F(const std::string& name, const std::string& content) {
    return element("Feature", name, content);
}
inline std::string O(const std::string& name, const std::string& content = "") {
    return element("Option", name, content);
}
inline std::string S(const std::string& name, const std::string& content) {
    return element("ScoredProperty", name, content);
}
inline std::string P(const std::string& name, const std::string& content) {
    return element("Property", name, content);
}
inline std::string Init(const std::string& name, const std::string& content) {
    return element("ParameterInit", name, content);
}
inline std::string Ref(const std::string& name) {
    return element("ParameterRef", name, "");
}
inline std::string V(const std::string& type, const std::string& text) {
    return "<psf:Value xsi:type=\"xsd:" + type + "\">" + text + "</psf:Value>";
}
inline std::string V(int value) {
    return V("integer", std::to_string(value));
}
// The type follows from the argument: V(3) is an integer, V("3") a string.
inline std::string V(const std::string& text) {
    return V("string", text);
}

// Takes a copy of the data, because it is filled up with zeros below. "ABC" gives QUJD.
inline std::string base64(std::string data) {
    constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string text;
    // The outer remainder makes this 0 and not 3 for a length that is a multiple of 3; 4 bytes
    // need 2 more, 5 need 1.
    const size_t padding = (3 - data.size() % 3) % 3;
    data.append(padding, '\0');
    for (size_t i = 0; i < data.size(); i += 3) {
        // The cast to uint8_t keeps a byte above 127 from becoming negative, which would set the
        // higher bits as well.
        const uint32_t bits = uint32_t(uint8_t(data[i])) << 16 |
                              uint32_t(uint8_t(data[i + 1])) << 8 | uint8_t(data[i + 2]);
        for (const int shift : {18, 12, 6, 0})
            text += digits[bits >> shift & 63];
    }
    // The last digits stem only from the added zeros, one for each, and are replaced by the
    // padding sign: "A" gives QQ==.
    std::fill(text.end() - padding, text.end(), '=');
    return text;
}

struct TicketTest {
    TicketTest() : package({}) {}

    // A ticket of the package, loaded.
    ptTicket& add(const std::string& entries, uint32_t scope = ptScopeJob) {
        return addXml(ticketXml(entries), scope);
    }
    ptTicket& addXml(const std::string& xml, uint32_t scope = ptScopeJob) {
        const auto stream = cmnMake<cmnStreamMem>(std::string_view(xml));
        auto* ticket = new ptTicketLocal(u"@pt.test", stream.get(), &package.package);
        ticket->usedAt(scope);
        // The ticket is returned even when loading fails, so a test must look at `loaded`, which
        // tells about the last ticket added.
        loaded = ticket->load();
        return *ticket;
    }
    // The entries that a ticket is written with.
    static std::string written(const ptTicket& ticket) {
        const auto stream = cmnMake<cmnStreamMemGrow>();
        // No entry is written like this, so a failure cannot pass for an expected text.
        if (!ticket.serialize(stream.get()))
            return "(failed)";
        const std::string xml(stream->text());
        // Skips the XML declaration and the root's start tag with its namespaces, and leaves just
        // the entries to compare.
        const size_t begin = xml.find('>', xml.find("<psf:PrintTicket")) + 1;
        const size_t end = xml.find("</psf:PrintTicket>");
        // A root without an end tag has no entries.
        return end == xml.npos ? "" : xml.substr(begin, end - begin);
    }
    // The keyword as a name in this package's own namespace table.
    xmlName_t keyword(const char16_t* text) { return ptKeyword(text).in(package.namespaces); }

    TestPackage package;
    bool loaded = false;
};
