global type u_pictures from userobject
   backcolor = 1073741824
end type

type p_stock from picture within u_pictures
   x = 64; y = 80; width = 219; height = 192; picturename = "Custom053!"; fluxtiptext = "A stock picture"
   accessiblename = "A stock picture"
end type

type phl_link from picturehyperlink within u_pictures
   x = 448; y = 80; width = 219; height = 192; picturename = "Custom014!"; url = "https://example.com/"
   fluxtiptext = "A picture that leads somewhere"; accessiblename = "A picture that leads somewhere"
end type

type am_busy from animation within u_pictures
   x = 832; y = 80; width = 219; height = 192; animationname = "busy.gif"; autoplay = true
   fluxtiptext = "An animation"; accessiblename = "An animation"
end type

type ln_rule from line within u_pictures
   beginx = 64; beginy = 360; endx = 1056; endy = 360; linecolor = 12234921; linestyle = dash
end type

type r_box from rectangle within u_pictures
   x = 64; y = 448; width = 288; height = 280; linecolor = 14515515; fillpattern = bdiagonal
end type

type rr_box from roundrectangle within u_pictures
   x = 416; y = 448; width = 288; height = 280; cornerwidth = 128; cornerheight = 112
   linecolor = 3973360; fillcolor = 3973360
end type

type ov_ring from oval within u_pictures
   x = 768; y = 448; width = 288; height = 280; linecolor = 9152571; linethickness = 16
end type
