#!/usr/bin/env python3
"""crowd.py KX [--all] [PEOPLE ROUNDS]: several people change customers and write orders in the office's windows at the same
time, each in a program of his own. Afterwards the database has what they were told was saved, and nothing else."""
import collections, os, subprocess, sys, tempfile
from pathlib import Path

sys.dont_write_bytecode = True
import run

PERSON = """-- crowd.sra --
global type crowd from application
end type

event open
   string me = left(commandline, pos(commandline, " ") - 1)
   long rounds = long(mid(commandline, pos(commandline, " ") + 1)), i
   n_user user
   f_connect(sqlca)
   if rounds = 0 then
      list_all()
      return
   end if
   randomize(asc(me))
   open(w_customers)
   for i = 1 to rounds
      if rand(3) = 1 then
         write_order(me + string(i))
      else
         change_customer(me + string(i))
      end if
      yield()                                         // messages that were posted
   end for
   halt
end event

subroutine change_customer (string value)
   long row = rand(w_customers.rows.rowcount() + 1)
   string column = "name"
   if row > w_customers.rows.rowcount() then
      row = w_customers.rows.insertrow(0)
   elseif rand(2) = 1 then
      column = "city"
   end if
   w_customers.rows.setitem(row, column, value)
   if w_customers.save() then messagebox("saved", string(w_customers.rows.getitemnumber(row, "id")) + column + " " + value)
   if rand(5) > 1 then return                         // others may have changed the rows that it goes on with
   w_customers.rows.retrieve()
   commit;
end subroutine

subroutine write_order (string value)
   long i, lines = rand(4)
   string text, name
   openwithparm(w_order, 0)
   w_order.head.setitem(1, "customer", rand(2))
   for i = 1 to lines
      if i > 1 then w_order.items.insertrow(0)
      name = value + "/" + string(i)
      if rand(9) = 1 then name = "Saw"                // the database takes only one
      w_order.items.setitem(i, "article", name)
      text += " " + name
   end for
   if w_order.save() then messagebox("saved", "order" + text)
   w_order.head.resetupdate()
   w_order.items.resetupdate()
   close(w_order)
end subroutine

subroutine list_all ()
   long id, before
   string name, city, text
   declare customers cursor for select id, name, coalesce(city, '') from customer;
   open customers;
   fetch customers into :id, :name, :city;
   while sqlca.sqlcode = 0
      messagebox("has", string(id) + "name " + name)
      messagebox("has", string(id) + "city " + city)
      fetch customers into :id, :name, :city;
   end while
   declare lines cursor for select o.id, i.article from orders o left join item i on i.orders = o.id order by o.id, i.id;
   open lines;
   fetch lines into :id, :name;
   while sqlca.sqlcode = 0
      if id <> before and before > 0 then messagebox("has", "order" + text)
      if id <> before then text = ""
      before = id
      text += " " + name
      fetch lines into :id, :name;
   end while
   messagebox("has", "order" + text)
end subroutine

-- first.sra --
global type first from application
end type

event open
   string statement = "create unique index one_line on item (article)"
   f_session()
   delete from orders;
   execute immediate :statement;
   commit;
end event
"""


def work(database, people, rounds):
    """What is wrong afterwards."""
    with tempfile.TemporaryDirectory() as folder:
        run.furnish(Path(folder), database)
        (Path(folder) / "crowd.kxs").write_text(PERSON)

        def program(*words):
            return subprocess.Popen([run.kx, *words], cwd=folder, text=True, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE,
                                    stderr=subprocess.STDOUT, env=os.environ | {"HOME": folder, "KX_REGISTRY": f"{folder}/registry"})

        sources = sorted(file.name for file in Path(folder).glob("*.sr[dfmpuw]"))
        for words in ["compile", "-o", "office.kxl", *sources, "crowd.kxs"], ["run", "office.kxl", "first"]:
            if said := program(*words).communicate()[0]:
                return [said]
        crowd = [program("run", "office.kxl", "crowd", chr(ord("a") + i), str(rounds)) for i in range(people)]
        told = [line for one in crowd for line in one.communicate()[0].splitlines()]
        has = [line[6:] for line in program("run", "office.kxl", "crowd", "x", "0").communicate()[0].splitlines()]

    saved, wrong = collections.defaultdict(set), []
    for line in told:
        if line.startswith("[saved] "):
            kind, _, value = line[8:].partition(" ")
            saved[kind].add(value)
    if not saved["order"] or len(saved) < 4:
        return ["hardly anything was saved"] + told[:20]
    for line in has:
        kind, _, value = line.partition(" ")
        first_values = "Berg", "Lund", "Oslo", "Bergen", ""
        if kind != "order" and value not in saved[kind] and (value not in first_values or saved[kind]):
            wrong.append(f"nobody was told that this is saved: {line}")
    orders = {line[6:] for line in has if line.startswith("order ")}
    wrong += [f"an order of which nobody was told: {order}" for order in orders - saved["order"]]
    wrong += [f"this order has gone or is another one: {order}" for order in saved["order"] - orders]
    wrong += [f"this customer has gone: {kind}" for kind in saved.keys() - {line.split(" ")[0] for line in has}]
    return wrong


numbers = [int(word) for word in run.words if word.isdigit()] or [3, 60]
failures = [f"{database}: {line}" for database in run.databases() for line in work(database, *numbers)[:20]]
sys.exit("\n".join(failures) or 0)
