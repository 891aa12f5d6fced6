#pragma once

#include <cstdint>

// Turns characters into the codes of an older character set, named by its Windows number: 932, 936,
// 949, 950, 10000 (Macintosh) or 20949.
class platformCodePage {
  public:
    explicit platformCodePage(uint32_t number);
    ~platformCodePage();
    platformCodePage(const platformCodePage&) = delete;
    platformCodePage& operator=(const platformCodePage&) = delete;

    bool isKnown() const { return converter_ != nullptr; }
    // A two-byte code as lead byte * 256 + trail byte; 0 for characters outside the set.
    uint32_t encode(char16_t c);

  private:
    void* converter_ = nullptr;
};
