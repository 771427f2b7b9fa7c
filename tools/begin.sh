# Read by what people start, before it goes anywhere else:  . tools/begin.sh
# Under `sudo` it begins anew as the one who typed that, if the program's folder is his to write in: else what is
# built and kept would be closed to him.
if [ "$(id -u)" = 0 ] && [ "${SUDO_UID:-0}" != 0 ] &&
    sudo -u "#$SUDO_UID" test -w "$(realpath "$(dirname "${BASH_SOURCE[0]}")/..")" 2>/dev/null; then
    exec sudo -E -H -u "#$SUDO_UID" "$(realpath "$0")" "$@"
fi
"$(dirname "${BASH_SOURCE[0]}")/install.sh"
