global type talk from application
end type

event open
   string value
   long channel
   if commandline = "serve" then
      open(server)
      messagebox("", "ready")
      return
   end if
   if commandline = "hurry" then
      int i
      ddetimeout = 1
      for i = 1 to 3
         messagebox("", string(getremote("hinge", value, "late", "prices")) + value)
      end for
      return
   end if
   ddetimeout = 600
   channel = openchannel("stock", "preise")
   messagebox("", string(getremote("hinge", value, channel)) + value)
   messagebox("", execremote("hang", channel))
   messagebox("", getremote("hinge", value, "stock", "preise"))
end event
