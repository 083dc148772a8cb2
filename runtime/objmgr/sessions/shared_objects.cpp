// The built-in functions for shared objects: each lives in a session of its own, on a thread of its own, and every
// session of the application can get a proxy for it by its name. While a program is built, they do nothing.
#include "runtime/distrib/distrib.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

namespace result = ids::errorreturn;  // what these functions answer, a value of the enumeration `errorreturn`

// Makes the object in its new session, and tells the session that has asked for it.
class ObSharedObjectCreateRequest final : public ObRequest {
 public:
  ObSharedObjectCreateRequest(std::u16string_view class_name, std::shared_ptr<ObSession> caller)
      : class_name_(class_name), caller_(std::move(caller)) {}

  int32_t execute(ObThis* s) override {
    {
      const RtLevelGuard outside(s);  // settles an exception of the constructor before the caller hears of the outcome
      OB_OBJECT_BASE* const object = rt_create_obinst(s, class_name_);
      if (object && !s->engine.pending_exception) made = ob_get_session_object(s)->getObjectWrapper(*object);
    }
    return reply(s);
  }
  int32_t abort(ObThis* s) override { return reply(s); }  // after a fault in `execute`
  void cancel(ObThis* s) override { reply(s); }           // if `execute` never runs
  bool isSync() const override { return true; }

  std::shared_ptr<ObExport> made;  // for the caller, when it has the reply

 private:
  int32_t reply(ObThis* s) {
    ob_get_session_object(s)->startedFor(made.get());                // without an object, the session ends
    caller_->addRequest(std::make_shared<ObDataRequest>(sequence));  // the reply to the request of this number
    return queue_done;
  }

  const std::u16string class_name_;
  const std::shared_ptr<ObSession> caller_;
};

int16_t register_object(ObThis* s, std::u16string_view class_name, std::u16string_view name) {
  if (class_name.empty() || name.empty()) return result::sharedobjectcreateinstanceerror;
  ObProcessMgr& manager = ob_get_process_mgr(s);
  if (manager.findShared(name)) return result::sharedobjectexistserror;
  const std::shared_ptr<ObSession> caller = ob_get_session_object(s);
  if (caller->isClosed()) return result::sharedobjectcreateinstanceerror;
  const std::shared_ptr<ObSession> session = manager.createSession(s);
  if (!session) return result::sharedobjectcreateinstanceerror;
  const auto request = std::make_shared<ObSharedObjectCreateRequest>(class_name, caller);
  RequestPtr reply;
  const int32_t status = send_and_wait(
      s, *request, [&] { return session->addRequest(request); }, reply, /*from=*/session->thread());
  const std::shared_ptr<ObExport> object = status < 0 ? nullptr : std::move(request->made);
  if (!object || !session->isLive()) {
    session->shutdown();
    return result::sharedobjectcreateinstanceerror;
  }
  // False if somebody else has taken the name meanwhile. Then nobody keeps the object, and its session ends with it.
  return manager.addShared(name, class_name, object) ? result::success : result::sharedobjectexistserror;
}

int32_t answer_outcome(ObThis* s, int16_t value) {
  ot_set_return_val(s, node_enumerated(uint16_t(value), ids::type::errorreturn, s->typedef_group_id));
  return 1;
}

// A null counts as an empty name, which nothing has.
std::u16string_view name_argument(ObThis* s) {
  bool null = false;
  const std::u16string_view name = string_argument(s, null);
  return null ? std::u16string_view() : name;
}

}  // namespace

int32_t ob_SharedObjectRegister(ObThis* s, uint32_t) {
  if (s->mode == SessionMode::building) return 1;
  const std::u16string class_name(name_argument(s));
  const std::u16string name(name_argument(s));
  return answer_outcome(s, register_object(s, class_name, name));
}

int32_t ob_SharedObjectGet(ObThis* s, uint32_t) {
  if (s->mode == SessionMode::building) return 1;
  const std::shared_ptr<ObExport> object = ob_get_process_mgr(s).findShared(name_argument(s));
  if (!object) return answer_outcome(s, result::sharedobjectnotexistserror);
  OBDATA proxy;  // holds it for now. If the script's variable is of another class, the proxy ends with this
  refer_from_outside(s, &proxy, create_proxy(s, object));
  const bool made = proxy.object;
  ot_assign_ref_obinst(s, ot_get_next_lvalue_arg(s)->ref, proxy.object);
  ob_clear_instance_ref(s, &proxy);
  return answer_outcome(s, made ? result::success : result::sharedobjectcreateinstanceerror);
}

int32_t ob_SharedObjectUnregister(ObThis* s, uint32_t) {
  if (s->mode == SessionMode::building) return 1;
  const bool removed = ob_get_process_mgr(s).removeShared(name_argument(s));
  return answer_outcome(s, removed ? result::success : result::sharedobjectnotexistserror);
}

// One variable gets the names, a second one those of the classes.
int32_t ob_SharedObjectDirectory(ObThis* s, uint32_t count) {
  if (s->mode == SessionMode::building) return 1;
  const auto entries = ob_get_process_mgr(s).listShared();
  for (uint32_t argument = 0; argument < count; ++argument) {
    ScriptArray* const array =
        ot_array_create_unbounded(s, class_handle(no_group, type_string), /*item_flags=*/0, uint32_t(entries.size()));
    for (uint32_t i = 0; i < entries.size(); ++i) {
      const auto& [name, class_name] = entries[i];
      assign_as_string(s, *array->at(i), node_string(s, argument == 0 ? name : class_name));
    }
    ot_assign_ref_array(s, ot_get_next_lvalue_arg(s)->ref, array);
  }
  return answer_outcome(s, result::success);
}

}  // namespace kx
