#!/bin/bash
# Prepares a build folder:  configure.sh FOLDER [OPTIONS]
# One that was made before this program's folder was moved, renamed or copied begins anew.
here=$(cd "$(dirname "$0")/.." && pwd)
if [[ $here == *[]\;\"#*?\<\>[\|\\$]* ]]; then  # CMake reads them as something else
    echo "The game can't be built in $here: move it to a folder without any of ; \" # * ? < > [ ] | \\ \$ in its name."
    exit 1
fi
made=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$1/CMakeCache.txt" 2>/dev/null)
[ -z "$made" ] || [ "$made" -ef "$here" ] || anew=--fresh
exec cmake $anew -S "$here" -B "$1" -G Ninja "${@:2}"
