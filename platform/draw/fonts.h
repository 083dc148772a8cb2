// From the fonts that applications name to those that are installed. Only for this folder.
#pragma once

#include <pango/pangocairo.h>

#include "platform/draw/draw.h"

namespace kx::draw {

// An object of GLib, such as those of Pango and gdk-pixbuf, which is let go at the end.
struct Unref {
  void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Unref>;

struct FreeDescription {
  void operator()(PangoFontDescription* description) const { pango_font_description_free(description); }
};
using Description = std::unique_ptr<PangoFontDescription, FreeDescription>;

Description describe(const Font&, bool for_paper);  // the installed font, as Pango is told of it
// The thread's context for shaping texts. It knows no device, so that measures never depend on one.
PangoContext* text_context(bool for_paper, bool right_to_left);
size_t hash_of(const Font&);  // for maps whose keys have fonts

}  // namespace kx::draw
