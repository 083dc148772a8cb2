// include/kx/run.h: the services of a host, which scripts get from getcontextservice().
#include "runtime/sysfuncs/services.h"

#include "runtime/api/api.h"
#include "runtime/model/rights.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/types.h"

using namespace kx;
using namespace kx::api;

namespace {

constexpr int32_t failed = int32_t(0x80004005);  // the status of a service whose function has failed

// Answers the questions of scripts about the program around them with the functions that the host has given. Without a
// function for a question the service says that it is absent.
class ServicesOfHost final : public HostContext,
                             public HostService,
                             public std::enable_shared_from_this<ServicesOfHost> {
 public:
  explicit ServicesOfHost(const FNServices& host) : host_(host) {}

  // If the host gives an object of its own for this name, and the object is a service, that is the answer. Otherwise
  // the runtime makes the service, which then asks the functions below.
  OB_OBJECT_BASE* getService(ObThis* s, std::u16string_view name, OB_OBJECT_BASE* /*asking*/) override {
    OB_OBJECT_BASE* const own = take_object(s, ask(s, host_.service, to_utf8(name).c_str()));
    if (own) {
      if (object_is_a(s, own, class_handle(s->typedef_group_id, ids::type::service))) return own;
      release_object(s, own);
    }
    // A host that fetches or shows pages itself decides which pages are allowed, so `no_internet` doesn't matter then.
    const bool may_use_internet = host_.fetch || host_.show || !(s->restrictions & no_internet);
    OB_OBJECT_BASE* const service = make_script_service(s, name, may_use_internet);
    if (service) set_host_service(s, service, shared_from_this());
    return service;
  }

  // FNInformation, by which the host is asked, has the same order as Text and then Version.
  int32_t getText(ObThis* s, Text which, std::u16string& text) override {
    std::optional<OBDATA> answer = take(s, ask(s, host_.information, FN_NAME + int(which)));
    if (!answer) return service_absent;
    text = value_text(s, *answer);
    ot_free_out_node(s, *answer);
    return 0;
  }
  int32_t getVersion(ObThis* s, Version which, int16_t& number) override {
    std::optional<OBDATA> answer = take(s, ask(s, host_.information, FN_MAJOR_VERSION + int(which)));
    if (!answer) return service_absent;
    number = int16_t(ot_get_longlong_value(*answer));
    ot_free_out_node(s, *answer);
    return 0;
  }
  int32_t getHostObject(ObThis* s, OB_OBJECT_BASE*& object) override {
    object = take_object(s, ask(s, host_.information, int(FN_HOST_OBJECT)));
    return object ? 0 : service_absent;
  }

  int32_t getKeywords(ObThis* s, std::u16string_view keyword, std::vector<std::u16string>& values) override {
    std::optional<OBDATA> answer = take(s, ask(s, host_.keyword, to_utf8(keyword).c_str()));
    if (!answer) return service_absent;
    if (!answer->is_array()) {
      values.push_back(value_text(s, *answer));
    } else if (const ScriptArray* const several = answer->array) {
      for (uint32_t i = 0; i < several->count; ++i) values.push_back(value_text(s, *several->at(i)));
    }
    ot_free_out_node(s, *answer);
    return 0;
  }

  int32_t getUrl(ObThis* s, std::u16string_view url, OB_OBJECT_BASE* result) override {
    return fetch(s, {.url = to_utf8(url).c_str()}, result);
  }
  int32_t postUrl(ObThis* s, std::u16string_view url, std::span<const uint8_t> data, std::u16string_view headers,
                  OB_OBJECT_BASE* result) override {
    return fetch(s,
                 {.url = to_utf8(url).c_str(),
                  .post = 1,
                  .data = data.data(),
                  .size = data.size(),
                  .headers = to_utf8(headers).c_str()},
                 result);
  }
  int32_t hyperlinkToUrl(ObThis* s, std::u16string_view url) override {
    if (!host_.show) return service_absent;
    return host_.show(handle_of(s), to_utf8(url).c_str(), host_.context) ? 0 : failed;
  }

 private:
  template <class Question>
  OBValue* ask(ObThis* s, OBValue* (*function)(FNRuntime*, Question, void*), Question question) const {
    if (!function) return nullptr;
    return function(handle_of(s), question, host_.context);
  }
  int32_t fetch(ObThis* s, const FNFetch& what, OB_OBJECT_BASE* result) const {
    if (!host_.fetch) return service_absent;
    OBValue* const value = new_value(s, node_object(result, no_class, no_group));  // the host frees it
    return host_.fetch(handle_of(s), &what, value, host_.context) ? 0 : failed;
  }

  // The host's answer, taken out of the values that the runtime keeps for it. Nothing if the host has answered nothing,
  // or an object. An object knows who holds it, so take_object() is needed for objects.
  static std::optional<OBDATA> take(ObThis* s, OBValue* answer) {
    const auto entry = host(s).values.extract(answer);
    if (!entry) return {};
    OBDATA& node = entry.mapped();
    if (!node.is_object()) return node;
    ot_free_out_node(s, node);
    return {};
  }
  // The object of the host's answer, which nobody holds any more. Null if the host has answered no object.
  static OB_OBJECT_BASE* take_object(ObThis* s, OBValue* answer) {
    const auto entry = host(s).values.extract(answer);
    if (!entry) return nullptr;
    OBDATA& node = entry.mapped();
    OB_OBJECT_BASE* const object = node.is_object() ? node.object : nullptr;
    if (!object) {
      ot_free_out_node(s, node);
      return nullptr;
    }
    ob_clear_instance_ref_no_del(s, &node);
    return object;
  }

  const FNServices host_;
};

}  // namespace

void kx::api::set_services(ObThis* s, const FNServices* services) {
  kx::ob_set_session_icontext(s, services ? std::make_shared<ServicesOfHost>(*services) : nullptr);
}

int ob_set_session_icontext(FNRuntime* runtime, const FNServices* services) {
  return with(runtime, [&](ObThis* s) {
    set_services(s, services);
    return 1;
  });
}
