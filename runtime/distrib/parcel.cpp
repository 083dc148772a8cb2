// Writes values into parcels and reads them again. A value becomes a Head, which is much like its node, and after it
// lies what the node points to. Both sessions are in one process, so what was written can be trusted. Only the classes
// are checked, since the two sessions may have different versions of them.
#include "runtime/distrib/parcel.h"

#include <algorithm>
#include <cstring>

#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

constexpr int deepest = 200;  // arrays and structures within each other

// What a head stands for, and what follows it.
enum class Form : uint8_t {
  plain,      // a value that lies in its word, or an empty one: nothing follows
  payload,    // a text, blob, decimal or date: `word` bytes
  array,      // a head for the type of the items, the bounds, `word` items
  structure,  // `word` fields
  object,     // the parcel's object number `word`: nothing follows
  variable    // a variable that was passed by reference: its value follows
};

struct Head {
  uint64_t word;
  uint16_t flags;
  uint16_t type;  // of a class: first_class_type and, added to that, its number in the parcel's `types`
  Form form;
  uint8_t padding[3] = {};
};

// Whether the place takes values of every type, with their type.
bool takes_any(const OBDATA& place) {
  if (place.flags & flag_any) return true;
  return place.type == type_any && !place.is_array();
}
// Whether the value can be stored in the place as it is. Of classes, only the sort is compared.
bool can_take(const OBDATA& place, const OBDATA& value) {
  if (takes_any(place)) return true;
  if (value.is_array() != place.is_array() || value.is_object() != place.is_object()) return false;
  if (value.is_class()) return place.is_class();
  return value.type == place.type;
}
// A cursor or procedure only says where a group declares it, so a place for one keeps the value that it has.
bool is_statement(const OBDATA& n) { return n.type == type_cursor || n.type == type_dbproc; }

// The functions answer false when a value can't be written.
class Packer {
 public:
  Packer(ObThis* s, Parcel& parcel) : s_(s), parcel_(parcel) {}

  // For an argument by reference: writes the type and the value of the caller's variable.
  bool variable(RefPackage& package) {
    const OBDATA* place = referred_place(s_, package);
    if (!place) return false;
    // The head tells how the variable is declared. An `any` has the type and flags of the value that it holds just now,
    // so the head is that of an empty `any`.
    const bool holds_other_type = package.type == type_any && place->type != type_any;
    OBDATA declared = make_node(0, place->flags, package.type, package.group);
    if (holds_other_type || takes_any(*place)) declared = ot_init_node_for_type(s_, class_handle(no_group, type_any));
    head(declared, Form::variable);
    return value(*place, /*depth=*/0);
  }

  bool value(const OBDATA& n, int depth) {
    if (depth > deepest) return false;
    const bool lies_in_word = !ot_type_loc(n);
    if (lies_in_word) {
      head(n, Form::plain, n.u);
      return true;
    }
    if (n.is_object()) return object(n, depth);
    if (!n.u) {
      head(n, Form::plain);
      return true;
    }
    if (n.is_array()) return array(n, depth);
    if (n.type == type_string) payload(n, n.text, text_of(n).size() * sizeof(char16_t));
    else if (n.type == type_blob) payload(n, bytes_of(n).data(), bytes_of(n).size());
    else payload(n, n.p, n.type == type_decimal ? sizeof(Decimal) : sizeof(DateTime));
    return true;
  }

 private:
  void put(const void* data, size_t size) { parcel_.bytes.append(static_cast<const char*>(data), size); }

  // Writes a head, without the flags that only say how the value was passed or that its place is an `any`, and with the
  // one that computed values have: the same value has the same bytes. Classes have other numbers in other sessions, so
  // the parcel has a list of them.
  void head(const OBDATA& n, Form form, uint64_t word = 0) {
    Head head{word, uint16_t((n.flags & ~(mode_mask | flag_any)) | flag_in_use), n.type, form};
    if (n.is_class() && n.type != no_class) {
      const OB_CLASS_HNDL type = class_handle(n.group, n.type);
      const size_t known = size_t(std::ranges::find(handles_, type) - handles_.begin());
      if (known == handles_.size()) {
        handles_.push_back(type);
        parcel_.types.emplace_back(s_, type);
      }
      head.type = uint16_t(first_class_type + known);
    }
    put(&head, sizeof head);
  }

  void payload(const OBDATA& n, const void* data, size_t size) {
    head(n, Form::payload, size);
    put(data, size);
  }

  bool array(const OBDATA& n, int depth) {
    const ScriptArray& items = *n.array;
    head(n, Form::array, items.count);
    head(items.empty, Form::plain, /*word=*/items.bounds().size());  // no bounds: the array can grow
    put(items.bounds().data(), items.bounds().size_bytes());
    for (uint32_t i = 0; i < items.count; ++i)
      if (!value(*items.at(i), depth + 1)) return false;
    return true;
  }

