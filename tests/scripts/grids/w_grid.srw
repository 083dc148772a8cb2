// A window with one control `zq`, which notes its events in the global variable `log`.
global type w_grid from window
  width = 3300; height = 1900
end type

type zq from ravelin within w_grid
  x = 32; y = 32; width = 2880; height = 800; taborder = 10
  border = true; borderstyle = stylelowered; vscrollbar = true; hscrollbar = true; livescroll = true
  event hint kxm_zqnmessagetext
  event out kxm_zqntabout
  event below kxm_zqntabdownout
  event key kxm_zqnkey
  event dropping kxm_zqndropdown
  boolean adds
end type

event clicked
  log += " click" + string(row)
  if isvalid(zqo) then log += ":" + string(zqo.name)
end event

event itemchanged
  log += " " + string(zqo.name) + "=" + data
  if data = "no" then return 1
end event

event rowfocuschanged
  log += " row" + string(currentrow)
end event

event getfocus
  log += " focus"
end event

event losefocus
  log += " lose"
end event

event buttonclicked
  log += " " + string(zqo.name) + string(actionreturncode)
end event

event hint
  if text <> "" then log += " (" + text + ")"
end event

event out
  log += " out"
end event

event below
  log += " below"
  if adds then setrow(insertrow(0))
end event

event key
  if key = keyq then return 1
end event

event dropping
  log += " drop"
end event

type cb_other from commandbutton within w_grid
  x = 2950; y = 32; width = 280; height = 92; taborder = 20; text = "Other"
end type
