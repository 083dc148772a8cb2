-- What MariaDB does by itself for the tables of f_tables.srf: mariadb shop <mariadb.sql, as their owner
create table history (at timestamp default current_timestamp, who varchar(128),
  customer integer, old_name varchar(60), old_city varchar(60));
create trigger customer_history after update on customer for each row
  insert into history (who, customer, old_name, old_city) values (user(), old.id, old.name, old.city);

create role sales;
grant select, insert, update, delete on * to sales;
create user ann identified by 'secret';
grant sales to ann;
set default role sales for ann;
insert into staff (name, role) values ('ann', 'sales');
