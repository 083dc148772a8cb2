global type n_work from nonvisualobject
end type

public subroutine count (long limit, n_listener listener)    // on the thread
   long i, found
   string result
   try
      for i = 1 to limit
         if mod(i, 7) = 0 then found++
      end for
      result = string(found) + " found"
   catch (runtimeerror e)                                    // nobody else would report it
      result = e.text
   end try
   listener.post done(result)
end subroutine
