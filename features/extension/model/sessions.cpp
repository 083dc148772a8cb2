// Sessions, their contexts, and the tie between a runtime and the objects that live in it. A session starts its runtime
// when something first needs it.
#include <unordered_set>

#include "features/extension/model/model.h"
#include "runtime/engine/engine.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/sysfuncs/services.h"

namespace kx::model {
namespace {

// All objects of the model that live in one runtime. When the runtime ends, these objects are left without one.
struct Residents final : FeatureState {
  explicit Residents(ObThis* s) : home(new Home{s->use}) {}
  const std::shared_ptr<Home> home;
  std::unordered_set<InRuntime*> all;
  void mark(ObThis* s) override {
    for (const InRuntime* one : all) ob_mark_value_references(s, one->node);
  }
  ~Residents() override {
    for (InRuntime* one : all) {
      ObThis* const ended = std::exchange(one->s, nullptr);  // from now on the object refuses to work
      ot_free_out_node(ended, one->node);
    }
  }
};

// ---- Contexts: through them a script gets the services of its host, by name. A service is an object. Native code has
// one form of a context (KXIHostContext), and the runtime has another (HostContext). The first two classes turn each
// form into the other.

// The host's context, as the runtime wants it.
struct ContextOfHost final : HostContext {
  explicit ContextOfHost(KXIHostContext* host) : host(host) {}
  OB_OBJECT_BASE* getService(ObThis* s, std::u16string_view name, OB_OBJECT_BASE* asking) override {
    KXIRuntimeInstance* made = nullptr;
    const KXRESULT status =
        host->CreateInstance(for_native_code(s), std::u16string(name).c_str(), for_native_code(asking), &made);
    if (status < 0) return nullptr;
    return own_type(made);
  }
  const Held<KXIHostContext> host;
};

// The runtime's context, as native code wants it.
class ContextOfRuntime final : public Counted<KXIHostContext> {
 public:
  explicit ContextOfRuntime(std::shared_ptr<HostContext> inner) : inner_(std::move(inner)) {}
  KXRESULT CreateInstance(KXIRuntime* s, const char16_t* name, KXIRuntimeInstance* asking,
                          KXIRuntimeInstance** made) override {
    if (!s || !name || !made) return fail;
    OB_OBJECT_BASE* const service = inner_->getService(own_type(s), name, own_type(asking));
    if (!service) return fail;
    return answer(made, for_native_code(service));
  }

 private:
  const std::shared_ptr<HostContext> inner_;
};

// The context of a runtime, for native code; null when it has none.
Held<KXIHostContext> host_context_of(ObThis* s) {
  const std::shared_ptr<HostContext> inner = session_context(s);
  // A context that native code has given is handed back as it was.
  if (const auto* ours = dynamic_cast<const ContextOfHost*>(inner.get())) return ours->host;
  if (!inner) return {};
  return new ContextOfRuntime(inner);
}

// What native code gets of a session so that it can ask the host for services itself.
class Context final : public Counted<KXIContext, KXIContextRuntime> {
 public:
  explicit Context(KXIHostContext* host) : host_(host) {}
  KXRESULT GetHostContext(KXIHostContext** out) override { return share<KXIHostContext>(out, host_); }
  KXRESULT CreateInstance(KXISession* session, KXIString* name, KXIInstance* asking, KXIInstance** out) override {
    ObThis* const s = runtime_of(session);
    const auto inner = query<KXIInstanceRuntime>(asking);
    if (!host_ || !s || !text_of(name) || !inner) return nothing(out);
    KXIRuntimeInstance* object = nullptr;
    if (inner->GetRuntimeInstance(&object) < 0) return nothing(out);
    KXIRuntimeInstance* made = nullptr;
    const KXRESULT result = host_->CreateInstance(for_native_code(s), text_of(name)->data(), object, &made);
    if (result < 0) {
      nothing(out);
      return result;
    }
    return CreateKXIInstanceByID(made, session, out);
  }

