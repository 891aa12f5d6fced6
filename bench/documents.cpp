// The way of pages through the layout: how fast, and how much memory waiting pages take. Pages with
// their own print ticket and some content are handed to a consumer that loads them and draws
// nothing.
#include <malloc.h>

#include "measure.h"
#include "xps/test_document.h"

namespace {

std::string content() {
    std::string paths;
    for (int i = 0; i < 200; ++i)
        paths += "<Path Data='M 0," + std::to_string(i) + " L 90,0 90,90 Z' Fill='#FF0000FF'/>";
    return paths;
}

TestDocument documentOf(int pages, bool tickets) {
    TestDocument document({pages});
    for (int p = 1; p <= pages; ++p) {
        const std::string name = "1/" + std::to_string(p) + ".fpage";
        document.parts[name] = pageXml(content());
        if (tickets) {
            document.parts[name + ".pt"] = ticketXml(F("psk:PageOrientation", O("psk:Portrait")) +
                                                     Init("psk:PageCopies", V(1)));
            document.parts["1/_rels/" + std::to_string(p) + ".fpage.rels"] =
                relationshipsXml(relationship(opcRelPrintTicket, "/" + name + ".pt", "R"));
        }
    }
    return document;
}

// Bytes that the job takes at its most, beyond the package itself.
size_t measure(int pages, bool tickets, bool reverse) {
    TestDocument document = documentOf(pages, tickets);
    if (reverse)
        document.setTicket("job.fdseq", F("psk:JobPageOrder", O("psk:Reverse")));
    cfgSettings settings;
    settings.pageOrderEnabled = true;
    size_t least = 0, most = 0;
    const double seconds = bestSeconds(
        [&] {
            TestJob job(document, settings);
            least = mallinfo2().uordblks;
            most = 0;
            job.consumer.onPage = [&](xpsPage& page) {
                const size_t now = page.number() % 64 == 1 ? mallinfo2().uordblks : 0;
                most = std::max(most, now);
                return page.xamlLoad();
            };
            job.run();
        },
        0);
    std::printf("%6d pages%s%s: %8.0f pages/s, %8.1f KB\n", pages, tickets ? ", own tickets" : "",
                reverse ? ", last first" : "", pages / seconds,
                static_cast<double>(most - std::min(least, most)) / 1024);
    return most - std::min(least, most);
}

}  // namespace

int main() {
    for (const bool reverse : {false, true})
        for (const bool tickets : {false, true})
            for (const int pages : {50, 5000})
                measure(pages, tickets, reverse);
}
