/*
 * Turns text into a page and a page back into text, and keeps the log of what was reported
 * meanwhile. Content is wrapped in a root element by page(), while parseWhole() takes text with a
 * root of its own. Each parse begins a new log, so events() tells what came since the last one,
 * including from writing. Reader and writer share one table of namespaces, which stays from call
 * to call.
 */
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "foundation/file_streams.h"
#include "foundation/test_text.h"
#include "foundation/xml_reader.h"
#include "foundation/xml_writer.h"
#include "markup/elements/fixed_page.h"
#include "markup/factory.h"

// Reads and writes pages for tests. Only pages that refer to parts need a package.
struct TestMarkup {
    explicit TestMarkup(opcPackage* package = nullptr) : part(u"/page", opcKindFixedPage, package) {
        // Active from the start, so there is a log for events() and for writing even before
        // anything is parsed.
        log.emplace().activate();
    }

    // A page of 800 x 1000 with the given content.
    static std::string page(std::string_view content) {
        return "<FixedPage Width='800' Height='1000' xml:lang='en' "
               "xmlns='http://schemas.microsoft.com/xps/2005/06' "
               "xmlns:x='http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key'>" +
               std::string(content) + "</FixedPage>";
    }

    cmnRef<xamlFixedPage> parseWhole(std::string_view text, bool headerOnly = false) {
        // Replaces the old log, so events of an earlier parse are gone and must not be referred to
        // any more.
        log.emplace().activate();
        const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>(text);
        xmlReader reader(u"/page", source.get(), namespaces);
        return xamlFactory::parseFixedPage(reader, part, headerOnly);
    }
    cmnRef<xamlFixedPage> parse(std::string_view content) { return parseWhole(page(content)); }

    std::string write(xamlFixedPage& root) {
        const auto target = cmnMake<cmnStreamMemGrow>();
        xmlWriter writer(target.get(), namespaces);
        // The writer is closed only after the page was written. If either fails the result is a
        // word that can't be taken for markup.
        if (!xamlStWrite::writePage(root, writer, namespaces, nullptr) || !writer.close())
            return "failed";
        return std::string(target->text());
    }

    // All events, each followed by a line feed.
    std::string events() const {
        std::string all;
        for (const cmnErrorLog::Event& event : *log)
            all += std::string(event.text.get()) + "\n";
        return all;
    }

    std::optional<cmnErrorLog> log;
    xmlNamespaceTbl namespaces;
    opcPart part;
};
