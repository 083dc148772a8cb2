// The end of the user's session on the desktop, which the desktop's session manager or SIGTERM announces. Each thread
// with windows, a client, is asked first whether it agrees, and one refusal is enough.
#include <glib-unix.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <optional>
#include <utility>

#include "platform/display/inside.h"
#include "platform/thread/end_signals.h"

namespace kx::display {
namespace {

constexpr gint64 patience = 5'000'000;  // microseconds, within which some client should have heard the question

// The question whether the session may end, while it is being asked.
struct Question {
  std::vector<ClientRef> silent;                            // those who haven't answered yet
  std::vector<std::function<void(bool agreed)>> listeners;  // who wants the result
  gint64 asked = 0;                                         // when, in microseconds
  bool heard = false;                                       // by one client at least, which may take long to answer
  bool refused = false;
};

// Never destroyed: see inside.h.
auto& members = *new std::vector<ClientRef>;  // the clients that are to be asked
auto& question = *new std::optional<Question>;
std::atomic<bool> hears_signals = false;
struct sigaction usual_end {};  // what SIGTERM did before we took it over
struct sigaction own_end {};    // what it does since

void settle_question() {
  if (!question) return;
  const bool is_settled = question->silent.empty() || question->refused;
  if (!is_settled) return;
  const Question settled = *std::exchange(question, std::nullopt);
  for (const auto& tell : settled.listeners) tell(!settled.refused);
}

// Ends the process as SIGTERM would without us.
void end_at_once() {
  ::sigaction(SIGTERM, &usual_end, nullptr);
  ::kill(::getpid(), SIGTERM);
}

// SIGTERM asks the windows, if there are any that a person sees. Whoever has heard the signal before hears it, too: he
// lets no script run for ever. Where there is nobody, a further SIGTERM ends the process when the question wasn't heard
// for a while.
gboolean on_sigterm(void*) {
  const bool has_limits = EndSignals::are_heard_by(usual_end);
  const bool has_windows = std::ranges::any_of(members, shows_windows);
  if (has_limits) EndSignals::raise(/*asks_windows=*/question || has_windows);
  if (question) {
    const bool is_deaf = !has_limits && !question->heard && g_get_monotonic_time() - question->asked > patience;
    if (is_deaf) end_at_once();
    return G_SOURCE_CONTINUE;
  }
  if (!has_windows) {  // nothing to lose
    if (!has_limits) end_at_once();
    return G_SOURCE_CONTINUE;
  }
  ask_to_end(/*logout=*/false, [](bool agreed) {
    if (agreed) end_all(/*logout=*/false);
  });
  return G_SOURCE_CONTINUE;
}

// Takes over SIGTERM, unless a server or a host has its own way to end.
void hear_sigterm() {
  struct sigaction now {};
  if (::sigaction(SIGTERM, nullptr, &now) != 0) return;
  if (!EndSignals::are_free(now) && !EndSignals::are_heard_by(now)) return;
  usual_end = now;
  g_unix_signal_add(SIGTERM, on_sigterm, nullptr);
  ::sigaction(SIGTERM, nullptr, &own_end);
  hears_signals = true;
}

}  // namespace

void join_session_with(const ClientRef& client) {
  // For the first client. If SIGTERM wasn't free then, this is tried again when all clients have left and another one
  // comes. (The session manager isn't told twice.)
  if (members.empty() && !hears_signals) {
    hear_sigterm();
    register_with_session_manager();
  }
  if (!std::ranges::count(members, client)) members.push_back(client);
}

void leave_session_with(const ClientRef& client) {
  std::erase(members, client);
  take_farewell(client, Display::Farewell::agreed);
}

// Whoever comes while the question is still open gets the same answer.
void ask_to_end(bool logout, std::function<void(bool agreed)> tell) {
  if (question) return question->listeners.push_back(std::move(tell));
  question = Question{.silent = members, .listeners = {std::move(tell)}, .asked = g_get_monotonic_time()};
  for (const ClientRef& client : members) client->send({.kind = Event::may_end, .code = logout});
  settle_question();  // nobody may have joined
}

void take_farewell(const ClientRef& client, Display::Farewell answer) {
  if (!question || !std::ranges::count(question->silent, client)) return;
  question->heard = true;
  if (answer == Display::Farewell::asking) return;  // the client asks its windows, whose scripts may take long
  std::erase(question->silent, client);
  if (answer == Display::Farewell::refused) question->refused = true;
  settle_question();
}

void end_all(bool logout) {
  for (const ClientRef& client : members) client->send({.kind = Event::ends, .code = logout});
}

// Called when the desktop is lost or the process exits: from then on, SIGTERM ends the process as usual, unless the
// application has taken it over to finish its work.
void stop_hearing_signals() {
  struct sigaction now {};
  if (!hears_signals || ::sigaction(SIGTERM, nullptr, &now) != 0) return;
  if (now.sa_handler == own_end.sa_handler) ::sigaction(SIGTERM, &usual_end, nullptr);
}

}  // namespace kx::display
