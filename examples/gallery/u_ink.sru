global type u_ink from userobject
   backcolor = 1073741824
end type

type st_sign from statictext within u_ink
   x = 64; y = 48; width = 640; height = 64; text = "Sign here"; backcolor = 1073741824
end type

type ip_signature from inkpicture within u_ink
   x = 64; y = 136; width = 1024; height = 296; inkcolor = 13921066; accessiblename = "Signature"
end type

type cb_wipe from commandbutton within u_ink
   x = 800; y = 28; width = 288; height = 92; taborder = 10; text = "Wipe"
end type

event clicked
   ip_signature.resetink()
end event

type st_write from statictext within u_ink
   x = 64; y = 448; width = 1024; height = 64; text = "Write here; a stroke to the left erases a letter"; backcolor = 16777215
end type

type ie_note from inkedit within u_ink
   x = 64; y = 520; width = 1024; height = 240; taborder = 20; usemouseforinput = true; accessiblename = "Note"
end type
