"""Reads what the measurements print and sets each beside its baseline: "ray" beside "ray/baseline".

A baseline is others' code for the same work. What has none is compared with an earlier run on the same machine.
"""
import json
import sys

text = sys.stdin.read()
if not text:
    sys.exit("no measurement has that in its name")
times = {}
for row in json.loads(text)["benchmarks"]:
    if row.get("aggregate_name") == "median":
        factor = {"ns": 1e-3, "us": 1, "ms": 1e3, "s": 1e6}[row["time_unit"]]
        # What waits for others is measured in real time; of the rest only our own work counts.
        name = row["run_name"].removesuffix("/process_time")  # of all processors
        elapsed = name.removesuffix("/real_time").removesuffix("/manual_time")
        times[elapsed] = row["cpu_time" if name == elapsed else "real_time"] * factor

print(f"{'name':44} {'ours us':>12} {'baseline us':>12} {'ratio':>7}")
for name, ours in times.items():
    baseline = times.get(name + "/baseline")
    if baseline:
        print(f"{name:44} {ours:12.2f} {baseline:12.2f} {ours / baseline:7.2f}")
    elif not name.endswith("/baseline"):
        print(f"{name:44} {ours:12.2f}")
