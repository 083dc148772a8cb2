// The objects that a session has given to the peer, which is the other end of a connection, each with its number. The
// peer can only reach these objects, even if the session has given others to other peers.
#pragma once
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "runtime/objmgr/sessions/process.h"

namespace kx {

class DKX_Exports {
 public:
  // An object of the peer's that is sent back to the peer has the number that it has there, with this bit. By the bit
  // the peer knows that the object is its own.
  static constexpr uint32_t of_peer = 0x80000000;

  // The peer has to give an object back as often as it has got it. give() counts up, and takeBack() counts down.
  void give(uint32_t id, std::shared_ptr<ObExport> object) {
    Given& given = all_[id];
    given.object = std::move(object);
    ++given.times;
  }
  void takeBack(uint32_t id) {
    const auto found = all_.find(id);
    if (found == all_.end()) return;
    --found->second.times;
    if (found->second.times > 0) return;
    // The object may end here, which may run scripts. So it is taken out of the list first.
    const auto last = all_.extract(found);
  }
  // Notes that the peer has given an object back. The peer may have posted calls for the object before that, which must
  // be done first.
  void takeBackLater(uint32_t id) {
    const auto found = all_.find(id);
    if (found == all_.end()) return;
    Given& given = found->second;
    if (given.returned == given.times) return;
    if (given.returned == 0) returned_.push_back(id);
    ++given.returned;
  }
  // Takes back all objects that takeBackLater() has noted. False when there were none.
  bool takeBackReturned() {
    const std::vector<uint32_t> all = std::exchange(returned_, {});
    for (const uint32_t id : all) {
      const auto found = all_.find(id);
      if (found == all_.end()) continue;
      const uint32_t times = std::exchange(found->second.returned, 0);
      for (uint32_t i = 0; i < times; ++i) takeBack(id);
    }
    return !all.empty();
  }
  std::shared_ptr<ObExport> find(uint32_t id) const {
    const auto found = all_.find(id);
    if (found == all_.end()) return nullptr;
    return found->second.object;
  }
  void clear() {
    returned_.clear();
    const auto last = std::exchange(all_, {});  // the end of these objects may run scripts, which find an empty list
  }

 private:
  struct Given {
    std::shared_ptr<ObExport> object;
    uint32_t times = 0;     // how often the peer has got it
    uint32_t returned = 0;  // how often it was given back, but not taken back yet
  };
  std::unordered_map<uint32_t, Given> all_;
  std::vector<uint32_t> returned_;  // the objects that were given back
};

}  // namespace kx
