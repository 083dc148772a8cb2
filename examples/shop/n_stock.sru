// The store room.
global type n_stock from nonvisualobject
private:
   s_article articles[]
end type

public subroutine put (string name, decimal price, long quantity)
   articles[upperbound(articles) + 1] = {name, price, quantity}
end subroutine

// Takes articles out and answers what was taken.
public function s_article take (string name, long quantity) throws n_not_enough
   long i
   s_article taken
   n_not_enough trouble
   for i = 1 to upperbound(articles)
      if articles[i].name = name and articles[i].quantity >= quantity then
         articles[i].quantity -= quantity
         taken = articles[i]
         taken.quantity = quantity
         return taken
      end if
   end for
   trouble = create n_not_enough
   trouble.text = "there are not " + string(quantity) + " of '" + name + "'"
   throw trouble
end function

public function string summary ()
   long i
   string text
   for i = 1 to upperbound(articles)
      if i > 1 then text += "; "
      text += string(articles[i].quantity) + " " + articles[i].name
   end for
   return text
end function
