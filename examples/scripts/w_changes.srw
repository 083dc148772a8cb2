// The short scripts of docs/next-steps.md
global type w_changes from window
   title = "All expenses"; width = 2400; height = 1400
end type

event closequery
   if list.accepttext() <> 1 then return 1          // what is being typed isn't allowed
   if list.modifiedcount() + list.deletedcount() = 0 then return 0
   if messagebox(title, "Throw away what you have changed?", question, yesno, 2) = 1 then return 0
   return 1                                         // the window stays
end event

public function boolean complete ()
   long row = 1
   int column = 1
   string name
   if list.accepttext() <> 1 then return false
   list.findrequired(primary, row, column, name, true)
   if row = 0 then return true
   messagebox(title, "Please fill in: " + list.describe(name + ".label"))
   list.setrow(row)
   list.setcolumn(name)
   list.setfocus()
   return false
end function

type list from ravelin within w_changes
   x = 32; y = 32; width = 2304; height = 1088; taborder = 10; dataobject = "d_customers"
end type
