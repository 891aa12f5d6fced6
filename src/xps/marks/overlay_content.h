#pragma once

#include "package/archive_parts.h"
#include "xps/package.h"

class xpsPage;

// The first page of an overlay package, ready to be put on the pages of a job. Its markup is read
// for each of them, and held by them alone. Watermarks and overlays that the package's own tickets
// ask for are left aside.
class ovlCore : public cmnHeapObject {
  public:
    // The stream can be positioned. Throws when it holds no such page.
    ovlCore(cmnStream& source, xpsPackage& job);
    ~ovlCore();

    // The page must go before this does.
    void place(xpsPage& page, bool underlay);

  private:
    cmnRef<xpsPage> loadFirstPage();

    opcArchiveZip archive_;
    opcPartTable parts_;
    xpsPackage package_;
    cmnString part_;
    cmnRect box_;
};
