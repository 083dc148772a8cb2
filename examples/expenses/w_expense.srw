global type w_expense from window
   title = "Expenses"
   width = 1760; height = 880; center = true; resizable = false; maxbox = false
end type

event open
   form.settransobject(sqlca)
   form.insertrow(0)
end event

type form from ravelin within w_expense
   x = 32; y = 32; width = 1680; height = 560; taborder = 10; dataobject = "d_expense"
end type

type cb_save from commandbutton within w_expense
   x = 864; y = 640; width = 400; height = 96; taborder = 20; text = "&Save"
end type

event clicked
   if form.accepttext() = 1 and form.modifiedcount() = 0 then return 0    // nothing was typed
   if f_save(form) then
      form.reset()
      form.insertrow(0)
      form.setcolumn("purpose")
   end if
   form.setfocus()
end event

type cb_report from commandbutton within w_expense
   x = 1312; y = 640; width = 400; height = 96; taborder = 30; text = "&Report"
end type

event clicked
   f_report()
end event
