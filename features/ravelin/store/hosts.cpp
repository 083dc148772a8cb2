// Connects stores with script objects (see hosts.h), and offers them to the runtime.
#include "features/ravelin/store/hosts.h"

#include "platform/file/paths.h"
#include "platform/file/whole_file.h"
#include "platform/library/library.h"
#include "runtime/classes/declare.h"
#include "runtime/classes/info.h"
#include "runtime/events/dispatch.h"
#include "runtime/model/extensions.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/ids/datastore.h"
#include "runtime/typedef/ids/ravelin.h"
#include "runtime/typedef/ids/ravelinchild.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx::ravelin {
namespace {

void data_store_field_assigned(ObThis* s, OB_OBJECT_BASE* object, uint32_t field) {
  if (field == ids::datastore::dataobject) reload_data_object(s, object);
}

// Data stores and controls both have these two fields, but with different numbers.
struct HostFields {
  uint16_t data_object;
  uint16_t object;
};
HostFields fields_of(ObThis* s, const OB_OBJECT_BASE* object) {
  if (ob_get_obinst_system_class(s, object) == ids::type::ravelin)
    return {ids::ravelin::dataobject, ids::ravelin::object};
  return {ids::datastore::dataobject, ids::datastore::object};
}

// Gives the host another store, or none. Listeners and the view are told, and the zqobject in the field `object` is
// made anew. With `keep_part`, the old zqobject stays and stands for the new store, since scripts may hold it. This is
// used when `dataobject` is assigned.
void replace_store(ObThis* s, Host& host, const StorePtr& store, bool keep_part) {
  OB_OBJECT_BASE* const object = host.object.object;
  const uint16_t field = fields_of(s, object).object;
  const StorePtr last = std::exchange(host.store, store);
  if (last) last->detach();
  if (store) store->host = &host;
  if (last && store) {
    for (const auto& listener : last->listeners) {
      if (const auto listening = listener.lock()) listening->followed_by(store);
    }
  }
  if (host.view) host.view->replaced(store);
  OB_OBJECT_BASE* const old = ob_get_inst_field(object, field);
  Part* const part = find_part(s, old);
  if (part && keep_part) {
    *part = {.store = store, .path = {}};
    return;
  }
  if (part) old->destroy();
  if (store) ob_set_obinst_field(object, field, make_part(*store, {}));
}

// A built program contains the definition files that it names. Other files are read from the disk, unless the session
// has restrictions.
std::optional<std::u16string> read_definition_file(ObThis* s, Text name) {
  std::optional<std::string> bytes;
  if (const auto carried = read_entry_along_list(s, name)) {
    bytes.emplace(carried->begin(), carried->end());
  } else if (!s->restrictions) {
    bytes = read_whole_file(native_path(name));
  }
  if (!bytes) return {};
  Encoding encoding = Encoding::utf8;
  if (bytes->starts_with("\xFF\xFE")) encoding = Encoding::utf16le;
  else if (bytes->starts_with("\xFE\xFF")) encoding = Encoding::utf16be;
  return decode(*bytes, encoding);
}

std::optional<std::u16string> read_imported_entry(ObThis* s, Text entry) {
  for (const std::u16string& path : ob_get_liblist(s)) {
    try {
      const Library library(native_path(path));
      if (library.find(entry)) return stored_text(library.read(entry).bytes);
    } catch (const LibraryError&) {
      // A library that can't be read has no entry for us.
    }
  }
  return {};
}

std::optional<std::u16string> read_definition_entry(ObThis* s, Text name) {
  const std::u16string qualified = ob_get_qualified_name(name, kind_data_object);
  if (state_of<Stores>(s).has_imported) {
    if (auto text = read_imported_entry(s, qualified)) return text;
  }
  const auto entry = read_entry_along_list(s, qualified);
  if (!entry) return {};
  return stored_text(std::as_bytes(std::span(*entry)));
}

}  // namespace

Stores::Stores() { listen_to_fields(ids::type::datastore, data_store_field_assigned); }

Stores::~Stores() {
  for (auto& [object, host] : hosts) end(host);
}

void Stores::end(Host& host) {
  if (host.store) host.store->detach();
  stop_watching(host.object);
}

void Stores::forget(const OB_OBJECT_BASE* object) {
  recent = {};
  hosts.erase(object);
}

// ---- Definitions

DefinitionPtr read_definition(ObThis* s, Text text, std::u16string& error) try {
  return Definition::read(s, text);
} catch (const Mistake& mistake) {
  error = problem_in(text, mistake).text();
  return nullptr;
}

DefinitionPtr load_definition(ObThis* s, Text name, std::u16string& error) {
  const bool is_file = same_name(entry_extension(name), u".vqr");
  const auto text = is_file ? read_definition_file(s, name) : read_definition_entry(s, name);
  if (text) return read_definition(s, *text, error);
  error = format_text(u"the definition '%s' can't be found", name);
  return nullptr;
}

void note_import(ObThis* s) { state_of<Stores>(s).has_imported = true; }

// ---- Hosts

Host* search_host(ObThis* s, const OB_OBJECT_BASE* object) {
  Stores& all = state_of<Stores>(s);
  const auto found = all.hosts.find(object);
  if (found == all.hosts.end()) return nullptr;
  Host& host = found->second;
  if (host.object.object) {
    all.recent[Stores::place_of(object)] = &host;
    return &host;
  }
  // This host's object has ended unnoticed, and another object has its address now.
  all.end(host);
  all.forget(object);
  return nullptr;
}

