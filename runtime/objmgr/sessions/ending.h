// SIGTERM, for the programs of our own: the application ends in order, whether or not anybody sees it. Its windows are
// asked by their events `closequery`, and one that refuses keeps it running. Otherwise the events `close` run. Scripts
// have time_to_finish for that, also those that were running already.
#pragma once
#include <memory>
#include <thread>

#include "platform/thread/end_signals.h"
#include "runtime/model/session.h"

namespace kx {

class ObSession;

// Lives as long as the application runs. Within somebody else's program, and where somebody else handles the signal, it
// does nothing.
class EndBySignal {
 public:
  explicit EndBySignal(ObThis*);
  ~EndBySignal();
  EndBySignal(const EndBySignal&) = delete;

 private:
  std::unique_ptr<EndSignals> signals_;
  std::jthread thread_;
};

}  // namespace kx
