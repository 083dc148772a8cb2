-- What PostgreSQL does by itself for the tables of f_tables.srf: psql -f postgresql.sql, as their owner
create table history (at timestamp default localtimestamp, who varchar(63),
  customer integer, old_name varchar(60), old_city varchar(60));
create function note_customer() returns trigger language plpgsql security definer as $$
begin
  insert into history (who, customer, old_name, old_city) values (session_user, old.id, old.name, old.city);
  return null;
end $$;
create trigger customer_history after update or delete on customer for each row execute function note_customer();

create role sales;
grant select, insert, update, delete on customer, orders, item, counter to sales;
grant select on staff, rate, step to sales;
create user ann password 'secret' in role sales;
insert into staff (name, role) values ('ann', 'sales');
