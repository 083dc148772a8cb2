global type w_count from window
   title = "Count"; width = 1200; height = 400; center = true
   n_listener listener
end type

type cb_start from commandbutton within w_count
   x = 32; y = 32; width = 400; height = 96; taborder = 10; text = "&Start"
end type

event clicked
   n_work work
   if sharedobjectregister("n_work", "work") <> success then return 0       // it is running already
   sharedobjectget("work", work)
   listener = create n_listener
   work.post count(5000000, listener)                        // goes on at once
   parent.title = "Counting..."
end event
