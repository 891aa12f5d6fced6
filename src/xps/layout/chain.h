#pragma once

#include <memory>
#include <vector>

#include "xps/layout/stage.h"

class xpsDocument;

// The stages that a document needs, in their fixed order, from the loading of pages to their
// delivery.
class xpsLayoutChain {
  public:
    explicit xpsLayoutChain(xpsLayoutDocument& document);
    ~xpsLayoutChain();

    bool page(cmnRef<xpsPage> page) { return stages_.front()->page(std::move(page)); }
    bool flush() { return stages_.front()->flush(); }

  private:
    std::vector<std::unique_ptr<xpsLayout>> stages_;
};

// Copies of the job that a document makes itself.
struct xpsCopies {
    uint32_t count = 1;
    bool collated = false;  // the whole document is repeated, whatever its ticket says of collation
    bool isLast = true;     // the job is not repeated behind them
};

// Sends all copies of one document through the layout to the consumer. The tickets may be null.
// False when the job is over: after an event, or because it was cancelled or the consumer refused.
bool xpsProcessDocument(xpsPackage& package, xpsConsumer& consumer, xpsDocument& document,
                        ptTicket* jobTicket, ptTicket* debugTicket, const xpsCopies& copies);
