global type w_notes from w_sheet
   title = "Notes"; width = 3000; height = 1500; center = true
   long shown                                       // whose notes are on the screen
end type

event open
   super.event open()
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
   f_again(notes)
   if not f_save(notes) then return false
   body.modified = false
   return true
end function

subroutine follow ()                                // shows the notes of the list's customer
   long id, row = customers.getrow()
   int answer
   if row > 0 then id = customers.getitemnumber(row, "id")
   if id = shown then return                        // the list was only fetched again
   if body.modified then answer = this.event closequery()       // asks as if the window were closing
   if answer <> 0 then                              // back to the text's customer, whom a search may hide
      customers.setfilter("")
      customers.filter()
      customers.setrow(customers.find("id = " + string(shown), 1, customers.rowcount()))
      return
   end if
   shown = id
   title = "Notes"
   body.visible = false
   notes.reset()                                    // otherwise the old ones would stay if the server is down
   f_again(notes)
   if row > 0 then notes.retrieve(id)
   commit;
   if notes.rowcount() = 0 then return
   title = "Notes about " + notes.getitemstring(1, "name")
   body.visible = body.load(notes.getitemstring(1, "notes"))
   if not body.visible then messagebox(title, "This text can't be shown.")
end subroutine

type customers from ravelin within w_notes
   x = 32; y = 32; width = 900; height = 1320; taborder = 10; dataobject = "d_customers"; vscrollbar = true
end type

event rowfocuschanged                               // after a click, a search, a deletion, or when the list was fetched again
   parent.post follow()
end event

type notes from n_grid within w_notes               // the row of the text that is shown
   visible = false; dataobject = "d_notes"
end type

type body from n_text within w_notes
   x = 960; y = 32; width = 1960; height = 1180; taborder = 20; visible = false; accessiblename = "Notes"
   toolbar = true; popmenu = true; vscrollbar = true
end type

type cb_save from commandbutton within w_notes
   x = 960; y = 1250; width = 400; height = 96; taborder = 30; text = "&Save"
end type

event clicked
   save()
   body.setfocus()
end event
