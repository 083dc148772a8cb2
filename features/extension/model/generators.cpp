// Component generators turn an application's objects into components. Each comes in a shared library, which is entered
// in the registry.
#include "features/extension/model/model.h"
#include "platform/library/modules.h"
#include "platform/settings/settings.h"
#include "platform/text/guid.h"

namespace kx::model {
namespace {

// Below this key, each generator has a key with its identifier as the name.
constexpr char16_t generators_key[] = u"HKEY_LOCAL_MACHINE\\Software\\Heltrix\\Quarvelstone\\10.0\\CLSID";

std::u16string id_text(const KXCLSID& id) { return guid_text(std::bit_cast<Guid>(id)); }
std::u16string key_of(const KXCLSID& id) { return generators_key + (u"\\" + id_text(id)); }

std::u16string value_of(const KXCLSID& id, std::u16string_view name) {
  const std::optional<RegistryValue> value = registry().get(key_of(id), name);
  if (!value) return std::u16string();
  return registry_text(*value);
}

// Null when the library can't be loaded, or has no such generator. Otherwise the library stays loaded, since it has the
// generator's code.
Held<KXIUnknown> load_generator(const KXCLSID& id, std::u16string_view library) {
  const std::shared_ptr<Module> module = library.empty() ? nullptr : load_module(library);
  if (!module) return {};
  const auto make = reinterpret_cast<decltype(&CreateKXIGeneratorFactory)>(module->find("CreateKXIGeneratorFactory"));
  if (!make) return {};
  Held<KXIGeneratorFactory> factory;
  Held<KXIUnknown> generator;
  if (make(factory.out()) >= 0 && factory) factory->CreateGenerator(id, generator.out());
  if (generator) keep_loaded(module);
  return generator;
}

// The registered generators of one kind whose libraries can be loaded.
class Enumerator final : public Counted<KXIGeneratorEnumerator> {
 public:
  explicit Enumerator(int32_t kind) {
    for (const std::u16string& name : registry().keys(generators_key).value_or(std::vector<std::u16string>())) {
      const std::optional<Guid> parsed = parse_guid(name);
      if (!parsed) continue;
      const auto id = std::bit_cast<KXCLSID>(*parsed);
      if (parse_longlong(value_of(id, u"KXObjectType")) != kind) continue;
      const auto generator = query<KXIGenerator>(load_generator(id, value_of(id, u"InProcServer32")));
      if (generator) all_.push_back(generator);
    }
  }
  KXRESULT First(KXIGenerator** out) override {
    next_ = 0;
    return Next(out);
  }
  KXRESULT Next(KXIGenerator** out) override {
    if (next_ >= all_.size()) return nothing(out);
    KXIGenerator* const next = all_[next_];
    ++next_;
    return share(out, next);
  }
  KXRESULT Count(int32_t* out) override { return answer(out, all_.size()); }

 private:
  std::vector<Held<KXIGenerator>> all_;
  size_t next_ = 0;
};

class GeneratorRegistry final : public Counted<KXIGeneratorRegistry> {
 public:
  // Nothing is written for a library that has no such generator.
  KXRESULT Register(const KXCLSID& id, KXIString* file, int32_t kind) override {
    const std::u16string library(text_of(file).value_or(u""));
    const auto generator = query<KXIGenerator>(load_generator(id, library));
    Held<KXIString> name;
    if (!generator || generator->GetDisplayName(name.out()) < 0) return fail;
    // Of these values, this system itself reads only InProcServer32 and KXObjectType.
    const std::pair<std::u16string_view, std::u16string> values[] = {
        {u"InProcServer32", library},
        {u"", std::u16string(text_of(name).value_or(u""))},  // the key's own value
        {u"URL", u"project://?action=new&guid=" + id_text(id)},
        {u"KXObjectType", longlong_text(kind)},
        {u"DefaultIcon", library + u",0"},
        {u"ProjectTool", u" "}};
    for (const auto& [value, text] : values)
      if (!registry().set(key_of(id), value, registry_value(text))) return fail;
    return 0;
  }
  KXRESULT Unregister(const KXCLSID& id) override {
    registry().remove_key(key_of(id));
    return 0;
  }
  KXRESULT Enumerate(int32_t kind, KXIGeneratorEnumerator** out) override { return create<Enumerator>(out, kind); }
  KXRESULT CreateGenerator(const KXCLSID& id, KXIUnknown** out) override {
    return share<KXIUnknown>(out, load_generator(id, value_of(id, u"InProcServer32")), fail);
  }
};

}  // namespace
}  // namespace kx::model

KXRESULT CreateKXIGeneratorRegistry(KXIGeneratorRegistry** out) {
  return kx::model::create<kx::model::GeneratorRegistry>(out);
}
