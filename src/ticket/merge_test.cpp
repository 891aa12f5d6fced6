/*
 * Checks how ptTicket::merge completes a lower ticket from a higher one and how it remembers the
 * results. The first case compares the written text of merged tickets; the others look at
 * parameters, at the life of remembered copies and at their removal once they weigh too much. In
 * the member function the higher ticket is the object and the lower one the argument, whose
 * entries win.
 */
#include "foundation/test_text.h"
#include "ticket/settings/color.h"
#include "ticket/settings/sheet.h"
#include "ticket/test_ticket.h"

TEST_CASE("the lower level wins, setting by setting") {
    // The body that all the exceptions share; they differ by number alone.
    const std::string type = F("kel:MediaType", O("psk:Plain"));
    const std::string odd = F("kel:ExceptionUsage", O("kel:OddPages")) + type;
    const std::string a4 =
        F("psk:PageMediaSize",
          O("psk:ISOA4", S("psk:MediaSizeWidth", V(1)) + S("psk:MediaSizeHeight", V(2))));
    const std::string a5 =
        F("psk:PageMediaSize",
          O("psk:ISOA5", S("psk:MediaSizeWidth", V(3)) + S("psk:MediaSizeHeight", V(4))));
    struct Row {
        std::string higher, lower, merged;
    };
    const std::string landscape = F("psk:PageOrientation", O("psk:Landscape"));
    const std::string sepia = F("psk:PageOutputColor", O("ns0000:Sepia"));
    const std::string gray = F("psk:PageOutputColor", O("psk:Grayscale"));
    const std::string job = F("psk:JobCollateAllDocuments", O("psk:Collated"));
    const std::string collated = F("psk:DocumentCollate", O("psk:Collated"));
    const std::string ranges = Init("psk:DocumentPageRanges", V("1-3"));
    const std::string oddPages =
        F("kel:DocumentPageRanges", O("kel:OddPages") + F("kel:Stage", O("kel:ApplicationPage")));
    const std::string copies = Init("psk:JobCopiesAllDocuments", V(5));
    // The first row keeps the lower size and gains the orientation. In the next three, the job's
    // collation displaces a document's from another ticket, whichever is higher, but both stay
    // when they come from the same one. Exceptions are taken as a whole: the lower 7 keeps out 1
    // and 2, which are taken over when the lower ticket has none.
    const Row rows[] = {
        {a4 + landscape, a5, a5 + landscape},
        {job, collated, job},
        {collated, job, job},
        {collated + job, "", collated + job},
        {F("kel:DocumentMediaException1", odd) + F("kel:DocumentMediaException2", odd),
         F("kel:DocumentMediaException7", odd), F("kel:DocumentMediaException7", odd)},
        {F("kel:DocumentMediaException1", odd) + F("kel:DocumentMediaException2", odd), "",
         F("kel:DocumentMediaException1", odd) + F("kel:DocumentMediaException2", odd)},
        {copies + P("ns0000:X", V("job")), P("ns0000:X", V("page")) + P("ns0000:Y", V("page")),
         P("ns0000:X", V("page")) + P("ns0000:Y", V("page")) + copies},
        // Known at one level, markup at the other; or in two forms.
        {sepia, gray, gray},
        {gray, sepia, sepia},
        {ranges, oddPages, oddPages},
    };
    for (const Row& row : rows) {
        INFO(row.merged);
        TicketTest test;
        ptTicket& higher = test.add(row.higher);
        ptTicket& lower = test.add(row.lower);
        const auto merged = higher.merge(lower);
        REQUIRE(merged);
        CHECK(TicketTest::written(*merged) == row.merged);
    }
}

TEST_CASE("a merged ticket has its own parameters") {
    TicketTest test;
    ptTicket& higher = test.add(Init("psk:PageCopies", V(5)));
    const auto merged = higher.merge(test.add(""));
    // The setting and its parameter were cloned into the merged ticket. A shared parameter would
    // turn the higher ticket's 5 into 6 as well.
    CHECK(merged->pageCopiesSet(6));
    CHECK(higher.pageCopiesGet() == 5);
    CHECK(merged->pageCopiesGet() == 6);
}

TEST_CASE("merged tickets are remembered by number, and may outlive their source") {
    TicketTest test;
    // A copy held by reference, so that the test can let it go while the merged ticket lives on.
    auto higher =
        cmnRef<ptTicket>::share(new ptTicket(test.add(Init("psk:PageCopies", V(5))), false));
    ptTicket& lower = test.add("");
    const auto merged = higher->merge(lower);
    // The second call must find the first result and not merge again.
    CHECK(higher->merge(lower) == merged);
    {
        // Another ticket, most likely at an address where one has just been.
        auto first = cmnRef<ptTicket>::share(new ptTicket(lower, false));
        first->pageCopiesSet(8);
        // The lower ticket's 8 wins over the 5.
        CHECK(higher->merge(*first)->pageCopiesGet() == 8);
        first = cmnRef<ptTicket>::share(new ptTicket(lower, false));
        // The new ticket has another sequence number. A result remembered for the one before it
        // would give 8 here.
        CHECK(higher->merge(*first)->pageCopiesGet() == 5);
    }
    // Releases the source along with its remembered results; `merged` must hold all that it needs
    // by itself.
    higher.reset();
    CHECK(merged->pageCopiesGet() == 5);

    bool failed = false;
    // A missing level, or the same ticket at both, needs no merging: the one ticket comes back
    // itself. Two nulls give an empty reference, which is no failure, so `failed` must stay false
    // to the end.
    CHECK(ptTicket::merge(nullptr, &lower, &failed).get() == &lower);
    CHECK(ptTicket::merge(&lower, nullptr, &failed).get() == &lower);
    CHECK(ptTicket::merge(&lower, &lower, &failed).get() == &lower);
    CHECK_FALSE(ptTicket::merge(nullptr, nullptr, &failed));
    CHECK_FALSE(failed);
}

TEST_CASE("copies that nobody holds don't pile up") {
    TicketTest test;
    // 2 << 20 is 2097152 characters. Forty merges carry 83886080 of them, which is more than the
    // 64 << 20, or 67108864, at which merge begins to clear.
    ptTicket& higher = test.add(P("ns0000:Big", V(std::string(2 << 20, 'x'))));
    ptTicket& lower = test.add("");
    ptTicket& other = test.add("");
    const auto held = higher.merge(lower);
    // Keeps the number but no reference, so that this copy may be dropped.
    const uint32_t dropped = higher.merge(other)->sequence();
    CHECK(higher.merge(other)->sequence() == dropped);
    // Each temporary ticket has a number of its own and so adds another remembered copy.
    for (int i = 0; i < 40; ++i)
        CHECK(higher.merge(*cmnRef<ptTicket>::share(new ptTicket(lower, false))));
    // The held copy has a reference besides the remembered one and survives; the other was dropped
    // and is made anew, under another number.
    CHECK(higher.merge(lower) == held);
    CHECK(higher.merge(other)->sequence() != dropped);
}
