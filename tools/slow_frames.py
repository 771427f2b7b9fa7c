"""Plays steps of a tour, and prints for each slow frame which functions took the time.

    python3 tools/slow_frames.py STEPS FOLDER

STEPS is a file like app/tour/00_start.json, and FOLDER gets the tour's screenshots. Needs perf (the package linux-perf),
and the game as ./play has built it.
"""
import collections
import pathlib
import subprocess
import sys

SMALLEST_SHARE = 0.05  # functions with a smaller share of a frame's time are left out

steps, folder = sys.argv[1], pathlib.Path(sys.argv[2]).absolute()
recording = folder.with_name(folder.name + ".perf")
subprocess.run(["perf", "record", "-k", "CLOCK_MONOTONIC", "-F", "999", "--call-graph", "dwarf,16000", "-m", "64M",
                "-o", recording, "build/play/play", "--content", "content",
                "--data", folder.with_name(folder.name + ".data"), "--tour", folder, "--steps", steps])
# The tour writes a line for each slow frame: begin, end, thread, milliseconds, step.
slow_frames = [line.split(maxsplit=4) for line in (folder / "frames.txt").read_text().splitlines()]
script = subprocess.run(["perf", "script", "-i", recording, "--no-inline", "-F", "tid,time,ip,sym"], text=True,
                        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL).stdout
recording.unlink()  # because it takes 30 MB for each second

samples = []  # thread, time, and the functions that were running, the outermost first
for block in script.split("\n\n"):
    head, *calls = block.strip().splitlines() or [""]
    if calls:
        thread, time = head.replace(":", " ").split()[:2]
        names = [call.split(maxsplit=1)[-1] for call in reversed(calls)]
        samples.append((thread, float(time), [name for name in names if name != "[unknown]"]))


def print_calls(stacks, depth, total):
    """Prints the tree of calls with their share of the `total` samples.

    Leaves out functions that do nothing but call a single other one.
    """
    stacks_by_function = collections.defaultdict(list)
    for stack in stacks:
        if stack:
            stacks_by_function[stack[0]].append(stack[1:])
    for function, inner in sorted(stacks_by_function.items(), key=lambda entry: -len(entry[1])):
        if len(inner) < total * SMALLEST_SHARE:
            continue
        only_calls_one = len({stack[0] if stack else "" for stack in inner}) == 1 and inner[0]
        if not only_calls_one:
            print(f"{'  ' * depth}{100 * len(inner) // total:3} % {function[:110]}")
        print_calls(inner, depth + (not only_calls_one), total)


for begin, end, frame_thread, milliseconds, step in slow_frames:
    stacks = [calls for thread, time, calls in samples
              if thread == frame_thread and float(begin) <= time <= float(end)]
    print(f"\n{milliseconds} ms: {step}")
    print_calls(stacks, 1, max(len(stacks), 1))
