"""Prints the measurements of Google Benchmark as a table. "ray cast" stands beside its baseline "ray cast/baseline".

A baseline does the same work with another library, or only the unavoidable part of it. Measurements without one are
compared with an earlier run on the same machine.
"""
import json
import sys

MICROSECONDS = {"ns": 1e-3, "us": 1, "ms": 1e3, "s": 1e6}

text = sys.stdin.read()
if not text:
    sys.exit("no measurement has that in its name")
times = {}  # microseconds by name
for row in json.loads(text)["benchmarks"]:
    if row.get("aggregate_name") != "median":
        continue
    # "/process_time" counts the work of all threads, otherwise that of the main thread counts. The other two endings
    # mark measurements that wait for something, so they are compared by elapsed time.
    name = row["run_name"].removesuffix("/process_time")
    short_name = name.removesuffix("/real_time").removesuffix("/manual_time")
    time = row["cpu_time"] if name == short_name else row["real_time"]
    times[short_name] = time * MICROSECONDS[row["time_unit"]]

print(f"{'name':44} {'ours us':>12} {'baseline us':>12} {'ratio':>7}")
for name, ours in times.items():
    baseline = times.get(name + "/baseline")
    if baseline:
        print(f"{name:44} {ours:12.2f} {baseline:12.2f} {ours / baseline:7.2f}")
    elif not name.endswith("/baseline"):
        print(f"{name:44} {ours:12.2f}")
