"""Finds the tests that `./check NAME...` runs: those with one of the NAMEs in their name or in the path of their file.

    python3 tools/find_tests.py NAME...

Prints two lines: the files with these tests, as a list for CMake, and a filter for GoogleTest.
"""
import pathlib
import re
import sys

TEST = re.compile(r"TEST(?:_F|_P)?\(\s*(\w+),\s*(?!DISABLED_)(\w+)")

files, tests = [], []
for path in sorted(pathlib.Path("tests").rglob("*_test.cpp")):
    found = [f"{suite}.{name}" for suite, name in TEST.findall(path.read_text())]
    chosen = [test for test in found if any(word in f"{path} {test}" for word in sys.argv[1:])]
    if chosen:
        files.append(str(path))
        tests += chosen
if not tests:
    sys.exit(f"No test has \"{' '.join(sys.argv[1:])}\" in its name, or in the path of its file.")
print(";".join(files))
print(":".join(f"*{test}*" for test in tests))
