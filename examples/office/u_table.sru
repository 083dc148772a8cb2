global type u_table from commandbutton
   width = 400; height = 96
end type

event clicked
   messagebox("Restaurant", text)
end event
