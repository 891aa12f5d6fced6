/*
 * Translates between errno and the fixed error numbers with one table, searched from the top in
 * both directions. Several errno values share a number, so the way there and back may end at
 * another errno.
 */
#include "platform/errors.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>

namespace {

// The first row of a number has the words for it.
constexpr struct {
    int systemError;
    platformError error;
} kErrors[] = {
    {0, ERROR_SUCCESS},
    {ENOENT, ERROR_FILE_NOT_FOUND},
    {ENOTDIR, ERROR_PATH_NOT_FOUND},
    {EMFILE, ERROR_TOO_MANY_OPEN_FILES},
    {ENFILE, ERROR_TOO_MANY_OPEN_FILES},
    {EACCES, ERROR_ACCESS_DENIED},
    {EPERM, ERROR_ACCESS_DENIED},
    {EROFS, ERROR_WRITE_PROTECT},
    {EISDIR, ERROR_ACCESS_DENIED},
    {ELOOP, ERROR_ACCESS_DENIED},
    {EBADF, ERROR_INVALID_HANDLE},
    {ENOMEM, ERROR_NOT_ENOUGH_MEMORY},
    {EEXIST, ERROR_FILE_EXISTS},
    {EINVAL, ERROR_INVALID_PARAMETER},
    {ENOSPC, ERROR_DISK_FULL},
    {EDQUOT, ERROR_DISK_FULL},
    {EFBIG, ERROR_FILE_TOO_LARGE},
    {ENAMETOOLONG, ERROR_INVALID_NAME},
    {EIO, ERROR_GEN_FAILURE},
};

}  // namespace

platformError platformErrorOf(int systemError) {
    const auto* const row =
        std::find_if(std::begin(kErrors), std::end(kErrors),
                     [=](const auto& r) { return r.systemError == systemError; });
    // Without a row even an unknown errno stays a failure and can't pass for success.
    return row == std::end(kErrors) ? ERROR_GEN_FAILURE : row->error;
}

const char* platformReason(platformError error) {
    // The order of rows matters here: ERROR_ACCESS_DENIED finds EACCES first, so EPERM, EISDIR and
    // ELOOP are also reported in the words for EACCES.
    const auto* const row = std::find_if(std::begin(kErrors), std::end(kErrors),
                                         [=](const auto& r) { return r.error == error; });
    // Numbers without a row, such as ERROR_MORE_DATA, get the words for EIO. The text belongs to
    // the C library, and a later strerror() may overwrite it.
    return std::strerror(row == std::end(kErrors) ? EIO : row->systemError);
}
