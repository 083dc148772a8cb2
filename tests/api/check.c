/*
 * Counts failed checks and gives a test program a temporary folder in which its sources are
 * compiled. Call begin first, as it creates and enters the folder; end frees the kept answers,
 * removes the folder and returns the exit status.
 */
#define _GNU_SOURCE
#include "check.h"

#include <ftw.h>
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static int failures;
/* mkdtemp writes the final name into folder, so it must be an array and not a pointer to a
   literal. */
static char folder[] = "/tmp/kx-api-XXXXXX", noted[4096], told[4096];
static const void* answers[1024];
static size_t answer_count;

static const char* last_error(void) { return FN_GetLastError() ? FN_GetLastError()->text : "no error"; }

void check(int holds, const char* what, int line) {
  if (!holds) failures++, fprintf(stderr, "line %d: %s (%s)\n", line, what, last_error());
}

void same(const char* text, const char* expected, int line) {
  if (text && !strcmp(text, expected)) return;
  failures++;
  fprintf(stderr, "line %d: got \"%s\"\n  expected \"%s\" (%s)\n", line, text ? text : "null", expected, last_error());
}

void fails(int failed, const char* words, int line) {
  check(failed && FN_GetLastError() && strstr(last_error(), words), words, line);
}

void begin(const OBSource* sources, size_t count) {
  const char* library = "app.kxl";
  if (!mkdtemp(folder) || chdir(folder)) exit(1);
  FNRuntime* tool = ob_mgr_init(&library, 1);
  CHECK(ob_compile_sources(tool, sources, count));
  CHECK(FN_RuntimeDestroy(tool));
  if (failures) exit(end());
}

static int remove_one(const char* path, const struct stat* status, int kind, struct FTW* walk) {
  (void)status, (void)kind, (void)walk;
  return remove(path);
}

int end(void) {
  while (answer_count) ob_free_memory(answers[--answer_count]);
  /* Depth first, because remove needs an empty directory; links are removed themselves and not
     followed. */
  nftw(folder, remove_one, 4, FTW_DEPTH | FTW_PHYS);
  return failures != 0;
}

const void* kept(const void* answer) {
  if (answer_count == COUNT(answers)) abort();
  return answers[answer_count++] = answer;
}

void note(const char* format, ...) {
  size_t used = strlen(noted);
  /* Three bytes: the separator and its terminating null. */
  if (used && used + 3 < sizeof noted) used += (size_t)sprintf(noted + used, "; ");
  va_list values;
  va_start(values, format);
  vsnprintf(noted + used, sizeof noted - used, format, values);
  va_end(values);
}

const char* notes(void) {
  /* Copied, so the answer stays valid while new notes are written, until the next call. */
  strcpy(told, noted);
  noted[0] = 0;
  return told;
}
