#include "filter/module_entry.h"

#include <exception>

#include "filter/pipeline_filter.h"

HRESULT DllGetClassObject(const GUID& classId, const GUID& interfaceId, void** object) {
    if (classId != platformFilterClass)
        return CLASS_E_CLASSNOTAVAILABLE;
    if (!object)
        return E_POINTER;
    *object = nullptr;
    try {
        const platformPointer<IPrintPipelineFilter> filter(new xpsFilter);
        return filter->QueryInterface(interfaceId, object);
    } catch (const std::exception&) {
        return E_OUTOFMEMORY;
    }
}

HRESULT DllCanUnloadNow() {
    return xpsFilter::liveCount() == 0 ? S_OK : S_FALSE;
}
