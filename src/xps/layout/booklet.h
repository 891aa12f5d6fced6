#pragma once

#include <vector>

#include "xps/layout/nup.h"

// Holds the whole document back, and then puts its pages two by two on sides, in the order that
// makes a book of the folded sheets.
class xpsLayoutBooklet final : public xpsLayoutNUp {
  public:
    explicit xpsLayoutBooklet(xpsLayoutDocument& document);

    bool sheet(xpsSheet sheet) override;
    bool flush() override;

  private:
    static Style styleOf(const xpsLayoutDocument& document);
    bool passSide(cmnRef<xpsPage> side) override;
    void pad();
    // One side, as it is seen in a book that is bound on the left.
    bool placePair(size_t left, size_t right);

    std::vector<cmnRef<xpsPage>> queue_;  // null where a page has been placed
    cmnRef<xpsPage> front_;               // of a two-sided sheet, waits for the back
};
