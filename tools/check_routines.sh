#!/bin/bash
# What a routine takes by reference or captures is gone when it goes on: finds both.
#   tools/check_routines.sh BUILD_FOLDER
checks=-*,cppcoreguidelines-avoid-capturing-lambda-coroutines,cppcoreguidelines-avoid-reference-coroutine-parameters
found=$(grep -rlE 'co_await|co_return' --include=*.cpp engine client host tools app |
    xargs -r -P "$(nproc)" -n 4 clang-tidy-19 --quiet -p "$1" --checks="$checks" 2>/dev/null | grep -A3 'warning:')
[ -z "$found" ] || { echo "$found"; exit 1; }
