// Calls between the sessions of one process. The caller fills a channel; the serving session reads the very same
// channel and writes the answer into it. Values travel as parcels (parcel.h). Only one of the two sessions works on the
// channel at a time, since the caller waits for the reply before it looks at the channel again.
#include <algorithm>

#include "platform/text/errors.h"
#include "runtime/distrib/parcel.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// `place` is a variable somewhere within the old value: an item, a field or the whole. Answers what stands in the same
// place of the new value; null when `place` isn't in there, or the new value has no such place.
OBDATA* counterpart(OBDATA& before, OBDATA& now, const OBDATA* place) {
  if (&before == place) return &now;
  const bool is_empty = !before.u || !now.u;
  if (is_empty || before.is_array() != now.is_array()) return nullptr;
  if (before.is_array()) {
    for (uint32_t i = 0; i < std::min(before.array->count, now.array->count); ++i)
      if (OBDATA* const found = counterpart(*before.array->at(i), *now.array->at(i), place)) return found;
    return nullptr;
  }
  if (!brings_structure(before) || !brings_structure(now)) return nullptr;
  for (uint32_t i = 0; i < std::min(before.object->getNumFields(), now.object->getNumFields()); ++i)
    if (OBDATA* const found = counterpart(*before.object->getFieldRef(i), *now.object->getFieldRef(i), place))
      return found;
  return nullptr;
}

class ObInprocChannel final : public OB_MARSHALING {
 public:
  ObInprocChannel(RemoteCall call, std::shared_ptr<ObSession> caller, std::shared_ptr<ObExport> target)
      : OB_MARSHALING(std::move(call)), caller_(std::move(caller)), target_(std::move(target)) {}

  // ---- The calling side

  int32_t finishRequest(ObThis* s, std::span<const OBDATA> arguments) override {
    for (const OBDATA& argument : arguments)
      if (!given_.emplace_back().pack(s, argument)) return call_failed;
    return call_done;
  }

  int32_t receiveReply(ObThis* s, int32_t status, const RequestPtr&, std::span<const OBDATA> arguments,
                       OBDATA& result) override {
    if (status < 0) {
      taken_ = true;  // the caller gives up, so a request that still waits must not be begun any more
      if (status == queue_aborted) {
        rt_error(s, err_distributed, reason_for_abort(s));
        return status;
      }
      // The object's session has ended, and the object with it.
      if (call.kind == RemoteCall::destroy) return call_done;
      rt_error(s, failure_of_ended(call.kind), unknown_member);
      return status;
    }
    // The caller lets go of its objects that the other session had for the call, and has dropped since.
    if (call.kind == RemoteCall::call) caller_->releaseUnused();
    if (error_) {
      rt_error_using_struct(s, *error_);
      return call_failed;
    }
    Arrivals arrivals(s);
    const bool is_unpacked = take_variables(s, arrivals, arguments) && arrivals.unpack(result_, result);
    arrivals.handOver(result);  // else the result's object would end with the arrivals
    changed_.clear();
    result_ = {};
    return is_unpacked ? call_done : call_failed;
  }

  // ---- The serving side

  bool beginServing() override { return !taken_.exchange(true); }
  OB_OBJECT_BASE* getTarget(ObThis*) override { return target_->home->findObject(target_->stamp); }

  CallArguments* getArguments(ObThis* s) override {
    arrivals_.emplace(s);
    arguments_ = CallArguments(s);
    for (const Parcel& parcel : given_)
      if (!arrivals_->unpack(parcel, arguments_.add({}))) return nullptr;
    const size_t count = given_.size();
    given_.clear();
    changed_.resize(count);
    for (size_t i = 0; i < count; ++i) {
      variables_.push_back(arguments_[i].is_reference() ? arguments_[i].ref->target.place : nullptr);
      // A call by name passes every variable by reference. So that only those go back which the routine has changed,
      // the present values are noted, to be compared in setResult().
      if (variables_[i] && !call.name.empty()) changed_[i].pack(s, *variables_[i]);
    }
    return &arguments_;
  }

  bool setResult(ObThis* s, const OBDATA& result) override {
    for (size_t i = 0; i < variables_.size(); ++i) {
      Parcel now;
      if (variables_[i] && !now.pack(s, *variables_[i])) return false;
      if (now.same(changed_[i])) now = {};
      changed_[i] = std::move(now);
    }
    return result_.pack(s, result);
  }

