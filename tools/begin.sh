# Read by what people start, before it goes anywhere else:  . tools/begin.sh
begin() {
    local folder closed player group home as
    folder=$(realpath "$(dirname "${BASH_SOURCE[0]}")/..")
    "$folder/tools/install.sh" || exit
    if [ "$(id -u)" != 0 ]; then
        if [ -w "$folder" ] || [ -e "$folder/build" ]; then
            closed=$(find "$folder/build" -maxdepth 2 ! -user "$(id -u)" ! -type l ! -writable 2>/dev/null || true)
            [ -n "$closed" ] || return 0
        fi
        if [ -w "$folder" ]; then
            echo "Somebody else has built the game here. An administrator can make that yours:"
            echo "  chown -hR $(id -un) '$folder/build'"
        else
            echo "Only whom this folder belongs to can build the game in it. Copy it to a place of yours, and start there:"
            echo "  cp -r '$folder' ~"
        fi
        exit 1
    fi
    # An administrator begins anew as the one who typed `sudo`, or as whom the folder belongs to, if that one may
    # write in it: else what is built and kept would be closed to him.
    for player in "${SUDO_UID:-0}" "$(stat -c %u "$folder")"; do
        [ "$player" != 0 ] && IFS=: read -r _ _ _ group _ home _ < <(getent passwd "$player") || continue
        as=(setpriv --reuid="$player" --regid="$group" --init-groups env HOME="$home")
        "${as[@]}" test -w "$folder" 2>/dev/null || continue
        [ ! -e "$folder/build" ] || chown -hR "$player" "$folder/build"
        exec "${as[@]}" "$(realpath "$0")" "$@"
    done
}
begin "$@"
