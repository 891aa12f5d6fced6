/*
 * Runs documents through the XML reader and compares the traced callbacks, the result and the
 * logged events with what is expected. The tables of cases go through xmlParseText. Later tests
 * build stream, namespace table, trace and reader themselves, because they cut the input, starve
 * the parse of memory, stop it and call parse again, or throw from a callback; there the reader is
 * declared last, so what it refers to outlives it.
 */
#include "foundation/xml_reader.h"

#include <algorithm>
#include <chrono>

#include "foundation/test_xml.h"

namespace {

std::string repeat(std::string_view text, size_t count) {
    std::string all;
    all.reserve(text.size() * count);
    while (count--)
        all += text;
    return all;
}

// Gives its content in pieces of `step` bytes a read, and in parts that a "|" divides, each reached
// by nextSegment.
class PieceStream : public cmnStream {
  public:
    PieceStream(std::string_view content, uint32_t step)
        : cmnStream(cmnRead), content_(content), step_(step) {}

    // Gives at most n bytes, never more than step_ and never beyond the next bar. With "ab|c" and
    // a step of 4096 the first read gives 2 bytes and the next 0 with the state untouched; after
    // nextSegment the reads give "c", then 0 with the end state.
    bool read(void* buffer, uint32_t n, uint32_t* got) override {
        const size_t end = std::min(content_.find('|', at_), content_.size());
        *got = static_cast<uint32_t>(std::min<size_t>({n, step_, end - at_}));
        content_.copy(static_cast<char*>(buffer), *got, at_);
        at_ += *got;
        if (!*got && end == content_.size())
            setState(cmnStateEnd);
        return true;
    }
    bool peek(void* buffer, uint32_t n, uint32_t* got) override {
        const size_t before = at_;
        const bool result = read(buffer, n, got);
        at_ = before;
        return result;
    }
    // Steps over one byte without looking at it, so the current part must have been read up to its
    // bar.
    bool nextSegment() override {
        if (at_ == content_.size())
            return false;
        ++at_;
        return true;
    }
    int64_t seek(int64_t, uint32_t) override { return -1; }
    bool write(const void*, uint32_t, uint32_t*) override { return false; }

  private:
    // Only a view: the string must live longer than the stream, so the tests declare it first.
    std::string_view content_;
    size_t at_ = 0;
    uint32_t step_;
};

std::string utf16(std::u16string_view text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * 2};
}

}  // namespace

