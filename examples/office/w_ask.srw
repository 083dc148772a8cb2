global type w_ask from window
   title = "Order"; windowtype = response; width = 1500; height = 420; center = true
end type

event open
   st_question.text = message.stringparm
end event

type st_question from statictext within w_ask
   x = 32; y = 32; width = 1400; height = 72
end type

type cb_send from commandbutton within w_ask
   x = 32; y = 160; width = 450; height = 96; taborder = 10; text = "&Send now"; default = true
end type

event clicked
   closewithreturn(parent, "send")
end event

type cb_later from commandbutton within w_ask
   x = 500; y = 160; width = 450; height = 96; taborder = 20; text = "&Later"; cancel = true
end type

event clicked
   closewithreturn(parent, "later")
end event
