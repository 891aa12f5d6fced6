#pragma once

#include <atomic>
#include <string>

#include "config/config.h"
#include "foundation/progress.h"
#include "foundation/ref.h"
#include "foundation/stream.h"
#include "platform/pipeline.h"
#include "platform/thread.h"

class xpsFilterReadStream;
struct ImxLog;

// The filter that the print pipeline drives: one object for one job. It prints XPS documents and
// passes everything else through, when the printer's configuration allows it. What goes wrong is
// told to the printer's host.
class xpsFilter final : public IPrintPipelineFilter {
  public:
    xpsFilter();

    HRESULT QueryInterface(const GUID& id, void** object) override;
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override;
    HRESULT InitializeFilter(IInterFilterCommunicator* communicator,
                             IPrintPipelinePropertyBag* properties,
                             IPrintPipelineManagerControl* control) override;
    HRESULT StartOperation() override;
    HRESULT ShutdownOperation() override;

    static uint32_t liveCount() { return live_; }

  private:
    ~xpsFilter();
    HRESULT connect(IInterFilterCommunicator& communicator);
    HRESULT readProperties(IPrintPipelinePropertyBag& properties);
    void readUserTicket(IPrintPipelinePropertyBag& properties);
    cfgCreationBlock_t creationBlock() const;

    HRESULT run();
    bool print(cmnStream& input, cmnStream& output, cfgBase& configuration);
    void openDebugCapture(xpsFilterReadStream& input);

    static std::atomic<uint32_t> live_;

    std::atomic<ULONG> references_ = 1;
    ImxLog* const trace_;
    cmnProgressPipeline progress_;
    platformEvent done_{true, true};  // not signalled while a job runs

    platformPointer<IPrintReadStream> reader_;
    platformPointer<IPrintWriteStream> writer_;
    platformPointer<IPrintWriteStreamFlush> flusher_;  // may be none
    platformPointer<IPrintPipelineManagerControl> control_;
    platformPointer<IPrintPipelinePropertyBag> properties_;
    platformPointer<IPrintPipelineProgressReport> report_;  // nothing is reported yet
    cmnRef<cmnStream> userTicket_;                          // may be none

    platformPrinter* printer_ = nullptr;
    const platformUser* user_ = nullptr;
    uint32_t jobId_ = 0;
    std::u16string printerName_;
    std::u16string mergedDataFile_;
    std::u16string resourceFiles_;
};

// The path of the file that gets a copy of the job's data. The value may hold up to two plain
// integer conversions ("%d", "%u", "%i"), for the process and the job; a single one is for the job.
// Empty when it holds anything else.
std::u16string xpsCapturePath(std::u16string_view value, uint32_t processId, uint32_t jobId);
