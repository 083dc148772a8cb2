// "Dragging items into another list" of docs/lists.md
global type w_lists from window
   title = "Team"; width = 1400; height = 900
end type

type free from listbox within w_lists
   x = 32; y = 32; width = 600; height = 700; taborder = 10; dragauto = true
   item = {"Ann", "Bob"}
end type

type team from listbox within w_lists
   x = 732; y = 32; width = 600; height = 700; taborder = 20
end type

event dragdrop
   if source <> free then return 0                  // it came from somewhere else
   additem(free.selecteditem())
   free.deleteitem(free.selectedindex())
   return 0
end event
