// What a person drags out of our windows, to any program. During a drag, the desktop controls the pointer and decides
// what the pointer looks like. By a receipt (receipt.h) another program of ours tells that it has moved the thing, not
// just copied it.
#include <utility>

#include "platform/display/inside.h"
#include "platform/display/receipt.h"

namespace kx::display {
namespace {

// The drag that is going on; there is only one at a time. Its forms stay until the next drag, since a program may ask
// for them late.
struct {
  GdkDragContext* context = nullptr;  // null: none is going on
  GtkWidget* canvas = nullptr;        // of the window that it began in
  std::vector<Clip> forms;            // what is dragged, in each form that a program may ask for
  std::unique_ptr<Receipt> receipt;
  bool cancelled = false;
} ours;

// `index` is the place of the wanted form in `ours.forms`.
void on_data_wanted(GtkWidget*, GdkDragContext*, GtkSelectionData* data, guint index, guint, Window*) {
  if (index < ours.forms.size()) give_clip(data, ours.forms[index]);
}

// GTK calls this before on_end. If the thing was dropped where nobody takes it, the drag doesn't count as cancelled.
gboolean on_failed(GtkWidget*, GdkDragContext*, GtkDragResult why, Window*) {
  ours.cancelled = why != GTK_DRAG_RESULT_NO_TARGET;
  return true;  // with true, GTK doesn't let the picture fly back
}

// The drag has ended. Only a receipt tells that what was dragged has been moved. Without one the thing stays here, and
// the outcome is `copy`, even if nobody has taken the thing.
void on_end(GtkWidget*, GdkDragContext*, Window* w) {
  if (!ours.context) return;  // the drag was given up, and nobody is told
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

// The context is forgotten first: cancelling ends in on_end, which then tells nobody.
void give_up_drag() {
  GdkDragContext* const context = std::exchange(ours.context, nullptr);
  if (context) gtk_drag_cancel(context);
}

// The button that is held down belongs to the desktop from now on.
bool begin_drag(Window& w, const std::vector<Clip>& forms, const Image& picture, Point hot_spot) {
  GdkEvent* const press = held_press();
  if (!press || ours.context) return false;
  // A program that gets a file would move it away from its folder, so files can only be copied.
  const bool has_files = std::ranges::count(forms, "text/uri-list", &Clip::type);
  int actions = GDK_ACTION_COPY;
  if (!has_files) actions |= GDK_ACTION_MOVE;
  ours = {.canvas = w.canvas, .forms = forms, .receipt = std::make_unique<Receipt>()};
  ours.forms.push_back({Receipt::type, ours.receipt->form()});
  GtkTargetList* const targets = targets_of(ours.forms);
  // The drag begins where the press was: -1 stands for that.
  const int button = press->type == GDK_BUTTON_PRESS ? int(press->button.button) : GDK_BUTTON_PRIMARY;
  ours.context = gtk_drag_begin_with_coordinates(w.canvas, targets, GdkDragAction(actions), button, press, -1, -1);
  gtk_target_list_unref(targets);
  if (!ours.context) return false;
  forget_press();
  if (picture) {  // the pointer holds it at the hot spot
    cairo_surface_set_device_offset(picture.get(), -hot_spot.x, -hot_spot.y);
    gtk_drag_set_icon_surface(ours.context, picture.get());
  }
  return true;
}

}  // namespace kx::display
