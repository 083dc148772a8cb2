// Files from a file manager, of docs/recipes/windows.md
global type w_dropped from window
   title = "Files"; width = 1400; height = 900
end type

type names from listbox within w_dropped
   x = 32; y = 32; width = 1300; height = 700; taborder = 10
   event dropped kxm_dropfiles
end type

event dropped
   string paths[]
   long i
   f_split(string(handle, "address"), "~r~n", paths)
   for i = 1 to upperbound(paths) - 1                // each ends with a line end
      additem(paths[i])
   end for
end event
