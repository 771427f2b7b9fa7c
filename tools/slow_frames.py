"""Plays a tour, and prints for each slow frame in which functions the main thread spent its time.

    python3 tools/slow_frames.py app/tour/00_start.json FOLDER

Needs perf (linux-perf), and the game built by ./play."""
import collections
import pathlib
import subprocess
import sys

MIN_SHARE = 0.05  # of a frame's samples; functions with fewer aren't printed

tour, folder = sys.argv[1], pathlib.Path(sys.argv[2]).absolute()


def record_samples():
    """Plays the tour while perf samples the stacks of all threads. Returns perf's listing of them."""
    recording = folder.with_name(folder.name + ".perf")
    subprocess.run(["perf", "record", "-k", "CLOCK_MONOTONIC", "-F", "999", "--call-graph", "dwarf,16000", "-m", "64M",
                    "-o", recording, "build/play/play", "--content", "content",
                    "--data", folder.with_name(folder.name + ".data"), "--tour", folder, "--steps", tour])
    listing = subprocess.run(["perf", "script", "-i", recording, "--no-inline", "-F", "tid,time,ip,sym"], text=True,
                             stdout=subprocess.PIPE, stderr=subprocess.DEVNULL).stdout
    recording.unlink()  # it grows by some 30 MB per second
    return listing


def parse_samples(listing):
    """Returns thread, time and stack of each sample. A stack begins with the outermost function."""
    samples = []
    for block in listing.split("\n\n"):
        head, *calls = block.strip().splitlines() or [""]
        if not calls:
            continue
        thread, time = head.replace(":", " ").split()[:2]
        functions = [call.split(maxsplit=1)[-1] for call in reversed(calls)]
        samples.append((thread, float(time), [name for name in functions if name != "[unknown]"]))
    return samples


def print_call_tree(stacks, depth, total):
    """Prints the functions that the stacks begin with, and below each what it called. Leaves out functions that only
    call a single other one."""
    callees = collections.defaultdict(list)
    for stack in stacks:
        if stack:
            callees[stack[0]].append(stack[1:])
    for function, inner in sorted(callees.items(), key=lambda entry: -len(entry[1])):
        if len(inner) < total * MIN_SHARE:
            continue
        has_single_callee = len({stack[0] if stack else "" for stack in inner}) == 1 and inner[0]
        if not has_single_callee:
            print(f"{'  ' * depth}{100 * len(inner) // total:3} % {function[:110]}")
        print_call_tree(inner, depth + (not has_single_callee), total)


samples = parse_samples(record_samples())
for line in (folder / "frames.txt").read_text().splitlines():  # written by tools/tour.cpp
    begin, end, main_thread, milliseconds, step = line.split(maxsplit=4)
    stacks = [stack for thread, time, stack in samples
              if thread == main_thread and float(begin) <= time <= float(end)]
    print(f"\n{milliseconds} ms: {step}")
    print_call_tree(stacks, 1, max(len(stacks), 1))
