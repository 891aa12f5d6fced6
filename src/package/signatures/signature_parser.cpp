// The XML-Signature document of a package:
//
//   Signature
//     SignedInfo: CanonicalizationMethod, SignatureMethod, Reference to "#idPackageObject"
//     SignatureValue
//     KeyInfo / X509Data / X509Certificate        or else the certificate is a related part
//     Object "idPackageObject"
//       Manifest: a Reference for each signed part
//       SignatureProperties: the time of signing
//
// A Reference holds Transforms, DigestMethod and DigestValue. One table says which element may
// stand in which, another what must have been there when an element ends.
#include "package/signatures/signature_parser.h"

#include <algorithm>

#include "foundation/base64.h"
#include "package/package.h"

// A macro, because only literals can be joined by standing next to each other: DS_NAMESPACE "sha1"
// becomes one string.
#define DS_NAMESPACE u"http://www.w3.org/2000/09/xmldsig#"

// One row: when `of` ends, `child` must have been seen, or `missing` is raised as an event of
// `category`. Each reading has its own table in its endElement().
struct dsSignature::ParseBase::Requirement {
    Element of;
    Element child;
    cmnEventCategory category;
    const char* missing;
};

namespace {

using Element = dsSignature::ParseBase::Element;
using enum dsSignature::ParseBase::Element;

constexpr std::u16string_view relationshipTransform =
    u"http://schemas.openxmlformats.org/package/2006/RelationshipTransform";
// Bounds the work for one signature: certificates beyond the eighth are passed over, not refused.
constexpr size_t mostCertificates = 8;
// 1048576 bytes. It limits a related part and, through elementData(), the text of each Base64
// element.
constexpr uint64_t longestCertificate = 1 << 20;

// Parent and name decide together, so Reference can stand in both SignedInfo and Manifest, and a
// SignedInfo deep inside something skipped is never taken for the real one. Skipped is no row's
// parent, so whatever it contains is skipped too. A new element needs a row here, and a case in
// ParseSignature::readAttributes() if it may have attributes.
constexpr struct {
    Element parent;
    Element element;
    std::u16string_view name;
    uint32_t ns = xmlNsSignature;
} grammar[] = {
    {Outside, Signature, u"Signature"},
    {Signature, SignedInfo, u"SignedInfo"},
    {Signature, SignatureValue, u"SignatureValue"},
    {Signature, KeyInfo, u"KeyInfo"},
    {Signature, Object, u"Object"},
    {SignedInfo, CanonicalizationMethod, u"CanonicalizationMethod"},
    {SignedInfo, SignatureMethod, u"SignatureMethod"},
    {SignedInfo, Reference, u"Reference"},
    {KeyInfo, X509Data, u"X509Data"},
    {X509Data, X509Certificate, u"X509Certificate"},
    {Object, Manifest, u"Manifest"},
    {Object, SignatureProperties, u"SignatureProperties"},
    {Manifest, Reference, u"Reference"},
    {Reference, Transforms, u"Transforms"},
    {Reference, DigestMethod, u"DigestMethod"},
    {Reference, DigestValue, u"DigestValue"},
    {Transforms, Transform, u"Transform"},
    {Transform, RelationshipsGroupReference, u"RelationshipsGroupReference", xmlNsPackageSignature},
    {Transform, RelationshipReference, u"RelationshipReference", xmlNsPackageSignature},
    {SignatureProperties, SignatureProperty, u"SignatureProperty"},
    {SignatureProperty, SignatureTime, u"SignatureTime", xmlNsPackageSignature},
    {SignatureTime, Format, u"Format", xmlNsPackageSignature},
    {SignatureTime, Value, u"Value", xmlNsPackageSignature},
};

bool isOneOf(Element element, std::initializer_list<Element> elements) {
    return std::ranges::find(elements, element) != elements.end();
}

// False for a missing attribute as well as for another value.
bool hasValue(const xmlAttributes& attributes, std::u16string_view name,
              std::u16string_view value) {
    const xmlAttribute_t* attribute = attributes.find(name);
    return attribute && attribute->value == value;
}

// Both attributes are needed. A Reference with the right URI but no Type counts as a reference to
// something else, and SignedInfo then lacks its object reference.
bool refersToObject(const xmlAttributes& attributes) {
    return hasValue(attributes, u"Type", DS_NAMESPACE "Object") &&
           hasValue(attributes, u"URI", u"#idPackageObject");
}

// No bytes for a text that is not Base64.
dsBytes decoded(std::u16string_view text) {
    constexpr std::u16string_view alphabet =
        u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    // All that follows the leading run of Base64 characters: nothing, "=" or "==" in a good text.
    // A foreign character in the middle lands here as well: "AB*D" leaves "*D", which is no
    // beginning of "==".
    const std::u16string_view padding =
        text.substr(std::min(text.find_first_not_of(alphabet), text.size()));
    if (text.size() % 4 || !std::u16string_view(u"==").starts_with(padding))
        return {};
    // Room for three bytes per four characters, then cut down to the decoder's count: "TQ==" gets
    // 3 bytes and keeps 1.
    dsBytes bytes(text.size() / 4 * 3);
    bytes.resize(static_cast<size_t>(ImxBase64Decode(text, bytes.data())));
    return bytes;
}

}  // namespace

