// The sheet with the controls. Each kind has a user object of its own.
global type w_controls from window
   title = "Controls"; icon = "Form!"
   width = 4512; height = 2480; windowstate = maximized
end type

type uo_buttons from u_buttons within w_controls
   x = 64; y = 40; taborder = 10
end type

type uo_edits from u_edits within w_controls
   x = 992; y = 40; taborder = 20
end type

type uo_lists from u_lists within w_controls
   x = 2336; y = 40; taborder = 30
end type

type uo_bars from u_bars within w_controls
   x = 3648; y = 40; taborder = 40
end type

type uo_items from u_items within w_controls
   x = 64; y = 1320; taborder = 50
end type

type st_calendar from u_heading within w_controls
   x = 2272; y = 1320; text = "Calendar"
end type

type mc_days from monthcalendar within w_controls
   x = 2272; y = 1400; width = 960; height = 920; autosize = false; taborder = 60; maxselectcount = 14
   accessiblename = "Days"
end type

event datechanged
   date first, last
   if getselecteddate(first) = 0 then
      f_tell(string(first))
   elseif getselectedrange(first, last) = 0 then
      f_tell(string(first) + " to " + string(last))
   end if
end event

type st_tabs from u_heading within w_controls
   x = 3296; y = 1320; text = "Tabs"
end type

type tab_pages from tab within w_controls
   x = 3296; y = 1400; width = 1152; height = 920; taborder = 70; createondemand = true; accessiblename = "Pages"
end type

event selectionchanged
   if oldindex > 0 then f_tell("Page " + string(newindex))
end event

type page_pictures from u_pictures within tab_pages
   text = "Pictures"
end type

type page_ink from u_ink within tab_pages
   text = "Ink"
end type

type page_borders from u_borders within tab_pages
   text = "Borders"
end type

type page_disabled from userobject within tab_pages
   text = "Disabled"; enabled = false
end type
