// A window with 200 buttons: painting it beside drawing the same without widgets, and what a message costs.
#include <functional>

#include "bench/bench.h"
#include "platform/toolkit/controls/button.h"
#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/frames/window.h"

using namespace kx;
using namespace kx::ui;

namespace {

constexpr int controls = 200;
constexpr Rect screen{0, 0, 1280, 800};

// Ten to a row: button 13 is in column 3 of row 1, at 8 + 3 * 126 = 386 and 8 + 39 = 47. The last
// of the 20 rows ends at 775, within the screen.
Rect place_of(int n) { return {8 + n % 10 * 126, 8 + n / 10 * 39, 118, 26}; }
// The column gives the capital and the row the small letter, so each text is different: 13 is
// "Button Db".
std::u16string text_of(int n) { return u"Button " + std::u16string{char16_t('A' + n % 10), char16_t('a' + n / 10)}; }

// The window begins before its buttons, which are given it as they begin, and is made visible once
// they are in place.
Ref<Window> open_form() {
  const auto window = std::make_shared<Window>();
  window->set_bounds(screen);
  window->begin(nullptr);
  for (int n = 0; n < controls; ++n) {
    const auto button = std::make_shared<PushButton>();
    button->begin(window.get());
    button->set_bounds(place_of(n));
    button->set_text(text_of(n));
    button->set_visible(true);
  }
  window->set_visible(true);
  return window;
}

void draw_directly(draw::Surface& surface, int count = controls) {
  Canvas canvas = surface.canvas();
  // For a single button only its own area is filled, to match the repainting of one widget.
  canvas.fill(count == controls ? screen : place_of(0), look::face);
  for (int n = 0; n < count; ++n)
    canvas.label(text_of(n), place_of(n), {}, look::button(canvas, place_of(n), 0), {.align = draw::Align::center});
}

}  // namespace

int main() {
  Desktop::State& desk = Desktop::State::of_thread();
  draw::Surface surface(screen.size());
  const Ref<Window> form = open_form();
  const Ref<Widget> first = form->children().front();
  // Even for one button, the pixels are asked of the whole form.
  const auto repaint = [&](Widget& widget) {
    widget.invalidate();
    desk.pixels(*form);
  };
  compare(
      "painting 200 buttons again", 1, [&] { repaint(*form); }, "drawing only", [&] { draw_directly(surface); });
  compare(
      "painting one of them again", 1, [&] { repaint(*first); }, "drawing only", [&] { draw_directly(surface, 1); });

  // Building, painting and ending the window all count. Ending it keeps the rounds from piling up
  // windows.
  const auto another = [&] {
    const Ref<Window> window = open_form();
    desk.pixels(*window);
    window->end();
  };
  // A new surface each time, as the other side starts with a new window.
  const auto another_surface = [] {
    draw::Surface fresh(screen.size());
    draw_directly(fresh);
  };
  compare("one more such window", 1, another, "drawing only", another_surface);

  constexpr size_t count = 100'000;
  // Called through std::function, so the floor is an indirect call and not one the compiler can
  // simply put in line.
  const std::function<int32_t(const Message&)> call = [](const Message& m) { return int32_t(m.wparam); };
  const auto send = [&] {
    for (size_t i = 0; i < count; ++i) keep(first->send(WM_USER));
  };
  const auto only_call = [&] {
    for (size_t i = 0; i < count; ++i) keep(call({}));
  };
  compare("a message that nobody wants", count, send, "a call", only_call);
  // Last, because the lambdas above still use the form and its first button.
  form->end();
}