// The expected text writes a value as [value] and a namespace as {uri} behind the local name, so
// prefixes do not show. A name without a namespace has no braces, but an element below xmlns=''
// has empty ones. Input behind the end of the root element, such as "<junk <<", is neither
// reported nor an error.
TEST_CASE("Documents that are read") {
    struct {
        const char* document;
        const char* text;
    } const cases[] = {
        {"<a/>", "<a></a>"},
        {"\n<a x='1' y=\"b'>\"z='/'/>", "<a x=[1] y=[b'>] z=[/]></a>"},
        {"<?xml version='1.0' encoding='UTF-8'?><!-- c --><a>t<b></b> </a><junk <<",
         "[?xml version='1.0' encoding='UTF-8'][-- c ]<a>t<b></b> </a>"},
        {"<a>&#65;&#x41;&#x1F600;&amp;&lt;&gt;&quot;&apos;</a>", "<a>AA\U0001F600&<>\"'</a>"},
        // A reference that is none drops its run of text, not the document.
        {"<a>x &nbsp; y<b/>z</a>", "<a><b></b>z</a>"},
        // Line ends; in values they and tabs are blanks, also in those of declarations.
        {"<a x='1\r\n2\t&amp;\n&#9;&#10;&#13;'>\r\r\n\n</a>", "<a x=[1 2 & \t\n\r]>\n\n\n</a>"},
        {"<p:a xmlns:p='u\tv' xmlns:q='u\nv' q:x='1'/>", "<a{u v} x{u v}=[1]></a{u v}>"},
        // Declarations hold for the whole tag; attributes ignore the default namespace.
        {"<p:a p:x='1' y='2' xmlns='d' xmlns:p='u&amp;v'><b/><c xmlns='' xmlns:p='w'><p:d/></c>"
         "<p:e/></p:a>",
         "<a{u&v} x{u&v}=[1] "
         "y=[2]><b{d}></b{d}><c{}><d{w}></d{w}></c{}><e{u&v}></e{u&v}></a{u&v}>"},
        // Everybody knows the prefix "xml", and may declare it nevertheless.
        {"<a xml:x='1'><b xml:x='2' xmlns:xml='http://www.w3.org/XML/1998/namespace'/></a>",
         "<a x{http://www.w3.org/XML/1998/namespace}=[1]>"
         "<b x{http://www.w3.org/XML/1998/namespace}=[2]></b></a>"},
        // End tags are not compared with start tags.
        {"<a></b>", "<a></b>"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.document);
        const XmlParsed parsed = xmlParseText(c.document);
        CHECK(parsed.result == xmlParseDone);
        CHECK(parsed.text == c.text);
    }
    // A mark and the other encoding.
    CHECK(xmlParseText("\xEF\xBB\xBF<a>\xC3\xA9</a>").text == "<a>\xC3\xA9</a>");
    CHECK(xmlParseText(utf16(u"\xFEFF<a>\u20AC</a>")).text == "<a>\u20AC</a>");
    CHECK(xmlParseText(utf16(u"<a>\r\n\u20AC</a>")).text == "<a>\n\u20AC</a>");
    // What flags leave out.
    const char* const full = "<?xml version='2' encoding='latin'?><a> t&bad;<!--c--> <b/></a>";
    CHECK(xmlParseText(full, xmlSkipText | xmlSkipComments | xmlSkipInstructions).text ==
          "<a><b></b></a>");
}

// The number in brackets is the line the reader has reached. The case that ends with "</c" gives
// 6: its three single line feeds count one each, the carriage return with line feed inside the
// value counts once, and so does the lone carriage return after the reference.
TEST_CASE("Documents that fail, with the event that says why") {
    // 4294967361 is 2^32 + 65, which would turn into "A" if the sum wrapped at 32 bits, and
    // 0x110000 is one beyond the last Unicode code point. The unfinished "<b" behind such
    // references fails the parse even where a bad reference costs only its run of text.
    struct {
        const char* document;
        const char* event;
    } const cases[] = {
        {"", "doc: File encoding detection failed"},
        {"  \n ", "doc[2]: Unexpected EOF reading from stream"},
        {"<a>", "doc[1]: Unexpected EOF reading from stream"},
        {"<a>\n text\n<b x='1\r\n2&amp;\r3'/>\n</c", "doc[6]: Unexpected EOF reading from stream"},
        {"<a x='1>", "doc[1]: Unexpected EOF reading from stream"},
        {"</a>", "doc[1]: Failed to pop element scope"},
        {"</a></a xmlns=\"u\">", "doc[1]: Failed to pop element scope"},
        {"<a>&#4294967361;<b", "doc[1]: Unrecognized literal code sequence; seq: '&#4294967361;'"},
        {"<a>&#;<b", "doc[1]: Unrecognized literal code sequence; seq: '&#;'"},
        {"<a>&#x110000;<b", "doc[1]: Unrecognized literal code sequence; seq: '&#x110000;'"},
        {"<a b='&x;'/>", "doc[1]: Failed to expand entity references in attribute value"},
        {"\n<?xml version='1.0'?><a/>", "doc: Invalid prolog; whitespace before prolog."},
        {"<?xml encoding='latin-1'?><a/>", "doc[1]: Unrecognized encoding; enc: latin-1"},
        {"<!DOCTYPE a><a/>", "doc[1]: Comment parse error; sig: '<!DO'"},
        {"<a><![CDATA[x]]></a>", "doc[1]: Comment parse error; sig: '<![C'"},
        {"<a><!-- -- --></a>", "doc[1]: Missing brace following comment close signature; sig: -- "},
        {"<\xC3\xA9/>", "doc[1]: Invalid starting character for XML name; '\xC3\xA9'"},
        {"<><a/>", "doc[1]: Invalid starting character for XML name; '>'"},
        {"<a\xC3\xA9/>", "doc[1]: Failed to parse element name"},
        {"<a\n b\xC3\xA9='1'/>", "doc[2]: Missing assignment following attribute name"},
        {"<a b=1/>", "doc[1]: Missing quote following attribute name assignment"},
        {"<a p:b='1'/>", "doc[1]: Failed to resolve namespace for attribute; nm: p"},
        {"<p:a/>", "doc[1]: Failed to resolve namespace for element; nm: a"},
        {"<a></a b='1'>", "doc[1]: Element close cannot contain attributes"},
        {"<a></a xmlns='u'>", "doc[1]: Cannot introduce namespaces at element close"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.document);
        const XmlParsed parsed = xmlParseText(c.document);
        CHECK(parsed.result == xmlParseFailed);
        // The log may hold more than this event, hence the search. The added line feed makes the
        // match reach the end of the line, so a longer message does not pass.
        CHECK_MESSAGE(parsed.events.find(std::string(c.event) + "\n") != std::string::npos,
                      parsed.events);
    }
}

