global type w_both from w_sheet
   title = "Customers and their orders"; width = 2600; height = 1100; center = true
end type

event open
   super.event open()
   customers.settransobject(sqlca)
   customers.retrieve()                             // its first row becomes the current one
end event

public function boolean save ()
   f_again(customers)
   return f_save(customers)
end function

type customers from n_grid within w_both
   x = 32; y = 32; width = 1500; height = 900; taborder = 10; dataobject = "d_customers"; vscrollbar = true
end type

event rowfocuschanged
   orders.reset()                                   // otherwise the old ones would stay if the server is down
   f_again(orders)
   if currentrow > 0 then orders.retrieve(getitemnumber(currentrow, "id"))
   commit;
end event

type orders from ravelin within w_both
   x = 1564; y = 32; width = 950; height = 900; taborder = 20; dataobject = "d_theirs"; vscrollbar = true
end type
