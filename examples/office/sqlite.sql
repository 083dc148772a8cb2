-- What SQLite does by itself for the tables of f_tables.srf: sqlite3 shop.db <sqlite.sql
create table history (at timestamp default (datetime('now', 'localtime')),
  customer integer, old_name varchar(60), old_city varchar(60));
create trigger customer_history after update on customer begin
  insert into history (customer, old_name, old_city) values (old.id, old.name, old.city);
end;

-- An order that has been invoiced stays as it is, and so do its items.
create trigger invoiced before update on orders when old.number is not null begin
  select raise(abort, 'This order has been invoiced.');
end;
create trigger invoiced_gone before delete on orders when old.number is not null begin
  select raise(abort, 'This order has been invoiced.');
end;
create trigger item_new after insert on item begin update orders set day = day where id = new.orders; end;
create trigger item_changed after update on item begin update orders set day = day where id in (old.orders, new.orders); end;
create trigger item_gone after delete on item begin update orders set day = day where id = old.orders; end;
