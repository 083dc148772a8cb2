// Files that a person drags here from another program.
#include "platform/display/inside.h"

namespace kx::display {
namespace {

// There is one such drag at a time.
GdkDragContext* current = nullptr;
guint current_time = 0;
uint64_t steps = 0;
bool dropped = false;  // and the data are on their way

// Ctrl and Shift ask for a link. Wayland has none, and tells nobody the keys meanwhile.
Event about_files(Event::Kind kind, const Window& w, int x, int y) {
  GdkModifierType held{};
  if (seat())
    gdk_window_get_device_position(gtk_widget_get_window(w.canvas), gdk_seat_get_pointer(seat()), nullptr, nullptr,
                                   &held);
  const bool link = gdk_drag_context_get_suggested_action(current) == GDK_ACTION_LINK;
  return {.kind = kind,
          .at = {from_gtk(x), from_gtk(y), 0, 0},
          .modifiers = (held & (shift | control)) | (link ? shift | control : 0)};
}

void remember(GdkDragContext* context, guint time) {
  ++steps;
  dropped = false;
  g_set_object(&current, context);
  current_time = time;
}

gboolean on_motion(GtkWidget* canvas, GdkDragContext* context, int x, int y, guint time, Window* w) {
  if (gtk_drag_dest_find_target(canvas, context, nullptr) == GDK_NONE) return false;
  remember(context, time);
  w->send(about_files(Event::files_over, *w, x, y));
  return true;  // the session answers in its turn
}

// GTK announces a drop as a departure first, and Wayland lets one follow.
void on_leave(GtkWidget*, GdkDragContext*, guint, Window* w) {
  if (dropped) return;
  post([step = ++steps, client = w->client, id = w->id] {
    if (step == steps) client->send({.kind = Event::files_out, .window = id});
  });
}

gboolean on_drop(GtkWidget* canvas, GdkDragContext* context, int, int, guint time, Window*) {
  const GdkAtom files = gtk_drag_dest_find_target(canvas, context, nullptr);
  if (files == GDK_NONE) return false;
  remember(context, time);
  dropped = true;
  gtk_drag_get_data(canvas, context, files, time);
  return true;
}

// The files stay where they are: nobody who drops one into a document wants to lose it.
void on_data(GtkWidget*, GdkDragContext* context, int x, int y, GtkSelectionData* data, guint, guint time, Window* w) {
  int length = 0;
  const guchar* const uris = gtk_selection_data_get_data_with_length(data, &length);
  Event event = about_files(length > 0 ? Event::files_dropped : Event::files_out, *w, x, y);
  if (length > 0) event.text.assign(uris, uris + length);
  w->send(std::move(event));
  gtk_drag_finish(context, length > 0, false, time);
  dropped = false;
  g_clear_object(&current);
}

}  // namespace

void listen_to_drops(Window& w) {
  constexpr GtkTargetEntry files{const_cast<char*>("text/uri-list"), 0, 0};
  gtk_drag_dest_set(w.canvas, GtkDestDefaults(0), &files, 1,
                    GdkDragAction(GDK_ACTION_COPY | GDK_ACTION_MOVE | GDK_ACTION_LINK));
  g_signal_connect(w.canvas, "drag-motion", G_CALLBACK(on_motion), &w);
  g_signal_connect(w.canvas, "drag-leave", G_CALLBACK(on_leave), &w);
  g_signal_connect(w.canvas, "drag-drop", G_CALLBACK(on_drop), &w);
  g_signal_connect(w.canvas, "drag-data-received", G_CALLBACK(on_data), &w);
}

void answer_files(Display::Welcome how) {
  if (!current) return;
  const GdkDragAction offered = gdk_drag_context_get_actions(current);
  const GdkDragAction wanted = how == Display::Welcome::link ? GDK_ACTION_LINK : GDK_ACTION_COPY;
  gdk_drag_status(current,
                  how == Display::Welcome::none ? GdkDragAction(0)
                  : offered & wanted            ? wanted
                                                : gdk_drag_context_get_suggested_action(current),
                  current_time);
}

}  // namespace kx::display
