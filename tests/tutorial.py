#!/usr/bin/env python3
"""tutorial.py KX: follows docs/tutorial.md in an empty folder. It writes the files and runs the commands of its blocks,
which must print what the page says; then the test user fills in the form."""
import os, re, subprocess, sys, tempfile
from pathlib import Path

root = Path(__file__).resolve().parent.parent
os.environ["PATH"] = f"{Path(sys.argv[1]).resolve().parent}:{os.environ['PATH']}"
for variable in "DISPLAY", "WAYLAND_DISPLAY":
    os.environ.pop(variable, None)

USER = """-- person.sra --
global type person from application
end type
event open
   n_user user
   f_connect()
   open(w_expense)
   user.write("Hotel~tt~t90")
   user.press("alt+s")
   user.write("Coffee~t~t3.5")
   user.press("alt+s")
   close(w_expense)
end event
"""


def expect(command, expected):
    run = subprocess.run(command, shell=True, text=True, stdout=subprocess.PIPE)
    if run.returncode or run.stdout != expected:
        sys.exit(f"{command}: status {run.returncode}, printed {run.stdout!r}, expected {expected!r}")


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    for block in re.findall(r"(?ms)^```\n(.*?)^```$", (root / "docs/tutorial.md").read_text()):
        if file := re.match(r"-- (\S+) --\n", block):
            Path(file[1]).write_text(block[file.end():])
        else:
            for command, printed in re.findall(r"(?m)^\$ (.*)\n((?:[^$].*\n)*)", block):
                expect(command, printed)
    Path("person.kxs").write_text(USER)
    expect(f"kx compile -o person.kxl person.kxs *.sr[fwd] '{root}/tests/scripts/windows/n_user.sru' && kx run person.kxl person", "")
    expect("out/expenses report", "[Expenses] 5 expenses are in expenses.pdf\n")
