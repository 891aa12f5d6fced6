#pragma once

#include <atomic>

#include "device/imo.h"
#include "platform/com.h"

// Starts and ends a device module. The system makes one over a module's file; the host may also
// hand one in through the pipeline property "Lumidrax_Provider". It is a table of C++ functions:
// both sides must be built from this header by compilers that agree on the layout.
class imoProvider : public IUnknown {
  public:
    static constexpr GUID id = {
        0x6C9A3F10, 0x52D7, 0x4E0B, {0x9A, 0x41, 0xD3, 0x7E, 0x18, 0x66, 0x2C, 0x40}};

    imoProvider() = default;
    imoProvider(const imoProvider&) = delete;
    imoProvider& operator=(const imoProvider&) = delete;

    HRESULT QueryInterface(const GUID&, void** object) override {
        *object = nullptr;
        return E_NOINTERFACE;
    }
    ULONG AddRef() override { return ++references_; }
    // Only counts; whoever makes providers on the heap deletes them here at 0.
    ULONG Release() override { return --references_; }
    virtual ~imoProvider() = default;

    // These answer IMO_ERR_*; IMO_ERR_UNSUPPORTED when the module has no such entry.
    virtual int32_t Initialize(const char* /*text*/, void* /*host*/,
                               ImoFunctionTable* /*functions*/, void** /*module*/) {
        return IMO_ERR_UNSUPPORTED;
    }
    virtual int32_t InitializeEx(const char* /*text*/, const ImxCallbackTable* /*callbacks*/,
                                 void* /*host*/, ImoFunctionTable* /*functions*/,
                                 void** /*module*/) {
        return IMO_ERR_UNSUPPORTED;
    }
    virtual int32_t Deinitialize(void* /*module*/) { return IMO_ERR_UNSUPPORTED; }

  protected:
    std::atomic<uint32_t> references_ = 1;
};
