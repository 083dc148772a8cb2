global type n_not_enough from exception
end type
