// The frame, in which the other windows are sheets.
global type w_gallery from window
   windowtype = mdihelp
   title = "Gallery"
   menuname = "m_gallery"
   width = 4640; height = 2760; center = true
end type

event open
   settoolbarpos(2, 1, 240, false)            // beside the first
   opensheet(w_controls, this, 0, original)
end event
