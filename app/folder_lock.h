// Locks a folder while this object lives, so that programs that start at the same time do something one after
// another.
#pragma once

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

class FolderLock {
public:
    enum Mode { Wait, TryOnce };  // what to do while another program holds the lock

    explicit FolderLock(const std::filesystem::path& folder, Mode mode = Wait)
        : folder_(open(folder.c_str(), O_RDONLY | O_CLOEXEC)), isLocked_(Lock(mode)) {}
    ~FolderLock() { close(folder_); }
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

    bool IsLocked() const { return isLocked_; }

private:
    // Returns false only if another program holds the lock. Where locks don't work at all, the program goes
    // on without one.
    bool Lock(Mode mode) const {
        const int result = flock(folder_, mode == Wait ? LOCK_EX : LOCK_EX | LOCK_NB);
        return result == 0 || errno != EWOULDBLOCK;
    }

    const int folder_;  // a file descriptor
    const bool isLocked_;
};
