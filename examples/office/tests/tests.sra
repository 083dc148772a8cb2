global type tests from application
   long failures
end type

event open
   sqlca.dbms = "sqlite"
   sqlca.database = ":memory:"                      // a new database each time
   connect;
   expect("tables", string(f_tables()), "true")
   insert into customer (name) values ('Berg');
   insert into orders (customer) values (1);
   commit;
   expect("first invoice", string(f_invoice(1)), "1")
   expect("no second one", string(f_invoice(1)), "0")
   open(w_customers)
   w_customers.rows.setitem(1, "city", "Oslo")
   w_customers.cb_save.event clicked()              // as if it had been pressed
   expect("saved", string(w_customers.rows.modifiedcount()), "0")
   close(w_customers)
end event

event close
   message.longparm = failures                      // the exit status
end event

subroutine expect (string what, string found, string expected)
   if found = expected then return
   failures++
   messagebox(what, found + " instead of " + expected)
end subroutine
