"""Prints the results of the measurements as a table. ./measure calls it with Google Benchmark's JSON on standard input.

A measurement called "ray/baseline" is the time that other code needs for the same work as "ray". Both are printed in one
line. Measurements without a baseline can only be compared with an earlier run on the same machine.
"""
import json
import sys

MICROSECONDS = {"ns": 1e-3, "us": 1, "ms": 1e3, "s": 1e6}

text = sys.stdin.read()
if not text:
    sys.exit("No measurement has that in its name.")
times = {}  # microseconds, by the measurement's name
for row in json.loads(text)["benchmarks"]:
    if row.get("aggregate_name") != "median":
        continue
    # Google Benchmark adds to the name which clock the measurement uses. Those that wait for something use real time.
    # Others use processor time, so that other programs don't matter.
    full_name = row["run_name"].removesuffix("/process_time")
    name = full_name.removesuffix("/real_time").removesuffix("/manual_time")
    uses_real_time = name != full_name
    times[name] = row["real_time" if uses_real_time else "cpu_time"] * MICROSECONDS[row["time_unit"]]

print(f"{'name':44} {'ours us':>12} {'baseline us':>12} {'ratio':>7}")
for name, ours in times.items():
    baseline = times.get(name + "/baseline")
    if baseline:
        print(f"{name:44} {ours:12.2f} {baseline:12.2f} {ours / baseline:7.2f}")
    elif not name.endswith("/baseline"):
        print(f"{name:44} {ours:12.2f}")
