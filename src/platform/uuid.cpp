#include "platform/uuid.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdlib>

GUID platformUuidCreate() {
    GUID id;
    while (getrandom(&id, sizeof id, 0) != ssize_t(sizeof id)) {
        if (errno != EINTR)
            abort();
    }
    id.Data3 = uint16_t((id.Data3 & 0x0FFF) | 0x4000);
    id.Data4[0] = uint8_t((id.Data4[0] & 0x3F) | 0x80);
    return id;
}
