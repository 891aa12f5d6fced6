// The kernel checks file access against a thread's own file-system user and group, which can be
// changed without touching the other threads. The library's setgroups() would change them all,
// hence the system call.

#include "platform/user.h"

#include <grp.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdlib>

namespace {

// Both calls answer the previous id, also on failure: asking for an impossible id changes nothing.
uint32_t currentUser() {
    return uint32_t(setfsuid(uid_t(-1)));
}
uint32_t currentGroup() {
    return uint32_t(setfsgid(gid_t(-1)));
}

bool become(uint32_t user, uint32_t group) {
    setfsgid(group);
    setfsuid(user);
    return currentUser() == user && currentGroup() == group;
}

}  // namespace

platformImpersonation::platformImpersonation(const platformUser* user) {
    if (!user)
        return;
    previousUser_ = currentUser();
    previousGroup_ = currentGroup();
    if (user->userId == previousUser_ && user->groupId == previousGroup_)
        return;
    groups_.resize(size_t(getgroups(0, nullptr)));
    if (getgroups(int(groups_.size()), groups_.data()) < 0 ||
        syscall(SYS_setgroups, size_t{0}, nullptr) != 0) {
        error_ = ERROR_ACCESS_DENIED;
        return;
    }
    active_ = true;
    if (!become(user->userId, user->groupId))
        error_ = ERROR_ACCESS_DENIED;
}

platformImpersonation::~platformImpersonation() {
    if (!active_)
        return;
    const bool isBack = become(previousUser_, previousGroup_) &&
                        syscall(SYS_setgroups, groups_.size(), groups_.data()) == 0;
    if (!isBack)
        abort();
}
