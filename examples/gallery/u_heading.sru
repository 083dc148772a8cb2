// A control of your own: a static text that looks like a heading.
global type u_heading from statictext
   width = 704; height = 64; weight = 700; textcolor = 134217734
end type
