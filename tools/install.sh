#!/bin/bash
# Installs what a list names and this machine lacks, from Debian's packages:  install.sh [LIST]
# Of NAME|NAME one will do: the first that this release has.
set -e
list=${1:-$(dirname "$0")/packages.txt}
if ! command -v dpkg-query >/dev/null || ! command -v apt-get >/dev/null; then
    echo "This is no Debian system, so what the program needs can't be installed from here. It is listed in $list."
    exit 1
fi
missing=
while read -r name why; do
    [ -n "$name" ] || continue
    dpkg-query -W -f '${Status}\n' ${name//|/ } 2>/dev/null | grep -qx "install ok installed" && continue
    [ -n "$missing" ] || echo "To build and run, this program needs from Debian's packages:"
    printf '  %-24s %s\n' "$name" "$why"
    missing+=${missing:+, }${name//|/ | }
done <"$list"
[ -n "$missing" ] || exit 0

ask() {
    echo "Only an administrator can install them. Ask for:  apt-get satisfy '$missing'"
    exit 1
}
as_root=()
if [ "$(id -u)" != 0 ]; then
    command -v sudo >/dev/null || ask
    echo "Installing them needs your password."
    sudo -v || ask
    as_root=(sudo)
fi
"${as_root[@]}" apt-get update -qq
"${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get satisfy -y -qq --no-install-recommends "$missing" >/dev/null
