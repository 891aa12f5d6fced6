// Page markup: reading a large page against its XML alone, and the grouping of transparent content.

#include <algorithm>
#include <string>

#include "config/test_configuration.h"
#include "foundation/file_streams.h"
#include "foundation/xml_reader.h"
#include "host/heap.h"
#include "markup/elements/fixed_page.h"
#include "markup/factory.h"
#include "measure.h"

namespace {

// Writes a page of triangles, 700 starting points to a row. Element 1500 gets x 100.45, from 1500
// % 700 and 1500 % 97, and y 6.25, from the third row. The attributes go in as they are, so they
// must be well-formed XML.
std::string pageOf(int elements, const char* attributes) {
    std::string text =
        "<FixedPage Width='800' Height='1000' xml:lang='en' "
        "xmlns='http://schemas.microsoft.com/xps/2005/06'>";
    for (int i = 0; i < elements; ++i) {
        const std::string x = std::to_string(i % 700) + "." + std::to_string(i % 97);
        const std::string y = std::to_string(i / 700 * 3) + ".25";
        text += "<Path Fill='#ff804020' " + std::string(attributes) + " Data='M " + x + "," + y +
                " L 710.5," + y + " 720.125,900 " + x + ",930.75 Z'/>\n";
    }
    return text + "</FixedPage>";
}

// Lets the reader go on at each element and keeps nothing, so that a run over it costs the XML
// alone.
struct Nothing : xmlConsumer {
    uint32_t beginElement(const xmlName_t&, xmlDeclarations, const xmlAttributes&, void*) override {
        return xmlContinue;
    }
};

// Builds the page's tree from the text with a namespace table and a reader of its own. The stream
// only views the text and the reader gets a bare pointer to the stream, so both have to live until
// the parsing is done.
cmnRef<xamlFixedPage> parse(const std::string& text) {
    xmlNamespaceTbl namespaces;
    opcPart part(u"/page", opcKindFixedPage, nullptr);
    const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>(std::string_view(text));
    xmlReader reader(u"/page", source.get(), namespaces);
    return xamlFactory::parseFixedPage(reader, part, false);
}

// Times a single run, for work that can't simply be repeated, such as releasing a tree.
template <class Work>
double secondsOf(Work&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void benchParse() {
    const std::string text = pageOf(200'000, "RenderTransform='1,0,0,1,0.5,0.5'");
    const double megabytes = static_cast<double>(text.size()) / 1e6;
    const double xml = bestSeconds([&] {
        // The table, stream and reader are made anew in each run, as parse does, so that the two
        // times differ only by what the page adds.
        xmlNamespaceTbl namespaces;
        const cmnRef<cmnStream> source = cmnMake<cmnStreamMem>(std::string_view(text));
        xmlReader reader(u"/page", source.get(), namespaces);
        Nothing nothing;
        reader.parse(nothing);
    });
    double page = 1e9, end = 1e9;
    for (int run = 0; run < 10; ++run) {
        // Declared outside the timed work, so the tree outlives the first timing and its release
        // is timed by itself.
        cmnRef<xamlFixedPage> root;
        page = std::min(page, secondsOf([&] { root = parse(text); }));
        end = std::min(end, secondsOf([&] { root = nullptr; }));
    }
    report("page of 200,000 elements", megabytes / page, "MB/s", page / xml, "the time of its XML");
    report("its end", megabytes / end, "MB/s", end / xml, "the time of its XML");
}

// Times the grouping for two sizes, one twice the other: about double the time means it grows in
// step with the elements, and four times means with their square.
void benchGrouping() {
    const TestConfiguration configuration;
    for (const int count : {25'000, 50'000}) {
        const std::string text = pageOf(count, "Opacity='0.5'");
        double best = 1e9;
        for (int run = 0; run < 3; ++run) {
            // Parsed again for each run, so that every grouping starts from an ungrouped page;
            // neither this nor the setting of bounds is timed.
            const auto page = parse(text);
            int i = 0;
            for (xamlElement* at = page->firstChild(); at; at = at->nextSibling(), ++i) {
                const float x = static_cast<float>(i % 250 * 20), y = static_cast<float>(i / 250);
                // The elements lie in cells of 20 x 20, 250 to a row, and are 10 high, so rows
                // never touch. Every third one is 30 wide and overlaps its right neighbour:
                // element 3 covers 60 to 90, and element 4 starts at 80.
                at->setDeviceBounds({x, y * 20, x + (i % 3 ? 10.0f : 30.0f), y * 20 + 10});
            }
            best = std::min(best, secondsOf([&] { page->groupTransparency(configuration); }));
        }
        report(("grouping of " + std::to_string(count) + " elements").c_str(), best * 1000, "ms",
               best, "a second");
    }
}

}  // namespace

int main() {
    hostPrepareHeap();
    // The log is activated before the first page is parsed and stays alive until both benchmarks
    // are done.
    cmnErrorLog log;
    log.activate();
    benchParse();
    benchGrouping();
}