// --- both readings ---

Element dsSignature::ParseBase::classify(const xmlName_t& name) const {
    // current() is still the parent here, because enter() is called after the element has been
    // recognized.
    for (const auto& rule : grammar)
        if (rule.parent == current() && name.is(rule.ns, rule.name))
            return rule.element;
    return Skipped;
}

// What was seen is remembered for the whole document, not per parent, so an element that may not
// repeat can occur once in all, unless forget() clears it. Skipped elements may come in any
// number, but are pushed as well: leave() pops one entry for each end tag.
void dsSignature::ParseBase::enter(Element element, const xmlName_t& name, bool repeats) {
    require(element == Skipped || repeats || !seen_[element], cmnAboutMarkup, messages_.multiple,
            name.text);
    seen_.set(element);
    open_.push_back(element);
}

Element dsSignature::ParseBase::leave() {
    const Element closed = current();
    open_.pop_back();
    return closed;
}

void dsSignature::ParseBase::unexpected(const xmlName_t& name) const {
    raise(messages_.beginLocation, cmnAboutMarkup, messages_.unexpected, xmlExcerpt(name.text));
    // raise() must not return, since the callers would go on with the element as if it were
    // accepted.
    __builtin_unreachable();
}

void dsSignature::ParseBase::allowOnly(std::initializer_list<std::u16string_view> allowed,
                                       const xmlName_t& name,
                                       const xmlAttributes& attributes) const {
    // Counts the allowed names that are present; a higher total means that there is an attribute
    // outside the list. With Id allowed, the attributes Id and Foo give 1 against 2. Allowed ones
    // may be absent.
    const auto present = std::ranges::count_if(allowed, [&](std::u16string_view attribute) {
        return attributes.find(attribute) != nullptr;
    });
    require(present == attributes.count(), cmnAboutMarkup,
            "%ls[%u]: Unexpected attributes encountered for element %ls", name.text);
}

std::u16string_view dsSignature::ParseBase::valueOf(std::u16string_view attribute,
                                                    const xmlAttributes& attributes,
                                                    cmnEventCategory category,
                                                    const char* missing) const {
    const xmlAttribute_t* found = attributes.find(attribute);
    // Has to leave by an exception when the attribute is missing, as the next line dereferences
    // it.
    require(found, category, missing);
    return found->value;
}

void dsSignature::ParseBase::requireChildren(Element closed,
                                             std::span<const Requirement> requirements) const {
    // A skipped element closes as Skipped, which has no rows, so nothing is required of it.
    for (const Requirement& required : requirements)
        if (required.of == closed && !seen_[required.child])
            raise(messages_.endLocation, required.category, required.missing);
}

// --- the first reading ---

const dsSignature::ParseBase::Messages dsSignature::ParseSignedInfo::messages = {
    "dsSignature::ParseSignedInfo::beginElement", "dsSignature::ParseSignedInfo::endElement",
    "%ls[%u]: Unexpected element encountered; nm: %ls",
    "%ls[%u]: Multiple %ls elements not allowed"};

uint32_t dsSignature::ParseSignedInfo::beginElement(const xmlName_t& name, xmlDeclarations,
                                                    const xmlAttributes& attributes, void*) {
    // The parent decides what an element is, so this goes before enter(). Nothing recognized may
    // come twice in this reading, which leaves one object Reference with at most one Transform.
    const Element element = recognize(name, attributes);
    enter(element, name, false);
    readAttributes(element, name, attributes);
    return xmlContinue;
}

