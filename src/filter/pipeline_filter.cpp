#include "filter/pipeline_filter.h"

#include <algorithm>

#include "filter/job.h"
#include "filter/job_log.h"
#include "filter/pipeline_streams.h"
#include "filter/printer_choice.h"
#include "foundation/attempt.h"
#include "foundation/file_streams.h"
#include "foundation/trace_log.h"
#include "platform/printer.h"
#include "platform/system.h"

std::atomic<uint32_t> xpsFilter::live_ = 0;

namespace {

constexpr uint32_t kZipSignature = 0x04034B50;

// A property of the pipeline, cleared at the end of the block.
class Property {
    VARIANT value_;  // before the result of reading it

  public:
    Property(IPrintPipelinePropertyBag& properties, const char16_t* name)
        : result(properties.GetProperty(name, &value_)) {}
    ~Property() { VariantClear(value_); }
    Property(const Property&) = delete;
    Property& operator=(const Property&) = delete;

    const HRESULT result;

    // Each is 0, null or empty for a value of another type.
    uint64_t number() const {
        switch (value_.vt) {
            case VT_I4:
            case VT_UI4:
                return value_.ulVal;
            case VT_I8:
            case VT_UI8:
                return value_.ullVal;
            default:
                return 0;
        }
    }
    std::u16string text() const {
        return value_.vt == VT_BSTR && value_.bstrVal ? value_.bstrVal : u"";
    }
    IUnknown* object() const {
        return value_.vt == VT_UNKNOWN || value_.vt == VT_DISPATCH ? value_.punkVal : nullptr;
    }
};

// Runs a method of the filter: nothing is thrown into the pipeline.
template <class Method>
HRESULT guarded(Method&& method) {
    try {
        return method();
    } catch (const std::exception&) {
        return E_FAIL;
    }
}

// A trace log that isn't the thread's current one yet.
ImxLog* createTrace() {
    const rovTraceScope current(ImxLogCurrent());
    return ImxLogCreate("C:\\Temp", "xpsVell.txt");
}

bool startsAsZip(cmnStream& input) {
    uint8_t head[4];
    uint32_t got = 0;
    return input.peek(head, sizeof head, &got) && got == sizeof head &&
           (head[0] | head[1] << 8 | head[2] << 16 | uint32_t{head[3]} << 24) == kZipSignature;
}

}  // namespace

std::u16string xpsCapturePath(std::u16string_view value, uint32_t processId, uint32_t jobId) {
    const auto conversions = std::count(value.begin(), value.end(), u'%');
    if (conversions > 2)
        return {};
    cmnString path;
    for (int number = 0; !value.empty(); ++number) {
        const size_t at = std::min(value.find(u'%'), value.size());
        path.append(value.substr(0, at));
        value.remove_prefix(at);
        if (value.empty())
            break;
        if (value.size() < 2 || std::u16string_view(u"diu").find(value[1]) == value.npos)
            return {};
        path.appendUnsigned(conversions == 2 && number == 0 ? processId : jobId);
        value.remove_prefix(2);
    }
    return path.length() < 260 ? std::u16string(path.view()) : std::u16string();
}

xpsFilter::xpsFilter() : trace_(createTrace()) {
    ++live_;
}

xpsFilter::~xpsFilter() {
    userTicket_.reset();
    ImxLogDestroy(trace_);
    --live_;
}

HRESULT xpsFilter::QueryInterface(const GUID& id, void** object) {
    if (!object)
        return E_POINTER;
    const bool isKnown = id == IPrintPipelineFilter::id || id == IID_IUnknown;
    *object = isKnown ? static_cast<IPrintPipelineFilter*>(this) : nullptr;
    if (isKnown)
        AddRef();
    return isKnown ? S_OK : E_NOINTERFACE;
}

ULONG xpsFilter::Release() {
    const ULONG left = --references_;
    if (left == 0)
        delete this;
    return left;
}

// -------------------------------------------------------------------------------- initialization

HRESULT xpsFilter::InitializeFilter(IInterFilterCommunicator* communicator,
                                    IPrintPipelinePropertyBag* properties,
                                    IPrintPipelineManagerControl* control) {
    const rovTraceScope trace(trace_);
    if (!communicator || !properties || !control)
        return E_POINTER;
    return guarded([&] {
        HRESULT result = readProperties(*properties);
        if (SUCCEEDED(result))
            result = connect(*communicator);
        if (FAILED(result))
            return result;
        properties_ = platformPointer<IPrintPipelinePropertyBag>::share(properties);
        control_ = platformPointer<IPrintPipelineManagerControl>::share(control);
        readUserTicket(*properties);
        return S_OK;
    });
}

HRESULT xpsFilter::readProperties(IPrintPipelinePropertyBag& properties) {
    const Property printer(properties, u"PrinterHandle"), progress(properties, u"ProgressReport"),
        job(properties, u"PrintJobId"), user(properties, u"UserSecurityToken"),
        name(properties, u"PrinterName");
    for (const Property* required : {&printer, &progress, &job, &user, &name})
        if (FAILED(required->result))
            return required->result;
    printer_ = reinterpret_cast<platformPrinter*>(printer.number());
    user_ = reinterpret_cast<const platformUser*>(user.number());
    jobId_ = static_cast<uint32_t>(job.number());
    printerName_ = name.text();
    report_ = platformPointer<IPrintPipelineProgressReport>::query(progress.object());
    mergedDataFile_ = Property(properties, u"MergedDataFilePath").text();
    resourceFiles_ = Property(properties, u"ResourceDLLPaths").text();
    return S_OK;
}

