#include "platform/module.h"

#include <dlfcn.h>

#include "platform/file.h"
#include "platform/path.h"

platformError platformModule::load(std::u16string_view path) {
    free();
    std::string native = platformNativePath(path);
    if (native.empty())
        return ERROR_INVALID_NAME;
    // Without a slash the loader would search its own folders.
    if (native.find('/') == std::string::npos)
        native.insert(0, "./");
    handle_ = dlopen(native.c_str(), RTLD_NOW | RTLD_LOCAL);
    return handle_ ? ERROR_SUCCESS : ERROR_MOD_NOT_FOUND;
}

void platformModule::free() {
    if (handle_)
        dlclose(handle_);
    handle_ = nullptr;
}

void* platformModule::address(const char* name) const {
    return handle_ ? dlsym(handle_, name) : nullptr;
}
