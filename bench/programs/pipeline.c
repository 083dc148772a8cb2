/*
 * Copies the table item from source.db to a new target.db, one row at a time from a select on one
 * connection to an insert on the other. All inserts share one transaction, and the number that
 * succeeded is printed at the end.
 */
#include <sqlite3.h>
#include <stdio.h>

int main(void) {
  sqlite3 *source, *target;
  sqlite3_stmt *select, *insert;
  /* With an older file in place, creating the table would fail. */
  remove("target.db");
  /* SQLite takes this setting only before it is initialised, so it precedes the first open. */
  sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
  sqlite3_open_v2("source.db", &source, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, NULL);
  sqlite3_open_v2("target.db", &target, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, NULL);
  sqlite3_exec(
      target,
      "create table item (id integer, name varchar(40), price decimal(10,2), weight double, made datetime); begin",
      NULL, NULL, NULL);
  sqlite3_prepare_v2(source, "select id, name, price, weight, made from item", -1, &select, NULL);
  sqlite3_prepare_v2(target, "insert into item values (?, ?, ?, ?, ?)", -1, &insert, NULL);
  int rows = 0;
  while (sqlite3_step(select) == SQLITE_ROW) {
    sqlite3_bind_int64(insert, 1, sqlite3_column_int64(select, 0));
    /* The text belongs to the current row of select. It needs no copy because the insert runs
       before select moves on. */
    sqlite3_bind_text(insert, 2, (const char*)sqlite3_column_text(select, 1), -1, SQLITE_STATIC);
    sqlite3_bind_double(insert, 3, sqlite3_column_double(select, 2));
    sqlite3_bind_double(insert, 4, sqlite3_column_double(select, 3));
    sqlite3_bind_text(insert, 5, (const char*)sqlite3_column_text(select, 4), -1, SQLITE_STATIC);
    rows += sqlite3_step(insert) == SQLITE_DONE;
    sqlite3_reset(insert);
  }
  sqlite3_exec(target, "commit", NULL, NULL, NULL);
  printf("1 %d\n", rows);
}
