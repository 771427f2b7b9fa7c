// What the game does if an administrator (root) starts it.
//
// Where the start scripts can, they already start the game as the player, see tools/prepare.sh. If the game
// still runs as root, it continues as the owner of the data folder. Otherwise the game would leave files in
// that folder which the player can't open.
#pragma once

#include <grp.h>
#include <linux/capability.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <system_error>

// Keeps root's right to read all files, or gives up all special rights. Returns false if the system refuses.
inline bool SetReadPrivilege(bool isKept) {
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct capabilities[_LINUX_CAPABILITY_U32S_3]{};
    if (isKept) capabilities[0].effective = capabilities[0].permitted = 1u << CAP_DAC_READ_SEARCH;
    return syscall(SYS_capset, &header, capabilities) == 0;
}

// If root has started the game, continues as the owner of the data folder, or of the nearest folder above
// that exists, so that new files belong to the player. The process can still read all files, because the
// folder with the game's content may be closed to the player. DropReadPrivilege() ends that.
inline void DropRootToFolderOwner(const std::filesystem::path& data) {
    if (geteuid() != 0) return;
    std::filesystem::path folder = data;
    struct stat info;
    while (stat(folder.c_str(), &info) != 0) folder = folder.parent_path();
    if (info.st_uid == 0) return;

    const passwd* const owner = getpwuid(info.st_uid);  // null for a user id without an account
    const gid_t group = owner ? owner->pw_gid : info.st_gid;
    prctl(PR_SET_KEEPCAPS, 1);  // otherwise setuid() would also remove the privilege to read all files
    const int groupsResult = owner ? initgroups(owner->pw_name, group) : setgroups(0, nullptr);
    if (groupsResult != 0 || setgid(group) != 0 || setuid(info.st_uid) != 0)
        throw std::system_error(errno, std::generic_category(),
                                "can't run as the owner of " + folder.string());
    if (!SetReadPrivilege(true)) SetReadPrivilege(false);
    if (owner) setenv("HOME", owner->pw_dir, 1);
}

inline void DropReadPrivilege() {
    if (geteuid() != 0) SetReadPrivilege(false);
}
