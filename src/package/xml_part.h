#pragma once

#include "foundation/xml_writer.h"
#include "package/package.h"

// Writes a part that is one XML element in its default namespace. `content` writes what is inside
// and answers whether it could.
template <class Content>
bool opcWriteXmlPart(opcPackage& output, std::u16string_view part, uint32_t namespaceId,
                     std::u16string_view root, Content&& content) {
    const opcOptions& options = output.options();
    const cmnRef<cmnStream> stream = output.archive.partCreate(part, false, options.compressMarkup);
    if (!stream)
        return false;
    const xmlNamespace* ns = output.namespaces.byId(namespaceId);
    xmlWriter writer(stream.get(), output.namespaces, options.formattedXml);
    writer.setDefaultNamespace(ns);
    const bool good = writer.declaration() && writer.beginElement(root, ns) &&
                      content(writer, ns) && writer.endElement(root, ns);
    if (!writer.close() || !good)
        stream->abort();
    return stream->close();
}
