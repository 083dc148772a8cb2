global type w_main from w_expense
end type

type cb_all from commandbutton within w_main
   x = 32; y = 640; width = 400; height = 96; taborder = 40; text = "&All..."
end type

event clicked
   open(w_choice)
end event
