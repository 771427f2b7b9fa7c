#!/bin/bash
# What a coroutine takes by reference or captures is gone when it goes on: finds both, in headers, too.
#   tools/check_coroutines.sh BUILD_FOLDER
checks=-*,cppcoreguidelines-avoid-capturing-lambda-coroutines,cppcoreguidelines-avoid-reference-coroutine-parameters
said=$(grep -rlE 'co_await|co_return' --include=*.cpp engine client host tools app |
    xargs -r -P "$(nproc)" -n 4 clang-tidy-19 --quiet -p "$1" --checks="$checks" --warnings-as-errors='*' \
        --header-filter="^$PWD/(engine|client|host|tools|app)/" 2>&1) && exit
echo "Coroutines couldn't be checked, or hold what doesn't last:"
grep -vE '^([0-9]+ warnings? (generated|treated)|\[[0-9]+/[0-9]+\] Processing)' <<<"$said" | head -n 60
exit 1
