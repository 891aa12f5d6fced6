/*
 * Name tables for the options of collation, page order, font substitution, front side and
 * orientation. A name's position is the code of its option, so each table must keep the order of
 * its enum in sheet.h.
 */
#include "ticket/settings/sheet.h"

static constexpr ptWord collate[] = {ptKeyword(u"Uncollated"), ptKeyword(u"Collated")};
const ptOptions ptCollateOptions{.names = collate};

static constexpr ptWord pageOrder[] = {ptKeyword(u"Standard"), ptKeyword(u"Reverse")};
const ptOptions ptPageOrderOptions{.names = pageOrder};

static constexpr ptWord substitution[] = {ptKeyword(u"Off"), ptKeyword(u"On")};
const ptOptions ptFontSubstitutionOptions{.names = substitution};

static constexpr ptWord forceFront[] = {ptKeyword(u"None"), ptKeyword(u"ForceFrontSide")};
const ptOptions ptForceFrontOptions{.names = forceFront};

// Landscape is at position 1, which is ptLandscape.
static constexpr ptWord orientation[] = {ptKeyword(u"Portrait"), ptKeyword(u"Landscape"),
                                         ptKeyword(u"ReversePortrait"),
                                         ptKeyword(u"ReverseLandscape")};
const ptOptions ptOrientationOptions{.names = orientation};