  bool object(const OBDATA& n, int depth) {
    if (!n.object) {  // null needs no class of its own: fluxobject is the parent of all
      head(make_node(0, n.flags, ids::type::fluxobject, s_->typedef_group_id), Form::plain);
      return true;
    }
    const OB_RUNTIME_CLASS* type = n.object->getClassInfo();
    if (!type) return false;
    if (ob_is_rtinst_autoinstantiate(*n.object)) return structure(*n.object, *type, depth);
    // The head has no class, since the other side gets the class from the ObExport.
    head(make_node(0, flags_heap, type_void), Form::object, parcel_.objects.size());
    parcel_.objects.push_back(shared(*n.object));
    return true;
  }

  bool structure(OB_OBJECT_BASE& from, const OB_RUNTIME_CLASS& type, int depth) {
    const uint32_t fields = from.getNumFields();
    head(make_node(0, flags_heap | flag_autoinstantiate, type.id, type.group->id), Form::structure, fields);
    for (uint32_t i = 0; i < fields; ++i)
      if (!value(ob_get_field(&from, i), depth + 1)) return false;
    return true;
  }

  // A proxy is passed on as the object that it stands for, so that no call takes a detour.
  std::shared_ptr<ObExport> shared(OB_OBJECT_BASE& object) {
    if (const auto* const proxy = dynamic_cast<OB_OBJECT_REMOTE*>(&object)) {
      const std::shared_ptr<ObExport> elsewhere = proxy->getRemoteInterface()->exported();
      if (elsewhere) return elsewhere;
    }
    return ob_get_session_object(s_)->getObjectWrapper(object);
  }

  ObThis* const s_;
  Parcel& parcel_;
  std::vector<OB_CLASS_HNDL> handles_;  // of the parcel's types, in the same order
};

}  // namespace

bool Parcel::pack(ObThis* s, const OBDATA& value) {
  Packer packer(s, *this);
  if (value.is_reference()) return packer.variable(*value.ref);
  return packer.value(value, /*depth=*/0);
}

namespace {

// Reads what Packer has written, in the same order. The functions answer false when a class isn't known here or has
// other fields; `out` then still has what was made so far.
class Unpacker {
 public:
  Unpacker(ObThis* s, Arrivals& arrivals, const Parcel& parcel) : s_(s), arrivals_(arrivals), parcel_(parcel) {}

  bool read(OBDATA& out) {
    for (const TypeReference& type : parcel_.types)
      if (!types_.emplace_back(type.find(s_))) return false;
    return value(out, /*ready=*/nullptr);
  }

 private:
  const char* take(size_t size) {
    const char* const data = parcel_.bytes.data() + at_;
    at_ += size;
    return data;
  }
  template <class T>
  T take() {
    T value;
    std::memcpy(static_cast<void*>(&value), take(sizeof value), sizeof value);
    return value;
  }

  OBDATA node(const Head& head) const {
    if (head.type < first_class_type || head.type == no_class) return make_node(0, head.flags, head.type);
    const ClassPlace& type = types_[head.type - first_class_type];
    return make_node(0, head.flags, type.id(), type.group->id);
  }

  // `ready`: the structure that already lies in the value's place, or null. It is filled, so that no other structure
  // has to be made.
  bool value(OBDATA& out, OB_OBJECT_BASE* ready) {
    const Head head = take<Head>();
    out = node(head);
    switch (head.form) {
      case Form::plain: out.u = head.word; return true;
      case Form::payload: out.p = payload(out.type, head.word); return true;
      case Form::array: return array(out, uint32_t(head.word));
      case Form::structure: return structure(out, uint32_t(head.word), ready);
      case Form::object: return object(out, parcel_.objects[head.word]);
      case Form::variable: return variable(out);
    }
    return false;
  }

  void* payload(uint16_t type, size_t size) {
    const char* data = take(size);
    if (type == type_blob) return ob_dup_blob(s_, {reinterpret_cast<const uint8_t*>(data), size});
    if (type != type_string) return s_->lvalue_subpool->dup(data, size);
    return std::memcpy(ob_alloc_string(s_, size / sizeof(char16_t)), data, size);
  }

  bool array(OBDATA& out, uint32_t count) {
    const Head item = take<Head>();
    const OBDATA empty = node(item);
    std::vector<ArrayBound> bounds(item.word);
    for (ArrayBound& bound : bounds) bound = take<ArrayBound>();
    const OB_CLASS_HNDL type = class_handle(empty.group, empty.type);
    if (bounds.empty()) out.array = ot_array_create_unbounded(s_, type, empty.flags, count);
    else out.array = ot_array_create_bounded(s_, type, empty.flags, bounds);
    for (uint32_t i = 0; i < count; ++i)
      if (!out.array || !fill(*out.array->at(i))) return false;
    return true;
  }

