global type w_visits from w_sheet
   title = "Visits"; width = 2500; height = 1000; center = true
   date shown                                       // the day of the rows
end type

event open
   super.event open()
   rows.settransobject(sqlca)
   show_day(today())
end event

subroutine show_day (date day)
   shown = day
   rows.modify("day.initial_value=" + string(day, "yyyy-mm-dd"))         // of new rows
   rows.reset()                                     // otherwise the old ones would stay if the server is down
   f_again(rows)
   rows.retrieve(day)
   commit;
end subroutine

public function boolean save ()
   f_again(rows)
   return f_save(rows)
end function

type days from monthcalendar within w_visits
   x = 32; y = 32; taborder = 20
end type

event datechanged
   date day
   getselecteddate(day)
   if parent.event closequery() = 0 then            // asks about changes, as if the window were closing
      show_day(day)
   else
      setselecteddate(shown)                        // Cancel, or they can't be stored
   end if
end event

type rows from n_grid within w_visits
   x = 1000; y = 32; width = 1400; height = 700; taborder = 10; dataobject = "d_visits"; vscrollbar = true
end type

type cb_new from commandbutton within w_visits
   x = 1000; y = 764; width = 400; height = 96; taborder = 30; text = "&New"
end type

event clicked
   rows.setrow(rows.insertrow(0))
   rows.setcolumn("start")
   rows.setfocus()
end event

type cb_save from commandbutton within w_visits
   x = 1432; y = 764; width = 400; height = 96; taborder = 40; text = "&Save"
end type

event clicked
   save()
   rows.setfocus()
end event
