#pragma once

#include <string_view>

#include "device/provider.h"
#include "platform/com.h"
#include "platform/module.h"

class cfgBase;

// A device module in a library file.
class rovProvider final : public imoProvider {
  public:
    // Throws when the file can't be loaded or lacks an entry.
    explicit rovProvider(std::u16string_view path);

    ULONG Release() override;
    int32_t Initialize(const char* text, void* host, ImoFunctionTable* functions,
                       void** module) override;
    int32_t InitializeEx(const char* text, const ImxCallbackTable* callbacks, void* host,
                         ImoFunctionTable* functions, void** module) override;
    int32_t Deinitialize(void* module) override;

  private:
    platformModule library_;  // loaded as long as the provider lives
    ImoDeinitializeFunction deinitialize_ = nullptr;
    ImoInitializeFunction initialize_ = nullptr;
    ImoInitializeExFunction initializeEx_ = nullptr;
};

// The device module of the job: the one that the configuration was made with, the pipeline's, or
// the one that the printer's data or its driver's files name. Empty when the printer has none;
// throws when there is one that can't be used.
platformPointer<imoProvider> ProviderLocate(const cfgBase& configuration);
