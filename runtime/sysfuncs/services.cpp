// Context services: objects through which an application learns about the program around it, and reaches the internet.
#include "runtime/sysfuncs/services.h"

#include <cstdlib>
#include <map>

#include "platform/http/http.h"
#include "platform/library/modules.h"
#include "platform/text/characters.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/model/rights.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/sysfuncs/process.h"
#include "runtime/typedef/ids/contextinformation.h"
#include "runtime/typedef/ids/contextkeyword.h"
#include "runtime/typedef/ids/inet.h"
#include "runtime/typedef/ids/service.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/version.h"

namespace kx {

// What a host offers to a session. The script's object for a service has the service's number in a field. The field
// doesn't hold an address, since scripts can change it, and could then reach any memory.
struct HostServices {
  std::shared_ptr<HostContext> context;
  std::map<uint32_t, std::shared_ptr<HostService>> by_number;
  uint32_t last_number = 0;
};

namespace {

// The services that every application can have.
struct ServiceClass {
  std::u16string_view name;  // what the service's name begins with
  std::u16string_view type;  // the class of the object that the script gets
};
constexpr ServiceClass services[] = {{u"ContextInformation", u"contextinformation"},
                                     {u"CORBACurrent", u"corbacurrent"},
                                     {u"Environment", u"environmentservice"},
                                     {u"ErrorLogging", u"errorlogging"},
                                     {u"Internet", u"inet"},
                                     {u"Keyword", u"contextkeyword"},
                                     {u"Service", u"service"},
                                     {u"TransactionServer", u"transactionserver"}};

// ---- The host's services

HostServices& host_services(ObThis* s) {
  if (!s->host_context) s->host_context = std::make_shared<HostServices>();
  return *s->host_context;
}

// The field in which an object has the number of its HostService; nothing for objects of classes that have none.
std::optional<uint32_t> host_field(const OB_OBJECT_BASE* object) {
  if (!object) return {};
  for (const OB_RUNTIME_CLASS* type = object->getClassInfo(); type; type = type->parent) {
    if (type->id == ids::type::contextinformation) return ids::contextinformation::handle;
    if (type->id == ids::type::contextkeyword) return ids::contextkeyword::handle;
    if (type->id == ids::type::inet) return ids::inet::__host;
  }
  return {};
}

// The host's service for the object whose function runs. If the host has none, this answers a service that leaves every
// answer to the runtime.
std::shared_ptr<HostService> host_service(ObThis* s) {
  OB_OBJECT_BASE* const object = ot_get_curr_obinst_expr(s);
  const std::optional<uint32_t> field = host_field(object);
  if (!s->host_context || !field) return std::make_shared<HostService>();
  const auto found = s->host_context->by_number.find(ob_get_ulong_field(object, *field));
  if (found == s->host_context->by_number.end()) return std::make_shared<HostService>();
  return found->second;
}

// Runs when such an object ends, and drops the host's service for it.
int32_t release_host_service(ObThis* s) {
  set_host_service(s, ot_get_curr_obinst_expr(s), /*service=*/nullptr);
  ot_no_return_val(s);
  return 1;
}

class HostInformation final : public HostService {
 public:
  explicit HostInformation(ComponentHost::Kind kind) : kind_(kind) {}
  int32_t getText(ObThis*, Text which, std::u16string& text) override {
    struct Names {
      std::u16string_view full;
      std::u16string_view brief;
    };
    static constexpr Names names[] = {
        // by ComponentHost::Kind
        {u"Quarvelstone ActiveX Server", u"KXActXSvr"},   {u"Quarvelstone Tamrix Component", u"KXTamrix"},
        {u"Quarvelstone MTS Component", u"KXMTS"},        {u"Quarvelstone EJB Component", u"KXEJB"},
        {u"Quarvelstone NORMAL APP Component", u"KXAPP"}, {u"Quarvelstone NORMAL SERVER Component", u"KXSVR"}};
    if (which != name && which != short_name) return service_absent;
    text = which == name ? names[kind_].full : names[kind_].brief;
    return 0;
  }
  int32_t getHostObject(ObThis*, OB_OBJECT_BASE*&) override { return service_failed; }

