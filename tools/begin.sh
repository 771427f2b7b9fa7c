# Read by what people start:  . tools/begin.sh
# Under `sudo` it begins anew as the one who typed that: else what is built and kept would be closed to him.
if [ "$(id -u)" = 0 ] && [ "${SUDO_UID:-0}" != 0 ]; then
    exec sudo -E -H -u "#$SUDO_UID" "$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)/${0##*/}" "$@"
fi
"$(dirname "${BASH_SOURCE[0]}")/install.sh"
