/*
 * Filters the callbacks of an XML parse on their way to the next consumer. beginElement lets
 * processAttrs read the compatibility attributes, then takes a state from beginBranch or
 * beginOrdinary and pushes it; elementData and endElement go by that state alone. The two stacks
 * move together: states_ has one entry for each open element, and scopes_ has one more than there
 * are open elements marked opensScope. Violations leave by an exception, except an
 * AlternateContent without a Choice, which shows at its end tag and fails the parse by the result.
 */
#include "package/markup_compatibility.h"

#include <algorithm>

#include "foundation/failure.h"
#include "package/part.h"

// Each open element has a state that says what became of it; the innermost one decides about text
// and, as the parent, about its children. An element with an Ignorable attribute opens a scope in
// which exactly the listed namespaces are ignorable: the outer element's are not any more.

namespace {

// One of passed, skipped, dropped and alternate, or none of them for a branch that is taken. The
// next three are added to an alternate as its children arrive; opensScope can stand beside the
// others.
enum ElementState : uint32_t {
    passed = 1,     // the consumer has seen it
    skipped = 2,    // with everything inside
    dropped = 4,    // but its content is processed
    alternate = 8,  // an AlternateContent
    choiceSeen = 16,
    fallbackTaken = 32,
    branchTaken = 64,
    opensScope = 0x100,
};

constexpr char beginLocation[] = "opcMarkup::beginElement";
constexpr char attributesLocation[] = "opcMarkup::processAttrs";

// Calls each(word) for the words of a list until one answers false.
template <class Each>
bool eachWord(std::u16string_view list, Each&& each) {
    auto isSpace = [](char16_t c) { return cmnIsSpace(c); };
    for (auto at = list.begin();;) {
        // Spaces in front, behind and in between yield no words, so an empty list answers true
        // without a call. For "x n" the calls are each("x") and each("n").
        at = std::find_if_not(at, list.end(), isSpace);
        if (at == list.end())
            return true;
        const auto end = std::find_if(at, list.end(), isSpace);
        if (!each(
                list.substr(static_cast<size_t>(at - list.begin()), static_cast<size_t>(end - at))))
            return false;
        at = end;
    }
}

}  // namespace

// scopes_ starts with one empty scope, so back() is valid outside every Ignorable and finds
// nothing ignorable there.
opcMarkup::opcMarkup(const opcPart& part, std::initializer_list<uint32_t> understood,
                     xmlConsumer& next, void* context)
    : part_(part), next_(next), nextContext_(context), scopes_(1) {
    // The compatibility namespace belongs in this list too if its attributes are to be allowed on
    // an AlternateContent outside any Ignorable: checkAttrs asks for understood or ignorable.
    for (const uint32_t id : understood)
        understood_.set(id);
}

void opcMarkup::setReader(xmlReader* reader) {
    xmlConsumer::setReader(reader);
    // The parse is given this filter, not the consumer, so the reader has to be passed on.
    next_.setReader(reader);
}

template <class... Args>
void opcMarkup::violate(const char* location, const char* format, const Args&... args) const {
    // The part's name and the line go in front of args, so each format has to begin with %ls[%u].
    cmnErrorLog::Add(cmnAboutCompatibility, cmnFailed, cmnRecordAndThrow, location, format,
                     part_.name(), reader_->line(), args...);
    __builtin_unreachable();
}

bool opcMarkup::isIgnorable(const xmlName_t& name) const {
    return name.ns && scopes_.back().ignorable.test(name.nsId());
}

bool opcMarkup::isDropped(const xmlName_t& name) const {
    // Being understood wins: a namespace that is listed in Ignorable but known to the consumer is
    // passed on.
    return isIgnorable(name) && !understood_.test(name.nsId());
}

