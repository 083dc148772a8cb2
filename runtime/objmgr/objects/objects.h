// Objects and the places that hold them, such as variables and fields: creating objects, holding them, letting go of
// them. An object lists these places, but only counts the slots of the value stack that hold it. The functions are in
// instances.cpp, holders.cpp and structures.cpp.
#pragma once
#include <functional>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

#include "runtime/model/object.h"
#include "runtime/model/session.h"

namespace kx {

// A new instance of a class, held by nobody yet; null after an error or when its constructor failed.
OB_OBJECT_BASE* ob_create_object(ObThis*, OB_CLASS_HNDL type);
OB_OBJECT_BASE* ob_create_object(ObThis*, SessionClass&, OB_OBJECT_BASE* parent = nullptr);
// Creates an object of the class that scripts of `near` mean by the name, as CREATE USING does. Raises an error when
// there is no such class, or when it is a structure.
OB_OBJECT_BASE* ob_create_object_using(ObThis*, OB_OBJECT_BASE* near, std::u16string_view class_name);

// Sets what `parent` means in the scripts of a control that is opened into a window or tab at run time.
void set_parent_object(OB_OBJECT_BASE* control, OB_OBJECT_BASE* parent);

// From now on, the place holds the object that it already refers to.
void ob_insert_instance_ref(ObThis*, OBDATA* place);
// Puts the object into a place that lies in no script value. From now on, the place holds the object.
void refer_from_outside(ObThis*, OBDATA* place, OB_OBJECT_BASE*);
// Empties the place. An object that has lost its last holder dies at once, unless a running script still refers to it.
void ob_clear_instance_ref(ObThis*, OBDATA* place);
void ob_clear_instance_ref_no_del(ObThis*, OBDATA* place);  // the same, but the object lives on without a holder
// Ends the object if nobody holds it. This is for values that were passed on without ever holding their object.
void release_object(ObThis*, OB_OBJECT_BASE*);
constexpr uint32_t deepest_end = 100;  // calls of this function within each other; further objects wait
// Whether running code refers to the object. That keeps the object alive, although running code is no listed holder.
bool ob_rtinst_in_use(ObThis*, const OB_OBJECT_BASE*);

// ---- Guards for native code, since constructors and destructors run in the middle of other work and may do
// anything

// A value that native code works with and that nothing holds yet. Its object counts as in use as long as the KeptValue
// exists. If a script destroys the object all the same, `value` no longer refers to an object.
class KeptValue {
 public:
  KeptValue(ObThis* s, const OBDATA& value) : value(value), all_(s->objects.results) {
    all_.push_back(&this->value);
    // destroy() empties all values that refer to an object. It doesn't look for such values if the object has no
    // holders and isn't marked as `stacked`.
    if (value.is_object() && value.object) value.object->stacked = true;
  }
  KeptValue(ObThis* s, OB_OBJECT_BASE* object) : KeptValue(s, node_object(object, no_class, no_group)) {}
  ~KeptValue() { all_.pop_back(); }
  KeptValue(const KeptValue&) = delete;
  KeptValue& operator=(const KeptValue&) = delete;
  mutable OBDATA value;  // the end of its object also empties a const KeptValue

 private:
  std::vector<OBDATA*>& all_;
};

// Puts the pending exception aside, for scripts that run in the middle of its way. What these throw counts less than
// it. If one of them destroys the exception, none is pending afterwards.
class ExceptionAside {
 public:
  explicit ExceptionAside(ObThis* s)
      : session_(s), exception_(s, std::exchange(s->engine.pending_exception, nullptr)) {}
  ~ExceptionAside() {
    if (!exception_.value.object) return;
    OB_OBJECT_BASE* const later = std::exchange(session_->engine.pending_exception, nullptr);
    if (later) release_object(session_, later);
    session_->engine.pending_exception = exception_.value.object;
  }

 private:
  ObThis* const session_;
  const KeptValue exception_;  // is emptied if a script destroys the exception
};

// A field or item into which something is to be stored. The object or array that has the field or item may end before
// that: then exists() is false.
class WatchedPlace {
 public:
  WatchedPlace(ObThis*, const OBDATA& place);
  ~WatchedPlace() { innermost_ = outer_; }
  WatchedPlace(const WatchedPlace&) = delete;
  WatchedPlace& operator=(const WatchedPlace&) = delete;
  bool exists() const { return place_; }

  // To be called for each field and item that ends.
  static void ends(ObThis* s, const OBDATA& place) {
    for (WatchedPlace* watcher = s->objects.watched; watcher; watcher = watcher->outer_)
      if (watcher->place_ == &place) watcher->place_ = nullptr;
  }
  // Calls `visit` with all places that wait for their value just now.
  template <class Visit>
  static void visit_all(ObThis* s, Visit&& visit) {
    for (const WatchedPlace* watcher = s->objects.watched; watcher; watcher = watcher->outer_)
      if (watcher->place_) visit(*watcher->place_);
  }

