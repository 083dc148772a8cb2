// The functions of the classes orb and tamrixorb: references as text, and proxies for any object of an ORB.
#include "features/components/client/client.h"
#include "features/network/transport/properties.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/orb.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

// What the functions answer.
constexpr int32_t orb_done = 0;
constexpr int32_t no_orb = -1;
constexpr int32_t no_proxy = -3;
constexpr int32_t no_reference = -6;

// What belongs to a script's object of these classes. Calls through its proxies report their failures to it.
class TamrixOrbObject final : public CallOwner {
 public:
  explicit TamrixOrbObject(OB_OBJECT_BASE* script) : script_(script) {}
  OB_OBJECT_BASE* script() const override { return script_; }
  // These objects log in at no server that could tell.
  bool isScriptComponent(std::u16string_view) const override { return false; }

  std::shared_ptr<VekSession> link;  // null until init

 private:
  OB_OBJECT_BASE* const script_;
};

// The objects of these classes in a session. Each has a number, which its field `handle` holds. The number only counts
// in the very object that it was given to, since a script may copy the field.
struct Orbs : FeatureState {
  std::map<uint32_t, std::shared_ptr<TamrixOrbObject>> all;
  uint32_t last = 0;
};

// The TamrixOrbObject of the object whose function runs; null when DKXORB_Create hasn't made one for it.
std::shared_ptr<TamrixOrbObject> orb_object(ObThis* s) {
  OB_OBJECT_BASE* const script = ot_get_curr_obinst_expr(s);
  const auto& all = state_of<Orbs>(s).all;
  const auto found = all.find(ob_get_ulong_field(script, ids::orb::handle));
  if (found == all.end() || found->second->script() != script) return nullptr;
  return found->second;
}

int32_t make_proxy(ObThis* s, const std::shared_ptr<TamrixOrbObject>& object, orb::Ref reference,
                   RefPackage* variable) {
  if (!reference) return no_reference;
  const ClassPlace type = class_place(s, class_handle(variable->group, variable->type));
  if (!type.is_object()) return no_proxy;
  OB_RUNTIME_CLASS* const known = ob_get_runtime_class(s, type.group, type.id());
  if (!known) return no_proxy;
  OB_OBJECT_REMOTE* const proxy = object->link->make_proxy(s, {std::move(reference), known->name}, *known);
  if (!proxy) return no_proxy;
  return ot_assign_ref_obinst(s, variable, proxy) ? orb_done : no_proxy;
}

// Carries out a function with the arguments (text, variable): `find` makes a reference of the text, and the variable
// gets a proxy for this reference.
template <class Find>
int32_t answer_with_proxy(ObThis* s, Find&& find) {
  const auto object = orb_object(s);
  if (!object) return 0;  // the call fails
  Arguments arguments(s);
  const std::string text = to_utf8(arguments.text());
  RefPackage* const variable = arguments.place();
  if (!object->link || !variable) return arguments.answer(node_long(no_orb));
  return arguments.answer(node_long(make_proxy(s, object, find(text), variable)));
}

}  // namespace

// The object's event `create` calls this and stores the answer in `handle`. Scripts only create objects of tamrixorb;
// for a plain `orb` the call fails.
int32_t DKXORB_Create(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* const script = ot_get_curr_obinst_expr(s);
  if (!object_is_a(s, script, class_handle(s->typedef_group_id, ids::type::tamrixorb))) return 0;

  // The next free number. After the largest one they begin anew, without 0.
  Orbs& orbs = state_of<Orbs>(s);
  do {
    ++orbs.last;
  } while (orbs.last == 0 || orbs.all.contains(orbs.last));
  orbs.all[orbs.last] = std::make_shared<TamrixOrbObject>(script);
  return Arguments(s).answer(node_long(int32_t(orbs.last)));
}

int32_t DKXORB_Destroy(ObThis* s, uint32_t) {
  if (orb_object(s)) state_of<Orbs>(s).all.erase(ob_get_ulong_field(ot_get_curr_obinst_expr(s), ids::orb::handle));
  return Arguments(s).answer(node_integer(0));
}

// All objects share the ORB of the process, and the first options count.
int32_t DKXORB_Init(ObThis* s, uint32_t) {
  const auto object = orb_object(s);
  if (!object) return 0;
  Arguments arguments(s);
  SmiProperties options;
  options.setList(u"__RawInitString", arguments.text());  // such as "ORBTraceLevel=1, ...": each becomes a property
  // After a null argument, answer() would answer null. But null options are as good as empty ones.
  arguments.null = false;
  const bool started = start_orb(options.getOrbArguments());
  // There is no login at a server: scripts bring the references themselves.
  if (started && !object->link) object->link = std::make_shared<VekSession>(/*server=*/nullptr, object);
  return arguments.answer(node_long(started ? orb_done : no_orb));
}

int32_t DKXORB_StringToObject(ObThis* s, uint32_t) {
  return answer_with_proxy(s, [](const std::string& text) { return orb::from_text(text); });
}

// A name such as "NameService" is one of those that the options ORBInitRef have given.
int32_t DKXORB_ResolveInitialReferences(ObThis* s, uint32_t) {
  return answer_with_proxy(s, [](const std::string& text) {
    const bool is_name = text.find(':') == std::string::npos;
    return orb::from_text(is_name ? "corbaloc:rir:/" + text : text);
  });
}

int32_t DKXORB_ObjectToString(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const orb::Ref reference = component_reference(arguments.object());
  arguments.null = !reference;
  return arguments.answer_text(reference ? to_utf16(orb::to_text(reference)) : u"");
}

}  // namespace kx
