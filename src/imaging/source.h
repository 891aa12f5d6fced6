#pragma once

#include <cstdint>
#include <span>

#include "device/imo.h"
#include "platform/file.h"

// The data that an ImxSource names. Valid as long as this object and, for memory, the caller's.
class imxSourceData {
  public:
    // IMX_ERR_* or, for a file that can't be read, the number of the system's error. Data in memory
    // is as long as the source says; IMX_SOURCE_NONE has none.
    int32_t open(const ImxSource& source);
    std::span<const uint8_t> bytes() const { return bytes_; }

  private:
    std::span<const uint8_t> bytes_;
    platformFileContent file_;
};