 private:
  const Held<KXIHostContext> host_;
};

// ---- Sessions

// The runtime is one that this object makes and ends, or one that it was given and leaves alone. The object is an
// InRuntime without a value, and so learns when the runtime ends.
class Session final : public Counted<KXISession, KXISessionOptions, KXISessionRuntime>, private InRuntime {
 public:
  Session(std::u16string_view application, std::u16string_view libraries, bool pcode, KXIUnknown* context)
      : application_(to_lower(application)), libraries_(libraries), owner_(true), pcode_(pcode), context_(context) {}
  explicit Session(ObThis* runtime) {
    for (const std::u16string& library : ob_get_liblist(runtime)) {
      if (!libraries_.empty()) libraries_ += u';';
      libraries_ += library;
    }
    if (libraries_.empty()) throw std::invalid_argument("no libraries");
    enter(runtime);
    home_ = home;
  }
  ~Session() override { Shutdown(); }

  KXRESULT Start() override { return reach_home() ? 0 : fail; }
  KXRESULT Shutdown() override {
    const std::shared_ptr<Home> shared = known_home();
    if (!shared || !owner_) return 0;
    const Turn turn(shared);
    if (!turn) return fail;
    if (!s) return 0;
    const bool runs_script = s->engine.frame != s->engine.frames;
    if (runs_script) return fail;
    const ThreadBinding binding(s);
    s->engine.call_level = 0;  // if it isn't 0 already, an EndCall was forgotten
    FN_RuntimeDestroy(s);      // which makes `s` null, see Residents
    const std::lock_guard lock(mutex_);
    home_ = nullptr;
    return 0;
  }
  KXRESULT GetRuntime(KXIRuntime** out) override {
    const Turn turn(reach_home());
    if (!turn || !s) return fail;
    return answer(out, for_native_code(s));
  }
  // The home of its runtime, which is started if there is none yet. Null when that fails, or when another thread is
  // starting it.
  std::shared_ptr<Home> reach_home() {
    {
      const std::lock_guard lock(mutex_);
      if (home_ || !owner_ || starting_) return home_;
      starting_ = true;
    }
    const bool started = start();
    const std::lock_guard lock(mutex_);
    starting_ = false;
    if (started) home_ = home;
    return home_;
  }

  KXRESULT GetLibraryList(KXIString** out) override { return answer_text(out, libraries_); }
  KXRESULT GetContext(KXIContext** out) override {
    const Turn turn(reach_home());
    if (!turn || !s) return nothing(out);
    return create<Context>(out, host_context_of(s));
  }

  KXRESULT CreateInstanceByName(KXIString* name, KXIInstance** out) override {
    return CreateKXIInstanceByName(name, this, out);
  }
  KXRESULT WrapInstance(KXIRuntimeInstance* object, KXIInstance** out) override {
    return CreateKXIInstanceByID(object, this, out);
  }
  KXRESULT FindClassDefinition(KXIString* name, KXIClassDef** out) override { return find_definition(this, name, out); }
  KXRESULT FindTypeDefinition(KXIString* name, KXITypeDef** out) override { return find_definition(this, name, out); }
  KXRESULT FindScriptDefinition(KXIString* name, KXIScriptDef** out) override {
    return find_definition(this, name, out);
  }

  // An option is one of the bits that say what scripts may not do.
  KXRESULT GetOption(uint32_t index, int32_t* out) override {
    const Turn turn(known_home());
    if (!turn || !s || index >= option_count) return fail;
    return answer(out, s->restrictions >> index & 1);
  }
  KXRESULT SetOption(uint32_t index, int32_t on) override {
    const Turn turn(known_home());
    if (!turn || !s || index >= option_count) return fail;
    s->restrictions = (s->restrictions & ~(1u << index)) | uint32_t(on != 0) << index;
    return 0;
  }

