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

// Sends all copies of one document through the layout to the consumer. The tickets may be null; the
// copies are those of the job that each document makes itself. False when the job is over, after an
// event unless the job was cancelled or the consumer refused.
bool xpsProcessDocument(xpsPackage& package, xpsConsumer& consumer, xpsDocument& document,
                        ptTicket* jobTicket, ptTicket* debugTicket, uint32_t jobCopies);
