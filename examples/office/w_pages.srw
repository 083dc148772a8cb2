global type w_pages from window
   title = "Customer"; width = 2000; height = 1200; center = true
end type

type pages from tab within w_pages
   x = 32; y = 32; width = 1900; height = 1000; taborder = 10; createondemand = true
end type

type p_address from u_address within pages          // a user object of its own, see below
   text = "&Address"
end type

type p_orders from userobject within pages
   text = "&Orders"
end type

event constructor
   post fill()                                      // when its controls are there
end event

subroutine fill ()
   orders.settransobject(sqlca)
   orders.retrieve("%", "%")
   commit;
end subroutine

type orders from ravelin within p_orders
   x = 32; y = 32; width = 1780; height = 760; taborder = 10; dataobject = "d_found"; vscrollbar = true
end type
