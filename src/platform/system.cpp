#include "platform/system.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

namespace {

// The number in a control file; "max" and missing files are no limit.
uint64_t limitIn(const std::string& path) {
    uint64_t bytes = 0;
    return std::ifstream(path) >> bytes ? bytes : UINT64_MAX;
}

// The smallest memory limit of this process's control groups, those of the groups around them
// included.
uint64_t containerLimit() {
    const std::string root = "/sys/fs/cgroup";
    uint64_t limit = limitIn(root + "/memory/memory.limit_in_bytes");
    std::ifstream groups("/proc/self/cgroup");
    for (std::string line; std::getline(groups, line);) {
        if (!line.starts_with("0::"))
            continue;
        std::string group = line.substr(3);
        while (!group.empty()) {
            limit = std::min(limit, limitIn(root + group + "/memory.max"));
            group.resize(group.rfind('/') == std::string::npos ? 0 : group.rfind('/'));
        }
        limit = std::min(limit, limitIn(root + "/memory.max"));
    }
    return limit;
}

}  // namespace

uint64_t platformMemorySize() {
    const long pages = sysconf(_SC_PHYS_PAGES);
    const long pageSize = sysconf(_SC_PAGESIZE);
    if (pages <= 0 || pageSize <= 0)
        return 0;
    return std::min(uint64_t(pages) * uint64_t(pageSize), containerLimit());
}

uint32_t platformProcessorCount() {
    cpu_set_t processors;
    if (sched_getaffinity(0, sizeof processors, &processors) == 0)
        return uint32_t(std::max(CPU_COUNT(&processors), 1));
    return uint32_t(std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L));
}

uint32_t platformProcessId() {
    return uint32_t(getpid());
}
