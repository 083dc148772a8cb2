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
   ddetimeout = 600
   channel = openchannel("stock", "preise")
   messagebox("", string(getremote("hinge", value, channel)) + value)
   messagebox("", execremote("hang", channel))
   messagebox("", getremote("hinge", value, "stock", "preise"))
end event
