global type w_customers from w_sheet
   title = "Customers"; width = 1900; height = 1200; center = true
end type

event open
   super.event open()
   rows.settransobject(sqlca)
   rows.retrieve()
   commit;
end event

public function boolean save ()
   return f_save(rows)
end function

type rows from n_grid within w_customers
   x = 32; y = 32; width = 1800; height = 900; taborder = 10; dataobject = "d_customers"; vscrollbar = true
end type

type cb_save from commandbutton within w_customers
   x = 32; y = 960; width = 400; height = 96; taborder = 20; text = "&Save"
end type

event clicked
   save()
   rows.setfocus()
end event
