// Tells scripts that they run in a window control of another program.
global type rtxcontextinformation from contextinformation
   integer issecuremode
end type

public function integer getname (ref string name)
   if this.issecuremode = 1 then
      name = "Quarvelstone Window ActiveX Secure"
   else
      name = "Quarvelstone Window ActiveX"
   end if
   return 1
end function

public function integer getshortname (ref string name)
   if this.issecuremode = 1 then
      name = "KXRXS70"
   else
      name = "KXRX70"
   end if
   return 1
end function
