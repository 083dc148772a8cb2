#!/usr/bin/env python3
"""other_machine.py DECLARATIONS CHANGES FOLDER: copies the declarations of the built-in classes to FOLDER as another version of
the machine could have had them. All members stand in the opposite order, so that each has another number, and CHANGES
has what else was different:

CLASS without MEMBER            it is new today; of all forms of a function the first one
CLASS with DECLARATION          it is gone today, or another member in front of which it then stood
"""
import re, sys
from pathlib import Path

source, changes, target = map(Path, sys.argv[1:])
changed = {}
for line in changes.read_text().splitlines():
    if line and not line.startswith("#"):
        name, how, member = line.split(" ", 2)
        changed.setdefault(name, []).append((how, member))


def members_of(lines):
    """Each with its comments in front and the lines that continue it."""
    members, text = [], []
    for line in lines:
        if line.startswith("    ") and members and not text:
            members[-1].append(line)
        elif line.strip().startswith("//"):
            text.append(line)
        else:
            members.append(text + [line])
            text = []
    return members


def is_called(member, name):
    return re.search(rf"^  [^/(=:]*\b{name}\b", "\n".join(member), re.M)


def other(block):
    lines = block.split("\n")
    at = next((i for i, line in enumerate(lines) if line.startswith("class ")), None)
    if at is None:
        return block
    name, members = re.match(r"class (\w+)", lines[at])[1], members_of(lines[at + 1:])[::-1]
    for how, member in changed.pop(name, []):
        if how == "with":
            members.insert(0, ["  " + member])
        else:
            gone = next(m for m in members if is_called(m, member))
            members.remove(gone)
    return "\n".join(lines[:at + 1] + [line for member in members for line in member])


for path in source.rglob("*.decl"):
    copy = target / path.relative_to(source)
    copy.parent.mkdir(parents=True, exist_ok=True)
    copy.write_text("\n\n".join(map(other, path.read_text().rstrip("\n").split("\n\n"))) + "\n")
if changed:
    sys.exit(f"There is no class {', '.join(changed)}")
