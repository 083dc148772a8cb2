// Why the books don't accept something.
global type n_refusal from exception
end type
