global type w_login from window
   title = "Shop"; windowtype = response
   width = 1000; height = 520; center = true
end type

type sle_name from singlelineedit within w_login
   x = 32; y = 32; width = 900; height = 88; taborder = 10; accessiblename = "Name"
end type

type sle_password from singlelineedit within w_login
   x = 32; y = 152; width = 900; height = 88; taborder = 20; accessiblename = "Password"; password = true
end type

type cb_login from commandbutton within w_login
   x = 32; y = 288; width = 400; height = 96; taborder = 30; text = "&Log in"; default = true
end type

event clicked
   sqlca.dbms = "odbc"
   sqlca.servername = "shop"                        // databases.md has the other ways to name a server
   sqlca.logid = sle_name.text
   sqlca.logpass = sle_password.text
   connect;
   if sqlca.sqlcode = 0 then
      closewithreturn(parent, "yes")
   else
      messagebox(parent.title, "That didn't work: " + sqlca.sqlerrtext)
   end if
end event
