#!/usr/bin/env python3
"""tutorial.py KX: follows docs/tutorial.md and docs/next-steps.md in an empty folder, docs/recipes/ and others in another.
It writes the files and runs the commands of their blocks, which must print what the page says; then the test user works
the windows."""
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

RECIPES = """-- person.sra --
global type person from application
end type
event open
   n_user user
   n_reader reader
   transaction colleague
   string by, statement, names[] = {"Cy", "Ann", "Bob"}
   int file
   sqlca.dbms = "sqlite"
   sqlca.database = "shop.db"
   sqlca.dbparm = "create=yes"
   sqlca.logid = "ann"
   connect;
   f_tables()
   messagebox("", f_tables())
   insert into customer (name, city) values ('Berg', 'Oslo');
   insert into customer (name, city) values ('Lund', 'Bergen');
   commit;
   openwithparm(w_order, 0)
   user.write("Lu~t~tHinge~t3~t2.50")
   user.press("alt+a")
   user.write("Door~t~t100")
   user.press("alt+s")
   close(w_order)
   openwithparm(w_order, 1)
   messagebox("", w_order.items.getitemdecimal(1, "total"))
   close(w_order)
   open(w_customers)
   f_translate(w_customers)
   colleague = create transaction
   colleague.dbms = "sqlite"
   colleague.database = "shop.db"
   connect using colleague;
   update customer set city = 'Molde' where name = 'Berg' using colleague;
   commit using colleague;
   w_customers.rows.setitem(1, "city", "Narvik")
   w_customers.rows.setitem(2, "city", "Voss")
   user.press("alt+s")
   messagebox("", user.shown(w_customers))
   user.press("alt+s")
   select changed_by into :by from customer where city = 'Voss';
   messagebox("", by)
   insert into customer (name) values ('Ask') using colleague;
   commit using colleague;
   w_customers.rows.retrieve()
   commit;
   update customer set city = 'Bergen' where name = 'Ask' using colleague;
   commit using colleague;
   w_customers.rows.deleterow(1)
   w_customers.rows.setitem(2, "city", "Odda")
   user.press("alt+s")
   delete from customer where name = 'Ask' using colleague;
   commit using colleague;
   w_customers.rows.setitem(3, "city", "Oslo")
   user.press("alt+s")
   user.press("alt+s")
   messagebox("", user.shown(w_customers) + " " + string(w_customers.rows.modifiedcount()))
   close(w_customers)
   open(w_both)
   by = string(w_both.orders.rowcount())
   user.press("down")
   messagebox("", by + " " + string(w_both.orders.rowcount()))
   close(w_both)
   open(w_filter)
   user.press("down f5 escape")
   statement = "create table department (id integer primary key, name text, part_of integer)"
   execute immediate :statement;
   statement = "create table person (id integer primary key, name text, department integer)"
   execute immediate :statement;
   insert into department values (1, 'Works', null), (2, 'Paint', 1);
   insert into person values (1, 'Ann', 1), (2, 'Bob', 2);
   commit;
   open(w_staff)
   user.press("home right right right")
   messagebox("", user.shown(w_staff))
   close(w_staff)
   open(w_pages)
   user.press("alt+o")
   messagebox("", w_pages.pages.p_orders.orders.rowcount())
   close(w_pages)
   statement = "create table article (number text primary key, name text, price decimal(10,2))"
   execute immediate :statement;
   insert into article values ('A1', 'Drill', 10);
   file = fileopen("prices.csv", linemode, write, lockwrite, replace)
   filewrite(file, "number,name,price~nA1,Drill,12.50~nA2,Saw,7")
   fileclose(file)
   messagebox("", f_prices("prices.csv"))
   select sum(price) into :by from article;
   messagebox("", by)
   messagebox("", f_stock())
   messagebox("", f_months_between(date("2027-1-31"), date("2027-3-30")))
   messagebox("", f_letters())
   messagebox("", string(f_iban("DE89 3704 0044 0532 0130 00")) + " " + string(f_iban("DE88 3704 0044 0532 0130 00")))
   messagebox("", f_words(2001219))
   messagebox("", f_compute("(12 + 3) * 1.2"))
   messagebox("", reader.text_of("turkish.txt", "CP1254") + string(isnull(reader.text_of("turkish.txt", "CP932"))))
   messagebox("", f_search("IŞIK") = f_search("ışık"))
   f_sort(names)
   messagebox("", names[1] + names[3])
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
            if setting := re.match(r"export (\w+)=\$PWD(.*)", command):
                os.environ[setting[1]] = os.getcwd() + setting[2]
            else:
                expect(command, printed)


def work(person, expected):
    Path("person.kxs").write_text(person)
    user = root / "tests/scripts/windows/n_user.sru"
    expect(f"kx compile -o person.kxl person.kxs *.sr[dfmuw] '{user}' && kx run person.kxl person", expected)


with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    follow("tutorial.md")
    work(FORM, "")
    expect("out/expenses report", "[Expenses] 5 expenses are in expenses.pdf\n")
    follow("next-steps.md")
    work(WINDOWS, "1 Hotel\n0\n[All expenses] Save the changes?\nfalse\n")
    expect("out/expenses report", "[Expenses] 1 expenses are in expenses.pdf\n")

with tempfile.TemporaryDirectory() as folder:
    os.chdir(folder)
    os.environ["LANG"] = "de_DE.UTF-8"
    for page in "edits", "functions", "graphs", "grids", "ink", "lists", "menus", "tabs-and-trees":
        follow(f"{page}.md")
    for page in "windows", "fields", "data", "files", "values", "paper", "application":
        follow(f"recipes/{page}.md")
    Path("turkish.txt").write_text("Işık", "cp1254")
    work(RECIPES, """true
107.5
[Kunden] Somebody else has just changed this customer. Please look, and change it again.
Kunden|Name|Ort|Berg|Molde|Lund|Voss|Speichern
ann
[Kunden] Somebody else has just changed this customer. Please look, and change it again.
[Kunden] Somebody else has just deleted this customer.
Kunden|Name|Ort|Berg|Molde|Lund|Odda|Speichern 0
0 1
[Orders of a customer] 0 orders
Paint|Works|Paint|Bob|Ann
1
2
19.5
Oslo; Bergen 7.25, Oslo 12.50, total 19.75
1
true
true false
two million one thousand two hundred nineteen
18
Işıktrue
true
AnnCy
""")
