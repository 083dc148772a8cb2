/* Running pipelines from a program of your own, without any script: link with libkxpipeline. docs/pipelines.md has the
 * syntax of definitions, the result codes and an example.
 *
 * Texts are UTF-8. One that a function returns belongs to the pipeline and lasts until the next such call. A pipeline
 * and its connections are used by one thread at a time: another one gets -15, and can only cancel. Those that have
 * ended are refused. */
#ifndef KX_PIPELINE_H
#define KX_PIPELINE_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Connections */

typedef struct DPConnection DPConnection;

/* Like the fields of a transaction object (docs/databases.md); null is empty. */
typedef struct DPSettings {
  const char *dbms, *database, *userid, *dbpass, *logid, *logpass, *servername, *lock, *dbparm;
  int autocommit;
} DPSettings;

/* Returns null on failure, and as much of the reason as fits in `error`. */
DPConnection* DP_Connect(const DPSettings*, char* error, size_t size);
/* For definitions with commit=-1, which leave this to the host. Return 0, or the database's code. */
int32_t DP_Commit(DPConnection*);
int32_t DP_Rollback(DPConnection*);
/* Rolls back what is open. A pipeline that is using it fails with -16 or -17. */
void DP_Disconnect(DPConnection*);

/* ---- Running */

typedef struct DPinfo DPinfo;

enum DPNotification {
  DP_PROGRESS = 0, /* after each batch was fetched and after it was written; in a repair, each row */
  DP_START = 1,
  DP_END = 2,
  DP_ERROR_ROWS = 3, /* the first rows of this run were refused */
  DP_CLOSING = 4,
  DP_DATABASE_ERROR = 5 /* the run or repair has failed with -16 or -17 */
};

enum DPPhase {
  DP_PHASE_START = 1,
  DP_PHASE_END = 2,
  DP_PHASE_ERROR_ROWS = 3,
  DP_PHASE_FETCHED = 50,
  DP_PHASE_WRITTEN = 51,
  DP_PHASE_CANCELLED = 52
};

typedef struct DPRunRecord {
  int64_t rows_read, rows_written, rows_in_error;
  int32_t notification, phase;
  int32_t repairing;
  int32_t result;        /* of the last call that has one: 0, or a negative code */
  int32_t database_code; /* with -16 and -17 */
  const char* message;   /* of that result, or ""; for a wrong definition, its line and column */
} DPRunRecord;

/* It can cancel, and read the error rows. */
typedef void DPNotify(const DPRunRecord*, void* context);

DPinfo* DP_RTCreatePipe(DPNotify*, void* context); /* the callback may be null */
const DPRunRecord* DP_GetRunRecord(DPinfo*);
int32_t DP_SetConnections(DPinfo*, DPConnection* source, DPConnection* destination); /* 0, or -15 while it is running */
/* The retrieval arguments, as a user would type them: "" is null, an array is written 1, 2 or 'a b', c. */
void DP_SetArguments(DPinfo*, const char* const* values, size_t count);
int32_t DP_RTRunPipe(DPinfo*, const char* definition);
int32_t DP_RTRepairPipe(DPinfo*, DPConnection* destination);
int32_t DP_RTCancelPipe(DPinfo*);
int32_t DP_RTClosePipe(DPinfo*); /* frees it; -14 while it is running */

/* ---- The rows that the destination has refused. Rows count from 1; column 0 is the message, row 0 the headings. */

int32_t DP_ErrorRowCount(DPinfo*);
const char* DP_GetErrorCell(DPinfo*, int32_t row, int32_t column); /* null if the value is null or doesn't exist */
int32_t DP_SetErrorCell(DPinfo*, int32_t row, int32_t column, const char* text); /* 0, or -1 */
void DP_zqCloseError(DPinfo*);                                                   /* drops them */

/* ---- Making definitions. These work on a draft that the pipeline keeps, and return 0 or a result code. */

int32_t DP_TextToBlocks(DPinfo*, const char* definition);
/* The source's columns and key from a statement, whose arguments are null or written "((low,Number),(city,String))".
 * The destination becomes a new table like them. */
int32_t DP_genSQLData(DPinfo*, const char* statement, const char* arguments, const char* destination_table);
int32_t DP_setKeys(DPinfo*); /* finds the source's key again */
/* The destination becomes a table that must exist (otherwise -4), and the type append. */
int32_t DP_getTblDef(DPinfo*, const char* table);
const char* DP_BlocksToText(DPinfo*); /* null while the draft is incomplete */

#ifdef __cplusplus
}
#endif
#endif
