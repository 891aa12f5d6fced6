#pragma once

#include <atomic>
#include <map>
#include <string>
#include <utility>

#include "host/file.h"
#include "platform/pipeline.h"

// The objects that the print pipeline gives a filter.

template <class Object, class... Arguments>
platformPointer<Object> hostMake(Arguments&&... arguments) {
    return platformPointer<Object>(new Object(std::forward<Arguments>(arguments)...));
}

// Reference counting and QueryInterface for a class of one interface. New objects have one
// reference.
template <class Interface>
class hostObject : public Interface {
  public:
    HRESULT QueryInterface(const GUID& id, void** object) override {
        const bool isKnown = id == Interface::id || id == IID_IUnknown;
        *object = isKnown ? static_cast<Interface*>(this) : nullptr;
        if (isKnown)
            AddRef();
        return isKnown ? S_OK : E_NOINTERFACE;
    }
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override {
        const ULONG left = --references_;
        if (left == 0)
            delete this;
        return left;
    }

  protected:
    virtual ~hostObject() = default;

  private:
    std::atomic<ULONG> references_ = 1;
};

class hostReader : public hostObject<IPrintReadStream> {
  public:
    explicit hostReader(hostFile file) : file_(std::move(file)) {}
    int error() const { return error_; }  // the first failure, as a number of errno
    HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) override;
    HRESULT ReadBytes(void* buffer, ULONG count, ULONG* read, BOOL* endOfFile) override;

  private:
    hostFile file_;
    int error_ = 0;
};

// Makes a new reader over the same file each time.
class hostReaderFactory : public hostObject<IPrintReadStreamFactory> {
  public:
    hostReaderFactory(std::string name, const hostStop& stop)
        : name_(std::move(name)), stop_(stop) {}
    HRESULT GetStream(IPrintReadStream** stream) override;

  private:
    const std::string name_;
    const hostStop& stop_;
};

// Writes a file that is made with the first byte; until then an older one stays.
class hostWriter : public hostObject<IPrintWriteStream> {
  public:
    hostWriter(std::string name, const hostStop& stop) : name_(std::move(name)), file_(stop) {}
    HRESULT WriteBytes(const void* buffer, ULONG count, ULONG* written) override;
    void Close() override;
    const std::string& name() const { return name_; }
    int error() const { return error_; }  // the first failure, as a number of errno
    uint64_t written() const { return written_; }

  private:
    const std::string name_;
    hostFile file_;
    int error_ = 0;
    uint64_t written_ = 0;
};

class hostCommunicator : public hostObject<IInterFilterCommunicator> {
  public:
    hostCommunicator(hostReader& reader, hostWriter& writer) : reader_(reader), writer_(writer) {}
    HRESULT RequestReader(void** reader) override;
    HRESULT RequestWriter(void** writer) override;

  private:
    hostReader& reader_;
    hostWriter& writer_;
};

class hostProperties : public hostObject<IPrintPipelinePropertyBag> {
  public:
    ~hostProperties() override;
    HRESULT AddProperty(const char16_t* name, const VARIANT* value) override;
    HRESULT GetProperty(const char16_t* name, VARIANT* value) override;
    BOOL DeleteProperty(const char16_t* name) override;

    void addText(const char16_t* name, std::u16string_view text);
    void addNumber(const char16_t* name, VARTYPE type, uint64_t number);
    void addObject(const char16_t* name, VARTYPE type, IUnknown& object);

  private:
    std::map<std::u16string, VARIANT> values_;
};

class hostProgress : public hostObject<IPrintPipelineProgressReport> {
  public:
    HRESULT ReportProgress(int32_t) override { return S_OK; }
};

class hostControl : public hostObject<IPrintPipelineManagerControl> {
  public:
    HRESULT RequestShutdown(HRESULT reason, IUnknown* errorInformation) override;
    HRESULT FilterFinished() override { return S_OK; }
    HRESULT shutdownReason() const { return shutdownReason_; }  // S_OK without a request

  private:
    std::atomic<HRESULT> shutdownReason_ = S_OK;
};

// The print queue's own texts.
class hostQueueProperties : public hostObject<IPrinterPropertyBag> {
  public:
    explicit hostQueueProperties(std::map<std::u16string, std::u16string> texts)
        : texts_(std::move(texts)) {}
    HRESULT GetString(const char16_t* name, VARIANT* value) override;

  private:
    std::map<std::u16string, std::u16string> texts_;
};
