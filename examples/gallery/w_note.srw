// A sheet of which there can be many. Its edit fills it.
global type w_note from window
   title = "Note"; icon = "DosEdit5!"
   width = 1600; height = 900
end type

event resize
   mle_text.resize(newwidth, newheight)
end event

type mle_text from multilineedit within w_note
   taborder = 10; border = false; vscrollbar = true; accessiblename = "Note"
end type
