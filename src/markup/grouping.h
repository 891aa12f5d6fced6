#pragma once

class cfgBase;
class xamlFixedPage;

// Puts each set of transparent elements that overlap each other, with copies of what lies beneath,
// into an opacity anchor. The page's device bounds must be known; runs once, after all other passes
// and before the page is drawn.
void xamlGroupTransparency(xamlFixedPage& page, const cfgBase& configuration);
