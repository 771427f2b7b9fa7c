#!/bin/bash
# Prints how many compilers may run at once: two more than there are processors, where each finds half a gigabyte.
memory=$(awk '/^MemAvailable/ { print int($2 / 500000) }' /proc/meminfo)
jobs=$(($(nproc) + 2))
[ "$memory" -ge "$jobs" ] || jobs=$memory
echo $((jobs > 1 ? jobs : 1))
