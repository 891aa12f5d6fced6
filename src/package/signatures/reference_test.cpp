#include "package/signatures/reference.h"

#include <doctest/doctest.h>

#include "package/test_package.h"

TEST_CASE("reading a signed part as XML again is charged, however its name is spelled") {
    const std::string text = "<a></a>";
    TestPackage test({{"[Content_Types].xml", contentTypesXml(usualTypes)},
                      {"a\uFFFD.gif", text},
                      {"b.gif", text}},
                     false, {.signedRereading = 2 * text.size()});
    dsDigestSHA1 sha1;
    REQUIRE(sha1.writeAll(text.data(), text.size()));
    const dsBytes digest(sha1.digest().begin(), sha1.digest().end());

    dsReferenceValidator validator;
    const auto validate = [&](std::u16string part, std::optional<dsCanonicalForm> form) {
        part += u"?ContentType=image/gif";
        return validator.validateReference(test.package.root, {cmnString(part), {}, form, digest});
    };
    CHECK(validate(u"/a\uFFFD.gif", dsCanonicalForm{}) == dsValid);
    CHECK(validate(u"/A\uFFFD.GIF", dsCanonicalForm{}) == dsValid);
    CHECK(validate(u"/a\xD800.gif", dsCanonicalForm{}) == dsValid);
    CHECK(validate(u"/a\xD801.gif", dsCanonicalForm{}) == dsNotValidated);
    // First readings, and plain bytes, cost nothing.
    CHECK(validate(u"/b.gif", dsCanonicalForm{}) == dsValid);
    CHECK(validate(u"/b.gif", std::nullopt) == dsValid);
}
