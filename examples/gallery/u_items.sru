// A tree whose items can be dragged onto a list view. F2 edits a label in both.
global type u_items from userobject
   width = 2144; height = 1000
end type

type st_tree from u_heading within u_items
   text = "Tree"
end type

type tv_customers from treeview within u_items
   y = 80; width = 800; height = 920; taborder = 10; editlabels = true; dragauto = true
   picturename = {"Custom001!", "Custom003!"}; accessiblename = "Customers"
end type

event constructor
   long customers = insertitemlast(0, "Customers", 1)
   long europe = insertitemlast(customers, "Europe", 1)
   insertitemlast(europe, "Alder & Finch", 2)
   long moreau = insertitemlast(europe, "Café Moreau", 2)
   insertitemlast(europe, "Fjord Textiles", 2)
   insertitemlast(insertitemlast(customers, "Asia", 1), "Juniper Books", 2)
   insertitemlast(insertitemlast(0, "Suppliers", 1), "Eastgate", 2)
   selectitem(moreau)
end event

event endlabeledit
   if trim(newtext) = "" then return 1
end event

type st_view from u_heading within u_items
   x = 864; text = "List view"
end type

type lv_files from listview within u_items
   x = 864; y = 80; width = 1280; height = 920; taborder = 20
   view = listviewreport; editlabels = true; extendedselect = true; fullrowselect = true; headerdragdrop = true
   smallpicturename = {"Report!", "Custom053!", "Custom009!", "Custom003!"}
   largepicturename = {"Report!", "Custom053!", "Custom009!", "Custom003!"}
   largepicturewidth = 32; largepictureheight = 32; accessiblename = "Files"
end type

event constructor
   addcolumn("Name", left, 608)
   addcolumn("Kind", left, 352)
   addcolumn("Size", right, 288)
   additem("Annual report~tReport~t412 KB", 1)
   additem("Market share~tGraph~t380 KB", 2)
   additem("Reminder~tLetter~t106 KB", 3)
   additem("Other views~tRight click", 3)
end event

event columnclick
   sort(ascending, column)
end event

event itemactivate
   string name
   getitem(index, 1, name)
   f_tell(name)
end event

event dragdrop
   treeviewitem item
   if source <> tv_customers then return 0
   if tv_customers.getitem(tv_customers.finditem(currenttreeitem, 0), item) = 1 then additem(item.label + "~tCustomer", 4)
end event

event rightclicked
   m_views views = create m_views
   views.list = this
   views.popmenu(w_gallery.pointerx(), w_gallery.pointery())
end event
