// The frame.
global type w_shop from window
   windowtype = mdihelp
   title = "Shop"
   menuname = "m_shop"
   width = 4640; height = 2680; center = true
   hscrollbar = true; vscrollbar = true       // when a sheet doesn't fit
end type

event open
   opensheet(w_sales, this, 0, original)
   opensheet(w_articles, this, 0, original)
   opensheet(w_order, this, 0, original)
end event

// The books have changed.
subroutine refresh ()
   if isvalid(w_articles) then w_articles.refresh()
   if isvalid(w_order) then w_order.refresh()
   if isvalid(w_sales) then w_sales.refresh()
end subroutine
