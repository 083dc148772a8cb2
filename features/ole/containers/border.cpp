// Bars that an active component has at the edges of its frame: the room for them, their painting, and the mouse. The
// frame is the window around the control, menu_window(); if that window is a sheet, the frame is the window that has
// the sheets within it.
#include "features/ole/containers/sites.h"
#include "features/windows/painter.h"
#include "features/windows/sheets.h"
#include "platform/toolkit/frames/mdi_client.h"

namespace kx::ole {
namespace {

class Strip final : public ui::Widget {
 public:
  Strip(const std::shared_ptr<Component>& c, uint32_t border) : component_(c), border_(border) {
    outside_client = true;  // the strip stays in its place when the window scrolls
    set_back_color(ui::look::face);
    set_cursor({"default"});
  }

 private:
  // Gets the strip's messages before the widget does, and hands those of the mouse to the component unchanged.
  struct Input final : ui::Filter {
    explicit Input(Strip& strip) : strip(strip) {}
    int32_t procedure(const Message& m) override {
      const auto keep = strip.ref();  // the component may give up its bars during the call
      const auto component = strip.component_.lock();
      const bool is_input = is_mouse(m.message) || m.message == WM_MOUSELEAVE;
      if (!component || !is_input) return strip.behave(m);
      component->OnBarMessage(strip.border_, m);
      return 0;
    }
    Strip& strip;
  };

  void on_begin() override { set_filter(std::make_shared<Input>(*this)); }
  void paint(ui::Canvas& canvas) override {
    const auto component = component_.lock();
    if (component) component->DrawBar(border_, canvas, {client().width, client().height}, font());
  }

  const std::weak_ptr<Component> component_;
  const uint32_t border_;
};

}  // namespace

ui::Size Component::BorderArea() const {
  const ui::Ref<WindowRecord> window = menu_window(site());
  if (!window) return {};
  return frame_room(*frame_of(*window)).size();
}

// A frame with sheets takes the room for the bars from its sheets, and the component must still be visible then. In any
// other window the bars lie over the area beside the control.
bool Component::RequestBorderSpace(ui::Insets wanted) const {
  const ui::Ref<WindowRecord> window = menu_window(site());
  constexpr int32_t widest = 10'000;  // pixels
  const auto [least, most] = std::minmax({wanted.left, wanted.top, wanted.right, wanted.bottom});
  if (!window || least < 0 || most > widest) return false;
  const ui::Ref<WindowRecord> frame = frame_of(*window);
  const ui::Rect control = site()->shown_on().screen_bounds();
  if (frame == window) {
    const ui::Rect room = frame_room(*window);
    const ui::Point corner = window->widget->from_screen(control.origin());
    const int32_t free_right = room.width - corner.x - control.width;
    const int32_t free_below = room.height - corner.y - control.height;
    if (corner.x < wanted.left || corner.y < wanted.top) return false;
    return free_right >= wanted.right && free_below >= wanted.bottom;
  }
  // The sheets have the room (`client`) that the present bars leave. New bars take the place of the present ones, so
  // their widths are added. A bar at the left or the top moves the sheets, so only the free room at the right and below
  // counts.
  const ui::Ref<ui::MdiClient> client = frame->window_widget().mdi_client();
  const ui::Point corner = client->from_screen(control.origin());
  const int32_t free_right = client->client().width - corner.x - control.width + border_.left + border_.right;
  const int32_t free_below = client->client().height - corner.y - control.height + border_.top + border_.bottom;
  return free_right >= wanted.left + wanted.right && free_below >= wanted.top + wanted.bottom;
}

// Without widths, the component gives back its room, and no longer paints its bars.
HRESULT Component::SetBorderSpace(ui::Insets wanted) {
  const auto self = shared_from_this();
  const ui::Ref<WindowRecord> window = menu_window(site());
  const bool none = wanted == ui::Insets();
  if (none && border_ == wanted) return S_OK;
  if (!none) {
    ask([this] {
      bars_ = com::query<IOleInPlaceBars>(ui_object.get());
      return S_OK;
    });
    if (!bars_) return E_NOINTERFACE;
    if (!RequestBorderSpace(wanted)) return INPLACE_E_NOTOOLSPACE;
  }
  border_ = wanted;
  const ui::Ref<WindowRecord> frame = window ? frame_of(*window) : nullptr;
  if (frame && frame != window) set_frame_border(*frame, wanted);  // this may run scripts
  place_bars();
  if (border_ == ui::Insets()) {  // a script may have taken the bars away, too
    ask([this] {
      bars_ = {};
      return S_OK;
    });
  }
  return border_ == wanted ? S_OK : E_FAIL;
}

static ui::Rect cut_strip(ui::Rect& from, uint32_t border, const ui::Insets& widths) {
  switch (border) {
    case BORDER_TOP: return from.cut_top(widths.top);
    case BORDER_BOTTOM: return from.cut_bottom(widths.bottom);
    case BORDER_LEFT: return from.cut_left(widths.left);
    default: return from.cut_right(widths.right);
  }
}

// The bars at the top and the bottom are as wide as the frame, and those at the sides lie between them.
void Component::place_bars() {
  const ui::Ref<WindowRecord> window = menu_window(site());
  if (!window) border_ = {};  // the control has gone, so there are no bars any more
  ui::Rect rest = window ? frame_room(*frame_of(*window)) : ui::Rect();
  for (const uint32_t border : {BORDER_TOP, BORDER_BOTTOM, BORDER_LEFT, BORDER_RIGHT}) {
    const ui::Rect place = cut_strip(rest, border, border_);
    ui::Ref<ui::Widget>& strip = strips_[border];
    if (place.empty()) {
      const ui::Ref<ui::Widget> gone = std::exchange(strip, nullptr);
      if (gone) gone->end();
      continue;
    }
    if (!strip) {
      strip = std::make_shared<Strip>(shared_from_this(), border);
      strip->begin(frame_of(*window)->widget.get());
      strip->place_on_top();
      strip->set_visible(true);
    }
    strip->set_bounds(place);
  }
}

void Component::ResizeBorder() {
  if (border_ == ui::Insets()) return;
  place_bars();
  const ui::Size area = BorderArea();
  ask(bars_, [&](auto& bars) { return bars.ResizeBorder({area.width, area.height}); });
}

void Component::InvalidateBars() {
  for (const ui::Ref<ui::Widget>& strip : strips_)
    if (strip) strip->invalidate();
}

void Component::DrawBar(uint32_t border, ui::Canvas& canvas, SIZE size, const ui::Font& font) {
  Painter painter(canvas, font);
  const HRESULT result = paint(bars_, [&](auto& bars) { return bars.DrawBar(border, &painter, size); });
  if (result != E_UNEXPECTED) return;
  // The component has faulted, and isn't asked again.
  ask([this] {
    bars_ = {};
    return S_OK;
  });
}

void Component::OnBarMessage(uint32_t border, const Message& m) {
  ask(bars_, [&](auto& bars) { return bars.OnBarMessage(border, m.message, m.wparam, m.lparam); });
}

}  // namespace kx::ole
