"""Plays steps of a tour and says for each frame that kept the main thread busy for long where its time went.

    python3 tools/slow_frames.py app/tour/00_start.json FOLDER

Needs perf (linux-perf), and the game built by ./play."""
import collections
import pathlib
import subprocess
import sys

LEAST = 0.05  # of a frame's samples that a function needs to be named

steps, folder = sys.argv[1], pathlib.Path(sys.argv[2]).absolute()
data = folder.with_name(folder.name + ".perf")
subprocess.run(["perf", "record", "-k", "CLOCK_MONOTONIC", "-F", "999", "--call-graph", "dwarf,16000", "-m", "64M",
                "-o", data, "build/play/play", "--content", "content", "--data", folder.with_name(folder.name + ".data"),
                "--tour", folder, "--steps", steps])
frames = [line.split(maxsplit=4) for line in (folder / "frames.txt").read_text().splitlines()]
script = subprocess.run(["perf", "script", "-i", data, "--no-inline", "-F", "tid,time,ip,sym"], text=True,
                        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL).stdout
data.unlink()  # it takes some 30 MB a second

samples = []  # thread, time, functions from the outermost on
for block in script.split("\n\n"):
    head, *calls = block.strip().splitlines() or [""]
    if calls:
        thread, time = head.replace(":", " ").split()[:2]
        names = [call.split(maxsplit=1)[-1] for call in reversed(calls)]
        samples.append((thread, float(time), [name for name in names if name != "[unknown]"]))


def tell(stacks, depth, whole):
    """The tree of calls, without functions that only lead to the next one."""
    below = collections.defaultdict(list)
    for stack in stacks:
        if stack:
            below[stack[0]].append(stack[1:])
    for function, rest in sorted(below.items(), key=lambda entry: -len(entry[1])):
        if len(rest) < whole * LEAST:
            continue
        leads_on = len({stack[0] if stack else "" for stack in rest}) == 1 and rest[0]
        if not leads_on:
            print(f"{'  ' * depth}{100 * len(rest) // whole:3} % {function[:110]}")
        tell(rest, depth + (not leads_on), whole)


for begin, end, thread, busy, step in frames:
    own = [calls for who, time, calls in samples if who == thread and float(begin) <= time <= float(end)]
    print(f"\n{busy} ms: {step}")
    tell(own, 1, max(len(own), 1))
