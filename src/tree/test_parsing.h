#pragma once

#include <string_view>

#include "foundation/file_streams.h"
#include "foundation/xml_reader.h"
#include "tree/walkers.h"

// What a value parser needs in a test: a part, a reader at line 1, a log and a walker.
struct xamlTestParse {
    explicit xamlTestParse(bool pageMode = true)
        : source(cmnMake<cmnStreamMem>("<a/>", 4u)),
          reader(u"/page", source.get(), namespaces),
          part(u"/page", opcKindFixedPage, nullptr),
          walker(part, reader, pageMode) {
        log.activate();
    }

    std::string_view event(uint32_t i = 0) const {
        return i < log.count() ? log[i].text.get() : "";
    }

    cmnErrorLog log;
    xmlNamespaceTbl namespaces;
    cmnRef<cmnStream> source;
    xmlReader reader;
    opcPart part;
    xamlStParse walker;
};
