// "Closing all sheets" of docs/menus.md, in a frame
global type w_many from w_frame
end type

subroutine close_all ()
   window sheet = getfirstsheet()
   while isvalid(sheet)
      if close(sheet) <> 1 then exit
      sheet = getfirstsheet()
   end while
end subroutine