 private:
  bool start() {
    std::vector<std::u16string> libraries;
    for (size_t at = 0; at < libraries_.size();) {
      const size_t end = std::min(libraries_.find(u';', at), libraries_.size());
      if (end > at) libraries.push_back(libraries_.substr(at, end - at));
      at = end + 1;
    }
    // The thread then works for the new session. At the end, `binding` has it work for the caller's session again.
    const ThreadBinding binding(nullptr);
    ObThis* const made =
        FN_RuntimeCreate({.application = application_, .libraries = libraries, .native_code = !pcode_});
    if (!made) return false;
    made->host_error_callback = component_error;
    Held<KXIHostContext> host;
    if (const auto inner = query<KXIContextRuntime>(context_)) inner->GetHostContext(host.out());
    if (host) ob_set_session_icontext(made, std::make_shared<ContextOfHost>(host));
    enter_automation();
    enter(made);
    return true;
  }
  std::shared_ptr<Home> known_home() {
    const std::lock_guard lock(mutex_);
    return home_;
  }
  void end() override {
    end_at_home(known_home(), [this] { delete this; });
  }

  static constexpr uint32_t option_count = 7;
  std::u16string application_;
  std::u16string libraries_;  // with semicolons between them
  const bool owner_ = false;  // the runtime is this object's to make and end
  const bool pcode_ = true;   // false: it runs machine code where there is some
  const Held<KXIUnknown> context_;
  std::mutex mutex_;            // guards the next two
  std::shared_ptr<Home> home_;  // null while there is no runtime
  bool starting_ = false;
};

}  // namespace

void Turn::end_released() {
  while (true) {
    std::vector<std::function<void()>> all;
    {
      const std::lock_guard lock(home_->mutex);
      all.swap(home_->released);
    }
    if (all.empty()) return;
    for (const auto& end : all) end();
  }
}

void end_at_home(const std::shared_ptr<Home>& home, std::function<void()> end) {
  const Turn turn(home);
  if (turn || !home) return end();
  const std::lock_guard lock(home->mutex);
  home->released.push_back(std::move(end));
}

std::shared_ptr<Home> home_of(KXISession* given) {
  auto* const session = dynamic_cast<Session*>(given);
  return session ? session->reach_home() : nullptr;
}

ObThis* runtime_of(KXISession* session) {
  if (!session) return nullptr;
  KXIRuntime* runtime = nullptr;
  if (session->GetRuntime(&runtime) < 0) return nullptr;
  return own_type(runtime);
}

void InRuntime::enter(ObThis* runtime) {
  s = runtime;
  Residents& residents = state_of<Residents>(s);
  residents.all.insert(this);
  home = residents.home;
}

void InRuntime::leave() {
  if (!s) return;
  const ThreadBinding binding(s);
  ot_free_out_node(s, node);
  if (!s) return;  // the value was an object, whose destructor has ended the runtime
  state_of<Residents>(s).all.erase(this);
  s = nullptr;
}

// If the value is a reference, the variable's value is copied. An object in it is held from now on.
void InRuntime::set_node(const OBDATA& given) {
  const OBDATA* const source = given.is_reference() ? referred_place(s, *given.ref) : &given;
  if (!source) throw std::invalid_argument("no variable");
  // Made before the old value is freed, which may run scripts.
  const KeptValue copy(s, own_value(s, node_borrowed(*source)));
  ot_free_out_node(s, node);
  node = copy.value;
  node.flags &= uint16_t(~(flag_any | mode_mask));  // these flags describe the place that the value came from
  if (node.is_object() && node.object) node.object->addHolder(&node, Holder::inside);
}

OfSession::OfSession(KXISession* given) : SessionHolder{given} {
  ObThis* const runtime = runtime_of(given);
  if (!runtime) throw std::invalid_argument("no runtime");
  enter(runtime);
}

}  // namespace kx::model

using namespace kx;
using namespace kx::model;

KXRESULT CreateKXISession(KXIString* application, KXIString* libraries, int32_t pcode, KXIUnknown* context,
                          KXISession** out) {
  const std::u16string_view list = text_of(libraries).value_or(u"");
  if (list.empty()) return nothing(out);
  return create<Session>(out, text_of(application).value_or(u""), list, pcode, context);
}
KXRESULT CreateKXISessionRuntime(KXIRuntime* runtime, KXISessionRuntime** out) {
  const SessionTurn turn(runtime ? *own_type(runtime)->use : *std::make_shared<SessionUse>());
  if (!runtime || !turn) return nothing(out);
  return create<Session>(out, own_type(runtime));
}
KXRESULT CreateKXIContextRuntime(KXIHostContext* host, KXIContextRuntime** out) { return create<Context>(out, host); }
