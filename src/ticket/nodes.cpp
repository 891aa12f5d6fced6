/*
 * Holds a ticket's markup as a tree of nodes and reads and writes the values in it. A node owns
 * its children; a parameter reference has none of its own value but looks through its target to
 * the parameter. Text becomes a typed value in addData, where the type chosen beforehand decides
 * how it is parsed, and visit writes the tree back depth first. The helpers at the end build
 * entries for the settings and read them, throwing ptMalformed where a needed part is absent.
 */
#include "ticket/nodes.h"

#include <cmath>

#include "foundation/meter.h"
#include "foundation/parse.h"
#include "foundation/xml_writer.h"

namespace {

// Indexed by ptNodeKind, so the order must follow that enumeration. A root writes no element, and
// its tag is never looked up.
constexpr const char16_t* tags[] = {
    nullptr,         u"Feature",  u"Option",         u"ParameterInit",
    u"ParameterRef", u"Property", u"ScoredProperty", u"Value",
};

// Indexed by ptValueType when writing; typeFromQName turns the position back into the type. The
// order must therefore agree with the enumeration.
constexpr const char16_t* typeNames[] = {u"string", u"QName", u"integer", u"decimal"};

// What may stand behind a number.
bool isEnd(std::u16string_view text, size_t at) {
    // "12" and "12 " end properly, "12x" doesn't.
    return at >= text.size() || cmnIsSpace(text[at]);
}

// Gives the digit's value whatever the base; the caller compares it with its own. The 99 is above
// all of them, so a character that is no digit ends the number.
int digitOf(char16_t c) {
    const char16_t lower = cmnLower(c);
    return c >= u'0' && c <= u'9'           ? c - u'0'
           : lower >= u'a' && lower <= u'f' ? lower - u'a' + 10
                                            : 99;
}

// An integer as C writes it: hexadecimal behind "0x", octal behind "0". No number at all is 0.
bool parseInteger(std::u16string_view text, int32_t* value) {
    size_t at = 0;
    while (at < text.size() && cmnIsSpace(text[at]))
        ++at;
    text = text.substr(at, 31);
    at = 0;
    const bool negative = !text.empty() && text[0] == u'-';
    if (negative || (!text.empty() && text[0] == u'+'))
        ++at;
    int base = 10;
    if (at < text.size() && text[at] == u'0') {
        base = 8;
        // The prefix counts if a hexadecimal digit follows: "0x1F" is 31. A bare "0x" stays octal,
        // reads the 0 and is refused for the x behind it.
        if (at + 2 < text.size() && cmnLower(text[at + 1]) == u'x' && digitOf(text[at + 2]) < 16) {
            base = 16;
            at += 2;
        }
    }
    // Here `at` is 1 just when a sign was read without a hexadecimal prefix. Without this test "-"
    // would pass as 0, as the empty text does.
    if (at == 1 && (text.size() == 1 || digitOf(text[1]) >= base))
        return false;  // a sign alone
    int64_t number = 0;
    // Once the number is beyond INT32_MAX it no longer grows, though its digits are still passed
    // over. It can't exceed INT32_MAX * 16 + 15, which 64 bits hold with ease.
    for (; at < text.size() && digitOf(text[at]) < base; ++at)
        if (number <= INT32_MAX)
            number = number * base + digitOf(text[at]);
    if (negative)
        number = -number;
    *value = static_cast<int32_t>(number);
    // The comparison finds what was cut off: 4294967296 becomes 0 as an int32_t and is refused,
    // while -2147483648 fits. `value` has been written even when the result is false.
    return number == *value && isEnd(text, at);
}

bool parseDecimal(std::u16string_view text, float* value) {
    size_t used;
    const double number = parseDouble(text, &used);
    *value = static_cast<float>(number);
    // Tested after narrowing, since a number such as 1e39 is finite as a double but not as a
    // float.
    return std::isfinite(*value) && isEnd(text, used);
}

}  // namespace

// A deep copy: the children are cloned one by one, so the two trees share no nodes.
ptNode::ptNode(const ptNode& other) : cmnHeapObject(), kind_(other.kind_), name_(other.name_) {
    cmnMeter::charge(cmnCost::element);
    children_.reserve(other.children_.size());
    for (const Owner& child : other.children_)
        children_.push_back(child->clone());
}

// The parameters are left to children_, which is destroyed after this body has run.
ptNode::~ptNode() {
    // References go before the parameters that they use.
    if (kind_ == ptKindRoot)
        for (Owner& child : children_)
            if (child && child->kind_ != ptKindParameterInit)
                child.reset();
}

