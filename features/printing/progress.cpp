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

// While it is shown, the thread's other windows take no input.
class ProgressWindow final : public ui::Window {
 public:
  ProgressWindow(std::shared_ptr<print::Job> job, std::u16string name) : job_(std::move(job)), name_(std::move(name)) {}

  void open() {
    const ui::Ref<Widget> owner = ui::owner_of_boxes();
    const bool unasked = !ui::desktop().active();  // what is typed is meant for another application
    for (const ui::Ref<Widget>& other : ui::desktop().windows()) {
      if (other->enabled()) disabled_.push_back(other);
    }

    // The window lies in the middle of its owner, with a button below two lines of text. All sizes are pixels.
    set_text(u"Printing");
    set_back_color(ui::look::window);
    set_frame({.edge = ui::Frame::fixed, .caption = true, .control_menu = true});
    begin_top_level(ui::Role::dialog, owner.get());
    const ui::Insets around = insets();
    const ui::Rect over = owner ? owner->bounds() : ui::desktop().work_area();
    set_bounds(over.middle(300 + around.left + around.right, 112 + around.top + around.bottom));
    const auto button = std::make_shared<ui::PushButton>();
    button->set_text(ui::translated(u"Cancel"));
    button->set_bounds({209, 74, 75, 23});
    button->begin(this);
    button->set_visible(true);

    // Escape and Enter cancel, whichever widget they go to.
    watcher_ = ui::desktop().watch_input([this, unasked](Widget& target, const Message& message) {
      const bool typed = message.message >= WM_KEYDOWN && message.message <= WM_SYSCHAR;
      if (unasked && typed && contains(target)) return true;
      const bool cancels = message.wparam == u'\x1B' || message.wparam == u'\r';
      if (message.message == WM_KEYDOWN && cancels) job_->cancel();
      return false;
    });
    for (const ui::Ref<Widget>& other : disabled_) other->set_enabled(false);
    set_visible(true);
    button->focus();
  }

  // The other windows take input again, and the owner gets back the keyboard if this window had it.
  void close() {
    const ui::Ref<Widget> before = owner();
    const bool has_keyboard = ui::desktop().active().get() == this;
    for (const ui::Ref<Widget>& other : disabled_) other->set_enabled(true);
    end();
    if (has_keyboard && before && !before->ended()) ui::desktop().activate(*before);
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
  int32_t on_other(const Message& m) override {
    if (m.message != WM_CLOSE && m.message != WM_COMMAND) return Window::on_other(m);
    job_->cancel();
    return 0;
  }

  const std::shared_ptr<print::Job> job_;
  const std::u16string name_;
  std::u16string state_;
  std::vector<ui::Ref<Widget>> disabled_;
  ui::Ref<ui::Desktop::Watcher> watcher_;
};

}  // namespace

// The first 300 ms are nobody's concern. After that, 20 looks a second are enough for the eye.
struct Progress::Inside {
  ObThis* session;
  std::shared_ptr<print::Job> job;
  std::u16string name;
  bool wanted;
  Clock::time_point next_look = Clock::now() + 300ms;
  ui::Ref<ProgressWindow> window = nullptr;
};

Progress::Progress(ObThis* s, std::shared_ptr<print::Job> job, std::u16string_view name, bool wanted)
    : inside_(new Inside{s, std::move(job), std::u16string(name), wanted && !s->server_component}) {}

Progress::~Progress() {
  if (inside_->window) inside_->window->close();
}

bool Progress::page(int32_t number, int32_t pages) {
  Inside& in = *inside_;
  if (!in.wanted || Clock::now() < in.next_look || !ui::desktop().display()) return in.job->is_open();
  if (!in.window) {
    in.window = std::make_shared<ProgressWindow>(in.job, in.name);
    in.window->open();
  }
  in.window->show_page(number, pages);
  const bool goes_on = ob_run_waiting_work(in.session);  // else the application halts
  if (!goes_on || in.window->ended()) in.job->cancel();
  in.next_look = Clock::now() + 50ms;
  return in.job->is_open();
}

}  // namespace kx::printing
