// The short scripts of docs/edits.md and formats.md
global type w_edits from window
   title = "Order"; width = 2000; height = 1400
end type

event key
   if key = keyenter then send(handle(getfocus()), 256, 9, 0)       // the message "a key is pressed", and Tab
end event

subroutine this_year ()
   em_due.setmask(datemask, 'dd.mm."' + string(today(), "yyyy") + '"')
end subroutine

subroutine show_price ()
   decimal(2) price = 1234.5
   st_price.text = string(price, "#,##0.00")              // 1,234.50, in Germany 1.234,50
   st_price.text = string(price, "[currency]")            // $1,234.50, in Germany 1.234,50 €
   if em_price.getdata(price) <> 1 then return            // nothing was typed
end subroutine

public function boolean amount_of (string typed, ref decimal amount)   // false: it isn't one
   em_reader.text = ""
   em_reader.replacetext(typed)                        // as if somebody had pasted it
   return em_reader.getdata(amount) = 1
end function

type em_reader from editmask within w_edits
   visible = false; maskdatatype = decimalmask; mask = "#,##0.00"
end type

type st_price from statictext within w_edits
   x = 32; y = 1000; width = 600; height = 72
end type

type sle_city from singlelineedit within w_edits
   x = 340; y = 32; width = 800; height = 88; taborder = 10
   accessiblename = "City"; accessibledescription = "Where the goods go"
end type

type em_phone from editmask within w_edits
   x = 340; y = 32; width = 500; height = 88; taborder = 10
   maskdatatype = stringmask; mask = "(###) ###-####"
end type

type em_due from editmask within w_edits
   x = 340; y = 160; width = 500; height = 88; taborder = 20
   maskdatatype = datemask; mask = "dd.mm.yyyy"
end type

event modified
   date due
   if text = "" then return 0                       // nothing was entered
   if getdata(due) <> 1 then
      messagebox("Order", "There is no such day.")
   elseif due < today() then
      messagebox("Order", "That day is over.")
   else
      return 0
   end if
   post setfocus()                                  // back to the field
   return 0
end event

type em_price from editmask within w_edits
   x = 340; y = 288; width = 500; height = 88; taborder = 30
   maskdatatype = decimalmask; mask = "#,##0.00"
end type

event modified
   decimal(2) amount
   if getdata(amount) <> 1 then return 0              // nothing was entered
   if amount >= 0 and amount <= 10000 then return 0
   messagebox(parent.title, "Between 0 and 10,000, please.")
   post setfocus()                                    // back to the field
   return 0
end event

type volume from htrackbar within w_edits
   x = 32; y = 700; width = 900; height = 100; taborder = 40; maxposition = 10; position = 5
end type

type rows from ravelin within w_edits
   x = 32; y = 420; width = 1800; height = 250; taborder = 50; dataobject = "d_event"
end type

event itemerror
   if describe(zqo.name + ".type") <> "date" or isdate(data) then return 0        // the column's own message is shown
   messagebox("Order", "There is no such day: " + data)
   return 1                                         // no other box
end event
