global type w_sign from window
   title = "Please sign"; width = 1500; height = 760; center = true
   long id                                          // the order
end type

event open
   id = message.doubleparm
end event

type signature from inkpicture within w_sign
   x = 32; y = 32; width = 1400; height = 440
end type

type cb_keep from commandbutton within w_sign
   x = 32; y = 504; width = 400; height = 96; taborder = 10; text = "&Keep"
end type

event clicked
   blob picture
   string problem
   signature.save(picture, 4)                       // 4: PNG, which the control `picture` shows by setpicture
   updateblob orders set signature = :picture where id = :id;
   if sqlca.sqlcode = 0 and sqlca.sqlnrows = 1 then
      commit;
      if sqlca.sqlcode = 0 then
         close(parent)
         return 0
      end if
   end if
   problem = sqlca.sqlerrtext
   if sqlca.sqlcode = 0 then problem = "There is no such order."      // an update that finds no row isn't an error
   rollback;                                        // first this, since others wait for it
   messagebox(parent.title, problem)
end event

type cb_again from commandbutton within w_sign
   x = 464; y = 504; width = 400; height = 96; taborder = 20; text = "&Again"
end type

event clicked
   signature.resetink()
end event
