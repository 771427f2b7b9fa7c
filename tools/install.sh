#!/bin/bash
# Installs what tools/packages.txt lists and this machine lacks, from Debian's packages.
set -e
list=$(dirname "$0")/packages.txt
missing=()
while read -r name why; do
    [ -n "$name" ] || continue
    [ "$(dpkg-query -W -f '${Status}' "$name" 2>/dev/null)" = "install ok installed" ] && continue
    [ ${#missing[@]} -gt 0 ] || echo "To build and run, this program needs from Debian's packages:"
    printf '  %-24s %s\n' "$name" "$why"
    missing+=("$name")
done <"$list"
[ ${#missing[@]} -gt 0 ] || exit 0

as_root=()
if [ "$(id -u)" != 0 ]; then
    echo "Installing them needs your password."
    as_root=(sudo)
fi
"${as_root[@]}" apt-get update -qq
"${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