 private:
  mutable const OBDATA* place_;
  WatchedPlace*& innermost_;  // where the session's list of WatchedPlaces begins
  WatchedPlace* const outer_;
};

// Whether the object is a structure or the like. These are copied where other objects are shared.
inline bool ob_is_rtinst_autoinstantiate(const OB_OBJECT_BASE& object) { return object.type->structure; }
inline bool brings_structure(const OBDATA& value) {
  return value.is_object() && value.object && ob_is_rtinst_autoinstantiate(*value.object);
}

// What an assignment by value stores: a copy when others hold the object, else the object itself.
OB_OBJECT_BASE* ob_copy_rtinst(ObThis*, OB_OBJECT_BASE*);

// Copies the fields of `source` into a structure that a place has already. False, without any change, when `structure`
// is null or has another class, or when somebody would notice that it isn't a new structure.
bool fill_structure_from(ObThis*, OB_OBJECT_BASE* structure, OB_OBJECT_BASE& source);
// Copies the fields of an instance whose class is `flat`: they are numbers, texts and the like.
void copy_flat_fields(ObThis*, OBDATA* to, const OBDATA* from, uint32_t count);

// A shared or global variable that the group declares, by its number; null when there is none.
OBDATA* ob_shared_lv(ObThis*, uint16_t group, uint16_t variable);

// A class of a group as this session uses it; null when there is none.
SessionClass* session_class(ObThis*, OB_GROUP_DATA* group, uint16_t class_id);

// ---- Memory of local instances: slabs of blocks, and a list of free ones for each class

// How many instances there are in the slab with this number. Most classes never have more than a few, so the first
// slabs are small: 2, 4, 8 and so on to 64. Then four slabs have 128 each, the next four 256, up to 32768.
constexpr uint32_t slab_instances(size_t slab) {
  return slab < 6 ? 2u << slab : 128u << std::min<size_t>((slab - 6) / 4, 8);
}
void add_slab(ObThis*, SessionClass&);

// Visits all instances, also those that are being destroyed, and those that have ended: only their headers exist.
template <class Visit>
void each_block(const SessionClass& type, Visit&& visit) {
  for (size_t slab = 0; slab < type.slabs.size(); ++slab)
    for (uint32_t i = 0; i < slab_instances(slab); ++i)
      visit(reinterpret_cast<OB_OBJECT_LOCAL*>(type.slabs[slab].get() + i * size_t(type.instance_size)));
}
template <class Visit>
void each_instance(const SessionClass& type, Visit&& visit) {
  each_block(type, [&visit](OB_OBJECT_LOCAL* o) {
    if (o->live) visit(o);
  });
}

// Visits the objects that the class declares within this one. The object that was made last comes first.
void each_inner_object(OB_OBJECT_LOCAL&, const std::function<void(OB_OBJECT_LOCAL*)>& visit);

bool has_last_script(const SessionClass&);  // for the event `destructor`
void run_last_script(OB_OBJECT_LOCAL*);     // the object itself stays
// Runs those of objects that end together, each in its turn. They are marked (`used`), unlike objects that get their
// memory if one ends before. `others_stay`: what has no mark lives on, and so doesn't lead back to them. It may be
// much.
void run_last_scripts(std::vector<OB_OBJECT_LOCAL*>&, bool others_stay);

// Whether a pointer that comes from outside leads to a live instance of the session.
bool instance_exists(const ObThis*, const OB_OBJECT_BASE*);

// Tells the address sanitizer whether code may look at the fields of the object. It may not when the object is gone.
inline void allow_fields(OB_OBJECT_LOCAL* o, bool allowed) {
#ifdef __SANITIZE_ADDRESS__
  const size_t size = o->type->instance_size - sizeof *o;
  if (allowed) __asan_unpoison_memory_region(o->fields(), size);
  else __asan_poison_memory_region(o->fields(), size);
#else
  (void)o;
  (void)allowed;
#endif
}

// The instance's fields are still to be filled.
inline OB_OBJECT_LOCAL* take_blank_instance(ObThis* s, SessionClass& type) {
  if (!type.free_list) [[unlikely]]
    add_slab(s, type);
  OB_OBJECT_LOCAL* o = type.free_list;
  type.free_list = static_cast<OB_OBJECT_LOCAL*>(o->parent.object);  // the next free one
  allow_fields(o, /*allowed=*/true);
  o->parent.object = nullptr;
  o->holder_count = o->counted_holders = 0;
  o->stacked = false;
  o->live = true;
  o->destructor = OB_OBJECT_BASE::due;
  o->underlying = 0;  // no native object is attached
  ++type.live;
  return o;
}

// A new object with its class's first values and nothing else. For light classes, that is all an object needs.
inline OB_OBJECT_LOCAL* take_instance(ObThis* s, SessionClass& type) {
  OB_OBJECT_LOCAL* o = take_blank_instance(s, type);
  const OBDATA* image = type.shared->image();
  OBDATA* fields = o->fields();
  for (uint32_t i = 0, n = type.shared->field_count(); i < n; ++i) {
    uint64_t word = image[i].u;
    // Keeps the compiler from moving all 16 bytes at once: nodes are written and read in two halves (instructions.h).
    asm("" : "+r"(word));
    fields[i] = image[i];
    fields[i].u = word;
  }
  return o;
}

// Puts an instance back on the free list. Before that, its fields must have been released, and nobody may refer to it.
inline void recycle_instance(OB_OBJECT_LOCAL* o) {
  SessionClass& type = *o->type;
  allow_fields(o, /*allowed=*/false);
  o->live = o->used = false;
  o->parent.object = type.free_list;
  type.free_list = o;
  --type.live;
}

}  // namespace kx