 private:
  const ComponentHost::Kind kind_;
};

}  // namespace

std::shared_ptr<HostService> host_information(ComponentHost::Kind kind) {
  return std::make_shared<HostInformation>(kind);
}

// The application's own service of that name comes before the built-in one.
OB_OBJECT_BASE* make_script_service(ObThis* s, std::u16string_view name, bool with_internet) {
  const OB_CLASS_HNDL own = ob_find_class_in_liblist(s, name);
  const OB_CLASS_HNDL service = class_handle(s->typedef_group_id, ids::type::service);
  constexpr int first_is_ancestor = 1;
  const bool is_service = handle_class(own) != no_class && ob_find_type_ancestor(s, service, own) == first_is_ancestor;
  if (is_service) return ob_create_object(s, own);
  for (const ServiceClass& known : services) {
    if (!same_name(name.substr(0, known.name.size()), known.name)) continue;
    if (known.type == u"inet" && !with_internet) return nullptr;
    return rt_create_obinst(s, known.type);
  }
  return nullptr;
}

void ob_set_session_icontext(ObThis* s, std::shared_ptr<HostContext> context) {
  host_services(s).context = std::move(context);
}

std::shared_ptr<HostContext> session_context(ObThis* s) { return host_services(s).context; }

bool set_host_service(ObThis* s, OB_OBJECT_BASE* object, std::shared_ptr<HostService> service) {
  const std::optional<uint32_t> field = host_field(object);
  if (!field) return false;
  HostServices& host = host_services(s);
  host.by_number.erase(ob_get_ulong_field(object, *field));
  uint32_t number = 0;
  if (service) {
    number = ++host.last_number;
    host.by_number[number] = std::move(service);
  }
  return ob_set_ulong_field(object, *field, number) >= 0;
}

// getcontextservice(name, service): answers 1, 0 when there is no such service, or the error code of the new service
// object.
int32_t ob_get_service(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string name(arguments.text());
  RefPackage* ref = arguments.place();
  if (arguments.null || !ref) return arguments.answer_null(type_integer);
  OB_OBJECT_BASE* service = nullptr;
  if (const std::shared_ptr<HostContext> host = session_context(s))
    service = host->getService(s, name, current_instance(s));
  if (!service) service = make_script_service(s, name, /*with_internet=*/!(s->restrictions & no_internet));
  if (!service) return arguments.answer(node_integer(0));
  const int16_t error = ob_get_int_field(service, ids::service::errorcode);
  if (error) {
    service->destroy();
    return arguments.answer(node_integer(error));
  }
  ot_assign_ref_obinst(s, ref, service);
  return arguments.answer_done(true);
}

// ---- About the program

namespace {

// Ends a function of contextinformation: stores the value into the variable that is its argument, unless the status is
// a failure. The script gets 1, or -1 after a failure.
int32_t answer_about(ObThis* s, int32_t status, OBDATA value) {
  Arguments arguments(s);
  RefPackage* ref = arguments.place();
  if (ref && status >= 0) return arguments.answer_done(ot_assign_ref_any(s, ref, value));
  ot_free_out_node(s, value);
  return arguments.answer_done(false);
}

// `own` is the runtime's answer, for when the host has none.
int32_t answer_text(ObThis* s, HostService::Text which, std::u16string_view own) {
  std::u16string text;
  const int32_t status = host_service(s)->getText(s, which, text);
  if (status == service_absent) return answer_about(s, /*status=*/0, node_string(s, own));
  return answer_about(s, status, node_string(s, text));
}

int32_t answer_version(ObThis* s, HostService::Version which, int16_t own) {
  int16_t number = 0;
  const int32_t status = host_service(s)->getVersion(s, which, number);
  if (status == service_absent) return answer_about(s, /*status=*/0, node_integer(own));
  return answer_about(s, status, node_integer(number));
}

}  // namespace

int32_t ob_get_ci_name(ObThis* s, uint32_t) { return answer_text(s, HostService::name, u"Quarvelstone Runtime"); }
int32_t ob_get_ci_short_name(ObThis* s, uint32_t) { return answer_text(s, HostService::short_name, u"KXRun"); }
int32_t ob_get_ci_co_name(ObThis* s, uint32_t) { return answer_text(s, HostService::company_name, u"Heltrix, Inc."); }
int32_t ob_get_ci_ver_name(ObThis* s, uint32_t) {
  return answer_text(s, HostService::version_name, u"" RUNTIME_VERSION);
}
int32_t ob_get_ci_majver(ObThis* s, uint32_t) { return answer_version(s, HostService::major, version_major); }
int32_t ob_get_ci_minver(ObThis* s, uint32_t) { return answer_version(s, HostService::minor, version_minor); }
int32_t ob_get_ci_fixver(ObThis* s, uint32_t) { return answer_version(s, HostService::fixes, version_fixes); }
int32_t ob_get_ci_host_object(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* object = nullptr;
  const int32_t status = host_service(s)->getHostObject(s, object);
  if (status < 0) object = nullptr;
  return answer_about(s, status, node_object(object, ids::type::fluxobject, s->typedef_group_id));
}
int32_t ob_destroy_ci(ObThis* s, uint32_t) { return release_host_service(s); }

// (name, list): what the host has under that name. If it leaves the answer to the runtime, the list gets the
// environment variable of that name as its only item. Such variables can hold secrets, which sessions with restrictions
// don't get.
int32_t ob_get_context_keywords(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view name = arguments.text();
  RefPackage* ref = arguments.place();
  if (arguments.null || !ref) return arguments.answer_null(type_integer);
  std::vector<std::u16string> values;
  const int32_t status = host_service(s)->getKeywords(s, name, values);
  if (status != service_absent) {
    if (status < 0) return arguments.answer_done(false);
    assign_texts(s, ref, values);
    return arguments.answer_done(true);
  }
  const char* const value = s->restrictions ? nullptr : std::getenv(to_utf8(name).c_str());
  values.clear();
  if (value) values.push_back(to_utf16(value));
  assign_texts(s, ref, values);
  return arguments.answer_done(value);
}
int32_t ob_destroy_ck(ObThis* s, uint32_t) { return release_host_service(s); }

// ---- The internet

namespace {

// The client for HTTP is a library of its own, which is loaded when it is first needed. As in scripts, the name
// "kxhttp.dll" finds the file libkxhttp.so.
HttpOutcome fetch(const HttpRequest& request, std::string& response) {
  const auto client = reinterpret_cast<HttpFetch>(lasting_function(u"kxhttp.dll", "kx_http_fetch"));
  if (client) return client(request, response);
  std::fprintf(stderr, "http: %s can't be loaded\n", to_utf8(missing_library(u"libkxhttp.so")).c_str());
  return HttpOutcome::failed;
}

// Scripts know the codes of the failures.
int16_t fetch_for(ObThis* s, const HttpRequest& request, OB_OBJECT_BASE* result) {
  std::string response;
  switch (fetch(request, response)) {
    case HttpOutcome::done: break;
    case HttpOutcome::wrong_address: return -2;
    case HttpOutcome::wrong_scheme: return -5;
    default: return request.post ? -6 : -1;
  }
  if (response.empty()) return -1;
  const std::span data(reinterpret_cast<const uint8_t*>(response.data()), response.size());
  return deliver_internet_result(s, result, data) ? 1 : -1;
}

// Ends a function that works with an address. `status` tells what the host has done. If the host leaves the work to the
// runtime, `work` does it, unless the session may not reach the internet.
template <class Work>
int32_t answer_fetched(ObThis* s, Arguments& arguments, int32_t status, const Work& work) {
  if (status == service_absent && !(s->restrictions & no_internet)) return arguments.answer(node_integer(work()));
  return arguments.answer_done(status == 0);
}

// The argument with an address. Many come from a database or a field, with blanks around them.
std::u16string_view address_in(Arguments& arguments) { return trimmed(arguments.text()); }

// The argument with the object that gets the response; null without an object, or when an earlier argument was null. A
// null argument makes the function's result null. A variable without an object doesn't count as a null argument, so
// that the result is -1.
OB_OBJECT_BASE* result_object(Arguments& arguments) {
  const bool null_before = arguments.null;
  const OBDATA result = arguments.any();
  if (!result.is_object()) return nullptr;
  arguments.null = null_before;
  if (null_before) return nullptr;
  return result.object;
}

}  // namespace

bool deliver_internet_result(ObThis* s, OB_OBJECT_BASE* result, std::span<const uint8_t> bytes) {
  CallArguments arguments(s, {node_blob(s, bytes)});
  return rtRoutineExecByName(s, {result, {}}, u"internetdata", arguments).status == call_done;
}

// (address, object)
int32_t ob_get_url(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view url = address_in(arguments);
  OB_OBJECT_BASE* const result = result_object(arguments);
  if (!result) return arguments.answer_done(false);
  return answer_fetched(s, arguments, host_service(s)->getUrl(s, url, result),
                        [&] { return fetch_for(s, {.url = to_utf8(url)}, result); });
}

// (address, data, headers [, port], object)
int32_t ob_put_url(ObThis* s, uint32_t count) {
  Arguments arguments(s);
  const std::u16string_view url = address_in(arguments);
  const std::span<const uint8_t> data = arguments.blob();
  const std::u16string_view headers = arguments.text();
  const uint32_t port = count > 4 ? uint32_t(arguments.whole()) : 0;
  OB_OBJECT_BASE* const result = result_object(arguments);
  if (!result) return arguments.answer_done(false);
  return answer_fetched(s, arguments, host_service(s)->postUrl(s, url, data, headers, result), [&] {
    const HttpRequest request{.url = to_utf8(url),
                              .post = true,
                              .data = {data.begin(), data.end()},
                              .headers = to_utf8(headers),
                              .port = port};
    return fetch_for(s, request, result);
  });
}

int32_t ob_hlink_to_url(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view url = address_in(arguments);
  if (arguments.null) return arguments.answer_done(false);
  const auto show = [url]() -> int16_t {
    if (!scripts_may_open(url)) return -1;
    return open_on_desktop(to_utf8(url)) ? 1 : -1;
  };
  return answer_fetched(s, arguments, host_service(s)->hyperlinkToUrl(s, url), show);
}
int32_t ob_destroy_inet(ObThis* s, uint32_t) { return release_host_service(s); }

}  // namespace kx
