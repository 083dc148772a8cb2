global type w_notes from w_sheet
   title = "Notes"; width = 3000; height = 1500; center = true
end type

event open
   super.event open()
   notes.settransobject(sqlca)
   customers.settransobject(sqlca)
   customers.modify("ravelin.locked=yes")           // only to choose one
   customers.retrieve()
   commit;
end event

subroutine keep ()                                  // into the row, which knows what isn't saved yet
   if body.visible and body.modified then notes.setitem(1, "notes", body.content())
end subroutine

event closequery
   keep()
   return super.event closequery()
end event

public function boolean save ()
   keep()
   if not f_save(notes) then return false
   body.modified = false
   return true
end function

type customers from ravelin within w_notes
   x = 32; y = 32; width = 900; height = 1320; taborder = 10; dataobject = "d_customers"; vscrollbar = true
end type

event rowfocuschanging                              // asks as if the window closed; Cancel stays here
   return parent.event closequery()
end event

event rowfocuschanged
   body.visible = false
   notes.reset()
   if currentrow > 0 then notes.retrieve(getitemnumber(currentrow, "id"))
   commit;
   if notes.rowcount() = 0 then return 0            // somebody else has deleted this customer
   body.visible = body.load(notes.getitemstring(1, "notes"))
   if not body.visible then messagebox(parent.title, "This text can't be shown.")
   return 0
end event

type notes from n_grid within w_notes               // the row of the text that is shown
   visible = false; dataobject = "d_notes"
end type

type body from n_text within w_notes
   x = 960; y = 32; width = 1960; height = 1180; taborder = 20; toolbar = true; popmenu = true; vscrollbar = true
end type

type cb_save from commandbutton within w_notes
   x = 960; y = 1250; width = 400; height = 96; taborder = 30; text = "&Save"
end type

event clicked
   save()
   body.setfocus()
end event
