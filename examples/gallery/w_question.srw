// A response window: `open` returns when it has closed, with its answer in `message`.
global type w_question from window
   windowtype = response
   title = "Question"
   width = 1472; height = 480; center = true
end type

event open
   sle_name.text = message.stringparm
end event

type st_name from statictext within w_question
   x = 64; y = 72; width = 256; height = 64; text = "Name"
end type

type sle_name from singlelineedit within w_question
   x = 320; y = 56; width = 1056; height = 92; taborder = 10
end type

type cb_ok from commandbutton within w_question
   x = 640; y = 220; width = 352; height = 96; taborder = 20; text = "OK"; default = true
end type

event clicked
   closewithreturn(parent, sle_name.text)
end event

type cb_cancel from commandbutton within w_question
   x = 1024; y = 220; width = 352; height = 96; taborder = 30; text = "Cancel"; cancel = true
end type

event clicked
   closewithreturn(parent, "")
end event
