#pragma once

#include <string>
#include <vector>

#include "foundation/failure.h"
#include "foundation/rect.h"

class xamlGlyphs;
class xpsPage;

// The events of a job, for the page that lists them. That page comes from a package of its own, the
// template; it has a run of text, the sentinel, in whose place and style they are set.
class xpsErrorLog {
  public:
    // The events as they are now; later ones don't count.
    explicit xpsErrorLog(const cmnErrorLog& log);

    // Completes the markup of the template's page, which is loaded, and replaces its sentinel. A
    // page without one stays as it is, after an event. False when the markup can't be read.
    bool attach(xpsPage& page) const;

  private:
    // Sets the events behind the sentinel, within the page's content box.
    void eventsLayout(xamlGlyphs& sentinel, cmnRect box) const;

    std::vector<std::u16string> events_;
};
