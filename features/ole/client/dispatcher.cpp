// How an oleobject is connected with a component, and finds the numbers of the component's members.
#include "features/ole/client/dispatcher.h"

#include "platform/file/paths.h"
#include "runtime/model/extensions.h"

namespace kx::ole {
namespace {

// Finds a class by its name, by its identifier in braces, or by "clsid:" and the identifier without braces.
std::optional<CLSID> class_named(std::u16string_view given) {
  constexpr std::u16string_view prefix = u"clsid:";
  constexpr size_t id_length = 36;  // without braces
  std::u16string name(given);
  CLSID id;
  if (SUCCEEDED(CLSIDFromProgID(name.c_str(), &id))) return id;
  if (same_name(given.substr(0, prefix.size()), prefix)) name = u"{" + name.substr(prefix.size(), id_length) + u"}";
  if (FAILED(CLSIDFromString(name.c_str(), &id))) return {};
  return id;
}

}  // namespace

void Dispatcher::Attach(Ref<IDispatch> object) {
  // Hosts can ask how many oleobjects of a thread are connected (KXROI_GetActiveObjectCount).
  if (object_) --thread_counts().connections;
  if (object) ++thread_counts().connections;
  std::swap(object, object_);  // the old object is released when this function returns
  for (auto& known : members_) known.clear();
  foreign_items_.clear();
}

void Dispatcher::belong_to(OB_OBJECT_BASE* control) {
  stop_watching(control_);
  if (control) watch_object(control_, *control);
  fixed_ = control != nullptr;
}

Connected Dispatcher::connect(IUnknown* object) {
  Attach(com::query<IDispatch>(object));
  return object_ ? connected : not_callable;
}

// The changes of all objects of one transaction context are committed or taken back together, so the context is kept
// for further objects.
Connected Dispatcher::OpenNew(std::u16string_view type, bool in_transaction) {
  if (fixed_) return of_a_control;
  const std::optional<CLSID> id = class_named(type);
  if (!id) return no_such_class;
  Attach({});
  if (in_transaction && !transaction) {
    const HRESULT begun = CoCreateInstance(&CLSID_TransactionContextEx, CLSCTX_INPROC_SERVER,
                                           &IID_ITransactionContextEx, transaction.out_any());
    if (FAILED(begun)) return no_transaction_context;
  }
  Ref<IUnknown> made;
  HRESULT result;
  if (in_transaction) result = transaction->CreateInstance(&*id, &IID_IUnknown, made.out_any());
  else result = CoCreateInstance(&*id, CLSCTX_SERVER, &IID_IUnknown, made.out_any());
  if (FAILED(result)) return not_created;
  return connect(made.get());
}

// `if_not_made`: the answer when there can't be such an object.
Connected Dispatcher::load(const CLSID& id, std::u16string_view file, Connected if_not_made) {
  Ref<IUnknown> made;
  if (FAILED(CoCreateInstance(&id, CLSCTX_SERVER, &IID_IUnknown, made.out_any()))) return if_not_made;
  const Ref<IPersistFile> persistent = com::query<IPersistFile>(made.get());
  if (!persistent) return takes_no_files;
  const HRESULT loaded = persistent->Load(to_utf16(native_path(file)).c_str(), /*mode=*/0);
  if (FAILED(loaded)) return other_connect_failure;
  return connect(made.get());
}

// If no class is given, the file tells the class. Without a file, this connects with an object of the class that is
// running already.
Connected Dispatcher::Open(std::u16string_view file, std::u16string_view type) {
  if (fixed_) return of_a_control;
  Attach({});
  if (type.empty() && !file.empty()) {
    CLSID of_file;
    const HRESULT result = GetClassFile(std::u16string(file).c_str(), &of_file);
    if (result == MK_E_CANTOPENFILE) return no_such_file;
    if (FAILED(result)) return file_without_object;
    const Connected outcome = load(of_file, file, file_without_object);
    if (outcome == connected || outcome == not_callable) return outcome;
    return file_without_object;  // for every other failure, since the script hasn't chosen the class
  }
  const std::optional<CLSID> id = class_named(type);
  if (!id) return no_such_class;
  if (!file.empty()) return load(*id, file, not_created);
  Ref<IUnknown> running;
  if (FAILED(GetActiveObject(&*id, running.out()))) return not_running;
  return connect(running.get());
}

// Finds a member by its name, which may be known in some languages only. The first language in which the object knows
// the name is kept in `locale`, and tried first from then on.
std::optional<Dispatcher::Member> Dispatcher::LookUpMember(Access access, std::u16string_view given, HRESULT* failure) {
  const auto known = members_[access].find(given);
  if (known != members_[access].end()) return known->second;
  const Ref<IDispatch> object = object_;
  const std::u16string name(given);
  const OLECHAR* const names[] = {name.c_str()};
  constexpr LCID no_language = 0;
  constexpr LCID english = 9;
  std::vector<LCID> locales = {locale};
  for (const LCID other : {system_locale, no_language, english})
    if (other != locale) locales.push_back(other);
  for (const LCID tried : locales) {
    Member member{DISPID_UNKNOWN};
    const HRESULT result = object->GetIDsOfNames(&IID_NULL, names, 1, tried, &member.id);
    if (failure) *failure = result;
    if (result == RPC_E_CALL_CANCELED || result == RPC_E_DISCONNECTED) break;  // no locale will help
    if (FAILED(result)) continue;
    locale = tried;
    if (access == method) {
      const HRESULT described = object->GetTypeInfo(0, locale, member.type.out());
      if (SUCCEEDED(described) && member.type) member.function = member.type->GetFuncDesc(member.id, INVOKE_FUNC);
    }
    // A call above may have connected this dispatcher with another object.
    if (object.get() == object_.get()) members_[access][name] = member;
    return member;
  }
  return {};
}

// An object without such a member isn't asked for it again.
std::optional<Dispatcher::Member> Dispatcher::LookUpItems(Access access, const std::u16string& name) {
  if (!foreign_items_.contains(name)) {
    const std::optional<Member> own = LookUpMember(access, name + u"[]");
    if (own) return own;
    foreign_items_.insert(name);
  }
  return LookUpMember(access, name);
}

}  // namespace kx::ole
