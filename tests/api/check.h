/* What the programs of this folder share. Each works in a folder of its own, and fails if any check has. */
#pragma once
#include <kx/run.h>
#include <kx/sources.h>

#define COUNT(array) (sizeof(array) / sizeof *(array))
#define CHECK(holds) check((holds) != 0, #holds, __LINE__)
#define SAME(text, expected) same(text, expected, __LINE__)
/* The call answers 0 or null, and its error has these words. */
#define FAILS(call, words) fails(!(call), words, __LINE__)

void check(int holds, const char* what, int line);
void same(const char* text, const char* expected, int line);
void fails(int failed, const char* words, int line);

void begin(const OBSource*, size_t count); /* compiles them into app.kxl */
int end(void);

const void* kept(const void* answer); /* it is freed at the end */
void note(const char* format, ...) __attribute__((format(printf, 1, 2)));
const char* notes(void); /* since it was last asked, with "; " between them */
