// The articles and what has been sold of them, in the database of sqlca.
global type n_books from nonvisualobject
end type

public subroutine open_books (string file)
   long tables
   sqlca.dbms = "sqlite"
   sqlca.database = file
   sqlca.dbparm = "create=yes"
   connect;
   check()
   select count(*) into :tables from sqlite_master;
   if tables = 0 then first_day()
   commit;
end subroutine

// Takes articles out of stock and returns what they cost. Either all of it is written down, or nothing.
public function decimal sell (string customer, long article, long quantity, date due) throws n_refusal
   decimal(2) amount
   long stock
   update article set stock = stock - :quantity where id = :article;         // from here on nobody else sells
   check()
   select price * :quantity, stock into :amount, :stock from article where id = :article;
   check()
   if stock < 0 then refuse("Only " + string(stock + quantity) + " are in stock.")
   insert into sale (customer, article, quantity, amount, due) values (:customer, :article, :quantity, :amount, :due);
   check()
   commit;
   check()
   return amount
end function

private subroutine first_day ()
   run("create table article (id integer primary key, name text not null unique, kind text, " &
      + "price decimal(10,2) not null, stock integer not null)")
   run("create table sale (customer text, article integer references article, quantity integer, " &
      + "amount decimal(10,2), due date)")
   run("insert into article (name, kind, price, stock) values ('Door, oak', 'Wood', 189, 12), " &
      + "('Door, pine', 'Wood', 94.5, 20), ('Shelf', 'Wood', 23.8, 64), ('Handle', 'Metal', 12.9, 180), " &
      + "('Hinge, brass', 'Metal', 4.25, 900), ('Lock', 'Metal', 38, 45), ('Varnish', 'Paint', 16.4, 70)")
   sell("Anna Berg", 1, 1, today())
   sell("Anna Berg", 7, 6, today())
   sell("Café Moreau", 3, 12, today())
   sell("Café Moreau", 6, 4, today())
   sell("Lund & Sons", 2, 4, today())
   sell("Lund & Sons", 5, 60, today())
end subroutine

private subroutine run (string statement)
   execute immediate :statement;
   check()
end subroutine

private subroutine check ()
   if sqlca.sqlcode < 0 then refuse(sqlca.sqlerrtext)
end subroutine

private subroutine refuse (string why)
   n_refusal refusal = create n_refusal
   refusal.text = why
   rollback;
   throw refusal
end subroutine
