// Reads an XML document from a stream and feeds its elements, texts, comments and processing
// instructions to a consumer. Knows the XML that package parts, tickets and configurations use: no
// DOCTYPE, CDATA sections only for signatures.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "foundation/memory.h"
#include "foundation/ref.h"
#include "foundation/text.h"
#include "foundation/xml_attributes.h"
#include "foundation/xml_names.h"

enum cmnEventCode : uint32_t;
class cmnStream;
class cmnTranscode;

// What a consumer's callback answers.
enum xmlCallbackResult : uint32_t {
    xmlFail = 0,  // the parse fails; the callback has recorded why
    xmlContinue = 1,
    xmlStop = 2,  // parse returns without error; another call goes on behind this construct
};

enum xmlParseResult : uint32_t {
    xmlParseFailed = 0,  // an event names the cause; every later call gives the same
    xmlParseDone = 1,    // the root element was closed; only xmlExact reads what is behind it
    xmlParseStopped = 2,
    // The stream's piece ended and others follow: call again after moving the stream to the next
    // piece. Without pieces this is a truncated document.
    xmlParsePieceEnd = 3,
};

// The namespaces that an element declares, in order.
using xmlDeclarations = std::span<const xmlNamespace* const>;

// Base of all element handlers. Names, attributes and texts are valid during the callback only.
// Texts given with a length are not followed by a NUL. What a callback throws passes through
// parse, after which the reader has failed.
class xmlConsumer {
  public:
    virtual ~xmlConsumer() = default;

    virtual uint32_t beginElement(const xmlName_t& name, xmlDeclarations declarations,
                                  const xmlAttributes& attributes, void* context) = 0;
    // The text between "<!--" and "-->".
    virtual uint32_t comment(std::u16string_view text, void* context);
    // References are expanded. A text that comments interrupt comes in several calls.
    virtual uint32_t elementData(std::u16string_view text, void* context);
    // The name of the end tag, which only an exact reader compares with the start tag's.
    virtual uint32_t endElement(const xmlName_t& name, void* context);
    // Fails for an XML declaration that names an encoding other than UTF-8 and UTF-16.
    virtual uint32_t instruction(std::u16string_view target, std::u16string_view data,
                                 void* context);
    // Called at the start of each parse.
    virtual void setReader(xmlReader* reader) { reader_ = reader; }

  protected:
    xmlReader* reader_ = nullptr;
};

struct xmlBinding {
    std::u16string_view prefix;  // empty for the default namespace
    const xmlNamespace* ns;      // xmlns="" binds one with an empty URI
};
struct xmlSpelledAttribute {
    std::u16string_view prefix;  // without data: none
    std::u16string_view local;
    std::u16string_view value;
    const xmlNamespace* ns = nullptr;
};
// A tag with the prefixes that it was written with.
struct xmlSpelling {
    std::u16string_view prefix;  // of the element's name
    std::span<const xmlBinding> bindings;
    std::span<const xmlSpelledAttribute> attributes;
};

// What a reader leaves out, and how closely it reads.
enum xmlReaderFlags : uint32_t {
    xmlSkipText = 2,
    xmlSkipComments = 4,
    xmlSkipInstructions = 8,
    // For documents that are signed. Names and values are the same as without it. Tags also keep
    // their spelling, CDATA sections are texts, and the document is read to its end. Wrong end
    // tags, unknown references in text, and text or elements beside the root fail the parse.
    xmlExact = 16,
};

class xmlReader : public cmnHeapObject {
  public:
    // Limits that a document fails at, with an event.
    static constexpr uint32_t maxDepth = 1000;
    static constexpr uint32_t maxToken = 1u << 30;  // UTF-16 units of one tag, text or comment

    // The name is for messages, as a rule that of the part. Holds a reference to the source until
    // it is destroyed. Throws cmnException when the encoding cannot be told (an empty or unreadable
    // source) or memory is short.
    xmlReader(std::u16string_view name, cmnStream* source, xmlNamespaceTbl& table,
              uint32_t flags = 0);
    ~xmlReader();
    xmlReader(const xmlReader&) = delete;
    xmlReader& operator=(const xmlReader&) = delete;

