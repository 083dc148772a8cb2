// The functions of the script classes omstorage and omstream. The field `anchor` of a script object has the number
// under which the session keeps the storage or stream behind it (storage.h).
#include <algorithm>
#include <functional>
#include <map>

#include "features/ole/storages/storage.h"
#include "runtime/model/feature.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/omstorage.h"
#include "runtime/typedef/ids/omstream.h"

namespace kx {
namespace {

using ole::KXROISTORAGE;
using ole::KXROISTREAM;

constexpr int16_t no_object = -99;  // the answer once `clear` has taken the storage from its script object
constexpr uint32_t anchor = ids::omstorage::anchor;
static_assert(anchor == ids::omstream::anchor);

// All storages or all streams of a session, by the numbers in their script objects.
template <class T>
struct Anchored : FeatureState {
  std::map<int32_t, std::shared_ptr<T>> objects;
  int32_t last_number = 0;  // the first is 1, so a script object with 0 has none
};

template <class T>
std::shared_ptr<T> anchored(ObThis* s, OB_OBJECT_BASE* object) {
  const auto& objects = state_of<Anchored<T>>(s).objects;
  const auto found = object ? objects.find(ob_get_long_field(object, anchor)) : objects.end();
  return found == objects.end() ? nullptr : found->second;
}

// The script object puts the answer into `anchor`.
template <class T>
int32_t create(ObThis* s) {
  Anchored<T>& all = state_of<Anchored<T>>(s);
  ++all.last_number;
  all.objects[all.last_number] = std::make_shared<T>();
  return Arguments(s).answer(node_long(all.last_number));
}

// Takes the storage or stream from the script object whose function this is.
template <class T>
void forget(ObThis* s) {
  OB_OBJECT_BASE* const self = ot_get_curr_obinst_expr(s);
  state_of<Anchored<T>>(s).objects.erase(ob_get_long_field(self, anchor));
  ob_set_long_field(self, anchor, 0);
}

// What `work` answers for the storage or stream whose function this is. It doesn't run if an argument was null: the
// script then gets null, whatever the code.
template <class T, class Work>
int32_t code_of(ObThis* s, const Arguments& arguments, Work&& work) {
  const std::shared_ptr<T> object = arguments.null ? nullptr : anchored<T>(s, ot_get_curr_obinst_expr(s));
  if (!object) return no_object;
  return work(*object);
}

// Ends a function that answers an integer: the code that `work` gives.
template <class T, class Work>
int32_t answer(ObThis* s, Arguments arguments, Work&& work) {
  return arguments.answer(node_integer(int16_t(code_of<T>(s, arguments, work))));
}

uint16_t read_mode_of(Arguments& arguments) { return arguments.choice_or(ids::stgreadmode::stgreadwrite); }
uint16_t share_mode_of(Arguments& arguments) { return arguments.choice_or(ids::stgsharemode::stgexclusive); }

// The last argument: the storage in which another storage lies, or is to lie. Null when the script gives none, and so
// means a file. For a script object that was cleared, this answers a closed storage, or the member would be taken for a
// file.
std::shared_ptr<KXROISTORAGE> parent_storage(ObThis* s, Arguments& arguments) {
  if (!arguments.more()) return nullptr;
  OB_OBJECT_BASE* const object = arguments.object();
  arguments.null |= !object;
  const std::shared_ptr<KXROISTORAGE> storage = ole::storage_of(s, object);
  if (!storage) return std::make_shared<KXROISTORAGE>();
  return storage;
}

}  // namespace

std::shared_ptr<KXROISTORAGE> ole::storage_of(ObThis* s, OB_OBJECT_BASE* object) {
  return anchored<KXROISTORAGE>(s, object);
}

// ---- Storages

int32_t fnstgCreate(ObThis* s, uint32_t) { return create<KXROISTORAGE>(s); }

int32_t fnstgDestroy(ObThis* s, uint32_t) {
  return answer<KXROISTORAGE>(s, Arguments(s), [&](KXROISTORAGE& storage) {
    forget<KXROISTORAGE>(s);
    const bool is_in_use = storage.weak_from_this().use_count() > 1;  // `code_of` has one reference
    if (is_in_use) return ole::other_failure;
    return storage.Clear();
  });
}

int32_t KXROI_StoragesysGetDocName(ObThis* s, uint32_t) {
  const std::shared_ptr<KXROISTORAGE> storage = ole::storage_of(s, ot_get_curr_obinst_expr(s));
  return Arguments(s).answer_text(storage ? storage->name() : u"");
}

int32_t fnOpenStg(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view name = arguments.text();
  const uint16_t read_mode = read_mode_of(arguments);
  const uint16_t share_mode = share_mode_of(arguments);
  const std::shared_ptr<KXROISTORAGE> parent = parent_storage(s, arguments);
  return answer<KXROISTORAGE>(s, arguments,
                              [&](auto& storage) { return storage.Open(name, read_mode, share_mode, parent); });
}

int32_t fnSTGSave(ObThis* s, uint32_t) {
  return answer<KXROISTORAGE>(s, Arguments(s), std::mem_fn(&KXROISTORAGE::Save));
}
int32_t fnCloseStg(ObThis* s, uint32_t) {
  return answer<KXROISTORAGE>(s, Arguments(s), std::mem_fn(&KXROISTORAGE::Close));
}

int32_t fnSTGSaveAs(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view name = arguments.text();
  const std::shared_ptr<KXROISTORAGE> parent = parent_storage(s, arguments);
  return answer<KXROISTORAGE>(s, arguments, [&](auto& storage) { return storage.SaveAs(name, parent); });
}

// After this the script object can't even be opened again: its functions answer `no_object`.
int32_t fnSTGClear(ObThis* s, uint32_t) {
  return answer<KXROISTORAGE>(s, Arguments(s), [&](auto& storage) {
    const int16_t code = storage.Clear();
    if (!code) forget<KXROISTORAGE>(s);
    return code;
  });
}

int32_t fnMemberExists(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view name = arguments.text();
  RefPackage* const variable = arguments.variable();
  return answer<KXROISTORAGE>(s, arguments, [&](auto& storage) {
    bool exists = false;
    const int16_t code = storage.MemberExists(name, exists);
    if (!code) ot_assign_ref_bool(s, variable, exists);
    return code;
  });
}

int32_t fnMemberDelete(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view name = arguments.text();
  return answer<KXROISTORAGE>(s, arguments, [&](auto& storage) { return storage.MemberDelete(name); });
}

int32_t fnMemberRename(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view from = arguments.text();
  const std::u16string_view to = arguments.text();
  return answer<KXROISTORAGE>(s, arguments, [&](auto& storage) { return storage.MemberRename(from, to); });
}

// ---- Streams

int32_t fnstmCreate(ObThis* s, uint32_t) { return create<KXROISTREAM>(s); }

int32_t fnstmDestroy(ObThis* s, uint32_t) {
  return answer<KXROISTREAM>(s, Arguments(s), [&](auto&) {
    forget<KXROISTREAM>(s);
    return 0;
  });
}

int32_t KXROI_StreamsysGetName(ObThis* s, uint32_t) {
  const std::shared_ptr<KXROISTREAM> stream = anchored<KXROISTREAM>(s, ot_get_curr_obinst_expr(s));
  return Arguments(s).answer_text(stream ? stream->name() : u"");
}

int32_t fnOpenStm(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  OB_OBJECT_BASE* const storage = arguments.object();
  arguments.null |= !storage;
  const std::u16string_view name = arguments.text();
  const uint16_t read_mode = read_mode_of(arguments);
  const uint16_t share_mode = share_mode_of(arguments);
  return answer<KXROISTREAM>(s, arguments, [&](auto& stream) {
    const int16_t code = stream.Open(ole::storage_of(s, storage), name, read_mode, share_mode);
    if (!code) ob_set_obinst_field(ot_get_curr_obinst_expr(s), ids::omstream::storage, storage);
    return code;
  });
}

int32_t fnCloseStm(ObThis* s, uint32_t) {
  return answer<KXROISTREAM>(s, Arguments(s), [&](auto& stream) {
    const int16_t code = stream.Close();
    if (!code) ob_set_obinst_field(ot_get_curr_obinst_expr(s), ids::omstream::storage, nullptr);
    return code;
  });
}

// The variable's type says whether the bytes are a text, characters or a blob.
int32_t fnRead(ObThis* s, uint32_t count) {
  static constexpr uint32_t most = 32768;  // bytes
  constexpr int32_t at_end = -100;
  constexpr int32_t failed = -1;
  Arguments arguments(s, count);
  RefPackage* const variable = arguments.variable();
  uint32_t wanted = most;
  if (arguments.more()) wanted = std::min(uint32_t(arguments.whole()), most);  // `most` also for a negative number
  return arguments.answer(node_long(code_of<KXROISTREAM>(s, arguments, [&](KXROISTREAM& stream) {
    char16_t units[most / 2];  // of UTF-16, two bytes each
    const int32_t done = stream.Read(std::as_writable_bytes(std::span(units)).first(wanted));
    const OBDATA* const place = referred_place(s, *variable);
    if (done == 0) return at_end;
    if (done < 0 || !place) return failed;
    const std::u16string_view text(units, size_t(done) / 2);
    if (place->is_array()) ot_assign_ref_any(s, variable, ot_create_chararray_from_string(s, text));
    else if (place->type == type_blob)
      ot_assign_ref_blob(s, variable, {reinterpret_cast<uint8_t*>(units), size_t(done)});
    else ot_assign_ref_string(s, variable, text.substr(0, text.find(u'\0')));  // a string ends at a zero
    return done;
  })));
}

int32_t fnWrite(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const OBDATA value = arguments.any();
  return arguments.answer(node_long(code_of<KXROISTREAM>(s, arguments, [&](KXROISTREAM& stream) {
    if (value.type == type_blob) return stream.Write(std::as_bytes(bytes_of(value)));
    std::u16string text;
    if (!value.is_array()) text = text_of(value);
    else if (value.array) text = ot_get_string_from_chararray(*value.array);
    return stream.Write(std::as_bytes(std::span(text)));
  })));
}

int32_t fnSeek(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const int32_t distance = arguments.whole();
  const uint16_t origin = arguments.choice_or(ids::seektype::frombeginning);
  return answer<KXROISTREAM>(s, arguments, [&](auto& stream) { return stream.Seek(distance, origin); });
}

int32_t fnLength(ObThis* s, uint32_t) {
  Arguments arguments(s);
  RefPackage* const variable = arguments.variable();
  return answer<KXROISTREAM>(s, arguments, [&](auto& stream) {
    int32_t length = 0;
    const int16_t code = stream.Length(length);
    if (!code) ot_assign_ref_long(s, variable, length);
    return code;
  });
}

}  // namespace kx