// Only the way to the two forms is followed.
Element dsSignature::ParseSignedInfo::recognize(const xmlName_t& name,
                                                const xmlAttributes& attributes) const {
    const Element element = classify(name);
    if (current() == Outside) {
        require(element == Signature, cmnAboutMarkup, "%ls[%u]: Unrecognized root element; nm: %ls",
                xmlExcerpt(name.text));
        return element;
    }
    // Siblings that come before SignedInfo are left to the second reading, which knows which of
    // them are allowed. Elements of other namespaces go on to unexpected().
    if (current() == Signature && name.nsId() == xmlNsSignature)
        return element == SignedInfo ? element : Skipped;
    // Below other elements, such as CanonicalizationMethod or DigestMethod, nothing is looked at.
    if (!isOneOf(current(), {Signature, SignedInfo, Reference, Transforms}))
        return Skipped;
    if (element == Skipped)
        unexpected(name);
    // A reference to something else is skipped together with its Transforms, so that their
    // algorithms can't end up in the form for the package Object.
    return element == Reference && !refersToObject(attributes) ? Skipped : element;
}

void dsSignature::ParseSignedInfo::readAttributes(Element element, const xmlName_t& name,
                                                  const xmlAttributes& attributes) {
    const auto formOf = [&](const char* missing, const char* unknown) {
        const std::u16string_view algorithm =
            valueOf(u"Algorithm", attributes, cmnAboutContent, missing);
        const std::optional<dsCanonicalForm> form = dsCanonicalForm::of(algorithm);
        require(form.has_value(), cmnAboutContent, unknown, xmlExcerpt(algorithm));
        return *form;
    };
    if (element == SignedInfo) {
        allowOnly({u"Id"}, name, attributes);
    } else if (element == Reference) {
        allowOnly({u"Type", u"URI", u"Id"}, name, attributes);
    } else if (element == CanonicalizationMethod) {
        forms_.signedInfo =
            formOf("%ls[%u]: CanonicalizationMethod missing required Algorithm attribute",
                   "%ls[%u]: Unrecognized CanonicalizationMethod Algorithm; uri: %ls");
        allowOnly({u"Algorithm"}, name, attributes);
    } else if (element == Transform) {
        // An element that is referred to by its Id has lost its comments before any transform.
        forms_.object.exclusive = formOf("%ls[%u]: Transform missing required Algorithm attribute",
                                         "%ls[%u]: Unrecognized Transform Algorithm; uri: %ls")
                                      .exclusive;
    }
}

uint32_t dsSignature::ParseSignedInfo::endElement(const xmlName_t&, void*) {
    // The Reference row means the one to the package Object, since others were entered as Skipped.
    // The Signature row applies when the root ends without a SignedInfo; otherwise the parse has
    // stopped before.
    static constexpr Requirement requirements[] = {
        {SignedInfo, CanonicalizationMethod, cmnAboutMarkup,
         "%ls[%u]: CanonicalizationMethod missing from SignedInfo element"},
        {SignedInfo, SignatureMethod, cmnAboutMarkup,
         "%ls[%u]: SignatureMethod missing from SignedInfo element"},
        {SignedInfo, Reference, cmnAboutMarkup,
         "%ls[%u]: Object reference missing from SignedInfo element"},
        {Signature, SignedInfo, cmnAboutContent,
         "%ls[%u]: SignedInfo missing from Signature element"},
    };
    const Element closed = leave();
    requireChildren(closed, requirements);
    // Stopping is how this reading succeeds: dsSignature::check() accepts nothing but
    // xmlParseStopped before it uses the forms.
    return closed == SignedInfo ? xmlStop : xmlContinue;
}

// --- the second reading: start tags ---

const dsSignature::ParseBase::Messages dsSignature::ParseSignature::messages = {
    "dsSignature::ParseSignature::beginElement", "dsSignature::ParseSignature::endElement",
    "%ls[%u]: Unexpected element %ls encountered",
    "%ls[%u]: Multiple %ls elements are not allowed"};

// Both forms must be known before the first event, because SignedInfo and Object are digested
// while they are being read.
dsSignature::ParseSignature::ParseSignature(dsSignature& signature,
                                            dsReferenceValidator& references, const dsForms& forms)
    : ParseBase(messages),
      signature_(signature),
      references_(references),
      signedInfo_(signature.package()->namespaces, forms.signedInfo),
      object_(signature.package()->namespaces, forms.object) {}

