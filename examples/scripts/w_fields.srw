// The short scripts of docs/recipes/fields.md and docs/edits.md
global type w_fields from w_sheet
end type

event key                                                     // of the window
   if key = keyf5 then cb_find.event clicked()                // or whatever fetches the rows again
   if key = keys and keydown(keycontrol) then save()          // Ctrl+S
end event

subroutine empty_all ()
   long i
   singlelineedit field
   for i = 1 to upperbound(control)
      if control[i].typeof() = singlelineedit then
         field = control[i]
         field.text = ""
      end if
   end for
end subroutine

subroutine ask ()
   string path, name
   long color = rgb(255, 255, 255)
   if messagebox("Orders", "Delete this order?", question, yesno, 2) = 1 then rows.deleterow(0)     // 2: Enter means No
   if getfilesavename("Save as", path, name, "csv", "Tables,*.csv", "", 8192) <> 1 then return      // cancelled. 8192: asks before replacing a file
   if getfolder("Where to?", path) <> 1 then return
   if choosecolor(color) <> 1 then return
   beep(1)                                              // a sound
end subroutine

subroutine finish ()
   openwithparm(w_ask, "The order is complete.")
   if message.stringparm = "send" then f_send()
end subroutine

function string exchange ()
   string text
   clipboard("Berg, Oslo")                              // copies a text
   text = clipboard()                                   // pastes
   return text
end function

type sle_name from singlelineedit within w_fields
   x = 32; y = 32; width = 900; height = 88; taborder = 10
   event typed kxm_enchange
end type

event typed
   cb_save.enabled = trim(text) <> ""
end event

type cb_save from commandbutton within w_fields
   x = 32; y = 160; width = 400; height = 96; taborder = 20; text = "&Save"; enabled = false
end type

type cb_find from commandbutton within w_fields
   x = 464; y = 160; width = 400; height = 96; taborder = 30; text = "&Find"
end type

event clicked
   messagebox(parent.title, "Found")
end event

type cb_day from commandbutton within w_fields
   x = 896; y = 160; width = 400; height = 96; taborder = 40; text = "&Day"
end type

event help
   showpopuphelp("The day on which the goods leave our house.", this, 0)
   return 1
end event

type rows from ravelin within w_fields
   x = 32; y = 300; width = 1800; height = 400; taborder = 50; dataobject = "d_customers"
end type

event editchanged
   if zqo.name = "name" then settext(upper(data))
end event