bool opcMarkup::isContentProcessed(const xmlName_t& name) const {
    const uint32_t ns = name.nsId();
    // processAttrs makes the compatibility namespace ignorable in each scope that it opens, so it
    // is excluded here by name.
    if (!isIgnorable(name) || ns == xmlNsCompatibility)
        return false;
    const auto& processed = scopes_.back().processed;
    const auto listed = processed.find(ns);
    // Without ProcessContent there is no entry for n, and the content of any n element is
    // processed. With "n:c" the entry is {c}: n:c still answers true, n:a false.
    return listed == processed.end() || listed->second.contains(u"*") ||
           listed->second.contains(name.text);
}

void opcMarkup::processContent(std::u16string_view names, Scope& scope) const {
    const bool resolved = eachWord(names, [&](std::u16string_view word) {
        xmlName_t name;
        if (!reader_->namespaces().resolve(word, &name, true))
            return false;
        // Tests the scope being built, as isIgnorable would ask the outer one: this scope is
        // pushed after all attributes have been read.
        if (!name.ns || !scope.ignorable.test(name.nsId()))
            violate(attributesLocation,
                    "%ls[%u]: ProcessContent namespace is not ignorable; ns: %ls", name.nsUri());
        // The first name creates the entry, and from then on the other elements of that namespace
        // lose their content.
        scope.processed[name.nsId()].emplace(name.text);
        return true;
    });
    if (!resolved)
        violate(attributesLocation,
                "%ls[%u]: Unable to resolve qualified names in ProcessContent list");
}

// Looks at the compatibility attributes; true when they open a scope.
bool opcMarkup::processAttrs(const xmlAttributes& attributes) {
    // Filled aside and pushed at the end if Ignorable was seen; with MustUnderstand alone the
    // outer scope stays in force.
    Scope scope;
    bool opened = false;
    // Attributes are taken in the order given, and `opened` records that Ignorable has come. The
    // three list attributes that depend on it must stand behind it.
    for (const xmlAttribute_t& attribute : attributes) {
        if (attribute.nsId() != xmlNsCompatibility)
            continue;
        auto eachNamespace = [&](auto&& each) {
            return eachWord(attribute.value, [&](std::u16string_view prefix) {
                // An undeclared prefix ends the walk and makes eachNamespace answer false, which
                // each caller turns into a violation.
                const xmlNamespace* ns = reader_->namespaces().find(prefix);
                if (ns)
                    each(*ns);
                return ns != nullptr;
            });
        };
        if (attribute.text == u"MustUnderstand") {
            // Being ignorable does not help here. With 'x n', where only x is understood, x passes
            // and n is the violation.
            if (!eachNamespace([&](const xmlNamespace& ns) {
                    if (!understood_.test(ns.id()))
                        violate(attributesLocation,
                                "%ls[%u]: MustUnderstand namespace not supported; uri: %ls",
                                ns.uri());
                }))
                violate(attributesLocation,
                        "%ls[%u]: Unable to resolve namespaces in MustUnderstand");
        } else if (attribute.text == u"Ignorable") {
            if (!eachNamespace([&](const xmlNamespace& ns) { scope.ignorable.set(ns.id()); }))
                violate(attributesLocation,
                        "%ls[%u]: Unable to resolve namespaces in Ignorable attribute");
            // Lets checkAttrs accept compatibility attributes within this scope even when the
            // consumer has not listed their namespace.
            scope.ignorable.set(xmlNsCompatibility);
            opened = true;
        } else if (attribute.text == u"ProcessContent") {
            if (!opened)
                violate(attributesLocation,
                        "%ls[%u]: ProcessContent attribute appears without Ignorable attribute");
            processContent(attribute.value, scope);
        } else if (attribute.text == u"PreserveElements" ||
                   attribute.text == u"PreserveAttributes") {
            // Only the place of these two attributes is checked; their value is not read.
            if (!opened)
                violate(attributesLocation,
                        "%ls[%u]: %ls attribute appears without Ignorable attribute",
                        attribute.text);
        } else {
            violate(attributesLocation, "%ls[%u]: Unrecognized attribute; nm: %ls", attribute.text);
        }
    }
    if (opened)
        scopes_.push_back(std::move(scope));
    return opened;
}

