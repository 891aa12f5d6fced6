#include "platform/module.h"

#include <dlfcn.h>

#include "platform/file.h"
#include "platform/path.h"

platformError platformModule::load(std::u16string_view path) {
    free();
    reason_.clear();
    std::string native = platformNativePath(path);
    if (native.empty())
        return ERROR_INVALID_NAME;
    // Without a slash the loader would search its own folders.
    if (native.find('/') == std::string::npos)
        native.insert(0, "./");
    handle_ = noted(dlopen(native.c_str(), RTLD_NOW | RTLD_LOCAL));
    return handle_ ? ERROR_SUCCESS : ERROR_MOD_NOT_FOUND;
}

void platformModule::free() {
    if (handle_)
        dlclose(handle_);
    handle_ = nullptr;
}

void* platformModule::address(const char* name) {
    return handle_ ? noted(dlsym(handle_, name)) : nullptr;
}

// Keeps the reason of a null answer of the loader.
void* platformModule::noted(void* answer) {
    if (const char* const text = answer ? nullptr : dlerror())
        reason_ = text;
    return answer;
}

void* platformLibraryEntry(void* handle, const char* name) {
    return handle ? dlsym(handle, name) : nullptr;
}
