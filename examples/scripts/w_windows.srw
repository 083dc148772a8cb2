// The short scripts of docs/opening-windows.md, menus.md, lists.md, tabs-and-trees.md and pictures.md
global type w_windows from window
   title = "Orders"; width = 2400; height = 1600
end type

event open
   timer(60)                                        // the event below runs each minute; timer(0) stops it
end event

event timer
   title = "Orders, " + string(now(), "hh:mm")
end event

event closequery
   if isvalid(w_customers) then if w_customers.event closequery() <> 0 then return 1
end event

subroutine open_all ()
   w_order second
   open(w_customers)                                   // the window of this class; w_customers is its variable
   openwithparm(w_order, 12)                           // with a value, which its script reads from message.doubleparm
   openwithparm(second, 13)                            // a second one of the same class needs a variable of its own
   if isvalid(w_customers) then close(w_customers)     // if it is still open
end subroutine

subroutine open_several (long numbers[])
   long i
   w_order order, none
   for i = 1 to upperbound(numbers)
      order = none
      openwithparm(order, numbers[i])
   end for
end subroutine

subroutine refresh ()
   if isvalid(w_search) then w_search.cb_search.event clicked()   // the list shows what this form has saved
end subroutine

subroutine open_by_name ()
   window w
   string name = "w_customers"
   open(w, name)
end subroutine

subroutine measure ()
   long start = cpu()
   sleep(2)                                            // two seconds; no event runs meanwhile
   messagebox("", string(cpu() - start) + " milliseconds")
end subroutine

subroutine add_tables ()
   long i
   u_table button
   for i = 1 to 3                                       // in a script of the window
      button = create u_table
      button.text = "Table " + string(i)
      openuserobject(button, 32, 32 + i * 112)
   end for
end subroutine

subroutine take_files ()
   string folder = "/srv/in", before = getcurrentdirectory()
   long i
   lb_files.dirlist(folder + "/*.csv", 0)
   changedirectory(before)
   for i = 1 to lb_files.totalitems()
      take_file(folder + "/" + lb_files.text(i))
   end for
end subroutine

subroutine take_file (string name)
   messagebox("File", name)
end subroutine

subroutine colour ()
   sle_name.textcolor = rgb(200, 0, 0)                  // red
   sle_name.backcolor = rgb(255, 255, 200)              // on light yellow
end subroutine

type st_head from statictext within w_windows
   x = 32; y = 32; width = 900; height = 120; text = "Customer"
   facename = "Arial"; textsize = -18; weight = 700          // 18 points, bold; also italic and underline
end type

type sle_name from singlelineedit within w_windows
   x = 32; y = 160; width = 900; height = 88; taborder = 10
end type

type lb_files from listbox within w_windows
   visible = false
end type

type p_logo from picture within w_windows
   x = 32; y = 32; picturename = "logo.png"         // kx build takes the file along
end type

type pb_save from picturebutton within w_windows
   x = 32; y = 400; width = 400; height = 96; text = "Save"; picturename = "Save!"
end type
