/* Has a value for its scripts, and a loop of its own: it shouts the lines that it reads.
 *   cc loop.c $(pkg-config --cflags --libs kx) && ./a.out */
#include <errno.h>
#include <kx/run.h>
#include <kx/values.h>
#include <poll.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

static OBValue* keyword(FNRuntime* rt, const char* name, void* context) {
  return strcmp(name, "till") ? NULL : rt_value_of_string(rt, "7"); /* null: as without a host */
}

static void shout(FNRuntime* rt, const char* function, const char* line) {
  OBValue* text = rt_value_of_string(rt, line);
  OBValue* result = rtRoutineExecByName(rt, NULL, function, &text, line != NULL, 0);
  const char* answer = result ? rt_value_text(rt, result) : NULL;
  puts(answer ? answer : FN_GetLastError()->text);
  ob_free_memory(answer);
  rtDataFree(rt, result);
  rtDataFree(rt, text);
}

int main(void) {
  const char* const library = "shop.kxl";
  const FNOptions options = {&library, 1, "shop", 0};
  FNRuntime* rt = FN_RuntimeCreate(&options);
  if (!rt) return fprintf(stderr, "%s\n", FN_GetLastError()->text), 1;
  const FNServices services = {.keyword = keyword};
  ob_set_session_icontext(rt, &services);
  shout(rt, "f_till", NULL);

  struct pollfd ends[] = {{ob_set_external_message_loop(rt), POLLIN, 0}, {STDIN_FILENO, POLLIN, 0}};
  char line[200];
  for (;;) {
    if (poll(ends, 2, -1) < 0) {
      if (errno == EINTR) continue; /* a signal came */
      break;
    }
    if (ends[0].revents) ob_run_dispatch_loop(rt); /* a click, a timer, a post ... */
    if (ends[1].revents) {
      const ssize_t length = read(STDIN_FILENO, line, sizeof line - 1);
      if (length <= 0) break;
      line[strcspn(line, "\n") < (size_t)length ? strcspn(line, "\n") : (size_t)length] = 0;
      shout(rt, "f_shout", line);
    }
  }
  FN_RuntimeDestroy(rt);
  return 0;
}
