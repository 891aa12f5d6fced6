/*
 * Runs small documents through the filter and compares what comes out at the other end with a
 * string. seen() wraps the content in a root that declares the prefixes, parses it with a
 * Transcript behind the filter, and returns either the transcript or the logged event. The two
 * test cases are tables of content and expected result, one for markup that passes and one for
 * violations.
 */
#include "package/markup_compatibility.h"

#include <doctest/doctest.h>

#include "package/part.h"
#include "package/test_archives.h"

namespace {

// Writes down what it gets.
struct Transcript : xmlConsumer {
    uint32_t beginElement(const xmlName_t& name, xmlDeclarations, const xmlAttributes& attributes,
                          void* context) override {
        text += '<' + platformNarrow(name.text);
        for (const xmlAttribute_t& attribute : attributes)
            text += ' ' + platformNarrow(attribute.text);
        // A "?" shows that the callback got another context than the one given to the filter's
        // constructor, so each ">" in an expected text checks the context too.
        text += context == this ? ">" : "?";
        return xmlContinue;
    }
    uint32_t elementData(std::u16string_view data, void*) override {
        text += platformNarrow(data);
        return xmlContinue;
    }
    uint32_t endElement(const xmlName_t&, void*) override {
        // End tags leave a bare slash without a name: <b><d/></b> becomes "<b><d>//".
        text += "/";
        return xmlContinue;
    }
    std::string text;
};

// What a consumer of page markup sees of the content of an element; or the first event.
std::string seen(const std::string& content) {
    TestLog log;
    xmlNamespaceTbl table;
    // The prefixes play fixed roles: x is understood, n is ignorable and not understood, o is
    // declared but neither. It is all one line, which makes the line number in events 1.
    const std::string document =
        "<r xmlns='http://schemas.microsoft.com/xps/2005/06' "
        "xmlns:mc='http://schemas.openxmlformats.org/markup-compatibility/2006' "
        "xmlns:x='http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key' "
        "xmlns:n='new' xmlns:o='other' mc:Ignorable='n'>" +
        content + "</r>";
    const auto stream = cmnMake<cmnStreamMem>(std::string_view(document));
    // The filter takes nothing but the name from the part, for its events, so no package is
    // needed.
    opcPart part(u"/p", opcKindFixedPage, nullptr);
    Transcript transcript;
    opcMarkup filter(part, {xmlNsXps, xmlNsResourceKey, xmlNsCompatibility}, transcript,
                     &transcript);
    try {
        xmlReader reader(u"/p", stream.get(), table);
        // Cuts off the "<r>" in front and the root's slash at the end: "<r><b>//" has 8
        // characters, and 4 from position 3 are "<b>/". This relies on the filter hiding the
        // root's Ignorable, which would otherwise stand in the root's tag.
        if (reader.parse(filter) == xmlParseDone)
            return transcript.text.substr(3, transcript.text.size() - 4);
    } catch (const cmnException&) {
    }
    // Reached by a thrown violation as well as by a parse that ends with another result.
    return log.text();
}

}  // namespace

