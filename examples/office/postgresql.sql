-- What PostgreSQL does by itself for the tables of f_tables.srf: psql -f postgresql.sql, as their owner
create table history (at timestamp default localtimestamp, who varchar(63),
  customer integer, old_name varchar(60), old_city varchar(60));
create function note_customer() returns trigger language plpgsql security definer as $$
begin
  insert into history (who, customer, old_name, old_city) values (session_user, old.id, old.name, old.city);
  return null;
end $$;
create trigger customer_history after update or delete on customer for each row execute function note_customer();

create function refuse_change() returns trigger language plpgsql as $$
begin
  raise exception 'This order has been invoiced.';
end $$;
create trigger invoiced before update or delete on orders for each row when (old.number is not null)
  execute function refuse_change();
create function touch_order() returns trigger language plpgsql as $$
begin
  update orders set day = day where id in (old.orders, new.orders);      -- which is refused then, and with it the item
  return null;
end $$;
create trigger invoiced after insert or update or delete on item for each row execute function touch_order();

create role sales;
grant select, insert, update, delete on customer, orders, item, counter to sales;
grant select on staff, rate, step to sales;
grant usage on all sequences in schema public to sales;       -- which give and tell the key of a new row
create user ann password 'secret' in role sales;
insert into staff (name, role) values ('ann', 'sales');
