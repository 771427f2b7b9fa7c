#!/bin/bash
# Builds targets in a build folder, and prints only the errors:  tools/build.sh FOLDER [TARGETS]
log=$1/build.log
ninja -C "$1" -j "$("$(dirname "$0")/jobs.sh")" "${@:2}" >"$log" 2>&1 && exit
grep -A8 -E 'error|FAILED' "$log" | head -n 80
exit 1
