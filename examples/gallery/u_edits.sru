global type u_edits from userobject
   width = 1280; height = 1240
end type

type st_edits from u_heading within u_edits
   width = 608; text = "Edits"
end type

type sle_plain from singlelineedit within u_edits
   y = 80; width = 608; height = 84; taborder = 10; text = "One line"
end type

event modified
   f_tell("Now: " + text)
end event

type sle_password from singlelineedit within u_edits
   y = 204; width = 608; height = 84; taborder = 20; text = "secret"; password = true; accessiblename = "Password"
end type

type sle_disabled from singlelineedit within u_edits
   y = 328; width = 608; height = 84; taborder = 30; text = "Disabled"; enabled = false; accessiblename = "Disabled"
end type

type sle_colors from singlelineedit within u_edits
   y = 452; width = 608; height = 84; taborder = 40; text = "A script's colours"
   textcolor = 2039711; backcolor = 13039103; accessiblename = "In colours of its own"
end type

type st_masks from u_heading within u_edits
   x = 672; width = 608; text = "Masks"
end type

type em_date from editmask within u_edits
   x = 672; y = 80; width = 608; height = 84; taborder = 50; accessiblename = "Date"
   maskdatatype = datemask; mask = "yyyy-mm-dd"; text = "2026-12-26"; spin = true
end type

type em_amount from editmask within u_edits
   x = 672; y = 204; width = 608; height = 84; taborder = 60; accessiblename = "Amount"
   maskdatatype = decimalmask; mask = "#,##0.00"; text = "7466.2"; alignment = right
end type

type em_phone from editmask within u_edits
   x = 672; y = 328; width = 608; height = 84; taborder = 70; accessiblename = "Telephone"
   mask = "(###) ###-####"; text = "5551234567"
end type

type em_size from editmask within u_edits
   x = 672; y = 452; width = 608; height = 84; taborder = 80; accessiblename = "Size"
   spin = true; usecodetable = true; displaydata = "s=Small;m=Medium;l=Large"; text = "Medium"
end type

type mle_text from multilineedit within u_edits
   y = 576; width = 1280; height = 624; taborder = 90; vscrollbar = true; ignoredefaultbutton = true
   accessiblename = "Many lines"
   text = "Many lines, which wrap where the room ends. The right button has a menu with undo, cut, copy and paste.~r~n~r~nÉvora, Gdańsk, Αθήνα, Київ"
end type