Store* search_store(ObThis* s, OB_OBJECT_BASE* object) {
  return FN_ZQGetEngineObject(s, object).get();  // the store lives on, since its host or parent also holds it
}

bool begin_zq_host(ObThis* s, OB_OBJECT_BASE* object, std::shared_ptr<View> view) {
  if (find_host(s, object)) return false;
  Host& host = state_of<Stores>(s).hosts[object];
  watch_object(host.object, *object);
  host.view = std::move(view);
  reload_data_object(s, object);
  return true;
}

void reload_data_object(ObThis* s, OB_OBJECT_BASE* object) {
  Host* const host = find_host(s, object);
  if (!host) return;
  host->error.clear();
  StorePtr store;
  const Text name = string_field(object, fields_of(s, object).data_object);
  if (!name.empty()) {
    const DefinitionPtr definition = load_definition(s, name, host->error);
    if (definition) store = std::make_shared<Store>(s, definition);
    else std::fprintf(stderr, "%s\n", to_utf8(host->error).c_str());
  }
  replace_store(s, *host, store, /*keep_part=*/true);
}

bool end_zq_host(ObThis* s, OB_OBJECT_BASE* object) {
  Host* const host = find_host(s, object);
  if (!host) return false;
  replace_store(s, *host, nullptr, /*keep_part=*/false);
  Stores::end(*host);
  state_of<Stores>(s).forget(object);
  return true;
}

StorePtr FN_ZQGetEngineObject(ObThis* s, OB_OBJECT_BASE* object) {
  if (!object) return nullptr;
  if (const Host* host = find_host(s, object)) return host->store;
  if (ob_get_obinst_system_class(s, object) != ids::type::ravelinchild) return nullptr;
  // A child's store belongs to its parent, and may have ended before the object.
  const auto& children = state_of<Stores>(s).children;
  const auto found = children.find(ob_get_ulong_field(object, ids::ravelinchild::__engine));
  if (found == children.end()) return nullptr;
  StorePtr child = found->second.lock();
  if (!child || !child->attached()) return nullptr;
  return child;
}

bool FN_ZQInstallEngineObject(ObThis* s, OB_OBJECT_BASE* object, StorePtr store) {
  Host* const host = find_host(s, object);
  if (host) replace_store(s, *host, store, /*keep_part=*/false);
  return host;
}

// The object gets the number of its store. A store gets a number when it is first attached.
void attach_child(ObThis* s, OB_OBJECT_BASE* object, const StorePtr& child) {
  Stores& all = state_of<Stores>(s);
  std::erase_if(all.children, [](const auto& one) { return one.second.expired(); });
  auto known = std::ranges::find_if(all.children, [&](const auto& one) { return one.second.lock() == child; });
  if (known == all.children.end()) known = all.children.emplace(++all.last_number, child).first;
  ob_set_long_field(object, ids::ravelinchild::__engine, int32_t(known->first));
}

// ---- Parts

OB_OBJECT_BASE* make_part(Store& store, Text path) {
  OB_OBJECT_BASE* const object = ob_instantiate_system_object(store.session, ids::type::zqobject);
  Stores& all = state_of<Stores>(store.session);
  if (!object) return nullptr;
  object->underlying = ++all.last_number;
  all.parts[object->underlying] = {store.weak_from_this(), std::u16string(path)};
  return object;
}

Part* find_part(ObThis* s, OB_OBJECT_BASE* object) {
  auto& parts = state_of<Stores>(s).parts;
  if (!object) return nullptr;
  const auto found = parts.find(object->underlying);
  return found == parts.end() ? nullptr : &found->second;
}

void forget_part(ObThis* s, OB_OBJECT_BASE* object) {
  state_of<Stores>(s).parts.erase(object->underlying);
  object->underlying = 0;
}

// ---- For the runtime

namespace {

// What the runtime, the compiler and other features ask of this library.
class Engine final : public RavelinEngine {
  std::shared_ptr<RavelinObject> object_of(ObThis* s, OB_OBJECT_BASE* object) override {
    return FN_ZQGetEngineObject(s, object);
  }
  std::shared_ptr<RavelinObject> create(ObThis* s, OB_OBJECT_BASE* object, Text text, std::u16string& error) override {
    const DefinitionPtr definition = read_definition(s, text, error);
    const StorePtr store = definition ? std::make_shared<Store>(s, definition) : nullptr;
    if (!store || FN_ZQInstallEngineObject(s, object, store)) return store;
    error = u"the object is neither a data store nor an open control";
    return nullptr;
  }
  std::optional<RavelinProblem> check(ObThis* s, Text text) override try {
    Definition::read(s, text);
    return {};
  } catch (const Mistake& mistake) {
    return problem_in(text, mistake);
  }
  std::vector<std::byte> entry_for(Text text) override { return stored_form(text); }
  std::optional<std::u16string> text_of(std::span<const std::byte> entry) override { return stored_text(entry); }
  std::vector<std::u16string> names_used(ObThis* s, std::span<const std::byte> entry) override {
    std::u16string unused;
    const DefinitionPtr definition = read_definition(s, stored_text(entry).value_or(u""), unused);
    return definition ? definition->names_used() : std::vector<std::u16string>();
  }
  std::u16string quoted(Text value) override { return ravelin::quoted(value); }
};

}  // namespace

extern "C" RavelinEngine* kx_ravelin_engine() {
  static Engine engine;
  return &engine;
}

}  // namespace kx::ravelin
