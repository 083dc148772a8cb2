/* Puts a button of its own into the bar of an application's frame.
 *   cc button.c $(pkg-config --cflags --libs kx) -lkxwindows && ./a.out */
#include <kx/run.h>
#include <kx/toolbars.h>
#include <kx/values.h>
#include <stdio.h>

static void send_order(uint32_t window, uint16_t command, int32_t color, void* context) { puts("sent"); }

int main(void) {
  const char* const library = "shop.kxl";
  const FNOptions options = {&library, 1, "shop", 0};
  FNRuntime* rt = FN_RuntimeCreate(&options);
  OBValue* opened = rtRoutineExecByName(rt, NULL, "f_frame", NULL, 0, 0);
  if (!opened) return fprintf(stderr, "%s\n", FN_GetLastError()->text), 1;
  const uint32_t frame = (uint32_t)rt_value_number(rt, opened);

  const FNToolItem button = {.command = 1, .text = "Send,Send the order", .picture = "Save!", .chosen = send_order};
  FN_ToolItemAddBitmap(frame, 1, &button);
  FN_ToolItemSetState(frame, 1, FN_TOOL_DISABLED);

  printf("%s\n", FN_ToolItemGetState(frame, 1) == FN_TOOL_DISABLED ? "grey" : "not there");
  FN_RuntimeDestroy(rt);
  return 0;
}
