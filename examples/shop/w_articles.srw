global type w_articles from w_sheet
   title = "Articles"; icon = "Table!"
   width = 2080; height = 1280
   unsaved = "Save the articles?"
end type

event open
   super.event open()
   move(48, 40)
end event

// The list is sorted again, so the reader's article may have another row now.
subroutine refresh ()
   long id, row = rows.getrow()
   if row > 0 then id = rows.getitemnumber(row, "id")
   super.refresh()
   row = rows.find("id = " + string(id), 1, rows.rowcount())
   if row > 0 then rows.setrow(row)
end subroutine

function boolean save ()
   string problem
   if rows.update(true, false) = 1 then       // false: it remembers what has changed, until that is stored
      commit;
      if sqlca.sqlcode = 0 then
         rows.resetupdate()
         w_shop.refresh()
         return true
      end if
      problem = sqlca.sqlerrtext
   end if
   rollback;                                  // the control now says what it has found wrong
   if problem <> "" then messagebox("Shop", problem, stopsign)
   return false
end function

type rows from w_sheet`rows within w_articles
   dataobject = "d_articles"
end type
