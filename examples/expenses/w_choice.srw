global type w_choice from w_list
   string kind = "All"
end type

type cb_kind from commandbutton within w_choice
   x = 928; y = 1152; width = 400; height = 96; taborder = 40; text = "&Kind..."
end type

event clicked
   string answer
   openwithparm(w_kind, kind)
   answer = message.stringparm
   if answer = "" then return 0
   kind = answer
   if kind = "All" then
      list.setfilter("")
   else
      list.setfilter("kind = '" + kind + "'")
   end if
   list.filter()
end event
