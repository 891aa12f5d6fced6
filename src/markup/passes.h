#pragma once

#include "foundation/matrix.h"
#include "foundation/rect.h"

class cfgBase;
class pntColorMgr;
class pntMemMgr;
class pntOut;
class ptTicket;
class xamlFixedPage;
class xpsPage;

// What the passes need of the job. The pointers may be null.
struct xamlPassContext {
    pntOut& output;
    pntColorMgr& colors;
    const cfgBase& configuration;
    pntMemMgr& memory;
    xpsPage* page = nullptr;
    ptTicket* ticket = nullptr;
};

// Takes a parsed page through all passes that come before drawing. `toDevice` lays it onto the
// side, of which `printable` takes ink. Answers the pixels that the page may mark: empty when
// nothing of it can be seen. Throws what the handlers throw, when the job is cancelled, and with an
// event when the page's allowance is used up.
cmnRectInt xamlRunPasses(const xamlPassContext& job, xamlFixedPage& root, const cmnMatrix& toDevice,
                         const cmnRectInt& printable);
