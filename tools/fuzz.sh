#!/bin/bash
# Searches for input that crashes a parser, by trying random bytes:  tools/fuzz.sh BUILD_FOLDER SECONDS
#
# BUILD_FOLDER has to be a build with sanitizers, and each parser is tried for so many SECONDS. Input that crashes one is
# saved in tests/hostile/cases, where the tests try it from then on.
[ "$2" != 0 ] || exit 0 # the fuzzer takes 0 for "without end"
program=$1/fuzz
tools/build.sh "$1" fuzz || exit 1

fuzz_parser() { # PARSER SECONDS
    local cases="tests/hostile/cases/$1" samples status=0
    samples=$(mktemp -d)
    mkdir -p "$cases"
    # The timeout for one input is long, because the clock also runs while a busy machine stops the fuzzer.
    FUZZ=$1 FUZZ_SAMPLES=$samples "$program" -max_total_time="$2" -timeout=60 -rss_limit_mb=2000 \
        -max_len=4096 -detect_leaks=0 -artifact_prefix="$cases/" "$samples" "$cases" >"$samples.log" 2>&1 || status=$?
    if [ $status != 0 ] && [ $status != 72 ]; then # 72: the user has stopped the fuzzer
        echo "This input crashes the parser \"$1\", see $cases:"
        grep -m 12 -E 'ERROR|SUMMARY|runtime error|^ +#[0-9]+ .*(engine|tests)/' "$samples.log"
        touch build/fuzz.failed
    fi
    rmdir "$cases" 2>/dev/null # if it is still empty
    rm -rf "$samples" "$samples.log"
}
export program
export -f fuzz_parser

rm -f build/fuzz.failed
parsers=$(FUZZ= "$program") && [ -n "$parsers" ] || { echo "$program doesn't list its parsers"; exit 1; }
xargs -d '\n' -P "$(nproc)" -I{} bash -c 'fuzz_parser "{}" '"$2" <<<"$parsers" || exit 1
rmdir tests/hostile/cases 2>/dev/null
[ ! -e build/fuzz.failed ]
