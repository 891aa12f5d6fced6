#pragma once

#include "platform/com.h"

// The interfaces between the print pipeline and a filter in it. The host implements all but the
// filter itself. Names, arguments and the order of the operations are the pipeline's.

inline constexpr GUID platformPipelineId(uint8_t number) {
    return {0x6C9A3F10, 0x52D7, 0x4E0B, {0x9A, 0x41, 0xD3, 0x7E, 0x18, 0x66, 0x2C, number}};
}

// Data that the filter reads. Seek origins: 0 begin, 1 current position, 2 end.
class IPrintReadStream : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(1);
    virtual HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) = 0;
    // May bring fewer bytes than asked for, also none; endOfFile is set when no more will come.
    virtual HRESULT ReadBytes(void* buffer, ULONG count, ULONG* read, BOOL* endOfFile) = 0;
};

// Data that the filter writes.
class IPrintWriteStream : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(2);
    virtual HRESULT WriteBytes(const void* buffer, ULONG count, ULONG* written) = 0;
    virtual void Close() = 0;
};

class IPrintWriteStreamFlush : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(3);
    virtual HRESULT FlushData() = 0;
};

class IPrintReadStreamFactory : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(4);
    virtual HRESULT GetStream(IPrintReadStream** stream) = 0;
};

// Hands out the filter's two ends. The objects are IUnknown*, with a reference for the caller.
class IInterFilterCommunicator : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(5);
    virtual HRESULT RequestReader(void** reader) = 0;
    virtual HRESULT RequestWriter(void** writer) = 0;
};

// Values by name, given to the filter at its start: "PrinterHandle" (VT_I8, a platformPrinter*),
// "ProgressReport" (VT_UNKNOWN), "PrintJobId" (VT_I4), "UserSecurityToken" (VT_I8, a
// platformUser*), "PrinterName" (VT_BSTR); optional "MergedDataFilePath", "ResourceDLLPaths"
// (VT_BSTR), "PerUserPrintTicket" (VT_UNKNOWN, an IPrintReadStreamFactory), "QueuePropertyBag"
// (VT_DISPATCH).
class IPrintPipelinePropertyBag : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(6);
    virtual HRESULT AddProperty(const char16_t* name, const VARIANT* value) = 0;
    // The caller clears the value.
    virtual HRESULT GetProperty(const char16_t* name, VARIANT* value) = 0;
    virtual BOOL DeleteProperty(const char16_t* name) = 0;
};

// What the filter tells the pipeline's manager.
class IPrintPipelineManagerControl : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(7);
    virtual HRESULT RequestShutdown(HRESULT reason, IUnknown* errorInformation) = 0;
    virtual HRESULT FilterFinished() = 0;
};

class IPrintPipelineProgressReport : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(8);
    virtual HRESULT ReportProgress(int32_t update) = 0;
};

// ShutdownOperation may come from another thread while StartOperation runs.
//
// The job runs on the thread that calls StartOperation, which needs a stack of at least 512 KB.
// Pages that nest as deeply as any may (1000 elements, 64 visual brushes among them) need 8 MB.
// With less, the limit is lower: a page beyond it fails with "Elements are nested too deeply".
class IPrintPipelineFilter : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(9);
    virtual HRESULT InitializeFilter(IInterFilterCommunicator* communicator,
                                     IPrintPipelinePropertyBag* properties,
                                     IPrintPipelineManagerControl* control) = 0;
    virtual HRESULT ShutdownOperation() = 0;
    virtual HRESULT StartOperation() = 0;
};

// The print queue's own properties, found behind "QueuePropertyBag".
class IPrinterPropertyBag : public IUnknown {
  public:
    static constexpr GUID id = platformPipelineId(10);
    // The text becomes a VT_BSTR that the caller clears.
    virtual HRESULT GetString(const char16_t* name, VARIANT* value) = 0;
};

// What the filter's library exports for the pipeline.
inline constexpr GUID platformFilterClass = platformPipelineId(0);
extern "C" {
using DllGetClassObjectFunction = HRESULT (*)(const GUID& classId, const GUID& interfaceId,
                                              void** object);
}
