// The Display (display.h) of one thread with windows. Each call hands its work to the display's thread, with copies of
// all that the work needs.
#include <atomic>
#include <future>
#include <utility>

#include "platform/display/inside.h"

namespace kx::display {
namespace {

// Does the work on the display's thread, unless the window has gone meanwhile.
void with_window(WindowId id, std::function<void(Window&)> work) {
  post([id, work = std::move(work)] {
    if (Window* window = find_window(id)) work(*window);
  });
}

// Runs `ask` on the display's thread and waits for the answer, which `ask` hands to the function that it is given. The
// answer may also come after we have given up.
template <class Answer>
Answer await(int seconds, std::function<void(std::function<void(Answer)>)> ask) {
  auto answer = std::make_shared<std::promise<Answer>>();
  std::future<Answer> future = answer->get_future();
  post([answer, ask = std::move(ask)] { ask([answer](Answer given) { answer->set_value(std::move(given)); }); });
  if (is_lost()) return {};  // a desktop that has gone never answers
  if (future.wait_for(std::chrono::seconds(seconds)) != std::future_status::ready) return {};
  return future.get();
}

Rect all_of(const Pixels& pixels) { return {0, 0, pixels.width, pixels.height}; }

// A title bar that GTK draws keeps the desktop's own cursor. Popups have no title bar.
void use_cursor(Window& window, GdkCursor* cursor) {
  gdk_window_set_cursor(gtk_widget_get_window(window.canvas), cursor);
  gdk_window_set_cursor(gtk_widget_get_window(window.top), window.is_popup() ? cursor : nullptr);
  if (cursor) g_object_unref(cursor);  // the windows hold it now
}

// The pixels of a window that the display's thread hasn't taken yet.
struct Outbox {
  std::mutex lock;
  std::vector<Patch> patches;
  std::atomic<bool> closed = false;  // the application has closed the window
  Size size;  // of the window, in device pixels. Only the session's thread uses `size` and `scale`
  double scale = 0;
};

class Connection final : public Display {
 public:
  explicit Connection(ClientRef client) : client_(std::move(client)) {}

  // Two seconds are enough to hide the windows; a desktop that hangs mustn't keep the process from ending.
  ~Connection() override {
    client_->disconnect();
    await<bool>(/*seconds=*/2, [client = client_](auto done) {
      cancel_dialogs(client, /*request=*/std::nullopt);
      hide_windows_of(client);
      leave_session_with(client);
      if (is_last(client)) leave_clips_to_desktop();
      gdk_display_flush(gdk_display_get_default());
      done(true);
    });
  }

  Screen screen() override { return current_screen(); }

  Monitor monitor_of(WindowId id) override {
    const std::optional<Monitor> found = await<std::optional<Monitor>>(/*seconds=*/1, [id](auto done) {
      const Window* const w = find_window(id);
      if (!w) return done({});
      GdkMonitor* const monitor =
          gdk_display_get_monitor_at_window(gdk_display_get_default(), gtk_widget_get_window(w->top));
      if (!monitor) return done({});
      done(read_monitor(monitor, main_corner(), current_screen().text_size));
    });
    if (!found) return current_screen().monitors[0];  // the main one
    return *found;
  }

  void show(WindowId id, WindowSpec spec) override {
    post([client = client_, id, spec = std::move(spec), outbox = outbox_of(id)] {
      if (!outbox->closed) show_window(client, id, spec);
    });
  }

  // A script may open and close windows faster than the display's thread does. So nothing of a closed window waits for
  // that thread: it keeps the pixels that it has, and doesn't begin to show the window.
  void hide(WindowId id) override {
    const std::shared_ptr<Outbox> outbox = outbox_of(id);
    outboxes_.erase(id);
    outbox->closed = true;
    {
      const std::lock_guard guard(outbox->lock);
      outbox->patches.clear();
    }
    post([id] { hide_window(id); });
  }

  void activate(WindowId id) override { with_window(id, activate_window); }

  void drag_window(WindowId id, Edge edge) override {
    with_window(id, [edge](Window& w) { drag_by_pointer(w, edge); });
  }

  // The pixels that differ wait in an outbox until the display's thread comes for them. When that thread falls behind,
  // or the window has another size, one copy of the whole window takes the place of all that waits.
  void present(WindowId id, Pixels pixels, std::span<const Rect> damage) override {
    constexpr size_t most_patches = 16;
    const std::shared_ptr<Outbox> outbox = outbox_of(id);
    const Rect all = all_of(pixels);
    std::lock_guard guard(outbox->lock);
    const bool posted = !outbox->patches.empty();  // the first patch has asked the display's thread to come for all
    const bool is_behind = outbox->patches.size() >= most_patches;
    if (is_behind || outbox->size != all.size() || outbox->scale != pixels.scale) {
      outbox->patches.clear();
      damage = {&all, 1};
    }
    outbox->size = all.size();
    outbox->scale = pixels.scale;
    for (const Rect damaged : damage) {
      const Rect part = on_device(damaged, pixels.scale).intersection(all);
      if (part == all) outbox->patches.clear();  // this patch covers all earlier ones
      else if (part.empty()) continue;
      outbox->patches.push_back({copy_of(pixels, part), part, all.size(), pixels.scale});
    }
    if (posted) return;
    post([client = client_, id, outbox] {
      std::unique_lock guard(outbox->lock);
      const std::vector<Patch> patches = std::exchange(outbox->patches, {});
      guard.unlock();
      for (const Patch& patch : patches) apply_patch(client, id, patch);
    });
  }