  void sendReply(ObThis*) override {
    arguments_.clear();
    arrivals_.reset();
    if (target_) {
      const std::shared_ptr<ObExport> target = std::move(target_);
      target->home->updateLive();  // the call may have ended what its session was started for
    }
    if (call.reply_wanted) caller_->addRequest(std::make_shared<ObDataRequest>(sequence));
  }

  void sendErrorReply(ObThis* s, const ErrorStruct& error) override {
    error_ = error;
    error_->session = nullptr;  // this session means nothing to the caller
    given_.clear();
    changed_.clear();
    result_ = {};
    sendReply(s);
  }

 private:
  // Stores what has come back in the caller's variables. The caller may have passed a structure and, beside it, a part
  // of it. In the other session these were two variables, so the part's new value goes into the new structure first.
  bool take_variables(ObThis* s, Arrivals& arrivals, std::span<const OBDATA> arguments) {
    std::vector<std::optional<OBDATA>> values(changed_.size());
    for (size_t i = 0; i < changed_.size(); ++i) {
      if (changed_[i].bytes.empty()) continue;
      if (!arrivals.unpack(changed_[i], values[i].emplace())) return false;
    }
    // Each value that belongs into another one goes there, and is taken off the list.
    for (size_t part = 0; part < values.size(); ++part)
      for (size_t whole = 0; whole < values.size() && values[part]; ++whole) {
        if (whole == part || !values[whole]) continue;
        const OBDATA* const place = referred_place(s, *arguments[part].ref);
        OBDATA* const around = referred_place(s, *arguments[whole].ref);
        if (!place || !around || place == around) continue;
        OBDATA* const inside = counterpart(*around, *values[whole], place);
        if (!inside) continue;
        Arrivals::store(s, *inside, *values[part]);
        values[part].reset();
      }
    for (size_t i = 0; i < values.size(); ++i)
      if (values[i]) ot_assign_ref_any(s, arguments[i].ref, *values[i]);
    return true;
  }

  static std::u16string_view reason_for_abort(ObThis* s) {
    if (s->request_queue->isClosed()) return u"this session is ending (80040C70)";
    return u"sessions wait for each other (80040C70)";
  }

  const std::shared_ptr<ObSession> caller_;
  std::shared_ptr<ObExport> target_;  // until the reply is sent
  std::atomic<bool> taken_{false};    // the serving session has begun the call, or the caller has given it up
  std::vector<Parcel> given_;         // the arguments, until they have arrived
  // For each argument the new value of its variable. The parcel is empty if the argument has no variable, or if the
  // variable hasn't changed.
  std::vector<Parcel> changed_;
  Parcel result_;
  std::optional<ErrorStruct> error_;

  // While the call is served:
  std::optional<Arrivals> arrivals_;
  CallArguments arguments_;
  std::vector<OBDATA*> variables_;  // for each argument the variable that it leads to, or null
};

// The link of a proxy for an object of this process. It leads to this one object and holds it, so nothing has to be
// sent when the proxy ends.
class ObInprocLink final : public ObInterfaceBase {
 public:
  explicit ObInprocLink(std::shared_ptr<ObExport> object) : object_(std::move(object)) {}
  std::shared_ptr<OB_MARSHALING> createChannel(ObThis* caller, RemoteCall call) override {
    const std::shared_ptr<ObSession>& from = ob_get_session_object(caller);
    if (call.reply_wanted && from->isClosed()) return nullptr;
    return std::make_shared<ObInprocChannel>(std::move(call), from, object_);
  }
  int32_t addRequest(const std::shared_ptr<ObInprocRequest>& request) override {
    return object_->home->addRequest(request);
  }
  pthread_t thread() override { return object_->home->thread(); }
  bool sendsItems() const override { return true; }
  std::shared_ptr<ObExport> exported() override { return object_; }
  Identity identityOf(uint32_t) const override { return {object_.get(), 0}; }

 private:
  const std::shared_ptr<ObExport> object_;
};

}  // namespace

OB_OBJECT_REMOTE* create_proxy(ObThis* s, const std::shared_ptr<ObExport>& object) {
  const ClassPlace place = object->type.find(s);
  if (!place.is_object()) return nullptr;
  OB_RUNTIME_CLASS* const type = ob_get_runtime_class(s, place.group, place.id());
  if (!type) return nullptr;
  auto link = std::make_shared<ObInprocLink>(object);
  OB_OBJECT_REMOTE* const known = OB_OBJECT_REMOTE::find(s, *link, object->stamp, *type);
  if (known) return known;
  return OB_OBJECT_REMOTE::create(s, std::move(link), object->stamp, *type);
}

}  // namespace kx
