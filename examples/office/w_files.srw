global type w_files from window
   title = "Files"; width = 2400; height = 1100; center = true
end type

event open
   long i
   files.addcolumn("File", left, 900)
   files.addcolumn("Bytes", right, 300)
   names.dirlist("*", 0)                            // the files of the current folder
   for i = 1 to names.totalitems()
      files.setitem(files.additem(names.text(i), 0), 2, string(filelength64(names.text(i))))
   end for
end event

type names from listbox within w_files
   x = 32; y = 32; width = 900; height = 800; taborder = 10; extendedselect = true       // several, with Ctrl and Shift
end type

type files from listview within w_files
   x = 964; y = 32; width = 1350; height = 800; taborder = 20; view = listviewreport; fullrowselect = true
end type

event doubleclicked
   string name
   if index < 1 then return 0
   getitem(index, 1, name)
   messagebox(parent.title, name)
end event

type cb_delete from commandbutton within w_files
   x = 32; y = 864; width = 400; height = 96; taborder = 30; text = "&Take out"
end type

event clicked
   long i
   for i = names.totalitems() to 1 step -1           // backwards, since those after a deleted one move up
      if names.state(i) = 1 then names.deleteitem(i)
   end for
end event
