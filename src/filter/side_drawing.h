#pragma once

class cfgBase;
class pntColorMgr;
class pntMemMgr;
class ptTicket;
class rovJobOut;
class xpsPage;

// What the drawing of a side needs of the job.
struct rovSideContext {
    rovJobOut& output;
    pntColorMgr& colors;
    const cfgBase& configuration;
    pntMemMgr& memory;
};

// Lays a page onto a side of the open sheet and draws it, from the side's begin to its end. The
// page's markup is loaded, its profiles are set; the tree is used up. The ticket may be null. False
// when nothing of the page can be seen: the output has not been told of the side then. Throws when
// the output refuses or the job is cancelled.
bool rovDrawSide(const rovSideContext& context, xpsPage& page, ptTicket* ticket, bool isBackSide);

// Whether colours may come out as such, for all that the ticket says.
bool rovAllowsColor(const cfgBase& configuration, const ptTicket* ticket);
