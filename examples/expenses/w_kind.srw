global type w_kind from window
   title = "Which kind?"; windowtype = response
   width = 880; height = 420; center = true
end type

event open
   kinds.text = message.stringparm
end event

type kinds from dropdownlistbox within w_kind
   x = 32; y = 32; width = 800; height = 400; taborder = 10
   item = {"All", "Food", "Travel", "Other"}
end type

type cb_show from commandbutton within w_kind
   x = 32; y = 160; width = 384; height = 96; taborder = 20; text = "&Show"; default = true
end type

event clicked
   closewithreturn(parent, kinds.text)
end event

type cb_cancel from commandbutton within w_kind
   x = 448; y = 160; width = 384; height = 96; taborder = 30; text = "Cancel"; cancel = true
end type

event clicked
   closewithreturn(parent, "")
end event