    // An xmlParseResult. The context goes to every callback untouched.
    uint32_t parse(xmlConsumer& consumer, void* context = nullptr);

    // For messages, which begin with "%ls[%u]: ". The line is approximate: line ends inside texts
    // and attribute values do not count.
    const char16_t* name() const noexcept { return name_.c_str(); }
    uint32_t line() const noexcept { return line_; }

    // The prefixes in scope: in beginElement and endElement, with the element's own.
    const xmlNamespaceHash& namespaces() const noexcept { return namespaces_; }

    // Of an exact reader's current tag, in beginElement and endElement.
    xmlSpelling spelling() const noexcept { return {prefix_, bindings_, raw_}; }

    // Moves the source to its next piece, after xmlParsePieceEnd; false when it cannot.
    bool nextPiece();

  private:
    enum class State : uint8_t { Between, Tag, Text, Comment, Section, Done, Failed };
    template <class T>
    using Vector = std::vector<T, cmnAllocator<T>>;

    // These answer as callbacks do, or xmlParsePieceEnd: then the next call goes on where they
    // were.
    uint32_t step(xmlConsumer& consumer, void* context);
    uint32_t between();
    uint32_t tag(xmlConsumer& consumer, void* context);
    uint32_t text(xmlConsumer& consumer, void* context);
    uint32_t comment(xmlConsumer& consumer, void* context);
    uint32_t section(xmlConsumer& consumer, void* context);
    uint32_t startTag(char16_t* begin, char16_t* end, xmlConsumer& consumer, void* context);
    uint32_t endTag(char16_t* begin, char16_t* end, xmlConsumer& consumer, void* context);
    uint32_t instruction(char16_t* begin, char16_t* end, xmlConsumer& consumer, void* context);

    bool isBehindRoot() const noexcept { return rootStarted_ && namespaces_.scopeCount() == 1; }
    uint32_t need(uint32_t units);
    uint32_t refill();
    bool makeRoom();
    void normalizeLineEnds(uint32_t from) noexcept;

    bool parseElement(char16_t* begin, char16_t* end);
    bool parseAttribute(char16_t*& at, char16_t* end);
    bool resolveNames(std::u16string_view local);
    cmnString qualifiedName() const;
    bool normalizeValue(char16_t* begin, char16_t*& end);
    bool expandRefs(char16_t* begin, char16_t*& end);
    char16_t* skipSpace(char16_t* at, const char16_t* end) noexcept;

    template <class... Args>
    uint32_t fail(cmnEventCode code, const char* location, std::string_view format,
                  const Args&... args) const;

    uint32_t flags_;
    State state_ = State::Between;
    bool started_ = false;  // parse has been called
    bool rootStarted_ = false;
    bool markupSeen_ = false;    // anything but white space was read
    bool leadingSpace_ = false;  // white space stands before the first markup
    bool afterReturn_ = false;   // the last unit read was a carriage return
    bool halfUnit_ = false;      // one byte of the unit at end_ has been read
    char16_t quote_ = 0;         // inside a quoted section of the tag being scanned
    uint32_t line_ = 1;
    cmnString name_;
    xmlNamespaceHash namespaces_;
    cmnRef<cmnTranscode> decoder_;

    // Unread units are buffer_[at_] to buffer_[end_]; scanned_ of them have been searched for the
    // end of the current token, so that a refill never makes the reader look twice.
    cmnBlock<char16_t[]> buffer_;
    uint32_t capacity_;
    uint32_t at_ = 0;
    uint32_t end_ = 0;
    uint32_t scanned_ = 0;

    // What the current tag holds; kept to be reused.
    xmlName_t element_;
    Vector<const xmlNamespace*> declared_;
    xmlAttributes attributes_;
    Vector<xmlSpelledAttribute> raw_;
    std::u16string_view prefix_;

    // Only with xmlExact.
    Vector<xmlBinding> bindings_;
    Vector<cmnString> open_;  // the names of the open elements, with their prefixes
};
