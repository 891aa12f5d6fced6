/*
 * Reads a file that may be closed between calls, so that many sources get by with few descriptors.
 * The constructor opens the file once to prove that it can be had, then closes it. Later getSize,
 * read and seek go through ready(), which activates the file again and moves it to the end of the
 * shared list. When eight are open, a ninth makes the one at the front close.
 */
#include "xps/marks/source_file.h"

#include <algorithm>
#include <new>

#include "foundation/failure.h"

namespace {

struct TooManyFiles : std::bad_alloc {
    const char* what() const noexcept override { return "Too many open files"; }
};

// Throws when a file was not opened for want of memory or descriptors.
void passOn(platformError error) {
    if (error == ERROR_TOO_MANY_OPEN_FILES)
        throw TooManyFiles();
    if (error == ERROR_NOT_ENOUGH_MEMORY)
        throw std::bad_alloc();
}

}  // namespace

xpsSourceFile::xpsSourceFile(std::u16string_view path, const platformUser* user, uint64_t readable,
                             std::shared_ptr<Open> open)
    : readable_(readable), open_(std::move(open)) {
    if (!cmnFileStream::open(path, cmnRead, cmnOpenExisting, 0, user)) {
        passOn(systemError_);
        throw cmnException("cmnFileStream::cmnFileStream", "Open failed; nm: %ls", path);
    }
    cmnFileStream::deactivate();
}

// Another source calls deactivate through this pointer when it reaches the front, so it must leave
// the shared list.
xpsSourceFile::~xpsSourceFile() {
    std::erase(*open_, this);
}

bool xpsSourceFile::ready() {
    constexpr size_t most = 8;
    const auto found = std::find(open_->begin(), open_->end(), this);
    if (found != open_->end()) {
        std::rotate(found, found + 1, open_->end());
        return true;
    }
    if (open_->size() == most) {
        open_->front()->cmnFileStream::deactivate();
        open_->erase(open_->begin());
    }
    // Listed before it is activated: should push_back throw, no file is left open that the list
    // doesn't know of.
    open_->push_back(this);
    if (cmnFileStream::activate())
        return true;
    // Taken out first, as passOn may throw and the list must hold only files that are open.
    open_->pop_back();
    passOn(systemError_);
    return false;
}

bool xpsSourceFile::getSize(uint64_t* size) {
    return ready() && cmnFileStream::getSize(size);
}

bool xpsSourceFile::read(void* buffer, uint32_t n, uint32_t* got) {
    *got = 0;
    if (position_ >= readable_)
        return fail(cmnErrorRange);
    return ready() && cmnFileStream::read(buffer, n, got);
}

int64_t xpsSourceFile::seek(int64_t offset, uint32_t origin) {
    return ready() ? cmnFileStream::seek(offset, origin) : -1;
}
