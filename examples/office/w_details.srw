global type w_details from w_sheet
   title = "Customers"; width = 2500; height = 1200; center = true
end type

event open
   super.event open()
   customers.settransobject(sqlca)
   customers.modify("ravelin.locked=yes city.visible=no")       // people type beside the list
   customers.retrieve()
   commit;
   customers.sharedata(details)                     // from now on both have the same rows
end event

public function boolean save ()
   if details.accepttext() <> 1 then return false
   f_again(customers)
   return f_save(customers)
end function

type customers from n_grid within w_details
   x = 32; y = 32; width = 1000; height = 1000; taborder = 10; dataobject = "d_customers"; vscrollbar = true
end type

event rowfocuschanging                              // what is being typed there may not be allowed
   if details.accepttext() <> 1 then return 1
   return 0
end event

event rowfocuschanged
   details.setrow(currentrow)
end event

type details from ravelin within w_details
   x = 1064; y = 32; width = 1380; height = 328; taborder = 20; dataobject = "d_customer"
end type

event rowfocuschanged                               // Page Down also moves to the next row
   customers.scrolltorow(currentrow)
end event

type cb_save from commandbutton within w_details
   x = 1064; y = 392; width = 400; height = 96; taborder = 30; text = "&Save"
end type

event clicked
   save()
   details.setfocus()
end event