// The documents repeat a construct so often that work growing with the square of the length would
// break the time limit. A million open elements must end at the depth limit, and three million
// line feeds must still give the right line number.
TEST_CASE("Hostile documents end soon, with an event") {
    const struct {
        std::string document;
        const char* event;
    } cases[] = {
        {repeat("<a>", 1000000), "doc[1]: Elements nested too deeply; max: 1000"},
        {"<a " + repeat("b='", 500000) + ">", "Unexpected EOF"},
        {"<a b='" + repeat("&", 1000000) + "'/>", "Failed to expand"},
        {"<!--" + repeat("-", 1000000), "Missing brace"},
        {repeat("\n", 3000000) + "<", "doc[3000001]: Unexpected EOF"},
        {"<" + repeat("a:", 1000000) + "/>", "Failed to resolve namespace for element"},
        {"<a>" + repeat("<b xmlns:" + std::string(100, 'p') + "='u'/>", 10000) + repeat("x", 5000),
         "Unexpected EOF"},
    };
    for (const auto& c : cases) {
        const auto start = std::chrono::steady_clock::now();
        const XmlParsed parsed = xmlParseText(c.document);
        const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
        CAPTURE(c.document.substr(0, 20));
        CHECK(parsed.result == xmlParseFailed);
        CHECK_MESSAGE(parsed.events.find(c.event) != std::string::npos, parsed.events);
        CHECK(seconds.count() < 5);
    }
    // Many namespaces and attributes on one element stay fast.
    std::string many = "<a";
    // Round 0 adds xmlns:p0='u0' and p0:x='1'. The attributes share the local name x and differ
    // only by namespace, so comparing each pair of them would take more than a billion steps.
    for (int i = 0; i < 50000; ++i) {
        const std::string n = std::to_string(i);
        many += " xmlns:p" + n + "='u" + n + "' p" + n + ":x='1'";
    }
    CHECK(xmlParseText(many + "/>").result == xmlParseDone);
}

