global type n_listener from nonvisualobject
end type

public subroutine done (string result)                       // back in the application
   if isvalid(w_count) then w_count.title = result
   sharedobjectunregister("work")
end subroutine
