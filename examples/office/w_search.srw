global type w_search from window
   title = "Orders"; width = 2400; height = 1200
end type

event resize                                        // the grid grows with the window
   found.resize(newwidth - 64, newheight - 192)
end event

type st_name from statictext within w_search
   x = 32; y = 48; width = 150; height = 72; text = "Name"
end type

type sle_name from singlelineedit within w_search
   x = 200; y = 32; width = 500; height = 88; taborder = 10; accessiblename = "Name"
end type

event getfocus                                      // so that another name replaces the last one
   selecttext(1, len(text))
end event

type st_city from statictext within w_search
   x = 740; y = 48; width = 120; height = 72; text = "City"
end type

type sle_city from singlelineedit within w_search
   x = 860; y = 32; width = 500; height = 88; taborder = 20; accessiblename = "City"
end type

event getfocus
   selecttext(1, len(text))
end event

type cb_search from commandbutton within w_search
   x = 1400; y = 32; width = 400; height = 88; taborder = 30; text = "&Search"; default = true
end type

event clicked
   found.reset()                                    // otherwise the old ones would stay if the server is down
   f_again(found)
   found.retrieve("%" + upper(sle_name.text) + "%", "%" + upper(sle_city.text) + "%")        // % stands for any text
   commit;
end event

type found from ravelin within w_search
   x = 32; y = 160; taborder = 40; dataobject = "d_found"; vscrollbar = true
   event enter kxm_zqnprocessenter
end type

event doubleclicked                                 // row is 0 over the headings
   w_order order                                    // a window of its own for each order
   if row > 0 then openwithparm(order, getitemnumber(row, "id"))
end event

event enter
   this.event doubleclicked(0, 0, getrow(), object.id)
   return 1                                         // otherwise Enter would also press Search
end event
