// What a person drags to our windows, from any program.
#include <utility>

#include "platform/display/inside.h"
#include "platform/display/receipt.h"

namespace kx::display {
namespace {

using BytesReceiver = std::function<void(std::optional<std::string>)>;

// What is dragged over our windows now, or was dropped there; there is only one drag at a time.
GdkDragContext* current = nullptr;
GtkWidget* target = nullptr;  // the canvas that it is over
guint current_time = 0;       // of its last event, as GTK wants it back
uint64_t steps = 0;           // counts the events, so that on_leave can see whether another one has followed
bool dropped = false;         // it was dropped, and the session reads it: until finish_drop() no other drag is heard
BytesReceiver reader;         // who waits for what was dropped

// Which of Ctrl and Shift are held: they choose what becomes of the drag. Wayland doesn't tell the keys during a drag,
// only what they choose. A link means that both are held.
uint32_t keys_held() {
  if (gdk_drag_context_get_suggested_action(current) == GDK_ACTION_LINK) return shift | control;
  if (!seat()) return 0;
  GdkModifierType held{};
  GdkDevice* const pointer = gdk_seat_get_pointer(seat());
  gdk_window_get_device_position(gtk_widget_get_window(target), pointer, /*x=*/nullptr, /*y=*/nullptr, &held);
  return held & (shift | control);
}

GdkDragAction action_of(Drop how) {
  // In the order of Drop: none, copy, move, link.
  constexpr int actions[] = {0, GDK_ACTION_COPY, GDK_ACTION_MOVE, GDK_ACTION_LINK};
  return GdkDragAction(actions[size_t(how)]);
}

std::string types_of(GdkDragContext* context) {
  std::string types;
  for (GList* entry = gdk_drag_context_list_targets(context); entry; entry = entry->next) {
    g_autofree char* name = gdk_atom_name(GDK_POINTER_TO_ATOM(entry->data));
    types += std::string(name ? name : "") + '\n';
  }
  return types;
}

void report(Window& w, Event::Kind kind, int x, int y) {
  w.send({.kind = kind, .at = {from_gtk(x), from_gtk(y), 0, 0}, .modifiers = keys_held(), .text = types_of(current)});
}

void remember(GtkWidget* canvas, GdkDragContext* context, guint time) {
  ++steps;
  g_set_object(&current, context);
  target = canvas;
  current_time = time;
}

gboolean on_motion(GtkWidget* canvas, GdkDragContext* context, int x, int y, guint time, Window* w) {
  if (dropped) return false;
  remember(canvas, context, time);
  report(*w, Event::dragged_over, x, y);
  return true;  // the session answers in its turn
}

// GTK announces each drop as a departure first, and on Wayland a departure also follows the drop. So a departure is
// only reported a little later, if nothing else has come by then.
void on_leave(GtkWidget*, GdkDragContext*, guint, Window* w) {
  if (dropped) return;
  post([step = ++steps, client = w->client, id = w->id] {
    if (step == steps) client->send({.kind = Event::dragged_away, .window = id});
  });
}

gboolean on_drop(GtkWidget* canvas, GdkDragContext* context, int x, int y, guint time, Window* w) {
  if (dropped) return false;
  remember(canvas, context, time);
  dropped = true;
  report(*w, Event::dropped, x, y);
  return true;
}

void answer_reader(std::optional<std::string> bytes) {
  const BytesReceiver waiting = std::exchange(reader, nullptr);
  if (waiting) waiting(std::move(bytes));
}

void on_data(GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, guint, guint, Window*) {
  int length = 0;
  const guchar* const bytes = gtk_selection_data_get_data_with_length(data, &length);
  if (length < 0) answer_reader(std::nullopt);
  else answer_reader(std::string(bytes, bytes + length));
}

}  // namespace

void listen_to_drops(Window& w) {
  constexpr auto no_defaults = GtkDestDefaults(0);  // GTK leaves every answer to us
  gtk_drag_dest_set(w.canvas, no_defaults, /*targets=*/nullptr, /*target_count=*/0,
                    GdkDragAction(GDK_ACTION_COPY | GDK_ACTION_MOVE | GDK_ACTION_LINK));
  g_signal_connect(w.canvas, "drag-motion", G_CALLBACK(on_motion), &w);
  g_signal_connect(w.canvas, "drag-leave", G_CALLBACK(on_leave), &w);
  g_signal_connect(w.canvas, "drag-drop", G_CALLBACK(on_drop), &w);
  g_signal_connect(w.canvas, "drag-data-received", G_CALLBACK(on_data), &w);
}

void forget_drops(Window& w) {
  if (target != w.canvas) return;
  finish_drop(Drop::none);
  g_clear_object(&current);
  target = nullptr;
}

void answer_drag(Drop how) {
  if (current && !dropped) gdk_drag_status(current, action_of(how), current_time);
}

void request_dropped(const std::string& type, BytesReceiver receiver) {
  answer_reader(std::nullopt);  // whoever has asked before gets nothing
  if (!dropped) return receiver(std::nullopt);
  reader = std::move(receiver);
  gtk_drag_get_data(target, current, gdk_atom_intern(type.c_str(), /*only_if_exists=*/false), current_time);
}

// Tells the program from which the drag came how it has ended. One of our own programs that lets something be moved has
// to know for certain that it was: it gets a receipt first (receipt.h).
void finish_drop(Drop taken) {
  answer_reader(std::nullopt);
  if (!dropped) return;
  if (taken == Drop::move) {
    // A program of ours offers one more form of what it lets us move. That form says where the receipt goes.
    const auto give_receipt = [](const std::optional<std::string>& destination) {
      Receipt::give(destination.value_or(""));  // without a destination, this does nothing
      finish_drop(Drop::copy);                  // all that the desktop has to know
    };
    return request_dropped(Receipt::type, give_receipt);
  }
  gtk_drag_finish(current, /*success=*/taken != Drop::none, /*delete=*/false, current_time);
  dropped = false;
  g_clear_object(&current);
  target = nullptr;
}

}  // namespace kx::display
