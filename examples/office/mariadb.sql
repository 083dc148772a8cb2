-- What MariaDB does by itself for the tables of f_tables.srf: mariadb shop <mariadb.sql, as their owner
create table history (at timestamp default current_timestamp, who varchar(128),
  customer integer, old_name varchar(60), old_city varchar(60));
create trigger customer_history after update on customer for each row
  insert into history (who, customer, old_name, old_city) values (user(), old.id, old.name, old.city);

-- An order that has been invoiced stays as it is, and so do its items.
delimiter //
create trigger invoiced before update on orders for each row
  if old.number is not null then signal sqlstate '45000' set message_text = 'This order has been invoiced.'; end if//
create trigger invoiced_gone before delete on orders for each row
  if old.number is not null then signal sqlstate '45000' set message_text = 'This order has been invoiced.'; end if//
delimiter ;
create trigger item_new after insert on item for each row update orders set day = day where id = new.orders;
create trigger item_changed after update on item for each row update orders set day = day where id in (old.orders, new.orders);
create trigger item_gone after delete on item for each row update orders set day = day where id = old.orders;

create role sales;
grant select, insert, update, delete on customer to sales;
grant select, insert, update, delete on orders to sales;
grant select, insert, update, delete on item to sales;
grant select, insert, update, delete on counter to sales;
grant select on staff to sales;
grant select on rate to sales;
grant select on step to sales;
create user ann identified by 'secret';
grant sales to ann;
set default role sales for ann;
insert into staff (name, role) values ('ann', 'sales');
