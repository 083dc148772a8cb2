/*
 * Inserts a million rows into a table in memory within one transaction, then reads them all back.
 * The printed sums show that every row arrived: 32 letters a name give 32000000, and the ids with
 * their halves give 750000750000.
 */
#include <sqlite3.h>
#include <stdio.h>

int main(void) {
  sqlite3* database;
  sqlite3_stmt* statement;
  /* Has to come before the first connection is opened. */
  sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
  sqlite3_open_v2(":memory:", &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, NULL);
  sqlite3_exec(database, "create table item (id integer, name varchar(40), price double); begin", NULL, NULL, NULL);
  sqlite3_prepare_v2(database, "insert into item values (?, ?, ?)", -1, &statement, NULL);
  for (int id = 1; id <= 1000000; id++) {
    sqlite3_bind_int(statement, 1, id);
    sqlite3_bind_text(statement, 2, "Item with a name of usual length", -1, SQLITE_STATIC);
    sqlite3_bind_double(statement, 3, id / 2.0);
    sqlite3_step(statement);
    sqlite3_reset(statement);
  }
  sqlite3_exec(database, "commit", NULL, NULL, NULL);
  sqlite3_prepare_v2(database, "select id, name, price from item", -1, &statement, NULL);
  int letters = 0;
  double total = 0;
  while (sqlite3_step(statement) == SQLITE_ROW) {
    /* The text is fetched first, so the size that follows is that of its UTF-8 form. */
    if (sqlite3_column_text(statement, 1)) letters += sqlite3_column_bytes(statement, 1);
    total += sqlite3_column_int(statement, 0) + sqlite3_column_double(statement, 2);
  }
  printf("%d %.0f\n", letters, total);
}
