global type u_pictures from userobject
   backcolor = 1073741824
end type

type p_stock from picture within u_pictures
   x = 96; y = 80; width = 219; height = 192; picturename = "Custom053!"; fluxtiptext = "A stock picture"
end type

type phl_link from picturehyperlink within u_pictures
   x = 576; y = 80; width = 219; height = 192; picturename = "Custom014!"; url = "https://example.com/"
   fluxtiptext = "A picture that leads somewhere"
end type

type am_busy from animation within u_pictures
   x = 1056; y = 80; width = 219; height = 192; animationname = "busy.gif"; autoplay = true
   fluxtiptext = "An animation"
end type

type ln_rule from line within u_pictures
   beginx = 96; beginy = 360; endx = 1280; endy = 360; linecolor = 12234921; linestyle = dash
end type

type r_box from rectangle within u_pictures
   x = 96; y = 448; width = 320; height = 280; linecolor = 14515515; fillpattern = bdiagonal
end type

type rr_box from roundrectangle within u_pictures
   x = 528; y = 448; width = 320; height = 280; cornerwidth = 128; cornerheight = 112
   linecolor = 3973360; fillcolor = 3973360
end type

type ov_ring from oval within u_pictures
   x = 960; y = 448; width = 320; height = 280; linecolor = 9152571; linethickness = 16
end type
