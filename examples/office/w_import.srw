global type w_import from window
   title = "Import"; width = 1500; height = 480; center = true
   boolean cancelled
end type

event closequery
   if cb_start.enabled then return 0                // nothing is running
   cancelled = true
   return 1
end event

type bar from hprogressbar within w_import
   x = 32; y = 32; width = 1400; height = 64
end type

type cb_start from commandbutton within w_import
   x = 32; y = 160; width = 400; height = 96; taborder = 10; text = "&Start"
end type

event clicked
   long i, count = 20000
   cancelled = false
   enabled = false                                  // otherwise it could be started within itself
   try
      for i = 1 to count
         // one piece of the work
         if mod(i, 100) = 0 then
            commit;                                 // other windows that work now have the same connection
            bar.position = i * 100 / count
            yield()
            if cancelled then exit
         end if
      end for
   finally
      yield()                                       // the grey button ignores clicks that still wait
      enabled = true                                // also after an error
   end try
end event

type cb_cancel from commandbutton within w_import
   x = 464; y = 160; width = 400; height = 96; taborder = 20; text = "Cancel"
end type

event clicked
   cancelled = true
end event
