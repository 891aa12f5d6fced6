// A print ticket as a tree of typed nodes: features with their options, properties, and parameters
// with those that refer to them.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <variant>
#include <vector>

#include "foundation/memory.h"
#include "foundation/text.h"
#include "foundation/xml_names.h"

class xmlWriter;

// Why a ticket entry is refused.
enum ptFailure : uint32_t {
    ptMalformed = 1,   // the ticket does not load
    ptNotHandled = 4,  // the entry stays in the ticket as it came
    ptNoResource = 5,  // the ticket does not load
};

class ptException : public std::exception {
  public:
    explicit ptException(uint32_t code) noexcept : code(code) {}
    const char* what() const noexcept override { return "ptException"; }
    const uint32_t code;
};

template <class T>
using ptVector = std::vector<T, cmnAllocator<T>>;

// A value that settings share with their copies in other tickets.
template <class T>
using ptShared = std::shared_ptr<const T>;
template <class T>
ptShared<T> ptShare(T value) {
    return std::allocate_shared<const T>(cmnAllocator<T>(), std::move(value));
}

// A name of the ticket vocabulary, as constants hold it.
struct ptWord {
    const char16_t* text = u"";
    uint32_t ns = xmlNsNone;

    xmlName_t in(const xmlNamespaceTbl& names) const noexcept { return {text, names.byId(ns)}; }
    friend bool operator==(const xmlName_t& name, const ptWord& word) noexcept {
        return name.is(word.ns, word.text);
    }
};
constexpr ptWord ptKeyword(const char16_t* text) noexcept {
    return {text, xmlNsKeywords};
}
constexpr ptWord ptPrivate(const char16_t* text) noexcept {
    return {text, xmlNsPrivateTicket};
}

// The characters that may begin a name.
constexpr bool ptNameStartClass(char16_t c) noexcept {
    return (cmnLower(c) >= u'a' && cmnLower(c) <= u'z') || c == u':' || c == u'_';
}

enum ptNodeKind : uint8_t {
    ptKindRoot,
    ptKindFeature,
    ptKindOption,
    ptKindParameterInit,
    ptKindParameterRef,
    ptKindProperty,
    ptKindScoredProperty,
    ptKindValue,
};

class ptParameterRef;
class ptValue;

// Owns its children. What builds or copies nodes throws when memory is short.
class ptNode : public cmnHeapObject {
  public:
    using Owner = std::unique_ptr<ptNode>;
    using Children = ptVector<Owner>;

    explicit ptNode(ptNodeKind kind, const xmlName_t& name = {}) : kind_(kind), name_(name) {}
    ptNode(const ptNode& other);  // with copies of all children
    ptNode& operator=(const ptNode&) = delete;
    virtual ~ptNode();
    virtual Owner clone() const { return std::make_unique<ptNode>(*this); }

    ptNodeKind kind() const noexcept { return kind_; }
    xmlName_t name() const noexcept { return name_; }  // empty for options without a name
    void setName(const xmlName_t& name) { name_ = xmlNameCopy(name); }
    // Same kind, same name. Never true of nodes without a name.
    bool sameAs(const ptNode& other) const noexcept;

    const Children& children() const noexcept { return children_; }
    Children& children() noexcept { return children_; }
    ptNode& appendChild(Owner child);
    ptNode& prependChild(Owner child);
    // Moves all children of another node behind the own ones.
    void takeChildren(ptNode& other);

    // The first child of that kind (and name); null when there is none.
    const ptNode* findChild(ptNodeKind kind) const noexcept;
    const ptNode* findChild(ptNodeKind kind, const ptWord& name) const noexcept;
    const ptNode* firstOption() const noexcept { return findChild(ptKindOption); }
    const ptParameterRef* firstParameterRef() const noexcept;
    // The value child; for a resolved reference, that of the parameter.
    virtual const ptValue* valueChild() const noexcept;

    // Writes the node with all below it; of a root, what is below it. Every namespace used must be
    // in scope. False when the writer fails.
    bool visit(xmlWriter& writer) const noexcept;

  protected:
    virtual bool visitBegin(xmlWriter& writer) const;

  private:
    ptNodeKind kind_;
    xmlNameCopy name_;
    Children children_;
};

enum ptValueType : uint8_t { ptString, ptQName, ptInteger, ptDecimal };

class ptValue : public ptNode {
  public:
    using Content = std::variant<cmnString, xmlNameCopy, int32_t, float>;