TEST_CASE("the consumer sees what it understands") {
    // With Ignorable='o' on b, n is no longer ignorable inside, so n:a arrives as <a> although the
    // consumer does not know it. Requires='n' leads to the Fallback, since being ignorable is not
    // being understood. In the last case the Fallback comes after a taken Choice and is skipped,
    // so the Choice behind it is no violation.
    const std::pair<const char*, const char*> cases[] = {
        {"<a b='1' x:Key='2' n:c='3'>text</a>", "<a b Key>text/"},
        // An ignored element's content stays, unless other elements are named to keep theirs.
        {"<n:a>gone<b/></n:a>", "<b>/"},
        {"<b mc:Ignorable='n' mc:ProcessContent='n:c'><n:a><d/></n:a><n:c><d/></n:c></b>",
         "<b><d>//"},
        {"<b mc:Ignorable='n' mc:ProcessContent='n:*'><n:a><d/></n:a></b>", "<b><d>//"},
        // An inner list replaces the outer one until its element ends.
        {"<b mc:Ignorable='o'><n:a/></b>", "<b><a>//"},
        {"<b mc:Ignorable='o'/><n:a/>", "<b>/"},
        {"<mc:AlternateContent>"
         "<mc:Choice Requires='o'><a/></mc:Choice>"
         "<mc:Choice Requires='x'>gone<b>text</b></mc:Choice>"
         "<mc:Choice Requires='x'><c/></mc:Choice>"
         "<mc:Fallback><d/></mc:Fallback></mc:AlternateContent><e/>",
         "<b>text/<e>/"},
        {"<mc:AlternateContent><mc:Choice Requires='n'><a/></mc:Choice>"
         "<mc:Fallback><d/></mc:Fallback></mc:AlternateContent>",
         "<d>/"},
        {"<mc:AlternateContent><mc:Choice Requires='x'><a/></mc:Choice><n:z/><mc:Fallback/>"
         "<mc:Choice Requires='x'/></mc:AlternateContent>",
         "<a>/"},
    };
    for (const auto& [content, expected] : cases)
        CHECK(seen(content) == expected);
}

TEST_CASE("violations fail the document") {
    // All but one of these are thrown; the AlternateContent with only a Fallback fails by the
    // result of endElement. In the last case n:a is ignored but its content is processed, which is
    // why its attribute o:b is checked at all.
    const std::pair<const char*, const char*> cases[] = {
        {"<a mc:MustUnderstand='x n'/>", "MustUnderstand namespace not supported; uri: new"},
        {"<a mc:Ignorable='zz'/>", "Unable to resolve namespaces in Ignorable attribute"},
        {"<a mc:ProcessContent='n:a' mc:Ignorable='n'/>",
         "ProcessContent attribute appears without Ignorable attribute"},
        {"<a mc:Ignorable='n' mc:ProcessContent='o:a'/>",
         "ProcessContent namespace is not ignorable; ns: other"},
        {"<a mc:PreserveElements='n:a'/>",
         "PreserveElements attribute appears without Ignorable attribute"},
        {"<a mc:Other=''/>", "Unrecognized attribute; nm: Other"},
        {"<mc:Choice/>", "Unexpected MarkupCompatiblity element; nm: Choice"},
        {"<mc:AlternateContent><mc:Choice/></mc:AlternateContent>",
         "Choice is missing Requires attribute"},
        {"<mc:AlternateContent><mc:Choice Requires='zz'/></mc:AlternateContent>",
         "Choice requiring unknown namespaces"},
        {"<mc:AlternateContent><mc:Fallback/></mc:AlternateContent>",
         "AlternateContent had no Choice elements"},
        {"<mc:AlternateContent><mc:Fallback/><mc:Choice Requires='x'/></mc:AlternateContent>",
         "Choice appears after Fallback already encountered"},
        {"<mc:AlternateContent><mc:Fallback/><mc:Fallback/></mc:AlternateContent>",
         "Multiple Fallbacks encountered"},
        {"<mc:AlternateContent><mc:AlternateContent/></mc:AlternateContent>",
         "Nested AlternateContent elements not allowed"},
        {"<mc:AlternateContent><a/></mc:AlternateContent>",
         "Non-ignored child element of alternate content; nm: a"},
        {"<mc:AlternateContent a=''/>", "Unprefixed attribute not allowed; nm: a"},
        {"<mc:AlternateContent xml:space=''/>",
         "Element may not contain xml:lang or xml:space attributes"},
        {"<n:a o:b=''/>", "Unrecognized attribute; nm: b"},
    };
    // The comparison is exact, so a second event for the same document would fail the test too.
    for (const auto& [content, message] : cases)
        CHECK(seen(content) == "/p[1]: " + std::string(message) + "\n");
}
