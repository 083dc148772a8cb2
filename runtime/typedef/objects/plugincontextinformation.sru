// Tells scripts that they run in a window plug-in.
global type plugincontextinformation from contextinformation
   integer issecuremode
end type

public function integer getname (ref string name)
   if this.issecuremode = 1 then
      name = "Quarvelstone Window Plug-in Secure"
   else
      name = "Quarvelstone Window Plug-in"
   end if
   return 1
end function

public function integer getshortname (ref string name)
   if this.issecuremode = 1 then
      name = "KXWinPluginScr"
   else
      name = "KXWinPlugin"
   end if
   return 1
end function
