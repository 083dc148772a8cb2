// Keywords that the program around a plug-in has given to it; others are looked up as everywhere.
global type plugincontextkeyword from contextkeyword
   integer issecuremode
   string snames[]
   string svalues[]
end type

public function integer getcontextkeywords (string name, ref string value[])
   long i, hits
   for i = 1 to upperbound(this.snames)
      if lower(this.snames[i]) = lower(name) then
         hits++
         if i <= upperbound(this.svalues) then
            value[hits] = this.svalues[i]
         else
            setnull(value[hits])
         end if
      end if
   end for
   if hits = 0 then
      if super.getcontextkeywords(name, value) <> -1 then hits = 1
   end if
   if hits > 0 then return 1
   return -1
end function
