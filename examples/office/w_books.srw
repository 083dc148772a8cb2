// A list of books: sorted by a click on a heading, filtered while somebody types, and put into an order by hand.
global type w_books from w_sheet
   title = "Books"; width = 2200; height = 1200; center = true
end type

event open
   string look, filter = rows.describe("ravelin.filter")
   super.event open()
   if registryget("HKEY_CURRENT_USER\Software\Shop\columns", title + " v1", look) = 1 then rows.create(look)
   rows.setfilter(filter)                           // not what somebody searched for yesterday
   rows.settransobject(sqlca)
   rows.retrieve()
   commit;
end event

event close
   super.event close()
   registryset("HKEY_CURRENT_USER\Software\Shop\columns", title + " v1", rows.describe("ravelin.definition"))
end event

public function boolean save ()
   return f_save(rows)
end function

type st_find from statictext within w_books
   x = 32; y = 48; width = 300; height = 72; text = "&Find:"
end type

type sle_find from singlelineedit within w_books
   x = 340; y = 32; width = 800; height = 88; taborder = 10; accelerator = 102
   event typed kxm_enchange
end type

event typed
   string wanted = f_search(text)
   if wanted <> "" then wanted = 'pos(f_search(coalesce(title, "") + " " + coalesce(author, "")), ' + f_quoted(wanted, '"') + ") > 0"
   rows.setfilter(wanted)
   rows.filter()
end event

type rows from n_grid within w_books
   x = 32; y = 160; width = 2100; height = 800; taborder = 20; dataobject = "d_books"; vscrollbar = true
   string order
end type

event clicked
   string column
   if row > 0 or isnull(zqo) then return 0
   if accepttext() <> 1 then return 0               // what is being typed counts, too
   column = zqo.name
   if describe(column + ".editor") = "lookup" then column = "shown(" + column + ")"      // otherwise by the hidden key
   if column = order then column += " desc"
   order = column
   setsort(column)
   sort()
   return 0
end event

type cb_up from commandbutton within w_books
   x = 32; y = 992; width = 400; height = 96; taborder = 30; text = "&Up"
end type

event clicked
   long place, row
   if not save() then return 0                      // what else has changed
   rows.setsort("place")                            // somebody may have clicked a heading
   rows.sort()
   row = rows.getrow()                              // the same one, wherever it is now
   if row < 2 then return 0
   place = rows.getitemnumber(row, "place")         // the two swap places
   rows.setitem(row, "place", rows.getitemnumber(row - 1, "place"))
   rows.setitem(row - 1, "place", place)
   if not save() then rows.retrieve()               // somebody else has just moved one of them
   commit;
   rows.sort()
end event

type cb_sum from commandbutton within w_books
   x = 464; y = 992; width = 400; height = 96; taborder = 40; text = "&Sum"
end type

event clicked
   dec total
   long row = rows.getselectedrow(0)
   if rows.accepttext() <> 1 then return 0          // what is being typed counts, too
   while row > 0
      if not isnull(rows.getitemnumber(row, "quantity")) then total += rows.getitemnumber(row, "quantity")
      row = rows.getselectedrow(row)
   end while
   messagebox("Selected", string(total))
end event

type cb_save from commandbutton within w_books
   x = 896; y = 992; width = 400; height = 96; taborder = 50; text = "Sa&ve"
end type

event clicked
   save()
end event
