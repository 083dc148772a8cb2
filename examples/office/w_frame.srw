global type w_frame from window
   title = "Shop"; windowtype = mdihelp; menuname = "m_order"
   width = 4600; height = 2600; center = true
   hscrollbar = true; vscrollbar = true             // shown when a sheet doesn't fit, as with larger text
end type

event open
   opensheet(w_customers, this, 0, original)        // in its own size; `layered` fills the frame
   setmicrohelp("Ready for orders")                 // the line at the bottom, which also shows the menu's microhelp
end event

event store ()                                      // the menu runs this, and the active sheet does the work
   window sheet = getactivesheet()
   if isvalid(sheet) then sheet.triggerevent("store")
end event
