// "The synchronization client" of docs/pipelines.md
global type n_synchronize from nonvisualobject
end type

external prototypes
function long kx_run_mirrand (string program, string publications, string user, string password, &
   string beginning, string options, string name) native "kxvm100.dll"
function long kx_cancel_mirrand_ex (string name) native "kxvm100.dll"
end prototypes
