// The application out of the recipes. `kx run office.kxl office try` needs neither a server nor a login: its data are in a
// file of SQLite.
global type office from application
   zqmessagetitle = "Office"
   long failures                                     // of a job that runs unattended
end type

external prototypes
function long wait_for (string command) library "libc.so.6" alias for "system;ansi"
end prototypes

event open
   long customers
   if commandline = "rates" then                     // a job at night, when nobody can log in
      sqlca.dbms = "odbc"
      sqlca.servername = "shop"
      sqlca.logid = "night"
      sqlca.logpass = profilestring("/etc/shop/night.ini", "database", "password", "")
      connect;
      f_rates("https://example.org/rates.json")
      return
   end if
   if commandline = "try" then
      sqlca.dbms = "sqlite"
      sqlca.database = f_data_folder() + "/office.db"
      sqlca.dbparm = "create=yes"
      connect;
   else
      open(w_login)
      if message.stringparm <> "yes" then return     // it was closed
   end if
   if not f_tables() then return
   if commandline = "try" then                       // with a few customers to begin with
      select count(*) into :customers from customer;
      if customers = 0 then
         insert into customer (name, city) values ('Berg', 'Oslo'), ('Dahl', 'Molde'), ('Lund', 'Bergen');
      end if
      commit;
   end if
   idle(600)
   open(w_office)
end event

event idle
   halt close
end event

event systemerror
   int file = fileopen(f_data_folder() + "/errors.log", linemode, write, lockwrite, append)
   filewrite(file, string(datetime(today(), now()), "yyyy-mm-dd hh:mm:ss") + " " + error.object + ", " &
      + error.objectevent + ", line " + string(error.line) + ": " + error.text)
   fileclose(file)
   rollback;                              // what the script had begun
   messagebox("Expenses", "That went wrong:~r~n" + error.text, stopsign)
end event

event close
   message.longparm = failures
end event
