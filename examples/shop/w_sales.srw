global type w_sales from w_sheet
   title = "Sales"; icon = "Graph!"
   width = 2368; height = 2240
end type

event open
   super.event open()
   move(2176, 40)
end event

type rows from w_sheet`rows within w_sales
   dataobject = "d_sales"
end type
