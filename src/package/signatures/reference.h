#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/text.h"
#include "package/signatures/canonical_xml.h"
#include "package/signatures/digest_stream.h"
#include "package/signatures/relationships_transform.h"
#include "package/signatures/result.h"

class opcArchive;
class opcPart;

// What a signature's manifest says about one part.
struct dsReference {
    cmnString uri;                         // the part's name, "?ContentType=" and its type
    std::optional<dsSelection> selection;  // with the relationships transform; needs a form
    std::optional<dsCanonicalForm> form;   // without one the part's bytes are digested
    dsBytes digest;
};

// Compares the parts of one package with what its signatures say about them. A few bytes of a
// manifest can ask for a large part again and again: digests of plain bytes are remembered, and
// reading a part as XML for a second time is charged to a budget.
class dsReferenceValidator {
  public:
    // Valid, or invalid after an event. What keeps the comparison from being made is thrown after
    // an event, or answered as not validated.
    dsResult validateReference(const opcPart& signature, const dsReference& reference);
    // After all of them: whether no other part of the package, signed by whomever, has a name that
    // means the same as a signed one's, and could be printed in its place. False after an event.
    bool hasDistinctNames(opcArchive& archive) const;

  private:
    struct Known {
        std::optional<dsDigest> plain;
        bool parsed = false;
    };

    std::optional<dsDigest> digestOf(const opcPart& signature, std::u16string_view part,
                                     uint32_t kind, const dsReference& reference);

    std::map<std::string, Known, std::less<>> parts_;  // by name in the archive, in lower case
    uint64_t reread_ = 0;                              // bytes
};
