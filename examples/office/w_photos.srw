global type w_photos from w_customers
   width = 3000
end type

subroutine show_photo (blob bytes)                  // in its own proportions, as large as possible
   uint wide, high                                  // a large photo has more units than an integer holds
   double scale
   photo.originalsize = true                        // the control gets the photo's size
   if photo.setpicture(bytes) <> 1 then return
   wide = photo.width
   high = photo.height
   scale = min(1050 / wide, 900 / high)
   photo.originalsize = false
   photo.resize(wide * scale, high * scale)
   photo.visible = true
end subroutine

type rows from w_customers`rows within w_photos
end type

event rowfocuschanged                               // another customer
   long id
   blob bytes
   photo.visible = false
   if currentrow < 1 then return 0
   id = getitemnumber(currentrow, "id")
   f_again(this)                                    // if the server was away
   selectblob photo into :bytes from customer where id = :id;
   commit;
   if len(bytes) > 0 then show_photo(bytes)
end event

type photo from picture within w_photos
   x = 1864; y = 32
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
