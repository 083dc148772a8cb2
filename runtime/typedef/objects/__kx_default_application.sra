// The application that runs when none is named.
global type __kx_default_application from application
end type

global variables
   transaction sqlca
   dynamicdescriptionarea sqlda
   dynamicstagingarea sqlsa
   error error
   message message
end variables
