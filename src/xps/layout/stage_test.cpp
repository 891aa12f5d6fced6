/*
 * Checks how xpsSheetTickets joins a page's ticket with the media of an exception. The derived
 * ticket takes the exception's input bin while the page's own ticket stays as it was, and asking
 * again for the same source gives the same ticket. A page without a ticket still gets one, and a
 * derivation whose callback returns false ends in a cmnException.
 */
#include "xps/layout/stage.h"

#include <doctest/doctest.h>

#include "ticket/settings/exceptions.h"
#include "ticket/settings/media.h"
#include "ticket/test_ticket.h"

TEST_CASE("Tickets derived for other media") {
    TicketTest test;
    const ptTicket& ticket = test.add(
        F("kel:DocumentMediaException1",
          F("kel:ExceptionUsage", O("kel:OddPages")) + F("kel:InputBin", O("psk:Manual")) +
              F("kel:MediaType", O("psk:Plain")) + F("kel:MediaSize", O("kel:UsePageMediaSize"))));
    REQUIRE(ticket.exceptions().size() == 1);
    const auto& media = static_cast<const ptMediaException&>(*ticket.exceptions()[0]).media();

    xpsSheetTickets tickets(media);
    auto derive = [&](ptTicket* source) {
        // Each call makes a new page, so equal results come from the shared source ticket, not
        // from the page object.
        const auto side =
            cmnRef<xpsPage>::share(new xpsPage({100, 200}, 0, source, &test.package.package));
        return tickets.get(*side);
    };
    ptTicket& page = test.add(F("psk:PageInputBin", O("psk:Auto")), ptScopePage);
    const cmnRef<ptTicket> derived = derive(&page);
    CHECK(TicketTest::written(*derived).find("psk:Manual") != std::string::npos);
    CHECK(TicketTest::written(page).find("psk:Manual") == std::string::npos);
    // The exception asks for kel:UsePageMediaSize, so no size of its own shows up here.
    CHECK(!derived->get<ptPageMediaSize>());
    CHECK(derive(&page) == derived);
    CHECK(derive(nullptr)->get<ptPageMediaType>());
    CHECK_THROWS_AS(
        xpsTicketCache().get(&page, test.package.package, [](ptTicket&) { return false; }),
        cmnException);
}
