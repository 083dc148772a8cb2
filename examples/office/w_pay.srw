global type w_pay from window
   title = "Pay"; width = 1100; height = 300; center = true
end type

event timer                                         // by now, the grey button has ignored whatever was waiting
   timer(0)
   cb_pay.enabled = true
end event

subroutine pay ()                                   // the work
   sleep(2)
end subroutine

type em_amount from editmask within w_pay
   x = 32; y = 36; width = 400; height = 88; taborder = 10; accessiblename = "Amount"
   maskdatatype = decimalmask; mask = "#,##0.00"
end type

type cb_pay from commandbutton within w_pay
   x = 464; y = 32; width = 400; height = 96; taborder = 20; text = "&Pay"; default = true
end type

event clicked
   enabled = false
   setpointer(hourglass)
   try
      pay()
   finally
      setpointer(arrow)
      timer(1, parent)                              // also after an error
   end try
end event
