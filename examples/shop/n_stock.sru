// The store room. Its articles and everything sold are in the database of sqlca.
global type n_stock from nonvisualobject
end type

public subroutine open_store (string file)
   sqlca.dbms = "sqlite"
   sqlca.database = file
   sqlca.dbparm = "create=yes"
   connect;
   check()
   run("create table if not exists article (name text primary key, price decimal(10,2), quantity integer)")
   run("create table if not exists sale (customer text, name text, quantity integer)")
end subroutine

public subroutine close_store ()
   commit;
   check()
   disconnect;
end subroutine

public subroutine put (string name, decimal price, long quantity)
   update article set price = :price, quantity = quantity + :quantity where name = :name;
   check()
   if sqlca.sqlnrows = 0 then
      insert into article (name, price, quantity) values (:name, :price, :quantity);
      check()
   end if
end subroutine

// Takes articles out for a customer and answers what was taken.
public function s_article take (string customer, string name, long quantity) throws n_not_enough
   s_article taken
   n_not_enough trouble
   select name, price into :taken.name, :taken.price from article where name = :name and quantity >= :quantity;
   check()
   if sqlca.sqlcode = 100 then
      trouble = create n_not_enough
      trouble.text = "there are not " + string(quantity) + " of '" + name + "'"
      throw trouble
   end if
   update article set quantity = quantity - :quantity where name = :name;
   check()
   insert into sale (customer, name, quantity) values (:customer, :name, :quantity);
   check()
   taken.quantity = quantity
   return taken
end function

public function string summary ()
   string name, text
   long quantity
   declare articles cursor for select name, quantity from article order by name;
   open articles;
   check()
   fetch articles into :name, :quantity;
   while sqlca.sqlcode = 0
      if text <> "" then text += "; "
      text += string(quantity) + " " + name
      fetch articles into :name, :quantity;
   end while
   check()
   close articles;
   return text
end function

public function long sold ()
   long quantity
   select sum(quantity) into :quantity from sale;
   check()
   return quantity
end function

private subroutine run (string statement)
   execute immediate :statement;
   check()
end subroutine

// What the database refuses ends the day: nothing may be sold that isn't written down.
private subroutine check ()
   exception trouble
   if sqlca.sqlcode >= 0 then return
   trouble = create exception
   trouble.text = sqlca.sqlerrtext
   throw trouble
end subroutine
