// Programs that start on the same files at once take turns at what only one of them may do.
#pragma once

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

class FolderLock {
public:
    enum Patience { Waits, Leaves };  // while it is another's

    explicit FolderLock(const std::filesystem::path& folder, Patience patience = Waits)
        : folder_(open(folder.c_str(), O_RDONLY | O_CLOEXEC)),
          isMine_(flock(folder_, patience == Waits ? LOCK_EX : LOCK_EX | LOCK_NB) == 0 ||
                  errno != EWOULDBLOCK) {}
    ~FolderLock() { close(folder_); }
    FolderLock(const FolderLock&) = delete;
    FolderLock& operator=(const FolderLock&) = delete;

    bool IsMine() const { return isMine_; }

private:
    const int folder_;
    const bool isMine_;
};