  bool structure(OBDATA& out, uint32_t fields, OB_OBJECT_BASE* ready) {
    const OB_CLASS_HNDL type = class_handle(out.group, out.type);
    const bool fits = ready && ready->getClassInfo()->handle() == type;
    if (fits) out.object = ready;
    else out.object = arrivals_.keep(ob_create_object(s_, type));
    if (!out.object || out.object->getNumFields() != fields) return false;
    for (uint32_t i = 0; i < fields; ++i)
      if (!fill(*out.object->getFieldRef(i))) return false;
    return true;
  }

  // An object that comes back to its own session is itself again. Any other one gets a proxy.
  bool object(OBDATA& out, const std::shared_ptr<ObExport>& shared) {
    const bool is_home = shared->home == s_->links->session_object;
    OB_OBJECT_BASE* found = nullptr;
    if (is_home) found = shared->home->findObject(shared->stamp);
    else found = create_proxy(s_, shared);
    if (!found) {
      out = make_node(0, flags_heap, ids::type::fluxobject, s_->typedef_group_id);
      return is_home;  // an object that has ended meanwhile becomes null; a proxy that can't be made is a failure
    }
    arrivals_.keep(found);
    out = node_object(found, found->getClassInfo()->id, found->getClassInfo()->group->id);
    return true;
  }

  bool variable(OBDATA& out) {
    NativeVariable& variable = arrivals_.makeVariable(out);
    out = variable.reference();
    return fill(variable.value);
  }

  bool fill(OBDATA& place) {
    OBDATA given;
    const bool has_structure = place.is_object() && place.flags & flag_autoinstantiate;
    if (value(given, has_structure ? place.object : nullptr)) return Arrivals::store(s_, place, given);
    if (!given.is_object()) ot_free_out_node(s_, given);  // objects end with the arrivals
    return false;
  }

  ObThis* const s_;
  Arrivals& arrivals_;
  const Parcel& parcel_;
  std::vector<ClassPlace> types_;
  size_t at_ = 0;  // how many bytes have been read
};

}  // namespace

OB_OBJECT_BASE* Arrivals::keep(OB_OBJECT_BASE* object) {
  if (!object) return nullptr;
  object->stacked = true;  // temporary slots of scripts may hold it, too, and are emptied when it ends
  refer_from_outside(session_, &holders_.emplace_back(), object);
  return object;
}

NativeVariable& Arrivals::makeVariable(const OBDATA& value) { return variables_.emplace_back(session_, value); }

bool Arrivals::store(ObThis* s, OBDATA& place, OBDATA& value) {
  if (!can_take(place, value)) {
    if (!value.is_object()) ot_free_out_node(s, value);
    if (!value.is_null()) return false;
    place.flags |= flag_null;  // a null fits every type
    return true;
  }
  if (takes_any(place)) {
    ot_assign_lvalue_any(s, place, value);
  } else if (place.is_object()) {
    ot_assign_lvalue_obinst(s, place, value.object);
    place.flags = uint16_t((place.flags & ~flag_null) | (value.flags & flag_null));
  } else if (!is_statement(place)) {
    ot_free_out_node(s, place);
    const uint16_t declared = place.flags & places_mask;  // decimal places, or that a blob has a fixed length
    place = make_node(value.u, uint16_t((value.flags & ~places_mask) | declared), place.type, place.group);
  }
  return true;
}

bool Arrivals::unpack(const Parcel& parcel, OBDATA& value) {
  value = node_null(type_any);
  if (Unpacker(session_, *this, parcel).read(value)) return true;
  drop_value(session_, value);
  value = node_null(type_any);
  return false;
}

void Arrivals::handOver(const OBDATA& value) {
  if (!value.is_object() || !value.object) return;
  for (OBDATA& holder : holders_)
    if (holder.object == value.object) ob_clear_instance_ref_no_del(session_, &holder);  // the object lives on
}

Arrivals::~Arrivals() {
  variables_.clear();
  for (OBDATA& holder : holders_) ob_clear_instance_ref(session_, &holder);
}

void drop_value(ObThis* s, OBDATA& value) {
  // Borrowed values belong to somebody else, and so does what an argument that was passed by reference refers to.
  if (value.mark != mark_owned || value.flags & mode_mask) return;
  if (!value.is_object()) ot_free_out_node(s, value);
  else if (value.object) release_object(s, std::exchange(value.object, nullptr));
}

}  // namespace kx
