/* An application's windows as other code in the process sees them: by the numbers that scripts get from `handle`. For
 * test drivers, screen readers and help. The functions are in libkxole_containers, and work only in the thread of the
 * window. docs/automation.md describes how another process can use them.
 *
 * Rows, columns, lines and characters count from 1. Texts are cut to fit their buffer of `size` characters, with a
 * character 0 at the end. None of these functions raises an error in the application. */
#ifndef KX_WINDOWS_H
#define KX_WINDOWS_H
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#else
#include <uchar.h>
#endif

int32_t FNX_IsFluxObject(uint32_t window); /* 1 for a window or control of an application in this thread, else 0 */
/* These return the length of the whole text, which may be more than what fits; 0: there is none. */
int32_t FNX_ObjectClassName(uint32_t window, char16_t* buffer, int32_t size);
/* The component in an olecontrol or olecustomcontrol, null while that is empty. The caller owns the reference. Returns
 * 1, or -1 for any other window. */
struct IUnknown;
int32_t FNX_ObjectIUnknown(uint32_t window, struct IUnknown** out);

/* ---- Data grids. Unless stated otherwise, these return 1, or -1 on failure. */

int32_t FNX_RavelinDescribe(uint32_t window, const char16_t* request, char16_t* buffer, int32_t size); /* the length */
int32_t FNX_RavelinGetBandAtPointer(uint32_t window, char16_t* buffer, int32_t size);                  /* the length */
int32_t FNX_RavelinGetObjectAtPointer(uint32_t window, char16_t* buffer, int32_t size);                /* the length */
int32_t FNX_RavelinGetChild(uint32_t window, const char16_t* name); /* not 0: the column looks up its values in rows */
int16_t FNX_RavelinGetCurrentColumn(uint32_t window);               /* 0: none */
int32_t FNX_RavelinGetCurrentRow(uint32_t window);
int32_t FNX_RavelinGetRowCount(uint32_t window);
/* What the items are now. A column of another type is a failure. */
int32_t FNX_RavelinGetItemString(uint32_t window, int32_t row, int16_t column, char16_t* buffer, int16_t size);
int32_t FNX_RavelinGetItemNumber(uint32_t window, int32_t row, int16_t column, double* out);
typedef struct FNX_DateTime { /* months count from 0 */
  int32_t year, month, day, hour, minute, second, microsecond;
} FNX_DateTime;
int32_t FNX_RavelinGetItemDateTime(uint32_t window, int32_t row, int16_t column, FNX_DateTime* out);
int32_t FNX_RavelinSaveAs(uint32_t window, int32_t type, const char16_t* file, int32_t headings); /* a `saveastype` */
int32_t FNX_RavelinSelectRow(uint32_t window, int32_t row, int32_t select);
int32_t FNX_RavelinGetSelectedRow(uint32_t window);          /* the first; 0: none */
int32_t FNX_RavelinIsSelected(uint32_t window, int32_t row); /* 1 or 0 */
int32_t FNX_RavelinSetCurrentColumn(uint32_t window, int16_t column);
int32_t FNX_RavelinSetCurrentRow(uint32_t window, int32_t row);
int32_t FNX_RavelinSetAllEvents(uint32_t window); /* no effect: grids always report all their events */

/* ---- Rich text */

int32_t FNX_RteLineCount(uint32_t window);
int32_t FNX_RteLineLength(uint32_t window, int32_t line);
int32_t FNX_RteGetLine(uint32_t window, int32_t line, char16_t* buffer, int32_t size); /* the length */
int32_t FNX_RteGetSelection(uint32_t window, int32_t* from_line, int32_t* from_character, int32_t* to_line,
                            int32_t* to_character);
/* With 0 and 0 as its end, the selection is only a caret. */
int32_t FNX_RteSetSelection(uint32_t window, int32_t from_line, int32_t from_character, int32_t to_line,
                            int32_t to_character);
typedef struct FNX_CharFormat {
  int32_t bold, italic, underline, strikeout;
  uint32_t color; /* 0x00BBGGRR */
  int32_t height; /* in points */
  char16_t face[32];
} FNX_CharFormat;
int32_t FNX_RteGetCharFormat(uint32_t window, FNX_CharFormat* out); /* at the caret */
int32_t FNX_RteGetCurrentBand(uint32_t window);                     /* 1 header, 2 footer, 3 the text; or -1 */
int32_t FNX_RteSetCurrentBand(uint32_t window, int32_t band);

/* ---- The component in an olecontrol or olecustomcontrol. These return the same as the control's function in a script:
 * 0, or a negative number that the reference of `omembeddedcontrol` explains; -99: the window isn't such a control, or
 * isn't shown. */

int32_t KXROI_ControlInsertClass(uint32_t window, const char16_t* name);            /* a new one of that class */
int32_t KXROI_ControlInsert(uint32_t window, const char16_t* file, int32_t linked); /* a file */
int32_t KXROI_ControlOpen(uint32_t window, const char16_t* file);                   /* what SaveAs has written */
int32_t KXROI_ControlSave(uint32_t window);
int32_t KXROI_ControlSaveAs(uint32_t window, const char16_t* file);
int32_t KXROI_ControlClear(uint32_t window);
int32_t KXROI_ControlActivate(uint32_t window, int32_t in_place); /* for the user to work in it */
int32_t KXROI_ControlDoVerb(uint32_t window, int16_t verb);
int32_t KXROI_ControlClipboardCopy(uint32_t window);
int32_t KXROI_ControlClipboardCut(uint32_t window);
int32_t KXROI_ControlClipboardPaste(uint32_t window);
/* The whole component, as in the field `objectdata`. The first returns its length, and writes nothing if that doesn't
 * fit. Setting no bytes clears the control. */
int32_t KXROI_ControlGetBinary(uint32_t window, void* buffer, int32_t size);
int32_t KXROI_ControlSetBinary(uint32_t window, const void* bytes, int32_t size);

/* ---- For tools that work with components: they fill a listbox or dropdownlistbox of the application. 0, or a code
 * that KXROI_ErrorText explains (automation.h). */

struct GUID;
int32_t KXOLE_EnumTypeInfoToListBox(uint32_t window, const struct GUID* component, int32_t kind); /* of automation.h */
/* Shows the user the text of such a code, or of one that is packed as (code << 16) | number. Returns 1 for a failure,
 * otherwise 0. */
int32_t KXROI_ErrorMessage(uint32_t window, int32_t code);
int32_t KXROI_DispatcherClassNameListBox(uint32_t window);          /* the names by which components can be made */
int32_t KXOLE_ShowBrowseControlSheet(const struct GUID* component); /* shows the user what it can do */
/* The same in a treeview of the application: all classes, or one if it isn't null. Its event itempopulate calls Expand
 * with its item; GetPasteText returns what a script writes for the selected one. A thread has one such tree at a
 * time. */
int32_t KXROI_FindListLoadTree(uint32_t window, const struct GUID* component);
int32_t KXROI_TreeViewExpand(uint32_t window, int32_t item);
int32_t KXROI_TreeViewGetPasteText(uint32_t window, char16_t* buffer, int32_t size); /* the length */
void KXROI_TreeViewCleanup(uint32_t window);
/* Shows all classes with their members. Gets what a script writes for the chosen one, and returns its length. */
int32_t KXOLE_ShowObjectBrowser(char16_t* buffer, int32_t size);

#ifdef __cplusplus
}
#endif
#endif