    explicit ptValue(Content content) : ptNode(ptKindValue), content(std::move(content)) {}
    // An empty value of that type.
    explicit ptValue(ptValueType type);
    Owner clone() const override { return std::make_unique<ptValue>(*this); }

    // The type that an xsi:type attribute names; false for any other than the four.
    static bool typeFromQName(const xmlNamespaceHash& scopes, std::u16string_view text,
                              ptValueType* type);
    // Takes the value from an element's text; false when it is malformed.
    bool addData(std::u16string_view text, const xmlNamespaceHash& scopes);

    ptValueType type() const noexcept { return static_cast<ptValueType>(content.index()); }
    // Null when the value is of another type.
    const cmnString* string() const noexcept { return std::get_if<cmnString>(&content); }
    const xmlNameCopy* qname() const noexcept { return std::get_if<xmlNameCopy>(&content); }
    const int32_t* integer() const noexcept { return std::get_if<int32_t>(&content); }
    const float* decimal() const noexcept { return std::get_if<float>(&content); }

    Content content;

  protected:
    bool visitBegin(xmlWriter& writer) const override;
};

// A parameter of the ticket; stands at the top level only. Counts who uses it. One that was used
// and is not any more goes with the next ptTicket::dropUnusedParameters, never before.
class ptParameterInit : public ptNode {
  public:
    explicit ptParameterInit(const xmlName_t& name) : ptNode(ptKindParameterInit, name) {}
    // Nobody uses the copy.
    ptParameterInit(const ptParameterInit& other) : ptNode(other), partName_(other.partName_) {}
    Owner clone() const override { return std::make_unique<ptParameterInit>(*this); }

    uint32_t useCount() const noexcept { return useCount_; }
    bool abandoned() const noexcept { return wasUsed_ && useCount_ == 0; }
    // Replaces the value.
    void setValue(ptValue::Content content);
    // For a value that is a URI: the part that it means in the ticket where it stood.
    void setPartName(cmnString name) noexcept { partName_ = std::move(name); }

  private:
    friend class ptParameterUse;
    cmnString partName_;
    uint32_t useCount_ = 0;
    bool wasUsed_ = false;
};

// A counted use of a parameter, or of none. The parameter's ticket must outlive it.
class ptParameterUse {
  public:
    ptParameterUse() noexcept = default;
    explicit ptParameterUse(ptParameterInit* parameter) noexcept : parameter_(parameter) {
        if (parameter_) {
            ++parameter_->useCount_;
            parameter_->wasUsed_ = true;
        }
    }
    ptParameterUse(ptParameterUse&& other) noexcept
        : parameter_(std::exchange(other.parameter_, nullptr)) {}
    ptParameterUse& operator=(ptParameterUse other) noexcept {
        std::swap(parameter_, other.parameter_);
        return *this;
    }
    ~ptParameterUse() {
        if (parameter_)
            --parameter_->useCount_;
    }

    ptParameterInit* get() const noexcept { return parameter_; }
    ptParameterInit* operator->() const noexcept { return parameter_; }
    explicit operator bool() const noexcept { return parameter_ != nullptr; }

    // The value as it stands now: 0 and empty without a parameter or for another type of value.
    int32_t integer() const noexcept;
    std::u16string_view string() const noexcept;
    // The whole name of the part that the value refers to; the value itself where none was set.
    std::u16string_view partName() const noexcept;

  private:
    ptParameterInit* parameter_ = nullptr;
};

// Refers to a parameter by name.
class ptParameterRef : public ptNode {
  public:
    explicit ptParameterRef(const xmlName_t& name) : ptNode(ptKindParameterRef, name) {}
    ptParameterRef(const ptParameterRef& other) : ptNode(other) {}  // the copy is not resolved
    Owner clone() const override { return std::make_unique<ptParameterRef>(*this); }
    const ptValue* valueChild() const noexcept override;

    ptParameterUse target;  // none until the ticket is resolved
};

// What builds markup: appends a child and answers it.
ptNode& ptAdd(ptNode& parent, ptNodeKind kind, const xmlName_t& name = {});
void ptAddValue(ptNode& parent, ptValue::Content content);
// A reference to the parameter, by its name.
void ptAddReference(ptNode& parent, const ptParameterUse& parameter);

// What reads it. All throw a ptException for a malformed entry.
// The option of a feature, which must have one.
const ptNode& ptFirstOption(const ptNode& feature);
// The integer of a scored property below an option.
int32_t ptIntegerOf(const ptNode& option, const ptWord& property);
// The parameter that a scored property refers to; its value must be of that type.
ptParameterInit& ptParameterOf(const ptNode& property, ptValueType type);
