// What has happened since the last look, in its order. Scripts keep one in a global variable.
global type n_notes from nonvisualobject autoinstantiate
   string all
end type

subroutine add (string text)
   if all <> "" then all += ", "
   all += text
end subroutine

function string taken ()
   string result
   result = all
   all = ""
   return result
end function