  void set_icon(WindowId id, Pixels pixels) override {
    with_window(id, [image = copy_of(pixels, all_of(pixels)), size = all_of(pixels).size()](Window& w) {
      g_autoptr(GdkPixbuf) icon = gdk_pixbuf_get_from_surface(image.get(), 0, 0, size.width, size.height);
      gtk_window_set_icon(GTK_WINDOW(w.top), icon);
    });
  }

  void set_cursor(WindowId id, std::string name) override {
    with_window(id, [name = std::move(name)](Window& w) {
      use_cursor(w, gdk_cursor_new_from_name(gdk_display_get_default(), name.c_str()));
    });
  }

  void set_cursor(WindowId id, Pixels pixels, Point hot_spot) override {
    const Rect all = all_of(pixels);
    if (!all.contains(hot_spot)) hot_spot = {};
    with_window(id, [image = copy_of(pixels, all), hot_spot](Window& w) {
      use_cursor(w, gdk_cursor_new_from_surface(gdk_display_get_default(), image.get(), hot_spot.x, hot_spot.y));
    });
  }

  void give_key(Event key, Typing typing) override {
    post([client = client_, key = std::move(key), typing] { display::give_key(client, key, typing); });
  }

  void show_keyboard(WindowId id) override { with_window(id, display::show_keyboard); }
  void set_typing(WindowId id, Typing typing) override {
    with_window(id, [typing](Window& w) { display::set_typing(w, typing); });
  }

  std::optional<std::string> end_composing(WindowId id, bool pressed) override {
    return await<std::optional<std::string>>(/*seconds=*/1, [id, pressed](auto done) {
      Window* const w = find_window(id);
      if (w) display::end_composing(*w, pressed, done);
      else done("");
    });
  }

  void set_caret(WindowId id, Rect caret) override {
    with_window(id, [caret](Window& w) {
      const Rect place = to_gtk(caret);
      const GdkRectangle area{place.x, place.y, place.width, place.height};
      gtk_im_context_set_cursor_location(w.input, &area);
    });
  }

  void describe(WindowId id, std::vector<AccessNode> nodes) override {
    with_window(id, [nodes = std::move(nodes)](Window& w) mutable { w.access.update(std::move(nodes)); });
  }

  bool wants_descriptions() override { return has_screen_reader_bus(); }

  void choose_file(int32_t request, WindowId owner, FileRequest what) override {
    post([=, client = client_] { open_file_dialog(client, request, owner, what); });
  }

  void choose_color(int32_t request, WindowId owner, Color start, std::vector<Color> custom) override {
    post([=, client = client_] { open_color_dialog(client, request, owner, start, custom); });
  }

  void cancel(int32_t request) override {
    post([client = client_, request] { cancel_dialogs(client, request); });
  }

  void set_clipboard(std::vector<Clip> clips) override {
    post([clips = std::move(clips)]() mutable { offer_clips(std::move(clips)); });
  }

  std::optional<std::string> clipboard(std::string type) override {
    return await<std::optional<std::string>>(/*seconds=*/1, [type](auto done) { request_clip(type, done); });
  }

  std::vector<std::string> clipboard_types() override {
    return await<std::vector<std::string>>(/*seconds=*/1, request_clip_types);
  }

  bool drag(WindowId id, std::vector<Clip> clips, Pixels picture, Point hot_spot) override {
    const Image image = picture.data ? copy_of(picture, all_of(picture)) : nullptr;
    return await<bool>(/*seconds=*/1, [id, clips = std::move(clips), image, hot_spot](auto done) {
      Window* const w = find_window(id);
      done(w && begin_drag(*w, clips, image, hot_spot));
    });
  }

  void welcome(Drop how) override {
    post([how] { answer_drag(how); });
  }

  std::optional<std::string> dropped(std::string type) override {
    return await<std::optional<std::string>>(/*seconds=*/1, [type](auto done) { request_dropped(type, done); });
  }

  void end_drop(Drop taken) override {
    post([taken] { finish_drop(taken); });
  }

  void join_session() override {
    post([client = client_] { join_session_with(client); });
  }

  void leave_session() override {
    post([client = client_] { leave_session_with(client); });
  }

  void answer_end(Farewell answer) override {
    post([client = client_, answer] { take_farewell(client, answer); });
  }

  void beep() override {
    post([] { gdk_display_beep(gdk_display_get_default()); });
  }

  void open_link(std::string uri) override {
    post([uri = std::move(uri)] {
      gtk_show_uri_on_window(/*parent=*/nullptr, uri.c_str(), GDK_CURRENT_TIME, /*error=*/nullptr);
    });
  }

 private:
  std::shared_ptr<Outbox> outbox_of(WindowId id) {
    std::shared_ptr<Outbox>& outbox = outboxes_[id];
    if (!outbox) outbox = std::make_shared<Outbox>();
    return outbox;
  }

  const ClientRef client_;
  std::map<WindowId, std::shared_ptr<Outbox>> outboxes_;  // shared with work for the display's thread
};

}  // namespace
}  // namespace kx::display

extern "C" kx::display::Display* kx_open_display(kx::display::EventSink sink) {
  using namespace kx::display;
  ClientRef client = connect(std::move(sink));
  if (!client) return nullptr;
  return new Connection(std::move(client));
}
