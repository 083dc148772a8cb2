global type u_borders from userobject
   backcolor = 1073741824
end type

type st_box from statictext within u_borders
   x = 64; y = 64; width = 480; height = 112; text = "Box"; alignment = center; border = true; borderstyle = stylebox
end type

type st_lowered from statictext within u_borders
   x = 608; y = 64; width = 480; height = 112; text = "Lowered"; alignment = center; border = true
   borderstyle = stylelowered
end type

type st_raised from statictext within u_borders
   x = 64; y = 240; width = 480; height = 112; text = "Raised"; alignment = center; border = true
   borderstyle = styleraised
end type

type st_shadow from statictext within u_borders
   x = 608; y = 240; width = 480; height = 112; text = "Shadow"; alignment = center; border = true
   borderstyle = styleshadowbox
end type
