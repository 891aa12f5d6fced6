/*
 * Name tables for the options of the PostScript settings, all of them private words.
 */
#include "ticket/settings/postscript.h"

static constexpr ptWord controlD[] = {ptPrivate(u"None"), ptPrivate(u"Before"), ptPrivate(u"After"),
                                      ptPrivate(u"BeforeAndAfter")};
// With anyNamespace an option is known by its local name: psk:After is read as After, and is
// written back as the private word kel:After.
const ptOptions ptPsControlDOptions{.names = controlD, .anyNamespace = true};

static constexpr ptWord errorPage[] = {ptPrivate(u"None"), ptPrivate(u"PrintErrorPage")};
const ptOptions ptPsErrorPageOptions{.names = errorPage, .anyNamespace = true};

static constexpr ptWord format[] = {ptPrivate(u"Normal"), ptPrivate(u"EncapsulatedPostScript"),
                                    ptPrivate(u"DocumentStructuringConventions"),
                                    ptPrivate(u"TaggedBinaryControlProtocol")};
const ptOptions ptPsFormatOptions{.names = format, .anyNamespace = true};
