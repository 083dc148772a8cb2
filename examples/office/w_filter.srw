global type w_filter from window
   title = "Orders of a customer"; width = 1500; height = 500; center = true
   long ids[]                                       // the key of each item
   long customer                                    // that of the chosen one
end type

event open
   long id
   string name
   declare all_customers cursor for select id, name from customer order by name;
   open all_customers;
   fetch all_customers into :id, :name;
   while sqlca.sqlcode = 0
      ids[customers.additem(name)] = id
      fetch all_customers into :id, :name;
   end while
   close all_customers;
   commit;
end event

event key                                           // whichever control has the focus
   if key = keyf5 then cb_find.event clicked()
   if key = keyescape then close(this)
end event

type customers from dropdownlistbox within w_filter
   x = 32; y = 32; width = 700; height = 600; taborder = 10; accessiblename = "Customer"
   sorted = false                                   // the statement has sorted them
end type

event selectionchanged                              // at each letter of a name that somebody types
   customer = ids[index]
   cb_find.enabled = true
end event

type em_from from editmask within w_filter
   x = 32; y = 160; width = 400; height = 88; taborder = 20; accessiblename = "Since"
   maskdatatype = datemask; mask = "yyyy-mm-dd"
end type

type cb_day from commandbutton within w_filter
   x = 440; y = 160; width = 100; height = 88; taborder = 30; text = "..."; accessiblename = "Calendar"
end type

event clicked
   open(w_day)                                      // the next recipe
   if message.stringparm <> "" then em_from.text = message.stringparm
   em_from.setfocus()
end event

type cb_find from commandbutton within w_filter
   x = 800; y = 32; width = 400; height = 96; taborder = 40; text = "&Find"; enabled = false; default = true
end type

event clicked
   long orders
   date since
   if customer = 0 then return 0                    // F5 comes here, too
   if em_from.getdata(since) <> 1 then since = date("1900-1-1")
   select count(*) into :orders from orders where customer = :customer and day >= :since;
   commit;
   messagebox(parent.title, string(orders) + " orders")
end event
