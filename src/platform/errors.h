#pragma once

#include <cstdint>

// Results of the operating system's side: 0 is success, every other value a failure. The numbers
// appear in messages and are compared by callers, so they are fixed.
using platformError = uint32_t;

inline constexpr platformError ERROR_SUCCESS = 0;
inline constexpr platformError ERROR_FILE_NOT_FOUND = 2;
inline constexpr platformError ERROR_PATH_NOT_FOUND = 3;
inline constexpr platformError ERROR_TOO_MANY_OPEN_FILES = 4;
inline constexpr platformError ERROR_ACCESS_DENIED = 5;
inline constexpr platformError ERROR_INVALID_HANDLE = 6;
inline constexpr platformError ERROR_NOT_ENOUGH_MEMORY = 8;
inline constexpr platformError ERROR_WRITE_PROTECT = 19;
inline constexpr platformError ERROR_GEN_FAILURE = 31;
inline constexpr platformError ERROR_FILE_EXISTS = 80;
inline constexpr platformError ERROR_INVALID_PARAMETER = 87;
inline constexpr platformError ERROR_DISK_FULL = 112;
inline constexpr platformError ERROR_INVALID_NAME = 123;
inline constexpr platformError ERROR_MOD_NOT_FOUND = 126;
inline constexpr platformError ERROR_PROC_NOT_FOUND = 127;
inline constexpr platformError ERROR_NEGATIVE_SEEK = 131;
inline constexpr platformError ERROR_FILE_TOO_LARGE = 223;
inline constexpr platformError ERROR_MORE_DATA = 234;
inline constexpr platformError ERROR_RESOURCE_NAME_NOT_FOUND = 1814;

// The number above that stands for a value of errno; ERROR_GEN_FAILURE for those without one.
platformError platformErrorOf(int systemError);
// The same in the system's words.
const char* platformReason(platformError error);
