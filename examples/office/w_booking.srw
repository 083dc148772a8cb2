global type w_booking from window
   title = "Booking"; width = 1500; height = 560; center = true
end type

type st_amount from statictext within w_booking
   x = 32; y = 48; width = 300; height = 72; text = "&Amount:"
end type

type em_amount from editmask within w_booking
   x = 340; y = 32; width = 400; height = 88; taborder = 10; accelerator = 97       // Alt+A
   maskdatatype = decimalmask; mask = "#,##0.00"
end type

type gb_kind from groupbox within w_booking
   x = 800; y = 16; width = 600; height = 260; taborder = 20; text = "Kind"
end type

type rb_in from radiobutton within w_booking
   x = 840; y = 88; width = 400; height = 72; text = "&Paid in"; checked = true
end type

type rb_out from radiobutton within w_booking
   x = 840; y = 168; width = 400; height = 72; text = "Paid &out"
end type

type cbx_receipt from checkbox within w_booking
   x = 340; y = 176; width = 440; height = 72; taborder = 15; text = "&Receipt"
end type

type cb_book from commandbutton within w_booking
   x = 32; y = 300; width = 400; height = 96; taborder = 30; text = "&Book"; default = true
end type

event clicked
   decimal(2) amount
   if em_amount.getdata(amount) <> 1 then return 0  // nothing was typed
   if rb_out.checked then amount = - amount
   if cbx_receipt.checked then messagebox(parent.title, string(amount, "#,##0.00"))
end event
