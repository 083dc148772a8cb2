// Lets a main loop of GLib's, which GTK programs have and most others with windows, go on while a script that it has
// called waits, say in a message box.
#include <glib.h>

#include "platform/thread/thread.h"

namespace kx::display {
namespace {

class GlibLoop final : public HostLoop {
 public:
  explicit GlibLoop(GMainContext* context) : context_(g_main_context_ref(context)) {}
  ~GlibLoop() override { g_main_context_unref(context_); }
  void wake() override { g_main_context_wakeup(context_); }
  void run_once(std::optional<std::chrono::milliseconds> longest) override {
    GSource* const timer = longest ? g_timeout_source_new(guint(longest->count())) : nullptr;
    if (timer) {
      g_source_set_callback(
          timer, [](void*) { return gboolean(G_SOURCE_REMOVE); }, nullptr, nullptr);
      g_source_attach(timer, context_);
    }
    g_main_context_iteration(context_, /*may_block=*/true);
    if (!timer) return;
    g_source_destroy(timer);
    g_source_unref(timer);
  }

 private:
  GMainContext* const context_;
};

std::shared_ptr<HostLoop> current_loop() {
  GSource* const source = g_main_current_source();  // which the loop is serving on this thread
  GMainContext* const context = source ? g_source_get_context(source) : nullptr;
  return context ? std::make_shared<GlibLoop>(context) : nullptr;
}

const bool is_known = (set_host_loops(current_loop), true);

}  // namespace
}  // namespace kx::display
