// What the XML tests share: a consumer that writes down what it is called with.
#pragma once

#include <string>

#include "foundation/failure.h"
#include "foundation/file_streams.h"
#include "foundation/test_text.h"
#include "foundation/xml_reader.h"

// Elements as <name{namespace URI}...>, texts as they are, comments and instructions in brackets.
class XmlTrace : public xmlConsumer {
  public:
    std::string text;
    uint32_t elements = 0;
    std::string stopAt;  // beginElement answers xmlStop for this element

    // An element a in the namespace urn:x gives "a{urn:x}", one without a namespace just "a".
    static std::string nameOf(const xmlName_t& name) {
        const std::string local = platformNarrow(name.text);
        return name.ns ? local + "{" + platformNarrow(name.ns->uri()) + "}" : local;
    }
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override {
        ++elements;
        text += "<" + nameOf(name);
        for (const xmlAttribute_t& attribute : attributes) {
            text += " " + nameOf(attribute) + "=[" + platformNarrow(attribute.value) + "]";
        }
        text += ">";
        // Only the local name is compared, without the namespace. The element has been counted and
        // written down by now, so the one that stops the parser is the last begin tag in the text.
        return platformNarrow(name.text) == stopAt ? xmlStop : xmlContinue;
    }
    uint32_t elementData(std::u16string_view data, void*) override {
        text += platformNarrow(data);
        return xmlContinue;
    }
    uint32_t comment(std::u16string_view data, void*) override {
        text += "[--" + platformNarrow(data) + "]";
        return xmlContinue;
    }
    uint32_t endElement(const xmlName_t& name, void*) override {
        text += "</" + nameOf(name) + ">";
        return xmlContinue;
    }
    uint32_t instruction(std::u16string_view target, std::u16string_view data,
                         void* context) override {
        text += "[?" + platformNarrow(target) + " " + platformNarrow(data) + "]";
        // Unlike the other events this one is passed on, and the answer of the base class decides
        // how parsing continues.
        return xmlConsumer::instruction(target, data, context);
    }
};

struct XmlParsed {
    uint32_t result;
    std::string text;
    std::string events;  // each followed by a line feed
    uint32_t line;
};

// Runs one parse with a log, a namespace table and a trace of its own, so that results do not mix
// between calls. An exception becomes xmlParseFailed in the result instead of leaving the
// function.
inline XmlParsed xmlParseWhole(cmnStream* source, uint32_t flags = 0) {
    cmnErrorLog log;
    // Active before the reader exists, so that events of its construction are collected too.
    log.activate();
    xmlNamespaceTbl table;
    XmlTrace trace;
    // Zeroed, because line is set only after parse returns: when an exception ends the parse it
    // stays 0.
    XmlParsed parsed{};
    try {
        xmlReader reader(u"doc", source, table, flags);
        parsed.result = reader.parse(trace);
        parsed.line = reader.line();
    } catch (const cmnException&) {
        parsed.result = xmlParseFailed;
    }
    // Taken outside the try block, so a failed parse still shows what the consumer received before
    // the failure.
    parsed.text = trace.text;
    for (const cmnErrorLog::Event& event : log)
        parsed.events += std::string(event.text.get()) + "\n";
    return parsed;
}

inline XmlParsed xmlParseText(std::string_view text, uint32_t flags = 0) {
    // Holds the stream until the parse is over; xmlParseWhole gets a bare pointer.
    const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>(text);
    return xmlParseWhole(source.get(), flags);
}
