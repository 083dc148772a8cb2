// All these bars show one number.
global type u_bars from userobject
   width = 800; height = 1240
end type

event constructor
   put(60)
end event

subroutine put (integer amount)
   hsb_amount.position = amount; htb_amount.position = amount; hpb_smooth.position = amount
   vsb_amount.position = amount; vtb_amount.position = amount; vpb_smooth.position = amount
   hpb_blocks.position = amount
end subroutine

type st_heading from u_heading within u_bars
   text = "Scroll, track, progress"
end type

// Arrows and pages don't move a scroll bar: its scripts say how far they go.
type hsb_amount from hscrollbar within u_bars
   y = 96; width = 800; height = 64; taborder = 10; accessiblename = "Amount, scrolled"
end type

event lineleft
   put(position - 1)
end event

event lineright
   put(position + 1)
end event

event pageleft
   put(position - 10)
end event

event pageright
   put(position + 10)
end event

event moved
   put(position)
end event

type htb_amount from htrackbar within u_bars
   y = 196; width = 800; height = 128; taborder = 20; tickfrequency = 10; accessiblename = "Amount, on a track"
end type

event lineleft
   put(position)
end event

event lineright
   put(position)
end event

event pageleft
   put(position)
end event

event pageright
   put(position)
end event

event moved
   put(position)
end event

type hpb_smooth from hprogressbar within u_bars
   y = 356; width = 800; height = 56; smoothscroll = true; accessiblename = "Amount, smooth"
end type

type hpb_blocks from hprogressbar within u_bars
   y = 468; width = 800; height = 56; accessiblename = "Amount, in blocks"
end type

type vsb_amount from vscrollbar within u_bars
   x = 96; y = 576; width = 73; height = 624; taborder = 30; accessiblename = "Amount, scrolled upright"
end type

event lineup
   put(position - 1)
end event

event linedown
   put(position + 1)
end event

event pageup
   put(position - 10)
end event

event pagedown
   put(position + 10)
end event

event moved
   put(position)
end event

type vtb_amount from vtrackbar within u_bars
   x = 320; y = 576; width = 160; height = 624; taborder = 40; tickfrequency = 10
   accessiblename = "Amount, on an upright track"
end type

event lineup
   put(position)
end event

event linedown
   put(position)
end event

event pageup
   put(position)
end event

event pagedown
   put(position)
end event

event moved
   put(position)
end event

type vpb_smooth from vprogressbar within u_bars
   x = 640; y = 576; width = 64; height = 624; smoothscroll = true; accessiblename = "Amount, upright"
end type
