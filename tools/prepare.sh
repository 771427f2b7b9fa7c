# Prepares a start of the project's scripts: installs missing packages, and makes sure that the right user builds here.
# Every script that people start reads this file first:  . tools/prepare.sh
#
# If root starts a script, for example with sudo, it starts again as the user who typed sudo, or else as the owner of
# this folder. Otherwise all new files would belong to root, and that user couldn't change them.
#
# In a container, everything may belong to root, so that there is no such user. Then the script goes on as root, and
# only what it builds changes the user:
# - the tests run as "nobody", because players aren't root, and some faults don't show for root (see ./check);
# - the game runs as the owner of its data folder (see app/data_owner.h).

as_nobody=(setpriv --reuid=nobody --regid=nogroup --clear-groups) # put this before a command

# Ends the script if this user can't build in the folder.
check_permissions() {
    local folder=$1 foreign_files
    if [ -w "$folder" ] || [ -e "$folder/build" ]; then
        foreign_files=$(find "$folder/build" -maxdepth 2 ! -user "$(id -u)" ! -type l ! -writable 2>/dev/null || true)
        [ -n "$foreign_files" ] || return 0
    fi
    if [ -w "$folder" ]; then
        echo "Another user has built the game here, and you can't change those files. Ask an administrator for:"
        echo "  chown -hR $(id -un) '$folder/build'"
    else
        echo "You can't write in this folder. Copy it to a folder of your own, and start the game there:"
        echo "  cp -r '$folder' ~"
    fi
    exit 1
}

# Starts the script again as a normal user. Returns if there is none who can write in the folder.
leave_root() {
    local folder=$1 user group home as_user
    shift
    for user in "${SUDO_UID:-0}" "$(stat -c %u "$folder")"; do
        [ "$user" != 0 ] && IFS=: read -r _ _ _ group _ home _ < <(getent passwd "$user") || continue
        as_user=(setpriv --reuid="$user" --regid="$group" --init-groups env HOME="$home")
        "${as_user[@]}" test -w "$folder" 2>/dev/null || continue
        [ ! -e "$folder/build" ] || chown -hR "$user" "$folder/build"
        exec "${as_user[@]}" "$(realpath "$0")" "$@"
    done
}

prepare() {
    local folder
    folder=$(realpath "$(dirname "${BASH_SOURCE[0]}")/..")
    "$folder/tools/install.sh" || exit
    if [ "$(id -u)" = 0 ]; then
        leave_root "$folder" "$@"
    else
        check_permissions "$folder"
    fi
}
prepare "$@"
