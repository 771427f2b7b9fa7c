#!/bin/bash
# Searches all coroutines for references that may dangle:  tools/check_coroutines.sh BUILD_FOLDER
#
# A coroutine goes on after its caller has returned. Then its reference parameters and a lambda's captures may be gone.
# clang-tidy finds both, in headers, too.
checks="-*,cppcoreguidelines-avoid-capturing-lambda-coroutines,cppcoreguidelines-avoid-reference-coroutine-parameters"
output=$(grep -rlE 'co_await|co_return' --include=*.cpp engine client host tools app |
    xargs -r -P "$(nproc)" -n 4 clang-tidy-19 --quiet -p "$1" --checks="$checks" --warnings-as-errors='*' \
        --header-filter="^$PWD/(engine|client|host|tools|app)/" 2>&1) && exit
echo "Coroutines have references that may dangle, or clang-tidy failed:"
grep -vE '^([0-9]+ warnings? (generated|treated)|\[[0-9]+/[0-9]+\] Processing)' <<<"$output" | head -n 60
exit 1
