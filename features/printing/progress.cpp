// The window that shows how far printing has come. A short job never gets one.
#include <chrono>

#include "features/printing/printing.h"
#include "platform/text/text.h"
#include "platform/toolkit/controls/button.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/frames/window.h"
#include "platform/toolkit/services.h"
#include "runtime/objmgr/sessions/queue.h"

namespace kx::printing {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// While this window is shown, the thread's other windows take no input.
class ProgressWindow final : public ui::Window {
 public:
  ProgressWindow(std::shared_ptr<print::Job> job, std::u16string name) : job_(std::move(job)), name_(std::move(name)) {}

  void open() {
    const ui::Ref<Widget> owner = ui::owner_of_boxes();
    const bool unasked = !ui::desktop().active();  // the user is typing in another application

    // The window lies in the middle of its owner, with a button below two lines of text. All sizes are pixels.
    set_text(u"Printing");
    set_back_color(ui::look::window);
    set_parts({.edge = ui::WindowParts::fixed, .caption = true, .control_menu = true});
    begin_top_level(ui::Role::dialog, owner.get());
    const ui::Insets around = insets();
    const ui::Rect over = owner ? owner->bounds() : ui::desktop().work_area();
    set_bounds(over.middle(300 + around.left + around.right, 112 + around.top + around.bottom));
    const auto button = std::make_shared<ui::PushButton>();
    button->set_text(ui::translated(u"Cancel"));
    button->set_bounds({209, 74, 75, 23});
    button->begin(this);
    button->set_visible(true);

    // Escape and Enter cancel the job, whichever widget they go to. But if the window came up unasked, it ignores all
    // keys, since they are meant for the other application. (If this function answers true, the widget doesn't get the
    // message.)
    watcher_ = ui::desktop().watch_input([this, unasked](Widget& target, const Message& message) {
      const bool typed = message.message >= WM_KEYDOWN && message.message <= WM_SYSCHAR;
      if (unasked && typed && contains(target)) return true;
      const bool cancels = message.wparam == u'\x1B' || message.wparam == u'\r';
      if (message.message == WM_KEYDOWN && cancels) job_->cancel();
      return false;
    });
    set_visible(true);
    button->focus();
  }

  void close() {
    const ui::Ref<Widget> last_owner = owner();
    const bool has_keyboard = ui::desktop().active().get() == this;
    end();
    if (has_keyboard && last_owner && !last_owner->ended()) ui::desktop().activate(*last_owner);
  }

  void show_page(int32_t number, int32_t pages) {
    state_ = format_text(pages ? u"Page %d of %d" : u"Page %d", number, pages);
    invalidate();
    ui::desktop().paint_now();
  }

  void describe(ui::Accessible& self) const override {
    self.role = "dialog";
    self.description = name_ + u' ' + state_;
  }

 private:
  void paint(ui::Canvas& canvas) override {
    canvas.label(name_, {16, 16, 268, 18}, font(), text_color(), {.ellipsis = true});
    canvas.label(state_, {16, 38, 268, 18}, font(), text_color());
  }
  // The close box and the button cancel the job.
  int32_t on_other(const Message& m) override {
    if (m.message != WM_CLOSE && m.message != WM_COMMAND) return Window::on_other(m);
    job_->cancel();
    return 0;
  }

  const std::shared_ptr<print::Job> job_;
  const std::u16string name_;
  std::u16string state_;
  ui::Ref<ui::Desktop::Watcher> watcher_;
};

}  // namespace

// A job that takes less than 300 ms needs no window. Later on, bringing the window up to date 20 times a second is
// enough for the eye.
struct Progress::Inside {
  ObThis* session;
  std::shared_ptr<print::Job> job;
  std::u16string name;
  bool wanted;
  Clock::time_point next_look = Clock::now() + 300ms;
  ui::Ref<ProgressWindow> window = nullptr;  // null until it is first needed
};

Progress::Progress(ObThis* s, std::shared_ptr<print::Job> job, std::u16string_view name, bool wanted)
    : inside_(new Inside{s, std::move(job), std::u16string(name), wanted && !s->server_component}) {}

Progress::~Progress() {
  if (inside_->window) inside_->window->close();
}

bool Progress::page(int32_t number, int32_t pages) {
  Inside& inside = *inside_;
  const bool is_due = inside.wanted && Clock::now() >= inside.next_look && ui::desktop().display();
  if (!is_due) return inside.job->is_open();
  if (!inside.window) {
    inside.window = std::make_shared<ProgressWindow>(inside.job, inside.name);
    inside.window->open();
  }
  inside.window->show_page(number, pages);
  const bool goes_on = run_waiting_work(inside.session);  // lets the user press Cancel; false: the script is ending
  if (!goes_on || inside.window->ended()) inside.job->cancel();
  inside.next_look = Clock::now() + 50ms;
  return inside.job->is_open();
}

}  // namespace kx::printing
