// The tickets of a document: each page's is looked up in the package, loaded, merged below those of
// job and document and made ready for the device. Pages mostly share a few tickets, so that 10,000
// pages should cost little more than three.

#include <string>

#include "config/test_configuration.h"
#include "measure.h"
#include "ticket/test_ticket.h"

namespace {

// The copy count is the only thing that differs between pages: i = 0 asks for 1 copy, i = 9999 for
// 10000. The two scale percentages stand apart from the scaling option, which only refers to them,
// so a lookup has references to follow as well.
std::string pageTicket(int i) {
    return ticketXml(
        Init("psk:PageCopies", V(i + 1)) + Init("psk:PageScalingScaleWidth", V(90)) +
        Init("psk:PageScalingScaleHeight", V(80)) + F("psk:PageMediaSize", O("psk:ISOA4")) +
        F("psk:PageMediaType", O("psk:Plain")) + F("psk:PageOrientation", O("psk:Landscape")) +
        F("psk:PageScaling",
          O("psk:Custom", S("psk:ScaleWidth", Ref("psk:PageScalingScaleWidth")) +
                              S("psk:ScaleHeight", Ref("psk:PageScalingScaleHeight")))) +
        F("psk:PageResolution",
          O("", S("psk:ResolutionX", V(600)) + S("psk:ResolutionY", V(600)))) +
        F("ns0000:PageQuality", O("ns0000:Best")));
}

// Tickets become ptTicket, which document() relies on when it casts the result of partGet; other
// kinds are left to TestFactory.
struct Factory : TestFactory {
    opcPartOwner<opcPart> create(const char16_t* name, uint32_t kind,
                                 opcPackage* package) override {
        return kind == opcKindTicket ? opcPartOwner<opcPart>(new ptTicket(name, package))
                                     : TestFactory::create(name, kind, package);
    }
};

// Seconds for a document, from the opened package to its end.
double document(const Contents& contents, uint32_t pages) {
    // The archive is built once, outside the timed function, so that only reading it is measured.
    const std::string bytes = makeArchive(contents);
    std::vector<std::u16string> names;
    for (const auto& [name, content] : contents)
        names.push_back(u"/" + platformWide(name));
    return bestSeconds([&] {
        // Package and part table are made anew in each run; otherwise a later run would find the
        // tickets of the one before.
        const auto stream = cmnMake<cmnStreamMem>(std::string_view(bytes));
        opcArchiveZip archive(stream.get(), opcOpenRead, {});
        Factory factory;
        opcPartTable table(factory);
        xmlNamespaceTbl namespaces;
        opcPackage package(archive, nullptr, table, namespaces, nullptr, nullptr);
        const TestConfiguration configuration;

        ptTicket job(&package);
        job.jobCopiesSet(2);
        uint64_t copies = 0;
        for (uint32_t page = 0; page < pages; ++page) {
            // Names are taken in turn: with three of them, page 3 gets the ticket of page 0 again.
            // load() is still called for every page, so the shared case measures repeated calls
            // too.
            ptTicket& ticket =
                static_cast<ptTicket*>(
                    table.partGet(names[page % names.size()].c_str(), opcKindTicket, &package))
                    ->usedAt(ptScopePage);
            if (!ticket.load())
                std::abort();
            copies += job.merge(ticket)->pageCopiesGet();
            copies += ticket.filter(configuration, {})->pageCopiesGet();
        }
        // Each page adds two copy counts, so a sum below the number of pages means that some were
        // less than 1. The sum also keeps the results of merge and filter in use.
        if (copies < pages)
            std::abort();
    });
}

}  // namespace

int main() {
    TestLog log;
    Contents three, all;
    for (int i = 0; i < 10000; ++i) {
        const std::string name = "Tickets/" + std::to_string(i) + ".tkt";
        all[name] = pageTicket(i);
        if (i < 3)
            three[name] = pageTicket(i);
    }
    // Three pages with three tickets are the baseline: both reports divide their time by this one.
    const double few = document(three, 3);
    const double shared = document(three, 10000);
    report("10,000 pages that share three tickets", 10000 / shared / 1e6, "Mpages/s", shared / few,
           "the time of 3 pages");
    // Here no name comes twice, so each page pays for its own lookup and load. A time of 0.1 s
    // would be reported as 100 kpages/s.
    const double own = document(all, 10000);
    report("10,000 pages with a ticket each", 10000 / own / 1e3, "kpages/s", own / few,
           "the time of 3 pages");
}
