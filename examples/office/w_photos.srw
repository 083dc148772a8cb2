global type w_photos from w_customers
   width = 3000
end type

type rows from w_customers`rows within w_photos
end type

event rowfocuschanged                               // another customer
   long id
   blob bytes
   photo.visible = false
   if currentrow < 1 then return 0
   id = getitemnumber(currentrow, "id")
   selectblob photo into :bytes from customer where id = :id;
   commit;
   if len(bytes) > 0 then photo.visible = photo.setpicture(bytes) = 1
end event

type photo from picture within w_photos
   x = 1864; y = 32; width = 1050; height = 900
end type

type cb_photo from commandbutton within w_photos
   x = 464; y = 960; width = 400; height = 96; taborder = 30; text = "&Photo..."
end type

event clicked
   string path, name, problem
   blob bytes
   int file
   long count, id
   if rows.getrow() < 1 then return 0               // there is no customer
   if not save() then return 0                      // a new one has its key from now on
   id = rows.getitemnumber(rows.getrow(), "id")
   if getfileopenname("Photo", path, name, "jpg", "Photos,*.jpg;*.png") <> 1 then return 0
   file = fileopen(path, streammode, read)
   count = filereadex(file, bytes)
   fileclose(file)
   if count < 1 then return 0                       // it can't be read
   updateblob customer set photo = :bytes where id = :id;
   if sqlca.sqlcode = 0 then
      commit;
   end if
   if sqlca.sqlcode <> 0 then
      problem = sqlca.sqlerrtext
      rollback;
      messagebox(parent.title, problem, stopsign)
   end if
   rows.event rowfocuschanged(rows.getrow())
end event
