#pragma once

#include <cstdint>

// Also the identifiers of COM classes and interfaces.
struct GUID {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];

    bool operator==(const GUID&) const = default;
};

// A new random identifier (version 4).
GUID platformUuidCreate();
