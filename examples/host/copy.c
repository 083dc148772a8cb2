/* Copies a table from one database to another, without any script.
 *   cc copy.c $(pkg-config --cflags --libs kx) -lkxpipeline && ./a.out */
#include <kx/pipeline.h>
#include <stdio.h>

int main(void) {
  const DPSettings shop = {.dbms = "sqlite", .database = "shop.db"};
  const DPSettings archive = {.dbms = "sqlite", .database = "archive.db", .dbparm = "create=yes"};
  char reason[500] = "";
  DPConnection* from = DP_Connect(&shop, reason, sizeof reason);
  DPConnection* to = from ? DP_Connect(&archive, reason, sizeof reason) : NULL;
  if (!to) return fprintf(stderr, "%s\n", reason), 1;
  DPinfo* pipe = DP_RTCreatePipe(NULL, NULL);
  DP_SetConnections(pipe, from, to);
  if (DP_genSQLData(pipe, "select * from item", NULL, "item") || DP_RTRunPipe(pipe, DP_BlocksToText(pipe)))
    printf("%d: %s\n", (int)DP_GetRunRecord(pipe)->result, DP_GetRunRecord(pipe)->message);
  printf("%d rows\n", (int)DP_GetRunRecord(pipe)->rows_written);
  DP_RTClosePipe(pipe);
  DP_Disconnect(from);
  DP_Disconnect(to);
  return 0;
}
