#!/usr/bin/python3
"""Checks that the floors of the house hold: a folder of src/ includes only what its line in
src/CMakeLists.txt names, and what those folders use themselves."""
import pathlib
import re
import sys

root = pathlib.Path(__file__).resolve().parent.parent / "src"
text = re.sub(r"#.*", "", (root / "CMakeLists.txt").read_text())
uses = {}
for call in re.findall(r"lumidrax_folder\(([^)]*)\)", text):
    words = call.split()
    listed = []
    if "USES" in words:
        for word in words[words.index("USES") + 1 :]:
            if word == "LIBRARIES":
                break
            listed.append(word)
    # Lower floors come first, so theirs are complete.
    uses[words[0]] = {words[0]}.union(listed, *(uses[folder] for folder in listed))


def owner(path):
    """The target that a file belongs to: the innermost folder that is one."""
    parts = path.parts[:-1]
    while parts and "/".join(parts) not in uses:
        parts = parts[:-1]
    return "/".join(parts)


faults = 0
for file in sorted(root.rglob("*.[hc]*")):
    if file.suffix not in (".h", ".c", ".cpp"):
        continue
    folder = owner(file.relative_to(root))
    for line, include in enumerate(file.read_text().splitlines(), 1):
        match = re.match(r'#include "([^"]+)"', include)
        if not match or not (root / match[1]).exists():
            continue
        other = owner(pathlib.PurePath(match[1]))
        if folder in uses and other not in uses[folder]:
            print(f"{file.relative_to(root.parent)}:{line}: {folder} may not include {other}")
            faults += 1
sys.exit(faults > 0)