// A node without a name is the same as no other, not even as itself.
bool ptNode::sameAs(const ptNode& other) const noexcept {
    return kind_ == other.kind_ && !name_.text.empty() && name() == other.name();
}

// The reference stays good when the list grows, because the list moves the owners and not the
// nodes.
ptNode& ptNode::appendChild(Owner child) {
    children_.push_back(std::move(child));
    return *children_.back();
}

ptNode& ptNode::prependChild(Owner child) {
    return **children_.insert(children_.begin(), std::move(child));
}

void ptNode::takeChildren(ptNode& other) {
    children_.insert(children_.end(), std::make_move_iterator(other.children_.begin()),
                     std::make_move_iterator(other.children_.end()));
    // Moving leaves null owners behind, which the searches below would dereference.
    other.children_.clear();
}

// Looks at direct children alone and takes the first in order; duplicates behind it aren't seen.
const ptNode* ptNode::findChild(ptNodeKind kind) const noexcept {
    for (const Owner& child : children_)
        if (child->kind_ == kind)
            return child.get();
    return nullptr;
}

const ptNode* ptNode::findChild(ptNodeKind kind, const ptWord& name) const noexcept {
    for (const Owner& child : children_)
        if (child->kind_ == kind && child->name() == name)
            return child.get();
    return nullptr;
}

// The cast relies on each node of this kind being a ptParameterRef. ptAdd makes plain nodes and so
// must not be used for references or values.
const ptParameterRef* ptNode::firstParameterRef() const noexcept {
    return static_cast<const ptParameterRef*>(findChild(ptKindParameterRef));
}

const ptValue* ptNode::valueChild() const noexcept {
    return static_cast<const ptValue*>(findChild(ptKindValue));
}

// The value belongs to the parameter; a reference without a target has none.
const ptValue* ptParameterRef::valueChild() const noexcept {
    return target ? target->valueChild() : nullptr;
}

// Replaces the content of the first value, and its type with it; a parameter that has no value
// gets one.
void ptParameterInit::setValue(ptValue::Content content) {
    for (Owner& child : children())
        if (child->kind() == ptKindValue) {
            static_cast<ptValue&>(*child).content = std::move(content);
            return;
        }
    appendChild(std::make_unique<ptValue>(std::move(content)));
}

// 0 also stands for a missing parameter, a missing value or one of another type; a caller can't
// tell these apart.
int32_t ptParameterUse::integer() const noexcept {
    const ptValue* value = parameter_ ? parameter_->valueChild() : nullptr;
    return value && value->integer() ? *value->integer() : 0;
}

// Views the text inside the parameter's value, so it must not be kept beyond a change of that
// value.
std::u16string_view ptParameterUse::string() const noexcept {
    const ptValue* value = parameter_ ? parameter_->valueChild() : nullptr;
    return value && value->string() ? value->string()->view() : std::u16string_view(u"");
}

// The part name goes before the value, which serves when no part name is set.
std::u16string_view ptParameterUse::partName() const noexcept {
    return parameter_ && !parameter_->partName_.view().empty() ? parameter_->partName_.view()
                                                               : string();
}

// --- writing ---

bool ptNode::visit(xmlWriter& writer) const noexcept try {
    // A root stands for the ticket and not for an element: its children are written without
    // anything around them.
    if (kind_ != ptKindRoot && !visitBegin(writer))
        return false;
    for (const Owner& child : children_)
        if (!child->visit(writer))
            return false;
    return kind_ == ptKindRoot ||
           writer.endElement(tags[kind_], writer.namespaces().table().byId(xmlNsFramework));
} catch (const std::exception&) {
    // A failure while writing is reported like a refusal by the writer.
    return false;
}

// A node without a name gets no name attribute rather than an empty one. The element stays open
// for the children; visit closes it.
bool ptNode::visitBegin(xmlWriter& writer) const {
    xmlAttributes attributes(1);
    cmnString qualified;
    if (!name_.text.empty()) {
        xmlAppendQualified(name_, writer.namespaces(), &qualified);
        attributes.add(u"name", nullptr, qualified);
    }
    return writer.beginElement(tags[kind_], writer.namespaces().table().byId(xmlNsFramework),
                               &attributes);
}

// --- values ---

