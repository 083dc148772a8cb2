// What a feature keeps for a session: one record of its own, which the session owns without knowing its type.
//
//   struct OpenFiles : FeatureState { ... };
//   state_of<OpenFiles>(s).slots.push_back(...);
#pragma once
#include <type_traits>
#include <typeinfo>

#include "runtime/model/session.h"

namespace kx {

// A session tells its records what happens to the session, the youngest record first. It destroys the records when it
// ends, after its objects.
class FeatureState {
 public:
  virtual ~FeatureState() = default;
  // The collector looks for objects that are still in use. Call ob_mark_value_references for those that only this
  // record holds.
  virtual void mark(ObThis*) {}
  // The application object has gone. The application may start again.
  virtual void application_ends(ObThis*) {}
  // From here on no other session or process can answer this one.
  virtual void leaves_others(ObThis*) {}
  // The destructors have run, too. The session may begin another run.
  virtual void run_ends(ObThis*) {}
};

size_t feature_slot(const std::type_info&);  // the same number for a type in every library

template <class State>
size_t feature_slot() {
  static const size_t slot = feature_slot(typeid(State));
  return slot;
}

// The session's record; null until state_of() has made it.
template <class State>
State* find_state(const ObThis* s) {
  return static_cast<State*>(s->features.by_slot[feature_slot<State>()]);
}

// The session's record, which is made on first use. Its constructor gets the session if it takes one.
template <class State>
State& state_of(ObThis* s) {
  if (State* known = find_state<State>(s)) return *known;
  std::shared_ptr<State> state;
  if constexpr (std::is_constructible_v<State, ObThis*>) state = std::make_shared<State>(s);
  else state = std::make_shared<State>();
  s->features.all.push_back(state);
  s->features.by_slot[feature_slot<State>()] = state.get();
  return *state;
}

// Only the object manager calls these.
void tell_features(ObThis*, void (FeatureState::*what)(ObThis*));
void end_features(ObThis*);

}  // namespace kx
