#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "foundation/failure.h"
#include "foundation/ref.h"
#include "foundation/text.h"
#include "tree/dictionary.h"
#include "tree/shape.h"

class cfgBase;
class opcPart;
class xmlAttributes;
class xmlNamespace;
class xmlNamespaceTbl;
class xmlReader;
class xmlWriter;

// Each pass over a tree carries its state in a walker. The drawing one and the one that rewrites
// pages stand with the passes themselves.
class xamlSt {
  public:
    xamlSt() = default;
    xamlSt(const xamlSt&) = delete;
    xamlSt& operator=(const xamlSt&) = delete;
    virtual ~xamlSt() = default;
};

// Knows the resource dictionaries in scope, the innermost last.
class xamlStClone : public xamlSt {
  public:
    void pushScope(xamlResourceDictionary& dictionary) {
        scopes_.push_back(cmnRef<xamlResourceDictionary>::share(&dictionary));
    }
    void popScope() { scopes_.pop_back(); }
    // The resource of that key in the innermost dictionary that has it, or null.
    xamlNode* findResource(std::u16string_view key) const;

  private:
    std::vector<cmnRef<xamlResourceDictionary>> scopes_;
};

// Holds a dictionary in scope for the length of a block; null does nothing.
class xamlScope {
  public:
    xamlScope(xamlStClone& walker, xamlResourceDictionary* dictionary)
        : walker_(dictionary ? &walker : nullptr) {
        if (dictionary)
            walker.pushScope(*dictionary);
    }
    ~xamlScope() {
        if (walker_)
            walker_->popScope();
    }
    xamlScope(const xamlScope&) = delete;
    xamlScope& operator=(const xamlScope&) = delete;

  private:
    xamlStClone* walker_;
};

// What a resource reference may lead to.
enum class xamlResourceClass { Brush, Geometry, Matrix, Visual };
bool xamlIsOfClass(const xamlNode& node, xamlResourceClass wanted);

// For copies within a walker: a shared node is looked up again by its key, another is cloned, null
// stays null. Throws "<what>; nm: <key>" from `location` when no resource of that class is in
// scope.
template <class Node>
cmnRef<Node> xamlResolveAgain(const Node* node, xamlStClone& walker, xamlResourceClass wanted,
                              const char* location, const char* what) {
    if (!node || !node->isShared())
        return node ? xamlClone(*node, walker) : nullptr;
    xamlNode* found = walker.findResource(node->resourceKey());
    if (!found || !xamlIsOfClass(*found, wanted))
        throw cmnException(location, "%hs; nm: %ls", what, node->resourceKey());
    return cmnRef<Node>::share(static_cast<Node*>(found));
}

// Lives for the parse of one part.
class xamlStParse : public xamlStClone {
  public:
    xamlStParse(opcPart& part, xmlReader& reader, bool pageMode)
        : part(part), reader(reader), pageMode(pageMode) {}

    // Records an event that begins with the part's name and the current line, and throws it.
    // `format` begins with "%ls[%u]: ".
    template <class... Args>
    [[noreturn]] void fail(const char* location, const char* format, const Args&... args) const {
        cmnErrorLog::Add(cmnAboutMarkup, cmnInvalid, cmnRecord, location, format, part.name(),
                         line(), args...);
        throw cmnException(location, format, part.name(), line(), args...);
    }

    uint32_t line() const;
    // Called for every reference to a resource, before it is used. May throw, with an event.
    virtual void countUse(xamlNode& /*resource*/) {}

    opcPart& part;
    xmlReader& reader;
    const bool pageMode;  // a page is parsed, not a dictionary part
    xamlShape shape;      // scratch for path data, kept to be reused
};

// Lives for one serialisation.
class xamlStWrite : public xamlSt {
  public:
    xamlStWrite(xmlWriter& writer, xmlNamespaceTbl& namespaces, cfgBase* configuration,
                bool pageMode)
        : writer(writer),
          namespaces(namespaces),
          configuration(configuration),
          pageMode(pageMode) {}

    // Write a page's or a dictionary's element as a document of its own; false when something
    // failed.
    static bool writePage(xamlNode& root, xmlWriter& writer, xmlNamespaceTbl& namespaces,
                          cfgBase* configuration) {
        return xamlStWrite(writer, namespaces, configuration, true).writeRoot(root);
    }
    static bool writeDictionary(xamlNode& root, xmlWriter& writer, xmlNamespaceTbl& namespaces,
                                cfgBase* configuration) {
        return xamlStWrite(writer, namespaces, configuration, false).writeRoot(root);
    }

    // Counts one use of the part; one on its last use is listed for the next writeLastRef.
    void countUse(opcPart* part);
    void addPart(opcPart* part) { parts_.push_back(part); }
    // Names the listed parts in the attribute "LastRef" and forgets them.
    void writeLastRef(xmlAttributes& attributes);

    const xmlNamespace* xps() const;
    const xmlNamespace* key() const;  // of "Key" attributes

    xmlWriter& writer;
    xmlNamespaceTbl& namespaces;
    cfgBase* const configuration;
    const bool pageMode;  // a page is written, not a dictionary part; also collects parts

  private:
    bool writeRoot(xamlNode& root);

    std::vector<opcPart*> parts_;
};