// The two canonical writers get their events from this class, so the reader has to be passed on to
// them here.
void dsSignature::ParseSignature::setReader(xmlReader* reader) {
    ParseBase::setReader(reader);
    signedInfo_.canonical.setReader(reader);
    object_.canonical.setReader(reader);
}

uint32_t dsSignature::ParseSignature::beginElement(const xmlName_t& name,
                                                   xmlDeclarations declarations,
                                                   const xmlAttributes& attributes, void*) {
    const Element element = recognize(name, attributes);
    // These may repeat. Transforms, DigestMethod and DigestValue aren't among them: they may come
    // once per Reference, which completeReference() makes possible by forgetting them.
    enter(element, name,
          isOneOf(element, {Reference, Transform, RelationshipsGroupReference,
                            RelationshipReference, SignatureProperty, X509Data, X509Certificate}));
    readAttributes(element, name, attributes);
    // Each start tag empties the collected text, so that complete() finds only what belongs to the
    // element that ends.
    base64_.clear();
    // An element's own tags belong to its digest, so it begins with this start tag. SignedInfo and
    // Object are both children of the root and can't nest, so one digesting_ pointer is enough.
    if (element == SignedInfo || element == Object)
        return startDigest(element == Object ? object_ : signedInfo_, name);
    return digesting_ ? digesting_->canonical.beginElement(name, declarations, attributes, nullptr)
                      : xmlContinue;
}

Element dsSignature::ParseSignature::recognize(const xmlName_t& name,
                                               const xmlAttributes& attributes) const {
    const Element element = classify(name);
    // KeyInfo and X509Data may hold other descriptions of a key, which are passed over. Elsewhere
    // an unknown element is refused, unless it is inside a skipped one.
    if (element == Skipped && !isOneOf(current(), {Skipped, KeyInfo, X509Data}))
        unexpected(name);
    // Selectors mean something only to a relationships transform, which must have been read in
    // this Reference. readSelection() relies on this when it dereferences the selection.
    if (current() == Transform && !reference_.selection)
        unexpected(name);
    // Any other Object is skipped whole, neither digested nor interpreted. One with the right Id
    // and a second attribute is treated the same way.
    if (element == Object &&
        !(attributes.count() == 1 && hasValue(attributes, u"Id", u"idPackageObject")))
        return Skipped;
    if (element == SignatureProperty && !hasValue(attributes, u"Id", u"idSignatureTime"))
        return Skipped;
    return element;
}

void dsSignature::ParseSignature::readAttributes(Element element, const xmlName_t& name,
                                                 const xmlAttributes& attributes) {
    switch (element) {
        case Signature:
            require(attributes.count() == (attributes.find(u"Id") ? 1 : 0), cmnAboutMarkup,
                    "%ls[%u]: Unexpected attributes for Signature element");
            // Kept for startDigest(), which runs when the reader's spelling is already that of a
            // child.
            for (const xmlBinding& binding : reader_->spelling().bindings)
                rootBindings_.emplace_back(binding.prefix, binding.ns);
            return;
        case SignatureMethod:
        case DigestMethod:
            return readMethod(element, name, attributes);
        case Reference:
            reference_.uri =
                cmnString(valueOf(u"URI", attributes, cmnAboutContent,
                                  "%ls[%u]: Reference element is missing required URI attribute"));
            isObjectReference_ = refersToObject(attributes);
            // A reference in SignedInfo has to point into this document; parts are named in the
            // Manifest.
            if (!inObject())
                return require(reference_.uri.view().starts_with(u'#'), cmnAboutContent,
                               "%ls[%u]: Part is referred to outside of the Manifest; uri: %ls",
                               xmlExcerpt(reference_.uri));
            return allowOnly({u"URI", u"Type", u"Id"}, name, attributes);
        case Transform:
            // The Transform for the package Object has been read by ParseSignedInfo.
            return inObject() ? readTransform(attributes) : void();
        case RelationshipsGroupReference:
        case RelationshipReference:
            return readSelection(element, name, attributes);
        case SignatureProperty:
            valueOf(
                u"Target", attributes, cmnAboutContent,
                "%ls[%u]: SignatureProperty (idSignatureTime) missing required Target attribute");
            return allowOnly({u"Id", u"Target"}, name, attributes);
        case SignedInfo:
        case SignatureValue:
        case KeyInfo:
        case Manifest:
        case SignatureProperties:
            return allowOnly({u"Id"}, name, attributes);  // by which nothing is looked up
        // ParseSignedInfo has read the first of these, recognize() has checked the attributes of
        // Object, and those of skipped elements don't matter.
        case CanonicalizationMethod:
        case Object:
        case Skipped:
            return;
        // The remaining elements, such as DigestValue or Format, may have no attributes.
        default:
            return allowOnly({}, name, attributes);
    }
}

