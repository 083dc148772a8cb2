// Craftsmen get five percent off, and one more for each full hundred.
global type n_trade_order from n_order
end type

public function decimal discount (decimal amount)
   decimal percent = 5
   percent += int(amount / 100)
   return amount * percent / 100
end function
