#pragma once

#include <memory>
#include <vector>

#include "foundation/file_streams.h"

// A file that tickets name, to be read as long as the job runs. A job may name more files than a
// process may have open: those that were read last are, the others open again when they are read.
class xpsSourceFile final : public cmnFileStream {
  public:
    using Open = std::vector<xpsSourceFile*>;  // the one read last stands at the end

    // Of a longer file only the beginning can be read. The files of a job share `open`. Throws when
    // the file can't be opened: a std::bad_alloc when that is for want of memory or descriptors.
    xpsSourceFile(std::u16string_view path, const platformUser* user, uint64_t readable,
                  std::shared_ptr<Open> open);
    ~xpsSourceFile() override;

    bool activate() override { return true; }
    bool deactivate() override { return true; }
    bool getSize(uint64_t* size) override;
    bool read(void* buffer, uint32_t n, uint32_t* got) override;
    int64_t seek(int64_t offset, uint32_t origin) override;

  private:
    bool ready();

    const uint64_t readable_;
    const std::shared_ptr<Open> open_;
};
