global type w_text from window
  title = "Letter"
  width = 3000
  height = 1900
  string log
end type

// What has happened since the last call.
public function string told ()
  string all
  all = log
  log = ""
  return all
end function

public function string whole ()
  rte.selecttextall()
  return rte.selectedtext()
end function

public function string where ()
  long l1, c1, l2, c2
  rte.position(l1, c1, l2, c2)
  return string(l1) + ":" + string(c1) + "-" + string(l2) + ":" + string(c2)
end function

type rte from richtextedit within w_text
  x = 40
  y = 40
  width = 2880
  height = 1560
  taborder = 10
  init_documentname = "Letter"
  vscrollbar = true
  long refused_page
end type

event modified
  log += "modified "
end event

event inputfieldselected
  log += "field " + fieldname + " "
end event

event pictureselected
  log += "picture "
end event

event key
  if key = keyq then return 1
end event

event fileexists
  log += "exists "
  return refused_page
end event

event printheader
  log += string(currentpage) + "/" + string(totalpages) + " of " + string(currentrow) + inputfieldgetdata("name") + " "
  if currentpage = refused_page then return 1
end event

type sle from singlelineedit within w_text
  x = 40
  y = 1640
  width = 600
  height = 80
  taborder = 20
end type
