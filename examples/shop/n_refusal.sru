// Why the books don't take something.
global type n_refusal from exception
end type
