global type u_lists from userobject
   width = 1248; height = 1240
end type

type st_lists from u_heading within u_lists
   text = "Lists"
end type

type ddlb_way from dropdownlistbox within u_lists
   y = 80; width = 608; height = 480; taborder = 10; item = {"Collect", "Express", "Freight"}; text = "Express"
   accessiblename = "Way to send"
end type

event selectionchanged
   f_tell("By " + text)
end event

type ddplb_kind from dropdownpicturelistbox within u_lists
   x = 640; y = 80; width = 608; height = 480; taborder = 20; accessiblename = "Way to reach"
   item = {"Letter", "Telephone", "Visit"}; text = "Letter"
   picturename = {"Custom009!", "Custom012!", "Custom013!"}; itempictureindex = {1, 2, 3}
end type

type ddlb_typed from dropdownlistbox within u_lists
   y = 204; width = 608; height = 480; taborder = 30; accessiblename = "Wood"
   item = {"Ash", "Beech", "Oak"}; allowedit = true; text = "Or type"
end type

type ddlb_disabled from dropdownlistbox within u_lists
   x = 640; y = 204; width = 608; height = 480; taborder = 40; item = {"Disabled"}; text = "Disabled"; enabled = false
   accessiblename = "Disabled"
end type

type lb_cities from listbox within u_lists
   y = 328; width = 608; height = 872; taborder = 50; extendedselect = true; sorted = true; accessiblename = "Cities"
   item = {"Amsterdam", "Bergen", "Cádiz", "Dresden", "Évora", "Gdańsk", "Helsinki", "İzmir", "Kraków", "Lyon", &
      "Malmö", "Napoli", "Oslo", "Porto", "Riga", "Sofia", "Tartu"}
end type

event selectionchanged
   f_tell(string(totalselected()) + " selected")
end event

type plb_devices from picturelistbox within u_lists
   x = 640; y = 328; width = 608; height = 872; taborder = 60; accessiblename = "Devices"
   item = {"Computer", "Printer", "Disk", "Camera"}; itempictureindex = {1, 2, 3, 4}
   picturename = {"Custom068!", "Custom070!", "Custom071!", "Custom074!"}
end type

event selectionchanged
   f_tell(text(index))
end event
