#pragma once

#include <memory>
#include <vector>

#include "xps/layout/stage.h"

// The stages that a document needs, in their fixed order, from the loading of pages to their
// delivery.
class xpsLayoutChain {
  public:
    explicit xpsLayoutChain(xpsLayoutDocument& document);
    ~xpsLayoutChain();

    bool page(cmnRef<xpsPage> page) { return stages_.front()->sheet({std::move(page), nullptr}); }
    bool flush() { return stages_.front()->flush(); }

  private:
    std::vector<std::unique_ptr<xpsLayout>> stages_;
};
