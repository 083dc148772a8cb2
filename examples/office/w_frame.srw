global type w_frame from window
   title = "Shop"; windowtype = mdihelp; menuname = "m_order"
   width = 4600; height = 2600; center = true
   hscrollbar = true; vscrollbar = true             // shown when a sheet doesn't fit, as with larger text
end type

event open
   opensheet(w_customers, this, 0, original)        // in its own size; with layered over the whole frame
   setmicrohelp("Ready for orders")                 // the line at its foot, where the menu's microhelp shows, too
end event

event store ()                                      // the menu runs this; it is the active sheet's affair
   window sheet = getactivesheet()
   if isvalid(sheet) then sheet.triggerevent("store")
end event
