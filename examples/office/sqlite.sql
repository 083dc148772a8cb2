-- What SQLite does by itself for the tables of f_tables.srf: sqlite3 shop.db <sqlite.sql
create table history (at timestamp default (datetime('now', 'localtime')),
  customer integer, old_name varchar(60), old_city varchar(60));
create trigger customer_history after update on customer begin
  insert into history (customer, old_name, old_city) values (old.id, old.name, old.city);
end;
