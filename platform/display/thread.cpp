// The thread on which GTK runs: its start, and its end when the process exits or the desktop dies. Either way it is
// stopped where it stands and never joined, since it may be inside a nested loop or a failed call of GTK's.
#include <atk-bridge.h>
#include <gdk/gdkwayland.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <future>
#include <thread>

#include "platform/display/inside.h"

// Xlib's header would claim the names Display and Window.
extern "C" void* XSetIOErrorHandler(int (*)(void*));
extern "C" void XUnlockDisplay(void*);

namespace kx::display {
namespace {

// What other threads may ask for. `lock` guards all but the atomic members.
struct Shared {
  std::mutex lock;
  std::vector<std::weak_ptr<Client>> clients;
  Screen screen;
  Point corner;  // see main_corner()
  std::atomic<bool> lost = false;
  std::atomic<bool> accessible = false;  // screen readers can reach us
};

// Never destroyed: see inside.h.
Shared& shared() {
  static Shared* all = new Shared;
  return *all;
}

std::vector<ClientRef> clients() {
  std::lock_guard guard(shared().lock);
  std::vector<ClientRef> alive;
  for (const auto& entry : shared().clients) {
    ClientRef client = entry.lock();
    if (client) alive.push_back(std::move(client));
  }
  return alive;
}

// Stops the thread where it stands.
[[noreturn]] void park() {
  while (true) pause();
}

// When the desktop dies, GTK would end the process on the spot. Here the clients hear of it instead, and applications
// close in order. `x11` is the lost connection, if it was one to X11: Xlib calls this function then.
int lose_desktop(void* x11) {
  if (x11) XUnlockDisplay(x11);  // destructors of libraries take this lock at exit
  stop_hearing_signals();        // SIGTERM has its usual effect again
  shared().lost = true;
  for (const ClientRef& client : clients()) client->send({Event::lost});
  park();
}

// Waits for events, as part of GTK's loop. So the end of a Wayland desktop is noticed before GTK hears of it and ends
// the process.
int poll_wayland(GPollFD* files, guint count, int timeout) {
  const int ready = g_poll(files, count, timeout);
  const int desktop = wl_display_get_fd(gdk_wayland_display_get_wl_display(gdk_display_get_default()));
  for (const GPollFD& file : std::span(files, count)) {
    if (file.fd == desktop && file.revents & G_IO_HUP) lose_desktop(nullptr);
  }
  return ready;
}

// Libraries tidy up at exit, and the thread mustn't be in them then. So it is stopped first, unless it has been already
// or is the one that exits.
void stop_at_exit() {
  if (is_lost() || g_main_context_is_owner(g_main_context_default())) return;
  auto stopped = std::make_shared<std::promise<void>>();
  std::future<void> done = stopped->get_future();
  post([stopped] {
    stop_hearing_signals();
    stopped->set_value();
    park();
  });
  done.wait_for(std::chrono::seconds(1));  // a thread that hangs mustn't keep the process
}

// False while there is no monitor.
bool read_screen() {
  GdkDisplay* const display = gdk_display_get_default();
  GdkMonitor* main = gdk_display_get_primary_monitor(display);
  if (!main) main = gdk_display_get_monitor(display, 0);
  if (!main) return false;
  GdkRectangle main_place;
  gdk_monitor_get_geometry(main, &main_place);
  const double text_size = read_text_size();
  int double_click_time = 0;
  gboolean caret_blinks = true;
  g_object_get(gtk_settings_get_default(), "gtk-double-click-time", &double_click_time, "gtk-cursor-blink",
               &caret_blinks, nullptr);
  Screen screen{.monitors = {read_monitor(main, {main_place.x, main_place.y}, text_size)},
                .text_size = text_size,
                .has_positions = !GDK_IS_WAYLAND_DISPLAY(display),
                .double_click_time = double_click_time,
                .caret_blinks = bool(caret_blinks),
                .theme = read_theme()};
  for (int i = 0; i < gdk_display_get_n_monitors(display); ++i) {
    GdkMonitor* const other = gdk_display_get_monitor(display, i);
    if (other && other != main) screen.monitors.push_back(read_monitor(other, {main_place.x, main_place.y}, text_size));
  }
  std::lock_guard guard(shared().lock);
  shared().screen = std::move(screen);
  shared().corner = {main_place.x, main_place.y};
  return true;
}

void on_monitors_changed() {
  if (read_screen()) report_places();  // tells applications where their windows are now
}

// GTK tells of many settings, of which only a few matter to applications.
void on_settings() {
  const Screen before = current_screen();
  if (!read_screen() || current_screen() == before) return;
  if (current_screen().text_size != before.text_size) resize_windows();
  for (const ClientRef& client : clients()) client->send({Event::settings});
}

bool start_gtk() {
  if (!g_get_prgname()) g_set_prgname(program_invocation_short_name);
  gtk_disable_setlocale();  // or printf and strtod of the whole process would follow the user's language
  // GTK's own texts and the dates of files are in the user's language: the thread has a locale of its own for them.
  const locale_t language = newlocale(LC_MESSAGES_MASK | LC_TIME_MASK, "", nullptr);
  if (language) uselocale(language);
  if (!gtk_init_check(nullptr, nullptr) || !read_screen()) return false;
  // Other threads use these two types to draw icons. GLib waits for itself forever when such a thread is the first to
  // use one while this thread sets up a class that needs it, say that of an input method. So both are made known now.
  g_type_ensure(G_TYPE_MEMORY_INPUT_STREAM);
  g_type_ensure(G_TYPE_BUFFERED_INPUT_STREAM);
  const auto handle = [](GdkEvent* event, void*) {
    redirect_key(event);  // a key for a window that is gone goes to another one
    if (!keep_key(event) && !keep_touch(event)) gtk_main_do_event(event);  // as GTK would without us
  };
  gdk_event_handler_set(handle, nullptr, nullptr);
  g_signal_connect(gdk_screen_get_default(), "monitors-changed", G_CALLBACK(on_monitors_changed), nullptr);
  listen_to_settings(on_settings);
  if (is_on_x11()) XSetIOErrorHandler(lose_desktop);
  else g_main_context_set_poll_func(nullptr, poll_wayland);
  // GTK has already connected us to screen readers, if it could, but doesn't tell whether. Asking again does.
  shared().accessible = atk_bridge_adaptor_init(nullptr, nullptr) == 0;
  return true;
}

// Waits until it is known whether there is a desktop.
bool start_thread() {
  std::promise<bool> started;
  std::future<bool> result = started.get_future();
  std::thread([started = std::move(started)]() mutable {
    pthread_setname_np(pthread_self(), "kx display");
    bool running = start_gtk();
    started.set_value(running);
    if (running) gtk_main();
  }).detach();
  if (!result.get()) return false;
  std::atexit(stop_at_exit);
  return true;
}

}  // namespace

void Client::send(Event event) {
  std::lock_guard guard(lock_);
  if (sink_) sink_(std::move(event));
}

// `send` holds the same lock while it calls the sink, so afterwards no call is under way.
void Client::disconnect() {
  {
    std::lock_guard guard(shared().lock);
    std::erase_if(shared().clients, [this](const auto& entry) { return entry.lock().get() == this; });
  }
  std::lock_guard guard(lock_);
  sink_ = nullptr;
}

ClientRef connect(EventSink sink) {
  static const bool running = start_thread();
  auto client = std::make_shared<Client>(std::move(sink));
  std::lock_guard guard(shared().lock);
  if (!running || is_lost()) return nullptr;
  shared().clients.push_back(client);
  return client;
}

bool is_last(const ClientRef& client) {
  return std::ranges::all_of(clients(), [&](const ClientRef& other) { return other == client; });
}

bool is_lost() { return shared().lost; }
bool has_screen_reader_bus() { return shared().accessible; }

Screen current_screen() {
  std::lock_guard guard(shared().lock);
  return shared().screen;
}

Point main_corner() {
  std::lock_guard guard(shared().lock);
  return shared().corner;
}

bool is_on_x11() { return !GDK_IS_WAYLAND_DISPLAY(gdk_display_get_default()); }

Monitor read_monitor(GdkMonitor* monitor, Point corner, double text_size) {
  GdkRectangle all;
  GdkRectangle work;
  gdk_monitor_get_geometry(monitor, &all);
  gdk_monitor_get_workarea(monitor, &work);
  const auto ours = [&](const GdkRectangle& r) {
    return Rect{int32_t((r.x - corner.x) / text_size), int32_t((r.y - corner.y) / text_size),
                int32_t(r.width / text_size), int32_t(r.height / text_size)};
  };
  return {ours(all), ours(work), gdk_monitor_get_scale_factor(monitor) * text_size};
}

// g_main_context_invoke wouldn't do: it may run the work on the caller's thread.
void post(std::function<void()> work) {
  using Work = std::function<void()>;
  if (is_lost()) return;
  auto run = [](void* posted) {
    (*static_cast<Work*>(posted))();
    return gboolean(G_SOURCE_REMOVE);
  };
  auto forget = [](void* posted) { delete static_cast<Work*>(posted); };
  g_idle_add_full(G_PRIORITY_DEFAULT, run, new Work(std::move(work)), forget);
}

}  // namespace kx::display