HRESULT xpsFilter::connect(IInterFilterCommunicator& communicator) {
    void* object = nullptr;
    HRESULT result = communicator.RequestReader(&object);
    if (FAILED(result))
        return result;
    const platformPointer<IUnknown> reader(static_cast<IUnknown*>(object));
    reader_ = platformPointer<IPrintReadStream>::query(reader.get());
    if (!reader_)
        return E_NOINTERFACE;
    result = communicator.RequestWriter(&object);
    if (FAILED(result))
        return result;
    const platformPointer<IUnknown> writer(static_cast<IUnknown*>(object));
    writer_ = platformPointer<IPrintWriteStream>::query(writer.get());
    flusher_ = platformPointer<IPrintWriteStreamFlush>::query(writer.get());
    return writer_ ? S_OK : E_NOINTERFACE;
}

void xpsFilter::readUserTicket(IPrintPipelinePropertyBag& properties) {
    const Property value(properties, u"PerUserPrintTicket");
    const auto factory = platformPointer<IPrintReadStreamFactory>::query(value.object());
    IPrintReadStream* stream = nullptr;
    if (!factory || factory->GetStream(&stream) != S_OK || !stream)
        return;
    const platformPointer<IPrintReadStream> reader(stream);
    const auto adapter = cmnMake<xpsFilterReadStream>(*reader.get(), progress_);
    userTicket_ = cmnMake<cmnStreamBuffered>(adapter.get(), cmnRead, 512);
}

cfgCreationBlock_t xpsFilter::creationBlock() const {
    cfgCreationBlock_t block;
    block.printerName = printerName_.c_str();
    block.printer = printer_;
    block.user = user_;
    block.resourceFiles = resourceFiles_.empty() ? nullptr : resourceFiles_.c_str();
    block.userTicket = userTicket_.get();
    block.properties = properties_.get();
    return block;
}

// --------------------------------------------------------------------------------------- the job

HRESULT xpsFilter::StartOperation() {
    const rovTraceScope trace(trace_);
    if (!reader_ || !writer_)
        return E_FAIL;  // not initialized
    done_.reset();
    const HRESULT result = guarded([this] { return run(); });
    // The reader and the writer stay in the pipeline's hands.
    done_.set();
    if (FAILED(result))
        control_->RequestShutdown(result, nullptr);
    control_->FilterFinished();
    return result;
}

HRESULT xpsFilter::run() {
    bool good = false;
    const auto source = cmnMake<xpsFilterReadStream>(*reader_.get(), progress_);
    const auto target = cmnMake<xpsFilterWriteStream>(*writer_.get(), flusher_.get());
    // Events of the time before and after the job itself.
    rovJobLog log(printer_, trace_);
    log.endWith(progress_);
    try {
        const std::unique_ptr<cfgBase> configuration = cfgChoose(creationBlock(), mergedDataFile_);
        openDebugCapture(*source);
        const auto input =
            cmnMake<cmnStreamBuffered>(source.get(), cmnRead, configuration->inputBufferSize());
        if (startsAsZip(*input)) {
            good = print(*input, *target, *configuration);
        } else if (configuration->nonXpsPassthroughEnabled()) {
            good =
                target->copyAll(input.get(), configuration->outputBufferSize()) && target->flush();
            if (!good)
                log.addEvent(cmnAboutContent, cmnNotTransferred, cmnRecord,
                             "xpsFilter::StartOperation",
                             "Failed to pass the data through; err: %u", target->error());
        } else {
            log.addEvent(cmnAboutContent, cmnInvalid, cmnRecord, "xpsFilter::StartOperation",
                         "The data is no XPS document");
        }
    } catch (const std::exception& failure) {
        cmnReport("XpsProcess", failure, cmnAboutJob);
    }
    if (progress_.cancelled() && printer_)
        printer_->jobCancelled();
    return good || progress_.cancelled() ? S_OK : E_FAIL;
}

// True only when all printer data has reached the pipeline.
bool xpsFilter::print(cmnStream& input, cmnStream& output, cfgBase& configuration) {
    const auto buffered =
        cmnMake<cmnStreamBuffered>(&output, cmnWrite, configuration.outputBufferSize());
    const bool processed =
        XpsProcess(&input, buffered.get(), jobId_, &configuration, trace_, &progress_);
    const bool flushed = buffered->flush();
    if (processed && !flushed) {
        cmnErrorLog::Add(cmnAboutContent, cmnNotTransferred, cmnRecord, "xpsFilter::StartOperation",
                         "Failed to write the printer data; err: %u", buffered->error());
    }
    return processed && flushed;
}

// Copies the job's data to the file that the printer's data names. A job goes on without. Throws
// when the data can't be read again.
void xpsFilter::openDebugCapture(xpsFilterReadStream& input) {
    const std::u16string path =
        xpsCapturePath(cmnPrinterOwnText(printer_, u"DebugCapture"), platformProcessId(), jobId_);
    if (path.empty() || input.seek(0, cmnFromBegin) != 0)
        return;  // what can't be positioned is read once only
    try {
        cmnFileStream file(path, cmnWrite, cmnCreateAlways, user_);
        file.copyAll(&input);
        file.close();
    } catch (const std::exception&) {
    }
    if (input.seek(0, cmnFromBegin) != 0) {
        throw cmnException("xpsFilter::openDebugCapture",
                           "Failed to read the data a second time; err: %u", input.error());
    }
}

HRESULT xpsFilter::ShutdownOperation() {
    const rovTraceScope trace(trace_);
    constexpr uint32_t patience = 10000;
    progress_.cancel();
    done_.wait(patience);
    return S_OK;
}