// Tries seven pool sizes from 40000 to 400000 bytes. The text alone has 400000 bytes, so even the
// largest pool has no room for it beside the reader's own objects. A small pool may already fail a
// constructor, which counts as a failed parse.
TEST_CASE("Out of memory in the middle of a document fails the parse") {
    const std::string document = "<a>" + repeat("text", 100000) + "</a>";
    std::vector<char> area(400000);
    for (size_t size = 40000; size <= area.size(); size += 60000) {
        ImxMemPool* const pool = ImxPoolCreate(area.data(), size);
        REQUIRE(pool);
        ImxMemInstallPool(pool);
        // Starts as success, so only a reported failure or an exception can satisfy the check.
        uint32_t result = xmlParseDone;
        // The block ends before the pool is taken out, so the objects in it are destroyed while
        // the pool is still installed, also when a constructor throws.
        try {
            cmnErrorLog log;
            log.activate();
            xmlNamespaceTbl table;
            XmlTrace trace;
            const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>(document);
            xmlReader reader(u"doc", source.get(), table, 0);
            result = reader.parse(trace);
        } catch (const std::exception&) {  // already in a constructor
            result = xmlParseFailed;
        }
        ImxMemInstallPool(nullptr);
        CHECK(result == xmlParseFailed);
    }
}

TEST_CASE("Reads of any size and pieces give the same as the whole") {
    const std::string document =
        "<?xml version='1.0'?>\r\n<a x='1\r\n2' b=\"&#x1F600;\xE2\x82\xAC>\"><!-- c-d --> "
        "\xF0\x9F\x98\x80 &amp;<b/>" +
        repeat("long text ", 3000) + "</a>";
    const XmlParsed whole = xmlParseText(document);
    REQUIRE(whole.result == xmlParseDone);
    // The small steps split characters, line ends and markup between two reads; 4096 still needs
    // several reads for the roughly 30000 bytes.
    for (uint32_t step : {1, 2, 3, 7, 4096}) {
        const cmnRef<cmnStream> source = cmnMake<PieceStream>(document, step);
        CHECK(xmlParseWhole(source.get()).text == whole.text);
    }

    int wrong = 0;
    // The markup up to and including <b/> takes 80 bytes, so the 119 cuts fall behind each byte of
    // it, also inside characters and references, and then into the long text.
    for (size_t cut = 1; cut < 120; ++cut) {
        std::string pieces = document;
        pieces.insert(cut, "|");
        const cmnRef<cmnStream> source = cmnMake<PieceStream>(pieces, 4096);
        xmlNamespaceTbl table;
        XmlTrace trace;
        cmnErrorLog log;
        log.activate();
        xmlReader reader(u"doc", source.get(), table);
        // The first parse has to stop at the bar, and nextPiece moves the reader on. The second
        // parse adds to the same trace, whose text must then look as if nothing had been cut.
        wrong += reader.parse(trace) != xmlParsePieceEnd;
        wrong += !reader.nextPiece();
        wrong += reader.parse(trace) != xmlParseDone || trace.text != whole.text;
    }
    CHECK(wrong == 0);
}

TEST_CASE("A stopped parse goes on behind the element") {
    const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>("<a><stop/><b/></a>");
    xmlNamespaceTbl table;
    XmlTrace trace;
    trace.stopAt = "stop";
    xmlReader reader(u"doc", source.get(), table);
    CHECK(reader.parse(trace) == xmlParseStopped);
    CHECK(trace.text == "<a><stop>");
    // Goes on with <b/>. The end of the stopped element is not reported, so the expected text has
    // no </stop>.
    CHECK(reader.parse(trace) == xmlParseDone);
    CHECK(trace.text == "<a><stop><b></b></a>");
    CHECK(reader.parse(trace) == xmlParseDone);
}

TEST_CASE("What a callback throws passes through and fails the reader") {
    struct : XmlTrace {
        uint32_t elementData(std::u16string_view, void*) override {
            throw cmnException("test", "thrown");
        }
    } trace;
    const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>("<a>x</a>");
    xmlNamespaceTbl table;
    xmlReader reader(u"doc", source.get(), table);
    CHECK_THROWS_AS(reader.parse(trace), cmnException);
    // The reader does not resume in the middle: the second call answers failure, and the callback
    // does not throw again.
    CHECK(reader.parse(trace) == xmlParseFailed);
}
