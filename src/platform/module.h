#pragma once

#include <string>
#include <string_view>

#include "platform/errors.h"

// A library loaded at run time. Unloaded by its destructor.
class platformModule {
  public:
    platformModule() = default;
    platformModule(const platformModule&) = delete;
    platformModule& operator=(const platformModule&) = delete;
    ~platformModule() { free(); }

    // Loads the file of that path: never one that the system's search would find elsewhere.
    platformError load(std::u16string_view path);
    void free();
    // The loader's own words for why the last load or search for an entry failed.
    const std::string& reason() const { return reason_; }
    bool isLoaded() const { return handle_ != nullptr; }

    // The address of an exported entry, null when the module has none of that name.
    template <typename Function>
    Function entry(const char* name) {
        return reinterpret_cast<Function>(address(name));
    }

  private:
    void* address(const char* name);
    void* noted(void* answer);

    void* handle_ = nullptr;
    std::string reason_;
};

// An entry of a library that someone else has loaded, by the loader's own handle; null when there
// is no such entry or no handle.
void* platformLibraryEntry(void* handle, const char* name);
