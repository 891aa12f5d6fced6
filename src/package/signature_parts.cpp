/*
 * Records an event and answers dsNotValidated for every package, signed or not.
 */
#include "package/signature_parts.h"

#include "foundation/failure.h"

dsResult dsOrigin::validate() {
    cmnErrorLog::Add(5, 1, cmnRecord, "dsOrigin::validate",
                     "Digital signatures cannot be validated; uri: %ls", name());
    return dsNotValidated;
}