void dsSignature::ParseSignature::readMethod(Element element, const xmlName_t& name,
                                             const xmlAttributes& attributes) {
    const std::u16string_view algorithm =
        valueOf(u"Algorithm", attributes, cmnAboutMarkup,
                element == DigestMethod
                    ? "%ls[%u]: DigestMethod element missing required Algorithm attribute"
                    : "%ls[%u]: SignatureMethod element missing required Algorithm attribute");
    allowOnly({u"Algorithm"}, name, attributes);
    // Applies to references in SignedInfo and in the Manifest alike.
    if (element == DigestMethod)
        return require(algorithm == DS_NAMESPACE "sha1", cmnAboutContent,
                       "%ls[%u]: Unsupported DigestMethod algorithm; uri: %ls",
                       xmlExcerpt(algorithm));
    const bool isDsa = algorithm == DS_NAMESPACE "dsa-sha1";
    require(isDsa || algorithm == DS_NAMESPACE "rsa-sha1", cmnAboutMarkup,
            "%ls[%u]: Unrecognized SignatureMethod algorithm; uri: %ls", xmlExcerpt(algorithm));
    method_ = isDsa ? dsSignatureMethod::DsaSha1 : dsSignatureMethod::RsaSha1;
}

// Of a reference in the manifest. The identifier of the exclusive form stands for the other one: a
// part's values use prefixes, too, whose declarations the exclusive form leaves out.
void dsSignature::ParseSignature::readTransform(const xmlAttributes& attributes) {
    const std::u16string_view algorithm =
        valueOf(u"Algorithm", attributes, cmnAboutMarkup,
                "%ls[%u]: Transform element missing required Algorithm attribute");
    if (attributes.count() > 1)
        return;
    if (algorithm == relationshipTransform) {
        // The selection works on relationship elements, so it has to come before the form that
        // turns them into bytes. A repeated relationships transform adds to the same selection.
        require(!reference_.form, cmnAboutContent,
                "%ls[%u]: Relationship transform cannot follow a canonicalization transform");
        if (!reference_.selection)
            reference_.selection.emplace();
        return;
    }
    std::optional<dsCanonicalForm> form = dsCanonicalForm::of(algorithm);
    require(form.has_value(), cmnAboutContent,
            "%ls[%u]: Unrecognized transformation algorithm; uri: %ls", xmlExcerpt(algorithm));
    form->exclusive = false;
    // Has to compare before the form is replaced. Two transforms that agree about comments pass,
    // and the last one stays; one with and one without set the flag, in either order. It needs no
    // reset, as checkTransforms() raises when these Transforms end.
    formsDiffer_ |= reference_.form && reference_.form->withComments != form->withComments;
    reference_.form = form;
}

void dsSignature::ParseSignature::readSelection(Element element, const xmlName_t& name,
                                                const xmlAttributes& attributes) {
    const bool byType = element == RelationshipsGroupReference;
    // SourceId goes before Target. An element with both is refused below, because only the chosen
    // key is allowed.
    const std::u16string_view key = byType                         ? u"SourceType"
                                    : attributes.find(u"SourceId") ? u"SourceId"
                                                                   : u"Target";
    const std::u16string_view value =
        valueOf(key, attributes, cmnAboutMarkup,
                byType ? "RelationshipsGroupReference element missing required SourceType attribute"
                       : "RelationshipReference element missing required Target attribute");
    allowOnly({key}, name, attributes);
    // Types are folded and Ids are not, because dsTransformRelations::element() looks them up that
    // way.
    if (byType)
        reference_.selection->types.insert(opcFolded(value));
    else
        reference_.selection->ids.emplace(value);
}

