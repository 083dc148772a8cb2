global type w_open from window
   title = "Orders without an invoice"; width = 1300; height = 1200; center = true
end type

event open
   rows.settransobject(sqlca)
   rows.retrieve()
   commit;
   timer(60)                                        // runs the next event each minute
end event

event timer
   f_refresh(rows)
end event

type rows from ravelin within w_open
   x = 32; y = 32; width = 1200; height = 900; taborder = 10; dataobject = "d_open"; vscrollbar = true
end type

type cb_invoice from commandbutton within w_open
   x = 32; y = 960; width = 400; height = 96; taborder = 20; text = "&Invoice"
end type

event clicked
   long row = rows.getselectedrow(0)                // not getrow: that is the next one if this one no longer exists
   if row = 0 then return 0
   if f_invoice(rows.getitemnumber(row, "id")) = 0 then messagebox(parent.title, "It got no number. Somebody else may have been quicker.")
   f_refresh(rows)
end event
