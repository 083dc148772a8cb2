/* Calls a function of an application that exists. It is C and C++ alike:
 *   kx compile -o shop.kxl shop.kxs
 *   cc call.c $(pkg-config --cflags --libs kx) && ./a.out */
#include <kx/run.h>
#include <kx/values.h>
#include <stdio.h>

int main(void) {
  const char* const library = "shop.kxl"; /* what kx compile has made of the application's sources */
  const FNOptions options = {&library, 1, "shop", 0};
  FNRuntime* rt = FN_RuntimeCreate(&options);
  OBValue* text = rt_value_of_string(rt, "abc");
  OBValue* result = rtRoutineExecByName(rt, NULL, "f_shout", &text, 1, 0);
  if (!result) return fprintf(stderr, "%s\n", FN_GetLastError()->text), 1;
  const char* shouted = rt_value_text(rt, result);
  puts(shouted);
  ob_free_memory(shouted);
  FN_RuntimeDestroy(rt); /* with its values */
  return 0;
}
