/*
 * Builds a package in memory for a test: a map of members becomes archive bytes, these a stream,
 * the stream an archive, and the archive the package. The functions below the structs produce the
 * XML texts that such a map holds for content types and relationships. Nothing here escapes what
 * it is given, so entries must come as finished XML.
 */
#pragma once

#include "foundation/xml_names.h"
#include "package/package.h"
#include "package/test_archives.h"

// A factory whose parts do nothing but exist.
struct TestFactory : opcPartFactory {
    // Both ranges include their ends and depend on the order of the kind values. A kind outside
    // them goes on to the base factory.
    opcPartOwner<opcPart> create(const char16_t* name, uint32_t kind,
                                 opcPackage* package) override {
        if (kind >= opcKindFixedDocument && kind <= opcKindFixedPage)
            return opcPartOwner<opcPart>(new opcPart(name, kind, package));
        if (kind >= opcKindDiscardControl && kind <= opcKindDictionary)
            return opcPartOwner<opcPart>(new opcPartManaged(name, kind, package));
        return opcPartFactory::create(name, kind, package);
    }
};

// A package over an archive of the given members.
struct TestPackage {
    // With `arriving` the stream refuses to peek or seek and gives at most 1000 bytes for each
    // read.
    explicit TestPackage(const Contents& contents, bool arriving = false, opcOptions options = {})
        : bytes(makeArchive(contents)),
          stream(arriving ? cmnRef<cmnStream>(cmnMake<ArrivingStream>(bytes))
                          : cmnRef<cmnStream>(cmnMake<cmnStreamMem>(std::string_view(bytes)))),
          archive(stream.get(), opcOpenRead, options),
          table(factory),
          package(archive, nullptr, table, namespaces, &log, nullptr) {}

    // Members are built in this order, whatever the initializer list says: the log is active
    // before the archive opens, and the bytes exist before the stream over them. The package goes
    // first at the end, while all it refers to still lives.
    TestLog log;
    std::string bytes;
    cmnRef<cmnStream> stream;
    opcArchiveZip archive;
    TestFactory factory;
    opcPartTable table;
    xmlNamespaceTbl namespaces;
    opcPackage package;
};

inline std::string contentTypesXml(const std::string& entries) {
    return "<Types xmlns='http://schemas.openxmlformats.org/package/2006/content-types'>" +
           entries + "</Types>";
}

// The types that most packages name.
inline const std::string usualTypes =
    "<Default Extension='rels' "
    "ContentType='application/vnd.openxmlformats-package.relationships+xml'/>"
    "<Default Extension='fdseq' "
    "ContentType='application/vnd.ms-package.xps-fixeddocumentsequence+xml'/>"
    "<Default Extension='fpage' ContentType='application/vnd.ms-package.xps-fixedpage+xml'/>"
    "<Default Extension='dc' ContentType='application/vnd.ms-package.xps-discard-control+xml'/>"
    "<Default Extension='png' ContentType='image/png'/>"
    "<Default Extension='gif' ContentType='image/gif'/>"
    "<Default Extension='origin' "
    "ContentType='application/vnd.openxmlformats-package.digital-signature-origin'/>";

inline std::string relationshipsXml(const std::string& entries) {
    return "<Relationships xmlns='http://schemas.openxmlformats.org/package/2006/relationships'>" +
           entries + "</Relationships>";
}
inline std::string relationship(const char16_t* type, const std::string& target,
                                const std::string& id) {
    return "<Relationship Type='" + platformNarrow(type) + "' Target='" + target + "' Id='" + id +
           "'/>";
}
