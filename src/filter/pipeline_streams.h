#pragma once

#include "foundation/progress.h"
#include "foundation/stream.h"
#include "platform/pipeline.h"

// The pipeline's two ends as streams of the system.

// Reads the job. Positions can be chosen freely, but the end is only known once it was reached. A
// cancelled job reads nothing more.
class xpsFilterReadStream final : public cmnStream {
  public:
    xpsFilterReadStream(IPrintReadStream& reader, cmnProgress& progress);

    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;

  private:
    bool stopped();
    bool skipTo(int64_t target);

    platformPointer<IPrintReadStream> reader_;
    cmnProgress& progress_;
    uint64_t furthest_ = 0;  // position read so far; the size, once the end was reached
};

// Writes printer data. The pipeline's writer is closed with the stream.
class xpsFilterWriteStream final : public cmnStream {
  public:
    // The flush interface may be null.
    xpsFilterWriteStream(IPrintWriteStream& writer, IPrintWriteStreamFlush* flusher);
    ~xpsFilterWriteStream() override { writer_->Close(); }

    bool peek(void* buffer, uint32_t n, uint32_t* got) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;
    bool write(const void* buffer, uint32_t n, uint32_t* put) override;
    bool flush() override;

  private:
    platformPointer<IPrintWriteStream> writer_;
    platformPointer<IPrintWriteStreamFlush> flusher_;
};
