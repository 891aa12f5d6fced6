/*
 * Runs dsReferenceValidator on small packages put together by TestPackage. The validator remembers
 * the parts it was asked for, so each check keeps to one instance: the first test calls
 * validateReference until a budget is used up, the second calls it once to make a name known and
 * then asks hasDistinctNames.
 */
#include "package/signatures/reference.h"

#include <doctest/doctest.h>

#include "package/test_package.h"

TEST_CASE("reading a signed part as XML again is charged, however its name is spelled") {
    const std::string text = "<a></a>";
    // 14 bytes pay for two more readings of the 7-byte text.
    TestPackage test({{"[Content_Types].xml", contentTypesXml(usualTypes)},
                      {"a\uFFFD.gif", text},
                      {"b.gif", text}},
                     false, {.signedRereading = 2 * text.size()});
    dsDigestSHA1 sha1;
    REQUIRE(sha1.writeAll(text.data(), text.size()));
    // The text is its own canonical form, so one digest fits both the XML readings and the plain
    // bytes.
    const dsBytes digest(sha1.digest().begin(), sha1.digest().end());

    dsReferenceValidator validator;
    const auto validate = [&](std::u16string part, std::optional<dsCanonicalForm> form) {
        part += u"?ContentType=image/gif";
        return validator.validateReference(test.package.root, {cmnString(part), {}, form, digest});
    };
    CHECK(validate(u"/a\uFFFD.gif", dsCanonicalForm{}) == dsValid);
    CHECK(validate(u"/A\uFFFD.GIF", dsCanonicalForm{}) == dsValid);
    // An unpaired surrogate leads to the part with U+FFFD in its name. This reading brings the
    // charge to 14 bytes; the next would make it 21.
    CHECK(validate(u"/a\xD800.gif", dsCanonicalForm{}) == dsValid);
    CHECK(validate(u"/a\xD801.gif", dsCanonicalForm{}) == dsNotValidated);
    // First readings, and plain bytes, cost nothing.
    CHECK(validate(u"/b.gif", dsCanonicalForm{}) == dsValid);
    CHECK(validate(u"/b.gif", std::nullopt) == dsValid);
}

TEST_CASE("no other part may have a name that somebody takes for a signed one's") {
    const struct {
        std::string signedName, other;
        bool distinct;
    } cases[] = {
        {"a/1.gif", "%61/%31%2E%47if", false},
        {"a/1.gif", "a./b/%2e%2e/1.gif.", false},
        {"a/1.gif", "a\\1.gif", false},
        {"%2e/1.gif", "1.gif", false},
        {"a%2F1.gif", "a/1.gif", false},
        {"[1].gif", "%5b1%5D.gif", false},
        {"%.gif", "%25.gif", false},
        {"\u00e9.gif", "%C3%A9.gif", false},
        {"1.gif", "%2531.gif", true},
        {"1.gif", "2.gif", true},
        // What archivers add for the folders.
        {"1.gif/[0].last.piece", "1.gif/", true},
    };
    for (const auto& [signedName, other, distinct] : cases) {
        CAPTURE(other);
        TestPackage test(
            {{"[Content_Types].xml", contentTypesXml(usualTypes)}, {signedName, ""}, {other, ""}});
        dsReferenceValidator validator;
        // "1.gif/[0].last.piece" is cut to "1.gif", the name of the part; "[1].gif" has no slash
        // and stays whole.
        const std::string part = signedName.substr(0, signedName.find("/["));
        const cmnString uri("/" + part + "?ContentType=image/gif");
        // The result is ignored: only the name matters here.
        validator.validateReference(test.package.root, {uri, {}, {}, {}});
        CHECK(validator.hasDistinctNames(test.archive) == distinct);
    }
}
