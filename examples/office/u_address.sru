global type u_address from userobject
   width = 1300; height = 300
end type

public function boolean complete ()
   return sle_street.text <> "" and sle_city.text <> ""
end function

type st_street from statictext within u_address
   x = 32; y = 48; width = 300; height = 72; text = "Street:"
end type

type sle_street from singlelineedit within u_address
   x = 340; y = 32; width = 900; height = 88; taborder = 10; accessiblename = "Street"
end type

type st_city from statictext within u_address
   x = 32; y = 176; width = 300; height = 72; text = "City:"
end type

type sle_city from singlelineedit within u_address
   x = 340; y = 160; width = 900; height = 88; taborder = 20; accessiblename = "City"
end type
