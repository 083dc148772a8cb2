// The short scripts of docs/databases.md and pipelines.md
global type w_databases from window
end type

subroutine connect_to_file ()
   sqlca.dbms = "sqlite"
   sqlca.database = "/data/shop.db"      // or ":memory:"
   sqlca.dbparm = "create=yes"
   connect using sqlca;
end subroutine

subroutine connect_by_odbc ()
   sqlca.dbms = "odbc"
   sqlca.servername = "shop"             // a data source of this machine; `database` is optional
   sqlca.logid = "anna"
   sqlca.logpass = sle_password.text     // what the user has typed
   connect using sqlca;
end subroutine

subroutine choose_server ()
   sqlca.servername = profilestring("shop.ini", "database", "server", "shop")      // shop.ini: [database], and below it server=shop-test
end subroutine

subroutine connect_to_postgresql ()
   sqlca.dbms = "odbc"
   sqlca.dbparm = "connectstring='Driver=PostgreSQL Unicode;Servername=db.example.com;Port=5432;Database=shop;SSLmode=require'"
   sqlca.logid = "anna"
   sqlca.logpass = sle_password.text
   connect;
end subroutine

subroutine connect_to_mariadb ()
   sqlca.dbms = "odbc"
   sqlca.dbparm = "connectstring='Driver=MariaDB Unicode;Server=db.example.com;Port=3306;Database=shop;SSLVERIFY=1'"
   sqlca.logid = "anna"
   sqlca.logpass = sle_password.text
   connect;
end subroutine

subroutine move_customers (transaction server)
   pipeline copy
   datastore errors
   long next_id
   copy = create pipeline
   errors = create datastore
   copy.dataobject = "p_customer"
   if copy.start(sqlca, server, errors) <> 1 or copy.rowsinerror > 0 then messagebox("customer", "Not all rows were copied")
   select setval(pg_get_serial_sequence('customer', 'id'), max(id)) into :next_id from customer using server;
   commit using server;
end subroutine

subroutine copy_items (transaction archive)
   pipeline copy
   datastore errors
   int result
   copy = create pipeline
   errors = create datastore                   // or a ravelin control, in which people can correct them
   copy.dataobject = "p_items"                 // or copy.syntax = TEXT
   result = copy.start(sqlca, archive, errors, 9.99)
   if copy.rowsinerror > 0 then
      errors.setitem(1, 3, "A shorter name")   // column 1 is the message, then come those of the destination
      copy.repair(archive)
   end if
end subroutine

subroutine read_again ()
   list.retrieve()
   commit;                                       // otherwise the next retrieve returns the same rows
end subroutine

type sle_password from singlelineedit within w_databases
   x = 32; y = 32; width = 900; height = 88; taborder = 10; password = true
end type

type list from ravelin within w_databases
   x = 32; y = 160; width = 900; height = 500; taborder = 20; dataobject = "d_customers"
end type
