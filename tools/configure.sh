#!/bin/bash
# Prepares a build folder with CMake:  tools/configure.sh FOLDER [CMAKE_OPTIONS]
#
# Prints something only if that fails. Starts afresh if the project was moved, renamed or copied since the last time,
# because CMake's files contain its path.
here=$(cd "$(dirname "$0")/.." && pwd)
if [[ $here == *[]\;\"#*?\<\>[\|\\$]* ]]; then # CMake gives these characters a meaning
    echo "The game can't be built in $here: move it to a folder without any of ; \" # * ? < > [ ] | \\ \$ in its name."
    exit 1
fi
last_path=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$1/CMakeCache.txt" 2>/dev/null)
fresh=()
[ -z "$last_path" ] || [ "$last_path" -ef "$here" ] || fresh=(--fresh)
output=$(cmake "${fresh[@]}" -S "$here" -B "$1" -G Ninja "${@:2}" 2>&1) && exit
echo "$output"
exit 1
