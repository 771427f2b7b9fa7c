#!/bin/bash
# Looks for bytes that break a reader, some seconds for each:  tools/fuzz.sh FOLDER SECONDS
# FOLDER holds a build with sanitizers. What it finds goes to tests/hostile/cases, where the tests find it.
[ "$2" != 0 ] || exit 0  # the fuzzer would never end
program=$1/fuzz
ninja -C "$1" fuzz >build/fuzz.log 2>&1 || { grep -A8 -E 'error|FAILED' build/fuzz.log | head -40; exit 1; }
# Its clock goes on while a busy machine stops it: hence the long timeout.
look() {
    local samples cases="tests/hostile/cases/$1"
    samples=$(mktemp -d)
    mkdir -p "$cases"
    if ! { FUZZ=$1 FUZZ_SAMPLES=$samples "$program" -max_total_time="$2" -timeout=60 -rss_limit_mb=2000 \
        -max_len=4096 -detect_leaks=0 -artifact_prefix="$cases/" "$samples" "$cases" >"$samples.log" 2>&1 ||
        [ $? = 72 ]; }; then  # somebody has ended it
        echo "input that breaks \"$1\", now in $cases:"
        grep -m 12 -E 'ERROR|SUMMARY|runtime error|^ +#[0-9]+ .*(engine|tests)/' "$samples.log"
        touch build/fuzz.failed
    fi
    rmdir "$cases" 2>/dev/null
    rm -rf "$samples" "$samples.log"
}
export program
export -f look
rm -f build/fuzz.failed
readers=$(FUZZ= "$program") && [ -n "$readers" ] || { echo "$program doesn't name its readers"; exit 1; }
xargs -d '\n' -P "$(nproc)" -I{} bash -c 'look "{}" '"$2" <<<"$readers" || exit 1
rmdir tests/hostile/cases 2>/dev/null
[ ! -e build/fuzz.failed ]