// Called for AlternateContent, Choice and Fallback, and for ignorable elements whose content is
// processed. Other elements go to the consumer with their unknown attributes unchecked.
void opcMarkup::checkAttrs(const xmlAttributes& attributes, bool compatibilityElement,
                           bool allowRequires) const {
    static constexpr char location[] = "opcMarkup::checkAttrs";
    for (const xmlAttribute_t& attribute : attributes) {
        if (!attribute.ns) {
            if (compatibilityElement && !(allowRequires && attribute.text == u"Requires"))
                violate(location, "%ls[%u]: Unprefixed attribute not allowed; nm: %ls",
                        attribute.text);
        } else if (attribute.is(xmlNsXml, u"lang") || attribute.is(xmlNsXml, u"space")) {
            violate(location, "%ls[%u]: Element may not contain xml:lang or xml:space attributes");
        } else if (!understood_.test(attribute.nsId()) && !isIgnorable(attribute)) {
            violate(location, "%ls[%u]: Unrecognized attribute; nm: %ls", attribute.text);
        }
    }
}

// The attributes that the consumer gets; as a rule all of them.
const xmlAttributes& opcMarkup::filter(const xmlAttributes& attributes) {
    // Compatibility attributes are hidden even if their namespace is understood, which isDropped
    // alone would let through.
    auto isHidden = [this](const xmlAttribute_t& attribute) {
        return attribute.ns && (attribute.nsId() == xmlNsCompatibility || isDropped(attribute));
    };
    // With nothing to hide, the reader's own list is passed on without a copy.
    if (std::none_of(attributes.begin(), attributes.end(), isHidden))
        return attributes;
    // The list is reused for each element, so the result holds until the next call. From b, x:Key
    // and n:c, with n dropped, it keeps b and x:Key.
    filtered_.clear();
    for (const xmlAttribute_t& attribute : attributes)
        if (!isHidden(attribute))
            filtered_.add(attribute.text, attribute.ns, attribute.value);
    return filtered_;
}

uint32_t opcMarkup::beginElement(const xmlName_t& name, xmlDeclarations declarations,
                                 const xmlAttributes& attributes, void*) {
    const size_t parent = states_.size();  // the parent's index plus one
    const uint32_t parentState = parent ? states_.back() : 0;
    // Inside a skipped element not even compatibility attributes are looked at. The state is
    // pushed all the same, because endElement pops one for each end tag.
    if (parentState & skipped) {
        states_.push_back(skipped);
        return xmlContinue;
    }
    // Comes before the element is judged, so an element's own Ignorable applies to itself as well
    // as to its children.
    const uint32_t scope = processAttrs(attributes) ? uint32_t{opensScope} : 0;
    if (parentState & alternate) {
        // The parent's state goes by reference, since beginBranch adds flags to it. The push has
        // to come afterwards: it may move the vector and leave that reference dangling.
        const uint32_t state = beginBranch(name, attributes, states_[parent - 1]);
        states_.push_back(state | scope);
        return xmlContinue;
    }
    const uint32_t state = beginOrdinary(name, attributes);
    states_.push_back(state | scope);
    if (!(state & passed))
        return xmlContinue;
    return next_.beginElement(name, declarations, filter(attributes), nextContext_);
}

// The state of an element that is no branch of an AlternateContent.
uint32_t opcMarkup::beginOrdinary(const xmlName_t& name, const xmlAttributes& attributes) const {
    if (name.nsId() == xmlNsCompatibility) {
        if (name.text != u"AlternateContent")
            violate(beginLocation, "%ls[%u]: Unexpected MarkupCompatiblity element; nm: %ls",
                    name.text);
        checkAttrs(attributes, true, false);
        return alternate;
    }
    // Asked before isDropped, because an ignorable element that is understood has its attributes
    // checked too.
    const bool contentProcessed = isContentProcessed(name);
    if (contentProcessed)
        checkAttrs(attributes, false, false);
    if (!isDropped(name))
        return passed;
    // For an n:a that is dropped: without a ProcessContent entry for n its children are judged for
    // themselves, with an entry that lacks a they vanish with it.
    return contentProcessed ? dropped : skipped;
}

