#pragma once

#include <vector>

#include "platform/errors.h"

// A user on whose behalf files are opened and settings read. The pipeline's "UserSecurityToken" is
// a pointer to one, null for "whoever runs the job".
struct platformUser {
    uint32_t userId;
    uint32_t groupId;
};

// Makes the calling thread act on files as the user, without further groups, until destruction. A
// null user changes nothing and succeeds.
//
//     platformImpersonation as(user);
//     if (as.error() != ERROR_SUCCESS) return false;
//     ...
class platformImpersonation {
  public:
    explicit platformImpersonation(const platformUser* user);
    platformImpersonation(const platformImpersonation&) = delete;
    platformImpersonation& operator=(const platformImpersonation&) = delete;
    // Ends the process when the thread cannot get its own identity back: nothing may go on under
    // the wrong one.
    ~platformImpersonation();

    platformError error() const { return error_; }

  private:
    platformError error_ = ERROR_SUCCESS;
    bool active_ = false;
    uint32_t previousUser_ = 0;
    uint32_t previousGroup_ = 0;
    std::vector<uint32_t> groups_;
};
