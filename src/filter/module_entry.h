#pragma once

#include "device/imo.h"
#include "platform/pipeline.h"

// What the library exports for the print pipeline; see platform/pipeline.h.
extern "C" {
// There is one class, the filter, and no class factory: the object itself is handed out.
IMO_EXPORT HRESULT DllGetClassObject(const GUID& classId, const GUID& interfaceId, void** object);
// S_OK when no filter is alive.
IMO_EXPORT HRESULT DllCanUnloadNow();
}