// A child of the root is digested as if it declared the root's namespaces itself.
uint32_t dsSignature::ParseSignature::startDigest(Digested& digested, const xmlName_t& name) {
    // With xmlns="A" on Signature and xmlns:x="B" on Object, Object is written with both, the
    // root's first. Because the spelling is altered, this tag goes through startTag(), while those
    // of the descendants go through beginElement().
    xmlSpelling spelling = reader_->spelling();
    std::vector<xmlBinding> bindings;
    for (const auto& [prefix, ns] : rootBindings_)
        bindings.push_back({prefix, ns});
    bindings.insert(bindings.end(), spelling.bindings.begin(), spelling.bindings.end());
    spelling.bindings = bindings;
    digesting_ = &digested;
    return digested.canonical.startTag(name, spelling);
}

// --- the second reading: content and end tags ---

uint32_t dsSignature::ParseSignature::elementData(std::u16string_view text, void*) {
    // Text may arrive in several calls, for instance on both sides of a comment, and is collected
    // across them without its white space.
    if (isOneOf(current(), {SignatureValue, X509Certificate, DigestValue}))
        for (const char16_t c : text) {
            if (cmnIsSpace(c))
                continue;
            // Tested before each character is added: 1398104 characters make 349526 groups, or
            // 1048578 bytes, so the next one fails the parse. Without this the buffer could grow
            // as long as the document.
            if (base64_.size() / 4 * 3 > longestCertificate)
                return xmlFail;
            base64_.appendChar(c);
        }
    // The digest gets the text as it came, white space included.
    return digesting_ ? digesting_->canonical.elementData(text, nullptr) : xmlContinue;
}

uint32_t dsSignature::ParseSignature::comment(std::u16string_view text, void*) {
    return digesting_ ? digesting_->canonical.comment(text, nullptr) : xmlContinue;
}

uint32_t dsSignature::ParseSignature::instruction(std::u16string_view target,
                                                  std::u16string_view data, void*) {
    return digesting_ ? digesting_->canonical.instruction(target, data, nullptr) : xmlContinue;
}

uint32_t dsSignature::ParseSignature::endElement(const xmlName_t& name, void*) {
    static constexpr Requirement requirements[] = {
        {Reference, DigestMethod, cmnAboutMarkup,
         "%ls[%u]: DigestMethod missing from Reference element"},
        {Reference, DigestValue, cmnAboutMarkup,
         "%ls[%u]: DigestValue missing from Reference element"},
        {Object, Manifest, cmnAboutMarkup, "%ls[%u]: Manifest missing from package Object element"},
        {Object, SignatureProperties, cmnAboutMarkup,
         "%ls[%u]: SignatureProperties missing from package Object element"},
        {SignatureProperties, SignatureProperty, cmnAboutContent,
         "%ls[%u]: SignatureProperty (idSignatureTime) missing from SignatureProperties [M6.14]"},
        {SignatureProperty, SignatureTime, cmnAboutContent,
         "%ls[%u]: SignatureTime missing from SignatureProperty element"},
        {SignatureTime, Format, cmnAboutContent,
         "%ls[%u]: TimeFormat missing from SignatureTime element"},
        {SignatureTime, Value, cmnAboutContent,
         "%ls[%u]: TimeValue missing from SignatureTime element"},
        {Signature, Object, cmnAboutContent,
         "%ls[%u]: Package-specific Object (idPackageObject) missing from Signature element"},
        {Signature, SignatureValue, cmnAboutContent,
         "%ls[%u]: SignatureValue missing from Signature element"},
    };
    // The end tag is part of the digest, so it is passed on before complete() resets digesting_.
    if (digesting_ && digesting_->canonical.endElement(name, nullptr) == xmlFail)
        return xmlFail;
    const Element closed = leave();
    // Goes before complete(), which forgets the children of a Reference and, at the end of
    // Signature, counts on the value and the Object having been there.
    requireChildren(closed, requirements);
    return complete(closed) ? xmlContinue : xmlStop;
}