// The state of a child of an AlternateContent, whose own state is `parent`. A branch that is taken
// has none: its children stand in the place of the AlternateContent.
uint32_t opcMarkup::beginBranch(const xmlName_t& name, const xmlAttributes& attributes,
                                uint32_t& parent) {
    if (name.is(xmlNsCompatibility, u"Choice")) {
        if (parent & fallbackTaken)
            violate(beginLocation, "%ls[%u]: Choice appears after Fallback already encountered");
        checkAttrs(attributes, true, true);
        const xmlAttribute_t* required = attributes.find(u"Requires");
        if (!required)
            violate(beginLocation, "%ls[%u]: Choice is missing Requires attribute");
        bool understood = true;
        if (!eachWord(required->value, [&](std::u16string_view prefix) {
                const xmlNamespace* ns = reader_->namespaces().find(prefix);
                // A namespace that is not understood does not stop the walk, so an undeclared
                // prefix further on is still found.
                understood = understood && ns && understood_.test(ns->id());
                return ns != nullptr;
            }))
            violate(beginLocation, "%ls[%u]: Choice requiring unknown namespaces");
        // Set for a Choice that is not taken as well; endElement asks only whether there was one.
        parent |= choiceSeen;
        // The first understood Choice wins. For Requires 'o', 'x', 'x' with x understood, the
        // second is taken and the third skipped.
        if (!understood || parent & branchTaken)
            return skipped;
        parent |= branchTaken;
        return 0;
    }
    if (name.is(xmlNsCompatibility, u"Fallback")) {
        if (parent & fallbackTaken)
            violate(beginLocation, "%ls[%u]: Multiple Fallbacks encountered");
        checkAttrs(attributes, true, false);
        if (parent & branchTaken)
            return skipped;
        // Reached only when no Choice was taken. A Fallback that is skipped leaves no flag, so
        // another Choice may follow it.
        parent |= fallbackTaken | branchTaken;
        return 0;
    }
    // Concerns direct children only; inside a taken branch an AlternateContent goes through
    // beginOrdinary.
    if (name.is(xmlNsCompatibility, u"AlternateContent"))
        violate(beginLocation, "%ls[%u]: Nested AlternateContent elements not allowed");
    if (!isDropped(name))
        violate(beginLocation, "%ls[%u]: Non-ignored child element of alternate content; nm: %ls",
                name.text);
    // An ignorable child goes with all its content here, whatever ProcessContent says.
    return skipped;
}

uint32_t opcMarkup::elementData(std::u16string_view text, void*) {
    // Text directly inside an AlternateContent, a branch or a dropped element has no passed state
    // above it and is lost.
    return !states_.empty() && states_.back() & passed ? next_.elementData(text, nextContext_)
                                                       : uint32_t{xmlContinue};
}

uint32_t opcMarkup::endElement(const xmlName_t& name, void*) {
    if (states_.empty())
        return xmlContinue;
    const uint32_t state = states_.back();
    states_.pop_back();
    // The flag tells that this element pushed a scope; popping it puts the outer list back in
    // force.
    if (state & opensScope)
        scopes_.pop_back();
    if (state & alternate && !(state & choiceSeen)) {
        cmnErrorLog::Add(cmnAboutCompatibility, cmnFailed, cmnRecord, "opcMarkup::endElement",
                         "%ls[%u]: AlternateContent had no Choice elements", part_.name(),
                         reader_->line());
        return xmlFail;
    }
    return state & passed ? next_.endElement(name, nextContext_) : uint32_t{xmlContinue};
}
