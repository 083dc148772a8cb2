global type u_buttons from userobject
   width = 864; height = 1240
end type

type st_heading from u_heading within u_buttons
   text = "Buttons"
end type

type cb_normal from commandbutton within u_buttons
   y = 80; width = 416; height = 96; taborder = 10; text = "&Normal"
end type

event clicked
   f_tell("Normal")
end event

type cb_default from commandbutton within u_buttons
   x = 448; y = 80; width = 416; height = 96; taborder = 20; text = "Default"; default = true
end type

event clicked
   f_tell("Default")
end event

type pb_save from picturebutton within u_buttons
   y = 204; width = 416; height = 96; taborder = 30; text = "&Save"; picturename = "Save!"
   fluxtiptext = "A button with a picture"
end type

event clicked
   f_tell("Save")
end event

type cb_disabled from commandbutton within u_buttons
   x = 448; y = 204; width = 416; height = 96; taborder = 40; text = "Disabled"; enabled = false
end type

type cb_flat from commandbutton within u_buttons
   y = 328; width = 416; height = 96; taborder = 50; text = "Flat"; flatstyle = true
end type

type shl_link from statichyperlink within u_buttons
   x = 448; y = 344; width = 416; height = 64; taborder = 60; text = "A link"; alignment = center
   url = "https://example.com/"; focusrectangle = true
end type

type cbx_on from checkbox within u_buttons
   y = 472; width = 416; height = 80; taborder = 70; text = "Checked"; checked = true
end type

event clicked
   f_tell("Checked is " + string(checked))
end event

type cbx_mixed from checkbox within u_buttons
   x = 448; y = 472; width = 416; height = 80; taborder = 80; text = "Mixed"; threestate = true; thirdstate = true
end type

type cbx_off from checkbox within u_buttons
   y = 560; width = 416; height = 80; taborder = 90; text = "Off"
end type

type cbx_disabled from checkbox within u_buttons
   x = 448; y = 560; width = 416; height = 80; taborder = 100; text = "Disabled"; checked = true; enabled = false
end type

type gb_delivery from groupbox within u_buttons
   y = 700; width = 864; height = 500; taborder = 110; text = "De&livery"
end type

type rb_collect from radiobutton within u_buttons
   x = 64; y = 792; width = 704; height = 80; text = "Collect"; checked = true
end type

type rb_express from radiobutton within u_buttons
   x = 64; y = 884; width = 704; height = 80; text = "Express"
end type

type rb_freight from radiobutton within u_buttons
   x = 64; y = 976; width = 704; height = 80; text = "Freight"
end type

type rb_air from radiobutton within u_buttons
   x = 64; y = 1068; width = 704; height = 80; text = "By air"; enabled = false
end type
