// The script objects that stores belong to: hosts, which are data stores and controls; children, which stand for the
// rows behind lookup columns; and parts, the zqobjects that scripts reach through a host's field `object`, such as
// store.object.price.
#pragma once
#include <array>

#include "features/ravelin/store/store.h"
#include "runtime/model/feature.h"

namespace kx::ravelin {

// A data store or a control.
struct Host {
  OBDATA object;               // watched, not held: null once the object has ended
  StorePtr store;              // null without a definition
  std::shared_ptr<View> view;  // of a control
  std::u16string error;        // why `dataobject` or `create` gave no definition
};

// Makes a host of an object, and loads the definition that its field `dataobject` names. A control is a host as long as
// it has a widget. False: the object was a host already.
bool begin_zq_host(ObThis*, OB_OBJECT_BASE*, std::shared_ptr<View> = nullptr);
void reload_data_object(ObThis*, OB_OBJECT_BASE*);  // to be called when a script has changed `dataobject`
bool end_zq_host(ObThis*, OB_OBJECT_BASE*);         // false: the object was no host
inline Host* find_host(ObThis*, const OB_OBJECT_BASE*);

// The store of a data store, control or child; null when it has none.
StorePtr FN_ZQGetEngineObject(ObThis*, OB_OBJECT_BASE*);
inline Store* find_store(ObThis*, OB_OBJECT_BASE*);  // the same for callers who won't need it after a script has run
// Gives a host another store. The old store ends, and so does the zqobject in the field `object`. False: the object is
// no host.
bool FN_ZQInstallEngineObject(ObThis*, OB_OBJECT_BASE*, StorePtr);
void attach_child(ObThis*, OB_OBJECT_BASE* child_object, const StorePtr&);

// Finds a definition by the name of an entry along the library list, or of a file that ends in ".vqr". Null, with the
// reason, if there is none or it is wrong.
DefinitionPtr load_definition(ObThis*, Text name, std::u16string& error);
DefinitionPtr read_definition(ObThis*, Text text, std::u16string& error);
// To be called when a script has put a definition into a library. From then on, definitions are read from the libraries
// as they are now. Otherwise a running application sees them as they were when it began.
void note_import(ObThis*);

// What a zqobject stands for.
struct Part {
  std::weak_ptr<Store> store;
  std::u16string path;  // empty for the field `object` itself
};
OB_OBJECT_BASE* make_part(Store&, Text path);  // nobody holds the new object yet
Part* find_part(ObThis*, OB_OBJECT_BASE*);
void forget_part(ObThis*, OB_OBJECT_BASE*);

// ---- Finding hosts, children and parts

// All hosts, children and parts of a session. Children and parts are found by numbers that stand in their script
// objects. No number is given twice.
struct Stores : FeatureState {
  std::unordered_map<const OB_OBJECT_BASE*, Host> hosts;
  std::array<Host*, 16> recent{};  // the hosts that were asked for last, each at its place_of()
  std::unordered_map<uint32_t, std::weak_ptr<Store>> children;
  std::unordered_map<uint32_t, Part> parts;
  uint32_t last_number = 0;
  bool has_imported = false;  // see note_import()

  Stores();
  ~Stores() override;
  static void end(Host&);
  void forget(const OB_OBJECT_BASE*);
  // The place in `recent` that an object has by its address.
  static size_t place_of(const OB_OBJECT_BASE* object) { return uintptr_t(object) / 64 % 16; }
};

Host* search_host(ObThis*, const OB_OBJECT_BASE*);
inline Host* find_host(ObThis* s, const OB_OBJECT_BASE* object) {
  const Stores* const all = find_state<Stores>(s);
  Host* const recent = all ? all->recent[Stores::place_of(object)] : nullptr;
  if (object && recent && recent->object.object == object) return recent;
  return search_host(s, object);
}
Store* search_store(ObThis*, OB_OBJECT_BASE*);
// The number by which find_state<Stores>() finds the record of a session. find_state() has to check at every call
// whether this number is known yet. Scripts cause a call of find_store() for each item that they read or set, so
// find_store() uses this constant, which needs no check.
inline const size_t slot_of_stores = feature_slot<Stores>();
inline Store* find_store(ObThis* s, OB_OBJECT_BASE* object) {
  const auto* const all = static_cast<const Stores*>(s->features.by_slot[slot_of_stores]);
  const Host* const recent = all ? all->recent[Stores::place_of(object)] : nullptr;
  if (object && recent && recent->object.object == object) return recent->store.get();
  return search_store(s, object);
}

}  // namespace kx::ravelin
