// What the module's functions stand for. The scripts here never run in a session of machine code.
global type orders from nonvisualobject
   long amounts[], count, sum
end type

shared variables
   long made
end variables

event constructor
   made = -1
end event

public function long add (long amount)
   return -1
end function

public function long add (string amount)
   return -1
end function

public function long total ()
   return -1
end function

public function string label (string before, ref long all)
   return "p-code"
end function

public function orders twin ()
   return this
end function
