global type expenses from application
   zqmessagetitle = "Expenses"
end type

event open
   if not f_connect() then return
   if left(commandline, 6) = "report" then          // switches may follow
      f_report()
   else
      open(w_main)
   end if
end event
