#!/bin/bash
# Installs the Debian packages of a list that are missing on this machine:  tools/install.sh [LIST]
#
# The list is tools/packages.txt by default. Each of its lines has a package, and what it is for. If a package has another
# name in some Debian releases, both are there: NAME|NAME.
set -e
list=${1:-$(dirname "$0")/packages.txt}
if ! command -v dpkg-query >/dev/null || ! command -v apt-get >/dev/null; then
    echo "The game can only install its packages on Debian. On other systems, install what is listed in $list."
    exit 1
fi

missing= # in the form that apt-get satisfy reads: "a, b | c"
while read -r name purpose; do
    [ -n "$name" ] || continue
    dpkg-query -W -f '${Status}\n' ${name//|/ } 2>/dev/null | grep -qx "install ok installed" && continue
    [ -n "$missing" ] || echo "These Debian packages are missing:"
    printf '  %-24s %s\n' "$name" "$purpose"
    missing+=${missing:+, }${name//|/ | }
done <"$list"
[ -n "$missing" ] || exit 0

ask_administrator() {
    echo "Only an administrator can install them. Ask for:  apt-get satisfy '$missing'"
    exit 1
}
sudo=()
if [ "$(id -u)" != 0 ]; then
    command -v sudo >/dev/null || ask_administrator
    echo "Please type your password to install them."
    sudo -v || ask_administrator
    sudo=(sudo)
fi
"${sudo[@]}" apt-get update -qq
"${sudo[@]}" env DEBIAN_FRONTEND=noninteractive apt-get satisfy -y -qq --no-install-recommends "$missing" >/dev/null
