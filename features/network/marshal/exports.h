// The objects that a session has given the other end of a connection, each by its number. The peer reaches these and no
// others, whatever other connections the session has.
#pragma once
#include <memory>
#include <unordered_map>
#include <vector>

#include "runtime/objmgr/sessions/process.h"

namespace kx {

class DKX_Exports {
 public:
  // The peer's own objects come back to it under their own number and this bit, so that it can tell them.
  static constexpr uint32_t of_peer = 0x80000000;

  // The peer gives an object back as often as it was given one.
  void give(uint32_t id, std::shared_ptr<ObExport> object) {
    Given& given = all_[id];
    given.object = std::move(object);
    ++given.times;
  }
  void takeBack(uint32_t id) {
    if (const auto found = all_.find(id); found != all_.end() && !--found->second.times) {
      const auto last = all_.extract(found);  // its end may run scripts
    }
  }
  // The same for an object that the peer may have posted something for before.
  void takeBackLater(uint32_t id) {
    const auto found = all_.find(id);
    if (found == all_.end() || found->second.returned == found->second.times) return;
    if (!found->second.returned++) returned_.push_back(id);
  }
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
    return found == all_.end() ? nullptr : found->second.object;
  }
  void clear() {
    returned_.clear();
    const auto last = std::exchange(all_, {});
  }

 private:
  struct Given {
    std::shared_ptr<ObExport> object;
    uint32_t times = 0;
    uint32_t returned = 0;
  };
  std::unordered_map<uint32_t, Given> all_;
  std::vector<uint32_t> returned_;
};

}  // namespace kx
