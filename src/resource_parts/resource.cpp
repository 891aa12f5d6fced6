/*
 * Lets a part take its data either from a stream handed in by its maker or from the package.
 * Without a stream each call goes on to opcPartManaged; with one, size, reading and writing all
 * work on that stream, and writing goes through openStream like any other reader.
 */
#include "resource_parts/resource.h"

#include "foundation/file_streams.h"
#include "package/package.h"

opcPartManagedShell::opcPartManagedShell(const char16_t* name, uint32_t kind, opcPackage* package,
                                         cmnStream* data)
    : opcPartManaged(name, kind, package), data_(cmnRef<cmnStream>::share(data)) {}

opcPartManagedShell::~opcPartManagedShell() = default;

// A failed loadNow leaves the flag unset, so the next call tries again.
bool opcPartManagedShell::load() {
    if (!has(opcPartLoaded))
        set(opcPartLoaded, loadNow());
    return has(opcPartLoaded);
}

bool opcPartManagedShell::querySize(uint64_t& size) {
    if (!data_)
        return opcPartManaged::querySize(size);
    return data_->getSize(&size);
}

cmnRef<cmnStream> opcPartManagedShell::openStream(uint32_t mode) {
    if (!data_)
        return opcPartManaged::openStream(mode);
    // The shadow moves its own position over the shared data. The seek puts it at the start, and
    // when that fails the caller gets null.
    const auto shadow = cmnMake<cmnStreamShadow>(data_.get());
    return shadow->seek(0, cmnFromBegin) == 0 ? shadow : nullptr;
}

bool opcPartManagedShell::write(opcPackage& output) {
    if (!data_)
        return opcPartManaged::write(output);
    // Nothing left to do counts as success.
    if (has(opcPartWritten | opcPartUnwritable))
        return true;
    const cmnRef<cmnStream> source = openStream(opcOpenRead | opcOpenForward);
    // Without a source no member is created in the output.
    const cmnRef<cmnStream> target =
        source ? output.archive.partCreate(name(), false, has(opcPartCompress)) : nullptr;
    if (!target)
        return false;
    if (!target->copyAll(source.get())) {
        // The written flag is set after a good close, so a failed part can be tried again.
        target->abort();
        return false;
    }
    if (!target->close())
        return false;
    set(opcPartWritten);
    return true;
}
