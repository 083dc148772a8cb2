// References to components, which proxies know by numbers.
#include "features/components/marshal/marshal.h"

namespace kx {

OB_OBJECT_REMOTE* ComponentLink::make_proxy(ObThis* s, Target target, OB_RUNTIME_CLASS& type) {
  if (!target.reference) return nullptr;
  if (free_numbers_.empty()) {
    free_numbers_.push_back(uint32_t(targets_.size()));
    targets_.emplace_back();
  }
  const uint32_t number = free_numbers_.back();
  free_numbers_.pop_back();
  targets_[number] = std::move(target);
  return OB_OBJECT_REMOTE::create(s, shared_from_this(), number, type);
}

const ComponentLink::Target& ComponentLink::target(uint32_t number) const {
  static const Target none;
  return number < targets_.size() ? targets_[number] : none;
}

void ComponentLink::detachProxy(OB_OBJECT_REMOTE& proxy) {
  const uint32_t number = proxy.getRemoteHandle();
  if (!target(number).reference) return;
  targets_[number] = {};
  free_numbers_.push_back(number);
}

orb::Ref component_reference(const OB_OBJECT_BASE* object) {
  const auto* const proxy = dynamic_cast<const OB_OBJECT_REMOTE*>(object);
  if (!proxy) return nullptr;
  const auto* const link = dynamic_cast<const ComponentLink*>(proxy->getRemoteInterface().get());
  if (!link) return nullptr;  // the proxy leads to another kind of peer
  return link->target(proxy->getRemoteHandle()).reference;
}

}  // namespace kx
