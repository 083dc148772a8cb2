#!/usr/bin/env python3
"""The links of the documents lead somewhere: to a file, and to a heading where they name one. What is installed for
users, docs/ without docs/inside/, links nothing that isn't installed with it."""
import re, sys
from pathlib import Path

root = Path(__file__).resolve().parent.parent
installed = [root / "docs", root / "examples"]


def text_of(page):
    return re.sub(r"(?ms)^```.*?^```$", "", page.read_text())


def anchors(page):
    titles = re.findall(r"(?m)^#+ (.*)$", text_of(page))
    return {re.sub(r"[^\w\- ]", "", title.lower()).replace(" ", "-") for title in titles}


wrong = []
for page in [*root.glob("*.md"), *(root / "docs").rglob("*.md")]:
    for link in re.findall(r"\]\(([^)\s]+)\)", re.sub(r"`[^`\n]*`", "", text_of(page))):
        if re.match(r"[a-z]+:", link):
            continue
        path, _, anchor = link.partition("#")
        target = (page.parent / path).resolve() if path else page
        for_users = root / "docs" in page.parents and page.parent.name != "inside"
        if not target.exists() or (anchor and anchor not in anchors(target)):
            wrong.append(f"{page.relative_to(root)}: {link}")
        elif for_users and (target.parent.name == "inside" or not any(f in target.parents for f in installed)):
            wrong.append(f"{page.relative_to(root)}: {link} is not installed")
sys.exit("\n".join(wrong) or 0)
