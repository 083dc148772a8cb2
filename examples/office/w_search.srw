global type w_search from window
   title = "Orders"; width = 2400; height = 1200
end type

event resize                                        // the grid grows with the window
   found.resize(newwidth - 64, newheight - 192)
end event

type sle_name from singlelineedit within w_search
   x = 32; y = 32; width = 600; height = 88; taborder = 10; accessiblename = "Name"
end type

type sle_city from singlelineedit within w_search
   x = 664; y = 32; width = 600; height = 88; taborder = 20; accessiblename = "City"
end type

type cb_search from commandbutton within w_search
   x = 1296; y = 32; width = 400; height = 88; taborder = 30; text = "&Search"; default = true
end type

event clicked
   found.reset()                                    // else the old ones would stay if the server is away
   f_again(found)
   found.retrieve("%" + upper(sle_name.text) + "%", "%" + upper(sle_city.text) + "%")        // % stands for any text
   commit;
end event

type found from ravelin within w_search
   x = 32; y = 160; taborder = 40; dataobject = "d_found"; vscrollbar = true
end type

event doubleclicked                                 // row is 0 over the headings
   w_order order                                    // a window of its own for each order
   if row > 0 then openwithparm(order, getitemnumber(row, "id"))
end event
