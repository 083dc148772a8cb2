global type w_articles from w_sheet
   title = "Articles"; icon = "Table!"
   width = 2080; height = 1280
end type

event open
   super.event open()
   move(48, 40)
end event

function boolean save ()
   if rows.update(true, false) = 1 then       // false: it remembers what has changed, until that is stored
      commit;
      if sqlca.sqlcode = 0 then
         rows.resetupdate()
         w_shop.refresh()
         return true
      end if
      messagebox("Shop", sqlca.sqlerrtext, stopsign)
   end if                                     // else the control has said why
   rollback;
   return false
end function

// "No" leaves the rows alone: another sheet may refuse to close, and then this one stays, too.
event closequery
   if rows.accepttext() <> 1 then return 1    // what is being typed isn't allowed
   if rows.modifiedcount() + rows.deletedcount() = 0 then return 0
   integer answer = messagebox("Shop", "Save the articles?", question, yesnocancel)
   if answer = 3 then return 1
   if answer = 1 then
      if not save() then return 1
   end if
end event

type rows from w_sheet`rows within w_articles
   dataobject = "d_articles"
end type
