// The two readings of a signature part. Both consume a reader with the flag xmlExact; what is wrong
// with the document's structure is recorded and thrown.
#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "foundation/failure.h"
#include "foundation/xml_reader.h"
#include "package/signatures/canonical_xml.h"
#include "package/signatures/digest_stream.h"
#include "package/signatures/public_key.h"
#include "package/signatures/reference.h"
#include "package/signatures/signature.h"

// How the two elements that are digested are made canonical.
struct dsForms {
    dsCanonicalForm signedInfo;
    dsCanonicalForm object;
};

// Keeps track of the open elements, and of which kinds have been met.
class dsSignature::ParseBase : public xmlConsumer {
  public:
    enum Element : uint8_t {
        Signature,
        SignedInfo,
        CanonicalizationMethod,
        SignatureMethod,
        KeyInfo,
        X509Data,
        X509Certificate,
        Object,
        SignatureValue,
        Manifest,
        Reference,
        Transforms,
        Transform,
        RelationshipsGroupReference,
        RelationshipReference,
        DigestMethod,
        DigestValue,
        SignatureProperties,
        SignatureProperty,
        SignatureTime,
        Format,
        Value,
        Skipped,  // an element that means nothing here, and all inside it
        Outside,  // the parent of the root
    };

  protected:
    // The events of one reading.
    struct Messages {
        const char* beginLocation;
        const char* endLocation;
        const char* unexpected;
        const char* multiple;
    };
    explicit ParseBase(const Messages& messages) : messages_(messages) {}

    Element current() const { return open_.back(); }
    // The element that a name means inside the current one; Skipped when it means none.
    Element classify(const xmlName_t& name) const;
    // Opens an element, which must be the first of its kind unless it `repeats`.
    void enter(Element element, const xmlName_t& name, bool repeats);
    Element leave();
    // For the elements that each reference has anew.
    void forget(Element element) { seen_.reset(element); }

    // These are about the start tag that is being read.
    [[noreturn]] void unexpected(const xmlName_t& name) const;
    void allowOnly(std::initializer_list<std::u16string_view> allowed, const xmlName_t& name,
                   const xmlAttributes& attributes) const;
    std::u16string_view valueOf(std::u16string_view attribute, const xmlAttributes& attributes,
                                cmnEventCategory category, const char* missing) const;
    template <class... Args>
    void require(bool good, cmnEventCategory category, const char* format,
                 const Args&... args) const {
        if (!good)
            raise(messages_.beginLocation, category, format, args...);
    }
    // And these about the end tag.
    struct Requirement;
    void requireChildren(Element closed, std::span<const Requirement> requirements) const;
    template <class... Args>
    void raise(const char* location, cmnEventCategory category, const char* format,
               const Args&... args) const {
        cmnErrorLog::Add(category, cmnInvalid, cmnRecordAndThrow, location, format, reader_->name(),
                         reader_->line(), args...);
    }

  private:
    const Messages& messages_;
    std::vector<Element> open_{Outside};
    std::bitset<Outside> seen_;
};

// The first reading learns the canonical forms, and stops the parse behind SignedInfo.
class dsSignature::ParseSignedInfo final : public ParseBase {
  public:
    ParseSignedInfo() : ParseBase(messages) {}
    const dsForms& forms() const { return forms_; }

  private:
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void*) override;
    uint32_t endElement(const xmlName_t&, void*) override;
    Element recognize(const xmlName_t& name, const xmlAttributes& attributes) const;
    void readAttributes(Element element, const xmlName_t& name, const xmlAttributes& attributes);

    static const Messages messages;
    dsForms forms_;
};

// The second reading makes all checks, and stops the parse at the first that fails.
class dsSignature::ParseSignature final : public ParseBase {
  public:
    ParseSignature(dsSignature& signature, dsReferenceValidator& references, const dsForms& forms);
    // Valid only once the root has ended.
    dsResult result() const { return result_; }

  private:
    // An element on its way into a digest.
    struct Digested {
        Digested(xmlNamespaceTbl& table, dsCanonicalForm form) : canonical(sha1, table, form) {}
        dsDigestSHA1 sha1;
        dsTransformC14n canonical;
    };

    void setReader(xmlReader* reader) override;
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations declarations,
                          const xmlAttributes& attributes, void*) override;
    uint32_t endElement(const xmlName_t& name, void*) override;
    uint32_t elementData(std::u16string_view text, void*) override;
    uint32_t comment(std::u16string_view text, void*) override;
    uint32_t instruction(std::u16string_view target, std::u16string_view data, void*) override;

    Element recognize(const xmlName_t& name, const xmlAttributes& attributes) const;
    void readAttributes(Element element, const xmlName_t& name, const xmlAttributes& attributes);
    void readMethod(Element element, const xmlName_t& name, const xmlAttributes& attributes);
    void readTransform(const xmlAttributes& attributes);
    void readSelection(Element element, const xmlName_t& name, const xmlAttributes& attributes);
    uint32_t startDigest(Digested& digested, const xmlName_t& name);
    bool complete(Element closed);
    void checkTransforms() const;
    bool completeReference();
    void addRelatedCertificates();
    dsResult validateValue();
    dsResult validateObject();
    bool inObject() const { return digesting_ == &object_; }

    static const Messages messages;
    dsSignature& signature_;
    dsReferenceValidator& references_;
    dsResult result_ = dsNotValidated;

    std::vector<std::pair<std::u16string, const xmlNamespace*>> rootBindings_;
    Digested signedInfo_;
    Digested object_;
    Digested* digesting_ = nullptr;

    dsSignatureMethod method_ = dsSignatureMethod::RsaSha1;
    dsBytes value_;
    std::vector<dsBytes> certificates_;
    dsBytes objectDigest_;  // as SignedInfo states it

    cmnString base64_;  // of the open element, without white space
    dsReference reference_;
    bool isObjectReference_ = false;
    bool formsDiffer_ = false;  // the reference asks for comments, and for none
};
