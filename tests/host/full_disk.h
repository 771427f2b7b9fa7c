// While an object of this class exists, no file can grow, as if the disk were full.
#pragma once

#include <sys/resource.h>

#include <csignal>

struct FullDisk {
    FullDisk() {
        getrlimit(RLIMIT_FSIZE, &oldLimit);
        const rlimit noSpace{.rlim_cur = 0, .rlim_max = oldLimit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &noSpace);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &oldLimit);
        std::signal(SIGXFSZ, oldHandler);
    }
    rlimit oldLimit{};
    void (*oldHandler)(int) = std::signal(SIGXFSZ, SIG_IGN);
};
