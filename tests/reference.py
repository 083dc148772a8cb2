#!/usr/bin/env python3
"""Asks the program whether each field begins as its page of the reference says ("Initially"): reference.py KX"""
import pathlib
import re
import subprocess
import sys
import tempfile

pages = pathlib.Path(__file__).parent.parent / "docs/reference"
bare = {"boolean": "false", "string": '""', "character": "char(0)", "date": "date(1900, 1, 1)", "time": 'time("0:00")',
        "datetime": 'datetime(date(1900, 1, 1), time("0:00"))'}
numbers = {"integer", "int", "uint", "long", "ulong", "longlong", "real", "double", "decimal"}

enumerations = {}
for section in (pages / "enumerations.md").read_text().split("\n## ")[1:]:
    enumerations[section.split("\n")[0]] = re.findall(r"`(\w+)`", section.strip().split("\n")[-1])
ancestors, fields = {}, {}
for page in pages.glob("*.md"):
    text = page.read_text()
    ancestors[page.stem] = re.findall(r"\[(\w+)\]", (re.findall("It has all members of (.*)", text) or [""])[0])
    fields[page.stem] = {}
    rows = re.findall(r"^\| (`.*?) \| (.*?) \| (.*?) ?\| (.*) ?\|$", text.split("\n## Events")[0], re.M)
    for names, *rest in rows:
        fields[page.stem] |= {name: rest for name in re.findall(r"`(\w+)`", names)}

# The last column tells how these begin.
told_in_words = {"monthcalendar.width", "monthcalendar.height", "anchor", "imemode", "interval", "selectedtab", "indent", "majorgridline", "primaryline",
                 "objectname", "class", "routinename", "line"}
# Nobody makes one of these.
abstract = {"environment", "corbaobject", "corbaunion", "orb", "omcontrol", "omcustomcontrol", "omembeddedcontrol"}


def unequal(place, kind, first):
    """The condition under which the field isn't as the page says; none for kinds without a literal."""
    if "[]" in kind:
        return f"upperbound({place}) <> 0"
    if enumerated := re.search(r"enumerations.md#(\w+)", kind):
        if first == "none of them":
            return " or ".join(f"{place} = {value}" for value in enumerations[enumerated[1]])
        return f"{place} <> {first}" if first else None    # without one the program finds it out
    if kind in numbers:
        return f"{place} <> {int(first, 0) if first.startswith('0x') else first or 0}"
    return f"{place} <> {first or bare[kind]}" if kind in bare else None


def questions(kind):
    """Lines of a script that asks the object `o` for each field that it has, also from its ancestors."""
    known = {}
    for one in [kind, *ancestors[kind]]:
        known = fields[one] | known
    for name, (type_, first, text) in sorted(known.items()):
        if part := re.match(r"\[(gr\w+)\]\(\1.md", type_):
            yield f"  f_{part[1]}(o.{name})\n"
        if {name, f"{kind}.{name}"} & told_in_words or "For internal use" in text:
            continue
        wrong = f"not isnull(o.{name})" if first == "null" else unequal(f"o.{name}", type_, first)
        if wrong:
            yield f'  if {wrong}{"" if first == "null" else f" or isnull(o.{name})"} then f_wrong("{kind}.{name}")\n'


controls = [c for c in fields if c not in abstract and {"dragobject", "drawobject"} & set(ancestors[c])]
others = [c for c in fields if c not in abstract and {"nonvisualobject", "structure"} & set(ancestors[c])]
windows = "".join(f"""
-- w_{c}.srw --
global type w_{c} from window
end type

event open
  f_{c}(shown)
end event

type shown from {c} within w_{c}
end type
""" for c in controls)
functions = "".join(f"""
-- f_{c}.srf --
global subroutine f_{c} ({c} o)
{"".join(questions(c))}end subroutine
""" for c in controls + others + ["graxis", "grdispattr"])
made = "".join(f"  {c} o_{c}\n" + f"  o_{c} = create {c}\n" * ("structure" not in ancestors[c]) + f"  f_{c}(o_{c})\n"
               for c in others)
shown = "".join(f"  if open(w_{c}) <> 1 then f_wrong('{c}')\n  close(w_{c})\n" for c in controls)
source = f"""-- reference.sra --
global type reference from application
end type

event open
{made}{shown}  messagebox("", "all asked")
end event

-- f_wrong.srf --
global subroutine f_wrong (string name)
  messagebox("not as its page says", name)
end subroutine
{functions}{windows}"""
with tempfile.TemporaryDirectory() as folder:
    bundle = pathlib.Path(folder) / "reference.kxs"
    bundle.write_text(source)
    answer = subprocess.run([sys.argv[1], "run", bundle], capture_output=True, text=True, timeout=300)
print(answer.stdout + answer.stderr)
sys.exit(answer.stdout.strip() != "all asked")
