/* Buttons and fields that a host adds to the toolbars of an application's frames. The functions are in libkxwindows,
 * and work only in the thread of the window. docs/embedding.md has an example.
 *
 * `window` is an MDI frame or one of its sheets, by the number that scripts get from `handle`; `bar` is one of its
 * sixteen, from 1. To show, move and name a bar, call the window's functions `settoolbar` and `settoolbarpos`, as a
 * script would. Texts are UTF-8. On failure, functions return 0, or -1 if 0 is a normal result. */
#ifndef KX_TOOLBARS_H
#define KX_TOOLBARS_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum FNToolKind {
  FN_TOOL_BUTTON,
  FN_TOOL_DROP_DOWN, /* shows one of its choices, and offers all of them */
  FN_TOOL_COLOR,     /* offers colours */
  /* A drop-down whose choices are kept in the registry, and which stays down once something has been chosen. `picture`
   * names a key. Below it, Palettes\Palette1 has the values 000, 001 ... up to the first that is missing, each a text
   * "2,PICTURE,COMMAND,TIP". It can't take another button's place. */
  FN_TOOL_PALETTE
};
enum FNToolState { FN_TOOL_DOWN = 1, FN_TOOL_DISABLED = 2, FN_TOOL_CHECKED = 4 };

typedef struct FNToolItem {
  int kind;
  uint16_t command;    /* a number of the host's below 10000. The functions below change all buttons of the window that
                          have it. */
  const char* text;    /* "label,tip", or one text for both */
  const char* picture; /* a stock picture or a file, as for the field `toolbaritemname` of menu items. Only colour
                          buttons need none; any other gets `NotFound!`. */
  uint16_t choice_of;  /* the command of the drop-down that offers it; 0: it is in the bar itself */
  uint16_t space;      /* the number of separators before it */
  /* Called soon after a click or a choice, from the loop in which the thread takes its messages. `color` is that of a
   * colour button, as scripts write it. */
  void (*chosen)(uint32_t window, uint16_t command, int32_t color, void* context);
  void* context;
} FNToolItem;

/* Adds it to the end of the bar, which is created if the window has none of that number. */
int FN_ToolItemAddBitmap(uint32_t window, int bar, const FNToolItem*);

enum FNToolControlKind {
  FN_TOOL_TEXT, /* a field to type into */
  FN_TOOL_LIST, /* a list to choose from */
  FN_TOOL_COMBO /* both */
};
typedef struct FNToolControl {
  int kind;
  uint16_t command;           /* as above */
  const char* text;           /* "label,tip". A bar at the left or right has a button that opens the control */
  int32_t width;              /* in pixels; 0: the default */
  const char* const* choices; /* of a list */
  size_t choice_count;
  uint16_t space; /* the number of separators before it */
  /* Called soon after each change of its text, from the loop in which the thread takes its messages. */
  void (*changed)(uint32_t window, uint16_t command, const char* text, void* context);
  void* context;
} FNToolControl;
/* Its state is set like that of a button, and the same functions remove it. */
int FN_ToolItemAddControl(uint32_t window, int bar, const FNToolControl*);
int FN_ToolItemSetText(uint32_t window, uint16_t command, const char* text); /* what is typed or chosen in it */

int FN_ToolItemReplace(uint32_t window, uint16_t command, const FNToolItem*); /* which takes its place */
int FN_ToolGroupRemove(uint32_t window, int bar);                             /* removes the host's buttons */

int FN_ToolItemGetState(uint32_t window, uint16_t command);
int FN_ToolItemSetState(uint32_t window, uint16_t command, int state);
int FN_ToolItemGetColor(uint32_t window, uint16_t command, int32_t* color);
int FN_ToolItemSetColor(uint32_t window, uint16_t command, int32_t color);
int FN_ToolItemSetItem(uint32_t window, uint16_t command, uint16_t choice); /* which a drop-down is to show */

/* Lets users ask for other bars: the menu that a right click on one opens then has "Customize..." and "New...", too.
 * For either, and for a double click beside the buttons, `wanted` is called soon after, with the bar and its window;
 * bar 0 means a new one. Null undoes this. */
int FN_ToolBarCustomize(uint32_t window, void (*wanted)(uint32_t window, int bar, void* context), void* context);

#ifdef __cplusplus
}
#endif
#endif