// Takes what an element has brought; false when a check has failed.
bool dsSignature::ParseSignature::complete(Element closed) {
    switch (closed) {
        case SignedInfo:
        case Object:
            digesting_ = nullptr;
            return true;
        case SignatureValue:
            value_ = decoded(base64_);
            return true;
        case X509Certificate:
            if (certificates_.size() < mostCertificates)
                certificates_.push_back(decoded(base64_));
            return true;
        case DigestValue:
            reference_.digest = decoded(base64_);
            return true;
        case Transforms:
            checkTransforms();
            return true;
        case Reference:
            return completeReference();
        case Signature:
            // The value goes first: the expected digest of the Object comes from SignedInfo, and
            // proves nothing until a certificate has verified that. The parts have been compared
            // by now, and a failure among them would have stopped the parse, so no earlier result
            // is lost by assigning here.
            if (const dsResult value = validateValue(); value != dsValid)
                result_ = value;
            else
                result_ = validateObject();
            return result_ == dsValid;
        default:
            return true;
    }
}

void dsSignature::ParseSignature::checkTransforms() const {
    if (formsDiffer_)
        raise(messages.endLocation, cmnAboutContent,
              "%ls[%u]: Transform should not contain both C14n and C14n-Comments canonicalization "
              "methods");
    // The selection yields elements, and without a form there is no rule for writing them as bytes
    // to digest.
    if (reference_.selection && !reference_.form)
        raise(messages.endLocation, cmnAboutContent,
              "%ls[%u]: Relationship transform MUST be followed by a canonicalization transform "
              "[M6.13]");
}

bool dsSignature::ParseSignature::completeReference() {
    // Leaves an empty one behind, so that the next Reference inherits no selection, form or
    // digest.
    const dsReference reference = std::exchange(reference_, {});
    // The next Reference may then have its own, and is again required to have DigestMethod and
    // DigestValue.
    for (const Element child : {Transforms, DigestMethod, DigestValue})
        forget(child);
    if (!inObject()) {
        // Only stored: the Object's own digest is complete later, and validateObject() compares
        // the two.
        if (isObjectReference_)
            objectDigest_ = reference.digest;
        return true;
    }
    const dsResult result = references_.validateReference(signature_, reference);
    // The first part that fails stops the parse, and the signature value is then not looked at.
    if (result != dsValid)
        result_ = result;
    return result == dsValid;
}

// --- the checks at the end ---

void dsSignature::ParseSignature::addRelatedCertificates() {
    const opcPart::Related& related = signature_.related();
    // The limit counts related parts, including those that are passed over below.
    for (size_t i = 0; i < std::min(related.size(), mostCertificates); ++i) {
        auto& part = static_cast<opcPartManaged&>(*related[i]);
        uint64_t size;
        // A part that is too long or whose size can't be had is passed over, since another may do.
        // The limit also makes the size fit into the 32 bits that readHead() is given.
        if (!part.querySize(size) || size > longestCertificate)
            continue;
        dsBytes bytes(size);
        if (part.readHead(static_cast<uint32_t>(size), bytes.data()))
            certificates_.push_back(std::move(bytes));
    }
}

// Signers send their issuers' certificates along, in any order: one that verifies is enough.
dsResult dsSignature::ParseSignature::validateValue() {
    // Related parts are consulted only when the document itself has brought no X509Certificate.
    if (certificates_.empty())
        addRelatedCertificates();
    // Stays as it is when there is no certificate at all. One that is invalid outweighs those that
    // could not be used: not validated, invalid, not validated gives invalid. A valid one ends the
    // search.
    dsResult result = dsNotValidated;
    for (const dsBytes& certificate : certificates_) {
        const dsResult found = dsVerify(certificate, method_, signedInfo_.sha1.digest(), value_);
        if (found == dsValid)
            return found;
        if (found == dsInvalid)
            result = found;
    }
    cmnErrorLog::Add(cmnAboutSignatures, cmnInvalid, cmnRecord, messages.endLocation,
                     result == dsInvalid ? "%ls: Signature value does not verify"
                                         : "%ls: Signature has no usable certificate",
                     signature_.name());
    return result;
}

dsResult dsSignature::ParseSignature::validateObject() {
    // Lengths are compared, too: a DigestValue that was not Base64 has left no bytes, and can't
    // equal the 20 of a SHA-1 digest.
    if (std::ranges::equal(object_.sha1.digest(), objectDigest_))
        return dsValid;
    cmnErrorLog::Add(cmnAboutSignatures, cmnInvalid, cmnRecord,
                     "dsSignature::ParseSignature::validateObject",
                     "%ls: Package object digest mismatch", signature_.name());
    return dsInvalid;
}
