// What a person drags out of our windows, to any program. The desktop has the pointer meanwhile and shows what it
// likes.
#include <utility>

#include "platform/display/inside.h"
#include "platform/display/receipt.h"

namespace kx::display {
namespace {

// There is one such drag at a time. The forms stay until the next: a program may ask for them late.
struct {
  GdkDragContext* context = nullptr;
  GtkWidget* canvas = nullptr;
  std::vector<Clip> forms;
  std::unique_ptr<Receipt> receipt;
  bool cancelled = false;
} ours;

void on_data_wanted(GtkWidget*, GdkDragContext*, GtkSelectionData* data, guint index, guint, Window*) {
  if (index < ours.forms.size()) give_clip(data, ours.forms[index]);
}

gboolean on_failed(GtkWidget*, GdkDragContext*, GtkDragResult why, Window*) {
  ours.cancelled = why != GTK_DRAG_RESULT_NO_TARGET;
  return true;  // without letting the picture fly back
}

// The drag has ended. Only a receipt tells that what was dragged has been moved.
void on_end(GtkWidget*, GdkDragContext*, Window* w) {
  if (!ours.context) return;  // it was given up
  ours.context = nullptr;
  const Drop outcome = ours.receipt->has_come() ? Drop::move : Drop::copy;
  w->send({.kind = Event::drag_ended, .code = ours.cancelled ? -1 : int32_t(outcome)});
}

}  // namespace

void listen_to_drags(Window& w) {
  g_signal_connect(w.canvas, "drag-data-get", G_CALLBACK(on_data_wanted), &w);
  g_signal_connect(w.canvas, "drag-failed", G_CALLBACK(on_failed), &w);
  g_signal_connect(w.canvas, "drag-end", G_CALLBACK(on_end), &w);
}

void forget_drags(Window& w) {
  if (ours.canvas == w.canvas) give_up_drag();
}

void give_up_drag() {
  GdkDragContext* const context = std::exchange(ours.context, nullptr);
  if (context) gtk_drag_cancel(context);
}

// Hands the press that is held on to the desktop.
bool begin_drag(Window& w, const std::vector<Clip>& forms, const Image& picture, Point hot_spot) {
  GdkEvent* const press = held_press();
  if (!press || ours.context) return false;
  // Whoever gets a file may not take it away from where it is.
  const bool has_files = std::ranges::count(forms, "text/uri-list", &Clip::type);
  int actions = GDK_ACTION_COPY;
  if (!has_files) actions |= GDK_ACTION_MOVE;
  ours = {.canvas = w.canvas, .forms = forms, .receipt = std::make_unique<Receipt>()};
  ours.forms.push_back({Receipt::type, ours.receipt->form()});
  GtkTargetList* const targets = targets_of(ours.forms);
  ours.context = gtk_drag_begin_with_coordinates(w.canvas, targets, GdkDragAction(actions), int(press->button.button),
                                                 press, -1, -1);
  gtk_target_list_unref(targets);
  if (!ours.context) return false;
  forget_press();
  if (picture) {
    cairo_surface_set_device_offset(picture.get(), -hot_spot.x, -hot_spot.y);
    gtk_drag_set_icon_surface(ours.context, picture.get());
  }
  return true;
}

}  // namespace kx::display
