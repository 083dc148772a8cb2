global type w_team from window
   title = "Drag people to another department"; width = 2000; height = 900; center = true
end type

event open
   works.settransobject(sqlca)
   paint.settransobject(sqlca)
   post refresh()
end event

subroutine refresh ()
   works.retrieve(1)
   paint.retrieve(2)
   commit;
end subroutine

subroutine move (ravelin from, long department)     // the rows stay in their table: only a column gets another value
   from.setitem(from.getrow(), "department", department)
   f_save(from)
   refresh()
end subroutine

type works from ravelin within w_team
   x = 32; y = 32; width = 900; height = 700; taborder = 10; dataobject = "d_team"
end type

event clicked
   if row > 0 then drag(begin)
   return 0
end event

event dragdrop
   if source = paint then move(paint, 1)
end event

type paint from ravelin within w_team
   x = 1000; y = 32; width = 900; height = 700; taborder = 20; dataobject = "d_team"
end type

event clicked
   if row > 0 then drag(begin)
   return 0
end event

event dragdrop
   if source = works then move(works, 2)
end event
