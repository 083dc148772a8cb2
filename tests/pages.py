#!/usr/bin/env python3
"""The code that people copy out of docs/ is code that is compiled and run: each block stands in a file of examples/, line
by line. A block that begins with `-- NAME --` is that file, or such a section of a bundle; a file of examples/office stands
there whole.
Commands, settings and the like say what they are behind the three backquotes: they are no code of an application. The
two pages that are followed from an empty folder are tutorial.py's."""
import re, sys
from pathlib import Path

root = Path(__file__).resolve().parent.parent
followed = "tutorial.md", "next-steps.md"
no_code = "sh", "ini", "text"
heading = re.compile(r"^-- \S+ --$", re.M)


def plain(text):
    """Its lines, without indentation, blank lines and the room in front of comments."""
    lines = (" ".join(line.split()) for line in text.splitlines())
    return "".join(line + "\n" for line in lines if line)


def source_of(file):
    """Without the words about the file that may stand in front."""
    return re.sub(r"\A(//.*\n)+", "", file.read_text())


def sources():
    for file in (root / "examples").rglob("*"):
        if file.is_file() and file.suffix not in (".gif", ".png"):
            yield "\n" + plain(f"-- {file.name} --\n" + source_of(file)) + "\n" + plain(file.read_text())


def blocks(page):
    """Line, kind and text of each."""
    begun = None
    for number, line in enumerate(page.read_text().splitlines(), 1):
        if not line.startswith("```"):
            if begun:
                begun[2].append(line)
        elif begun:
            yield begun[0], begun[1], "\n".join(begun[2])
            begun = None
        else:
            begun = number, line[3:], []


def is_cut(text):
    """Whether it is a file of the office, but not all of it."""
    names = heading.findall(text)
    files = (root / "examples/office").rglob(names[0].strip("- ")) if len(names) == 1 else ()
    return any(plain(text) != plain(names[0] + "\n" + source_of(file)) for file in files)


code, wrong = [*sources()], []
for page in [*(root / "docs").glob("*.md"), *(root / "docs/recipes").glob("*.md")]:
    for number, kind, text in blocks(page):
        is_followed = page.name in followed and (text.startswith("$ ") or heading.match(text))
        if is_cut(text):
            wrong.append(f"{page.relative_to(root)}:{number}: examples/office has another text")
        elif kind not in no_code and not is_followed:
            if not any("\n" + plain(text) in source for source in code):
                wrong.append(f"{page.relative_to(root)}:{number}: no example has this block")
sys.exit("\n".join(sorted(wrong)) or 0)
