// The short scripts of docs/recipes/application.md
global type w_application from window
end type

event open
   cb_prices.visible = f_is("manager")
end event

function boolean change_password ()
   string problem
   string statement = "alter user current_user password '" + f_replace(sle_new.text, "'", "''") + "'"
   execute immediate :statement;
   if sqlca.sqlcode = 0 then
      commit;
   end if
   if sqlca.sqlcode = 0 then
      sqlca.logpass = sle_new.text                     // for the next connect
   else
      problem = sqlca.sqlerrtext
      rollback;
      messagebox("Password", problem)
   end if
   return problem = ""
end function

subroutine use_passwords (string stored)
   n_password passwords
   stored = passwords.hash(sle_new.text)               // for the table; a different text each time
   if passwords.fits(sle_new.text, stored) then open(w_customers)
end subroutine

subroutine start_once (string folder)
   if fileopen(folder + "/running", linemode, write, lockreadwrite) = -1 then      // it stays open until the end
      messagebox("Shop", "The program is already running.")
      return
   end if
end subroutine

function string weigh ()
   string line
   int file
   string path = f_data_folder() + "/weight.txt"       // a folder of the user's own
   if wait_for("stty -F /dev/ttyUSB0 9600 && timeout 5 head -n 1 /dev/ttyUSB0 > '" + path + "'") = 0 then
      file = fileopen(path)
      fileread(file, line)                             // such as "12.50 kg"
      fileclose(file)
   end if
   return line
end function

subroutine send ()
   if wait_for("curl --fail --netrc -T orders.csv ftp://example.org/in/") <> 0 then messagebox("Orders", "They weren't sent.")
   if wait_for("scp -B orders.csv shop@example.org:in/") <> 0 then messagebox("Orders", "They weren't sent.")
end subroutine

subroutine encrypt ()
   wait_for("openssl enc -aes-256-cbc -pbkdf2 -pass file:key.txt -in orders.csv -out orders.csv.enc")
   wait_for("openssl enc -d -aes-256-cbc -pbkdf2 -pass file:key.txt -in orders.csv.enc -out orders.csv")
end subroutine

subroutine show_contract ()
   inet web
   getcontextservice("Internet", web)
   web.hyperlinktourl("file:///home/ann/contract.pdf")
end subroutine

type sle_new from singlelineedit within w_application
   x = 32; y = 32; width = 900; height = 88; taborder = 10; accessiblename = "New password"; password = true
end type

type cb_prices from commandbutton within w_application
   x = 32; y = 300; width = 400; height = 96; taborder = 20; text = "&Prices"
end type

type shl_site from statichyperlink within w_application
   x = 32; y = 200; width = 900; height = 72; text = "Our site"; url = "https://example.org"
end type
