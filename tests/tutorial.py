#!/usr/bin/env python3
"""tutorial.py KX: follows docs/tutorial.md and docs/next-steps.md in an empty folder. It writes the files and runs the
commands of their blocks, which must print what the page says; then the test user works the windows."""
import os, re, subprocess, sys, tempfile
from pathlib import Path

root = Path(__file__).resolve().parent.parent
os.environ["PATH"] = f"{Path(sys.argv[1]).resolve().parent}:{os.environ['PATH']}"
for variable in "DISPLAY", "WAYLAND_DISPLAY":
    os.environ.pop(variable, None)

FORM = """-- person.sra --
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

WINDOWS = """-- person.sra --
global type person from application
end type
event open
   n_user user
   string statement = "create table bill (expense integer references expense (id))"
   f_connect()
   open(w_main)
   user.write("Hotel~tt~t90")
   user.press("alt+s")
   user.write("Coffee~t~t3.5")
   user.press("alt+s")
   user.press("alt+a")
   user.later(this, "choose")
   user.press("alt+k")
   messagebox("", string(w_choice.list.rowcount()) + " " + w_choice.list.getitemstring(1, "purpose"))
   execute immediate :statement;
   insert into bill (expense) select id from expense where purpose = 'Hotel';
   commit;
   user.press("alt+d")
   user.press("alt+s")
   messagebox("", string(w_choice.list.rowcount()) + " " + w_choice.list.getitemstring(1, "purpose"))
   delete from bill;
   commit;
   user.press("alt+d")
   messagebox("", string(w_choice.list.rowcount()))
   user.press("escape")
   messagebox("", isvalid(w_choice))
   close(w_main)
end event
event choose ()
   n_user user
   user.write("T")
   user.press("alt+s")
end event
"""

QUICKER = """-- person.sra --
global type person from application
end type
event open
   n_user user
   string left
   f_connect()
   delete from expense;
   insert into expense (day, purpose, amount) values ('2027-01-01', 'Ann', 1), ('2027-01-02', 'Bob', 2), ('2027-01-03', 'Cid', 3);
   commit;
   open(w_list)
   w_list.list.setrow(2)
   user.press("alt+d alt+d")
   delete from expense where purpose = 'Bob';
   commit;
   user.press("alt+s alt+s")
   select group_concat(purpose) into :left from expense;
   commit;
   messagebox(left, w_list.list.rowcount())
   close(w_list)
end event
"""


def expect(command, expected):
    run = subprocess.run(command, shell=True, text=True, stdout=subprocess.PIPE)
    if run.returncode or run.stdout != expected:
        sys.exit(f"{command}: status {run.returncode}, printed {run.stdout!r}, expected {expected!r}")


def follow(page):
    for block in re.findall(r"(?ms)^```\n(.*?)^```$", (root / "docs" / page).read_text()):
        if file := re.match(r"-- (\S+) --\n", block):
            Path(file[1]).write_text(block[file.end():])
            continue
        for command, printed in re.findall(r"(?m)^\$ (.*)\n((?:[^$].*\n)*)", block):
            expect(command, printed)


def work(person, expected, left):
    """In a new folder for the data, where so many expenses are left in the end. The program finds them from anywhere."""
    Path("person.kxs").write_text(person)
    user = root / "tests/scripts/windows/n_user.sru"
    expect(f"export XDG_DATA_HOME=$(mktemp -dp $PWD) && kx compile -o person.kxl person.kxs *.sr[dfmuw] '{user}' && "
        "kx run person.kxl person && cd out && ./expenses report", expected + f"[Expenses] {left} expenses are in expenses.pdf\n")


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    os.environ["HOME"] = folder
    os.environ.pop("XDG_DATA_HOME", None)
    follow("tutorial.md")
    work(FORM, "", left=2)
    follow("next-steps.md")
    work(WINDOWS, "1 Hotel\n[person] FOREIGN KEY constraint failed\n1 Hotel\n0\n[All expenses] Save the changes?\nfalse\n", left=1)
    # The finished application is among the examples.
    result = {path.name: path.read_text() for path in Path(".").glob("*.sr?")}
    example = {path.name: path.read_text() for path in (root / "examples/expenses").iterdir()}
    if result != example:
        sys.exit(f"examples/expenses isn't what the pages lead to: {dict(set(result.items()) ^ set(example.items()))}")
    # With the grid for several people, the list goes on when somebody else has deleted one of the rows deleted here.
    for name in "n_grid.sru", "f_reason.srf":
        Path(name).write_text((root / "examples/office" / name).read_text())
    Path("w_list.srw").write_text(result["w_list.srw"].replace("list from ravelin", "list from n_grid"))
    work(QUICKER, "Somebody else has just deleted this row.\n[Ann] 1\n", left=1)
