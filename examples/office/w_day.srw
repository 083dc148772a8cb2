global type w_day from window
   title = "Which day?"; windowtype = response; width = 1100; height = 900; center = true
end type

event open
   cb_take.y = days.height + 64                     // a month is as large as its font needs
   resize(days.width + 96, days.height + 330)
end event

type days from monthcalendar within w_day
   x = 32; y = 32; taborder = 10
end type

type cb_take from commandbutton within w_day
   x = 32; width = 400; height = 96; taborder = 20; text = "&Take"; default = true
end type

event clicked
   date day
   days.getselecteddate(day)
   closewithreturn(parent, string(day, "yyyy-mm-dd"))
end event
