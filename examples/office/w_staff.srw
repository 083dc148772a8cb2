global type w_staff from window
   title = "Staff"; width = 1400; height = 1200; center = true
end type

event open
   f_branches(staff, 0, 0)
end event

type staff from treeview within w_staff
   x = 32; y = 32; width = 1300; height = 1000; taborder = 10
   picturename = {"Custom001!", "Custom003!"}       // a folder and a person; pictures.md has all names
end type

event itempopulate
   treeviewitem department
   getitem(handle, department)
   f_branches(this, handle, department.data)
end event

event selectionchanged
   treeviewitem chosen
   if newhandle = 0 then return 0                   // nothing is selected any more
   getitem(newhandle, chosen)
   parent.title = chosen.label                      // chosen.data is its key
end event
