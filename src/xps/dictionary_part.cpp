/*
 * Parses a resource dictionary from its package part on the first load, keeps the tree in memory
 * until it is discarded, and can write it to another package. The parts that its resources use are
 * collected in related_, and each change of the dictionary's own count is passed on to them. Code
 * that changes related_ or the count has to keep the two in step.
 */
#include "xps/dictionary_part.h"

#include <algorithm>

#include "foundation/attempt.h"
#include "foundation/xml_reader.h"
#include "foundation/xml_writer.h"
#include "markup/factory.h"
#include "package/package.h"
#include "tree/walkers.h"

xpsResourceDict::xpsResourceDict(const char16_t* name, opcPackage* package)
    : xamlDictionaryPart(name, opcKindDictionary, package) {}

xpsResourceDict::~xpsResourceDict() {
    relationshipsClear();
}

bool xpsResourceDict::load() {
    if (has(opcPartLoaded))
        return true;
    return cmnAttempt("xpsResourceDict::digest", [&] {
        const cmnRef<cmnStream> stream = openStream(opcOpenRead | opcOpenForward);
        if (!stream)
            return cmnFail(cmnAboutParts, cmnNotTransferred, "xpsResourceDict::digest",
                           "Failed to locate dictionary part; uri: %ls", name());
        xmlReader reader(name_, stream.get(), package()->namespaces, xmlSkipText | xmlSkipComments);
        dictionary_ = xamlFactory::parseResourceDictionary(reader, *this);
        // Parsing has counted uses; from now on those of pages count.
        for (opcPart* part : related_)
            part->resetUses();
        set(opcPartLoaded, static_cast<bool>(dictionary_));
        return has(opcPartLoaded);
    });
}

cmnString xpsResourceDict::makeName(uint32_t number) const {
    cmnString name;
    name.appendFormat("/ResourceDict_%u.rd", number);
    return name;
}

uint32_t xpsResourceDict::addRef(uint32_t n) {
    // The related parts come first, so that related_ is not touched once the dictionary's own
    // count has dropped.
    for (opcPart* part : related_)
        part->addRef(n);
    return opcPart::addRef(n);
}

uint32_t xpsResourceDict::release(uint32_t n) {
    for (opcPart* part : related_)
        part->release(n);
    return opcPartManaged::release(n);
}

void xpsResourceDict::discardNow() {
    set(opcPartLoaded, false);
    // Without the loaded flag the next load parses the part anew and collects its related parts
    // again.
    relationshipsClear();
    dictionary_.reset();
}

bool xpsResourceDict::relate(opcPart* part) {
    if (std::find(related_.begin(), related_.end(), part) == related_.end()) {
        related_.push_back(part);
        // A newcomer catches up with the present count: related at 3 references it gets 3, so that
        // later releases of the dictionary balance.
        part->addRef(references());
    }
    return true;
}

void xpsResourceDict::relationshipsClear() {
    Related released;
    // The list is empty before the first release, so whatever a release sets off finds no
    // half-cleared list.
    released.swap(related_);
    if (references())
        for (opcPart* part : released)
            part->release(references());
}

bool xpsResourceDict::write(opcPackage& output) {
    if (has(opcPartWritten | opcPartUnwritable))
        return true;
    return cmnAttempt("xpsResourceDict::write", [&] {
        // A dictionary that is not in memory gets no part in the archive, and the write returns
        // false.
        const cmnRef<cmnStream> stream =
            dictionary_ ? output.archive.partCreate(name_, false, true) : nullptr;
        if (!stream)
            return false;
        xmlWriter writer(stream.get(), output.namespaces, output.options().formattedXml);
        const bool good = writer.declaration() &&
                          xamlStWrite::writeDictionary(*dictionary_, writer, output.namespaces,
                                                       output.configuration);
        if (!writer.close() || !good)
            stream->abort();
        set(opcPartWritten, stream->close() && good);
        return has(opcPartWritten);
    });
}
