#!/bin/bash
# Prints how many compilers should run at the same time: two more than there are processor cores, but only as many as
# fit into the free memory. Each needs up to half a gigabyte.
fitting=$(awk '/^MemAvailable/ { print int($2 / 500000) }' /proc/meminfo)
jobs=$(($(nproc) + 2))
[ "$fitting" -ge "$jobs" ] || jobs=$fitting
echo $((jobs > 1 ? jobs : 1))
