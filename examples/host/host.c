/* A program that compiles a global function and calls it: cc host.c $(pkg-config --cflags --libs kx) && ./a.out WORD */
#include <kx/run.h>
#include <kx/sources.h>
#include <kx/values.h>
#include <stdio.h>

/* Compiles the source of one function into a library with a first runtime, then opens that library
   with a second one and calls the function on the first argument, or on "hello" without one: abc
   is printed as ABC!. */
static const char* const library = "shout.kxl";
static const OBSource shout = {"shout.kxl", "f_shout.srf",
                               "global function string f_shout (string text)\n"
                               "   return upper(text) + '!'\n"
                               "end function\n"};

static int failure(void) {
  /* The error is asked for without a runtime, so this also serves when none could be made. */
  fprintf(stderr, "%s\n", FN_GetLastError()->text);
  return 1;
}

int main(int count, char** words) {
  FNRuntime* tool = ob_mgr_init(&library, 1);
  if (!tool || !ob_compile_sources(tool, &shout, 1)) return failure();
  FN_RuntimeDestroy(tool);

  FNRuntime* rt = FN_RuntimeCreate(&(FNOptions){.libraries = &library, .library_count = 1});
  if (!rt) return failure();
  OBValue* text = rt_value_of_string(rt, count > 1 ? words[1] : "hello");
  OBValue* result = rtRoutineExecByName(rt, NULL, "f_shout", &text, 1, 0);
  if (!result) return failure();
  const char* shouted = rt_value_text(rt, result);
  puts(shouted);
  /* The text is the caller's to free, while the values go with the runtime. */
  ob_free_memory(shouted);
  FN_RuntimeDestroy(rt);
  return 0;
}