static ptValue::Content emptyContent(ptValueType type) {
    // The type isn't stored beside the content: the alternative chosen here is what later tells
    // addData how to parse. Hence the exact int32_t and float.
    switch (type) {
        case ptQName:
            return xmlNameCopy();
        case ptInteger:
            return int32_t{0};
        case ptDecimal:
            return 0.0f;
        default:
            return cmnString();
    }
}

ptValue::ptValue(ptValueType type) : ptValue(emptyContent(type)) {}

bool ptValue::typeFromQName(const xmlNamespaceHash& scopes, std::u16string_view text,
                            ptValueType* type) {
    xmlName_t name;
    // The prefix is free, but it must lead to the schema's namespace; the local name alone isn't
    // enough. `type` stays unchanged on false.
    if (!scopes.resolve(text, &name, true) || name.nsId() != xmlNsSchema)
        return false;
    for (size_t i = 0; i < std::size(typeNames); ++i)
        if (name.text == typeNames[i]) {
            *type = static_cast<ptValueType>(i);
            return true;
        }
    return false;
}

// Parses for the type that the value already has and never changes it. False means that the text
// isn't a number of that type.
bool ptValue::addData(std::u16string_view text, const xmlNamespaceHash& scopes) {
    switch (type()) {
        case ptQName: {
            xmlName_t name;
            // A name whose prefix isn't known is no error: the whole text is kept as a name
            // without a namespace.
            if (!scopes.resolve(text, &name, true))
                name = {text, nullptr};
            content = xmlNameCopy(name);
            return true;
        }
        case ptInteger:
            return parseInteger(text, &std::get<int32_t>(content));
        case ptDecimal:
            return parseDecimal(text, &std::get<float>(content));
        default:
            // Space around a string is dropped, so it isn't written back either.
            content = cmnString(cmnTrim(text));
            return true;
    }
}

// In place of a name, a value has its type as attribute and its content as text.
bool ptValue::visitBegin(xmlWriter& writer) const {
    const xmlNamespaceHash& scopes = writer.namespaces();
    const xmlNamespaceTbl& table = scopes.table();
    cmnString typeName;
    xmlAppendQualified({typeNames[type()], table.byId(xmlNsSchema)}, scopes, &typeName);
    xmlAttributes attributes(1);
    attributes.add(u"type", table.byId(xmlNsSchemaInstance), typeName);

    cmnString text;
    switch (type()) {
        case ptQName:
            xmlAppendQualified(*qname(), scopes, &text);
            break;
        case ptInteger:
            text.appendInt(*integer());
            break;
        case ptDecimal:
            // Six digits follow the point, so 0.5 is written as 0.500000.
            text.appendFormat("%f", *decimal());
            break;
        default:
            text.append(*string());
    }
    return writer.beginElement(tags[ptKindValue], table.byId(xmlNsFramework), &attributes) &&
           writer.elementData(text);
}

// --- helpers of the settings ---

ptNode& ptAdd(ptNode& parent, ptNodeKind kind, const xmlName_t& name) {
    return parent.appendChild(std::make_unique<ptNode>(kind, name));
}

void ptAddValue(ptNode& parent, ptValue::Content content) {
    parent.appendChild(std::make_unique<ptValue>(std::move(content)));
}

// Stores the parameter's name alone; the target is not set here.
void ptAddReference(ptNode& parent, const ptParameterUse& parameter) {
    parent.appendChild(std::make_unique<ptParameterRef>(parameter->name()));
}

const ptNode& ptFirstOption(const ptNode& feature) {
    const ptNode* option = feature.firstOption();
    if (!option)
        throw ptException(ptMalformed);
    return *option;
}

// Wants a value directly below the property. One that refers to a parameter has no such child and
// is refused, as is a missing property or another type.
int32_t ptIntegerOf(const ptNode& option, const ptWord& property) {
    const ptNode* node = option.findChild(ptKindScoredProperty, property);
    const ptValue* value = node ? node->valueChild() : nullptr;
    if (!value || !value->integer())
        throw ptException(ptMalformed);
    return *value->integer();
}

// The counterpart for properties that refer to a parameter. It needs a target with a value of the
// wanted type, and returns the parameter itself, so that a setting can change the value later.
ptParameterInit& ptParameterOf(const ptNode& property, ptValueType type) {
    const ptParameterRef* reference = property.firstParameterRef();
    ptParameterInit* parameter = reference ? reference->target.get() : nullptr;
    if (!parameter || !parameter->valueChild() || parameter->valueChild()->type() != type)
        throw ptException(ptMalformed);
    return *parameter;
}
