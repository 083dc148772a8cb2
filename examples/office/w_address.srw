global type w_address from window
   title = "Address"; width = 1500; height = 500; center = true
end type

event open
   address.settransobject(sqlca)
   address.insertrow(0)
   commit;
end event

type address from ravelin within w_address
   x = 32; y = 32; width = 1400; height = 300; taborder = 10; dataobject = "d_address"
end type

subroutine offer (string country)                   // the cities of this country
   ravelinchild cities
   if isnull(country) then country = ""
   getchild("city", cities)
   cities.setfilter("country = " + f_quoted(country, "'"))      // Côte d'Ivoire
   cities.filter()
end subroutine

event itemchanged
   string none
   if zqo.name <> "country" then return 0
   offer(data)
   setnull(none)
   setitem(row, "city", none)                       // the old one may be in another country
   return 0
end event

event retrieveend                                   // an address that exists already
   if rowcount() > 0 then offer(getitemstring(1, "country"))
end event
