#include "features/ole/client/dispatcher.h"

#include "platform/file/paths.h"
#include "runtime/h/extensions.h"

namespace kx::ole {
namespace {

// By its name, by its identifier in braces, or by "clsid:" and that without them.
std::optional<CLSID> class_named(std::u16string_view given) {
  std::u16string name(given);
  CLSID id;
  if (SUCCEEDED(CLSIDFromProgID(name.c_str(), &id))) return id;
  if (same_name(given.substr(0, 6), u"clsid:")) name = u"{" + name.substr(6, 36) + u"}";
  return SUCCEEDED(CLSIDFromString(name.c_str(), &id)) ? std::optional(id) : std::nullopt;
}

}  // namespace

// The numbers of members mean nothing to the next object.
void Dispatcher::Attach(Ref<IDispatch> object) {
  thread_counts().connections += bool(object) - bool(object_);
  std::swap(object, object_);
  for (auto& known : members_) known.clear();
  foreign_items_.clear();
}

void Dispatcher::belong_to(OB_OBJECT_BASE* control) {
  ob_stop_watching(control_);
  if (control) ob_watch_object(control_, *control);
  fixed_ = control;
}

Connected Dispatcher::connect(IUnknown* object) {
  Attach(com::query<IDispatch>(object));
  return object_ ? connected : not_callable;
}

Connected Dispatcher::OpenNew(std::u16string_view type, bool in_transaction) {
  if (fixed_) return of_a_control;
  const std::optional<CLSID> id = class_named(type);
  if (!id) return no_such_class;
  Attach({});
  if (in_transaction && !transaction &&
      FAILED(CoCreateInstance(&CLSID_TransactionContextEx, CLSCTX_INPROC_SERVER, &IID_ITransactionContextEx,
                              transaction.out_any())))
    return no_transaction_context;
  Ref<IUnknown> made;
  const HRESULT result = in_transaction ? transaction->CreateInstance(&*id, &IID_IUnknown, made.out_any())
                                        : CoCreateInstance(&*id, CLSCTX_SERVER, &IID_IUnknown, made.out_any());
  return FAILED(result) ? not_created : connect(made.get());
}

Connected Dispatcher::load(const CLSID& id, std::u16string_view file, Connected without_object) {
  Ref<IUnknown> made;
  if (FAILED(CoCreateInstance(&id, CLSCTX_SERVER, &IID_IUnknown, made.out_any()))) return without_object;
  const Ref<IPersistFile> persistent = com::query<IPersistFile>(made.get());
  if (!persistent) return takes_no_files;
  return FAILED(persistent->Load(to_utf16(native_path(file)).c_str(), 0)) ? other_connect_failure : connect(made.get());
}

Connected Dispatcher::Open(std::u16string_view file, std::u16string_view type) {
  if (fixed_) return of_a_control;
  Attach({});
  if (CLSID id; type.empty() && !file.empty()) {
    const HRESULT result = GetClassFile(std::u16string(file).c_str(), &id);
    if (FAILED(result)) return result == MK_E_CANTOPENFILE ? no_such_file : file_without_object;
    const Connected outcome = load(id, file, file_without_object);
    return outcome == connected || outcome == not_callable ? outcome : file_without_object;
  }
  const std::optional<CLSID> id = class_named(type);
  if (!id) return no_such_class;
  if (!file.empty()) return load(*id, file, not_created);
  Ref<IUnknown> running;
  return FAILED(GetActiveObject(&*id, running.out())) ? not_running : connect(running.get());
}

// The first locale in which the object knows the name stays.
std::optional<Dispatcher::Member> Dispatcher::LookUpMember(Access access, std::u16string_view given) {
  if (const auto known = members_[access].find(given); known != members_[access].end()) return known->second;
  const Ref<IDispatch> object = object_;
  const std::u16string name(given);
  const OLECHAR* const names[] = {name.c_str()};
  const LCID locales[] = {locale, 2048, 0, 9};
  for (const LCID& tried : locales) {
    Member member{DISPID_UNKNOWN};
    if (&tried != locales && tried == locale) continue;
    const HRESULT result = object->GetIDsOfNames(&IID_NULL, names, 1, tried, &member.id);
    if (result == RPC_E_CALL_CANCELED || result == RPC_E_DISCONNECTED) break;  // no locale will help
    if (FAILED(result)) continue;
    locale = tried;
    if (access == method && SUCCEEDED(object->GetTypeInfo(0, locale, member.type.out())) && member.type)
      member.function = member.type->GetFuncDesc(member.id, INVOKE_FUNC);
    if (object.get() == object_.get()) members_[access][name] = member;
    return member;
  }
  return {};
}

std::optional<Dispatcher::Member> Dispatcher::LookUpItems(Access access, const std::u16string& name) {
  if (!foreign_items_.contains(name)) {
    if (const std::optional<Member> own = LookUpMember(access, name + u"[]")) return own;
    foreign_items_.insert(name);
  }
  return LookUpMember(access, name);
}

}  // namespace kx::ole
