#include "filter/device_module.h"

#include "config/config.h"
#include "filter/printer_choice.h"
#include "foundation/failure.h"
#include "platform/pipeline.h"

rovProvider::rovProvider(std::u16string_view path) {
    constexpr const char* location = "rovProvider::rovProvider";
    if (const platformError error = library_.load(path); error != ERROR_SUCCESS) {
        throw cmnException(location, "Could not load library %ls; err: %d; Addl info: %s", path,
                           error, library_.reason().c_str());
    }
    const auto require = [&](const char* name, bool found) {
        if (!found) {
            throw cmnException(location, "Could not locate entry %ls in %s; err: %d; Addl info: %s",
                               name, path, ERROR_PROC_NOT_FOUND, library_.reason().c_str());
        }
    };
    deinitialize_ = library_.entry<ImoDeinitializeFunction>("ImoDeinitialize");
    require("ImoDeinitialize", deinitialize_);
    initializeEx_ = library_.entry<ImoInitializeExFunction>("ImoInitializeEx");
    // Also beside the newer one, which may answer that it isn't supported.
    initialize_ = library_.entry<ImoInitializeFunction>("ImoInitialize");
    require("ImoInitialize", initializeEx_ || initialize_);
}

ULONG rovProvider::Release() {
    const ULONG left = imoProvider::Release();
    if (left == 0)
        delete this;
    return left;
}

int32_t rovProvider::Initialize(const char* text, void* host, ImoFunctionTable* functions,
                                void** module) {
    return initialize_ ? initialize_(text, host, functions, module) : IMO_ERR_UNSUPPORTED;
}

int32_t rovProvider::InitializeEx(const char* text, const ImxCallbackTable* callbacks, void* host,
                                  ImoFunctionTable* functions, void** module) {
    return initializeEx_ ? initializeEx_(text, callbacks, host, functions, module)
                         : IMO_ERR_UNSUPPORTED;
}

int32_t rovProvider::Deinitialize(void* module) {
    return deinitialize_(module);
}

namespace {

platformPointer<imoProvider> providerOfPipeline(const cfgBase& configuration) {
    IPrintPipelinePropertyBag* const properties = configuration.propertyBag();
    VARIANT value;
    if (!properties || FAILED(properties->GetProperty(u"Lumidrax_Provider", &value)))
        return {};
    const bool isObject = value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH;
    IUnknown* const object = isObject ? value.punkVal : nullptr;
    void* provider = nullptr;
    const HRESULT result = object ? object->QueryInterface(imoProvider::id, &provider) : S_OK;
    VariantClear(value);
    if (FAILED(result)) {
        throw cmnException("ProviderLocate",
                           "Failed to query OCM interface from ServiceProvider; hrs: %d", result);
    }
    return platformPointer(static_cast<imoProvider*>(provider));
}

// Users may choose among the driver's files; only the printer's own data may name a path, since the
// module runs with the rights of the print service.
std::u16string moduleOfPrinter(const cfgBase& configuration) {
    platformPrinter* const printer = configuration.printerHandle();
    std::u16string path = cmnPrinterText(printer, configuration.userToken(), u"Ocm");
    if (platformIsPath(path))
        path = cmnPrinterOwnText(printer, u"Ocm");
    if (!path.empty() && !platformIsPath(path))
        path = cmnDriverFileFind(printer, path, cmnFileNameEquals);
    return path.empty() ? cmnDriverFileFind(printer, u"O.DLL", cmnFilePathContains) : path;
}

}  // namespace

platformPointer<imoProvider> ProviderLocate(const cfgBase& configuration) {
    std::u16string path;
    if (const char16_t* given = configuration.creationContext().deviceModule) {
        path = given;
    } else {
        if (auto provider = providerOfPipeline(configuration))
            return provider;
        path = moduleOfPrinter(configuration);
    }
    return path.empty() ? platformPointer<imoProvider>()
                        : platformPointer<imoProvider>(new rovProvider(path));
}
