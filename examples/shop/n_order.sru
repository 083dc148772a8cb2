global type n_order from nonvisualobject
public:
   string customer
protected:
   s_article items[]
   string remarks
end type

public subroutine add (string name, long quantity)
   try
      items[upperbound(items) + 1] = g_stock.take(customer, name, quantity)
   catch (n_not_enough e)
      remarks += "   Not delivered: " + e.text + ".~n"
   end try
end subroutine

public function decimal discount (decimal amount)
   return 0
end function

public function string invoice ()
   long i
   decimal(2) amount, total, off
   string text
   text = "Invoice for " + customer + "~n"
   for i = 1 to upperbound(items)
      amount = items[i].quantity * items[i].price
      total += amount
      text += f_column(string(items[i].quantity), -5) + " " + f_column(items[i].name, 20) + f_money(amount)
   end for
   off = discount(total)
   if off > 0 then text += f_column("discount", -26) + f_money(-off)
   return text + f_column("total", -26) + f_money(total - off) + remarks
end function
