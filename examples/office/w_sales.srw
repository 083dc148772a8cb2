global type w_sales from window
   title = "Sales"; width = 2200; height = 1300; center = true
end type

event open
   int north = gr_sales.addseries("North")
   gr_sales.adddata(north, 42, "Q1")
   gr_sales.adddata(north, 55, "Q2")
   gr_sales.values.dispattr.format = "$#,##0"
end event

type gr_sales from graph within w_sales
   x = 32; y = 32; width = 2100; height = 1100; taborder = 10
   graphtype = columngraph; title = "Sales by quarter"; legend = legendatbottom
end type

event clicked
   int series, point
   if objectatpointer(series, point) <> graphdata then return 0
   messagebox(categoryname(point), seriesname(series) + ": " + string(getdata(series, point)))
end event
