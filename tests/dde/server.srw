global type server from window
   string kept
end type

event open
   startserverdde("Stock", "Preise", "hinge", "mute")
end event

event remoteexec
   string command
   getcommanddde(command)
   respondremote(command <> "bad")
   if command = "raise" then setdatadde("5.00", "stock", "preise", "HINGE")
   if command = "hang" then sleep(600)
   if command = "quit" then close(this)
end event

event remoterequest
   string application, topic, item
   getdataddeorigin(application, topic, item)
   if item <> "mute" then setdatadde(item + "=" + kept)
end event

event remotesend
   string value
   getdatadde(value)
   respondremote(value <> "")
   if value <> "" then kept = value
end event
