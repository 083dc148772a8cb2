// Context services: objects through which an application learns about the program around it, and reaches the internet.
#include <cstdlib>

#include "platform/http/http.h"
#include "platform/library/modules.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/loader.h"
#include "runtime/objmgr/objects.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/sysfuncs/process.h"
#include "runtime/typedef/ids/service.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

constexpr uint32_t no_internet = 8;            // in the session's restrictions

struct ServiceClass {
  std::u16string_view name;                    // what the service's name begins with
  uint16_t type;
};
constexpr ServiceClass services[] = {
    {u"ContextInformation", ids::type::contextinformation}, {u"CORBACurrent", ids::type::corbacurrent},
    {u"ErrorLogging", ids::type::errorlogging},             {u"Internet", ids::type::inet},
    {u"Keyword", ids::type::contextkeyword},                {u"Service", ids::type::service},
    {u"TransactionServer", ids::type::transactionserver}};

// The application's own service of that name comes before the built-in one.
OB_OBJECT_BASE* make_service(ObThis* s, std::u16string_view name) {
  const OB_CLASS_HNDL own = ob_find_class_in_liblist(s, name);
  const OB_CLASS_HNDL service = class_handle(s->typedef_group_id, ids::type::service);
  if (own >> 16 != no_class && ob_find_type_ancestor(s, service, own) == 1) return ob_create_object(s, own);
  for (const ServiceClass& known : services) {
    if (!same_name(name.substr(0, known.name.size()), known.name)) continue;
    if (known.type == ids::type::inet && s->restrictions & no_internet) return nullptr;
    return ob_create_object(s, class_handle(s->typedef_group_id, known.type));
  }
  return nullptr;
}

int32_t done_without_result(ObThis* s) {
  ot_no_return_val(s);
  return 1;
}

}  // namespace

// getcontextservice(name, service): 1, 0 without such a service, or the service's own error code
int32_t ob_get_service(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string name(arguments.text());
  RefPackage* ref = arguments.place();
  if (arguments.null || !ref) return arguments.answer(node_null(type_integer));
  OB_OBJECT_BASE* service = make_service(s, name);
  if (!service) return arguments.answer(node_integer(0));
  const int16_t error = ob_get_int_field(service, ids::service::errorcode);
  if (error) ob_let_go(s, service);
  else ot_assign_ref_obinst(s, ref, service);
  return arguments.answer(node_integer(error ? error : 1));
}

// ---- About the program

namespace {

int32_t answer_about(ObThis* s, const OBDATA& value) {
  Arguments arguments(s);
  RefPackage* ref = arguments.place();
  return arguments.answer(node_integer(ref && ot_assign_ref_any(s, ref, value) ? 1 : -1));
}

}  // namespace

int32_t ob_get_ci_name(ObThis* s, uint32_t) { return answer_about(s, node_string(s, u"Quarvelstone Runtime")); }
int32_t ob_get_ci_short_name(ObThis* s, uint32_t) { return answer_about(s, node_string(s, u"KXRun")); }
int32_t ob_get_ci_co_name(ObThis* s, uint32_t) { return answer_about(s, node_string(s, u"Heltrix, Inc.")); }
int32_t ob_get_ci_ver_name(ObThis* s, uint32_t) { return answer_about(s, node_string(s, u"10.2.1")); }
int32_t ob_get_ci_majver(ObThis* s, uint32_t) { return answer_about(s, node_integer(10)); }
int32_t ob_get_ci_minver(ObThis* s, uint32_t) { return answer_about(s, node_integer(2)); }
int32_t ob_get_ci_fixver(ObThis* s, uint32_t) { return answer_about(s, node_integer(1)); }
int32_t ob_get_ci_host_object(ObThis* s, uint32_t) { return Arguments(s).answer(node_integer(-1)); }  // nobody's guest
int32_t ob_destroy_ci(ObThis* s, uint32_t) { return done_without_result(s); }

// The environment variable of that name, as the only item of a list.
int32_t ob_get_context_keywords(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::string name = to_utf8(arguments.text());
  RefPackage* ref = arguments.place();
  if (arguments.null || !ref) return arguments.answer(node_null(type_integer));
  const char* value = std::getenv(name.c_str());
  ScriptArray* list = ot_array_create_unbounded(s, class_handle(no_group, type_string), flags_of_type(type_string),
                                                value ? 1 : 0);
  if (value) *list->at(0) = node_string(s, to_utf16(value));
  ot_assign_ref_array(s, ref, list);
  return arguments.answer(node_integer(value ? 1 : -1));
}
int32_t ob_destroy_ck(ObThis* s, uint32_t) { return done_without_result(s); }

// ---- The internet

namespace {

HttpOutcome fetch(const HttpRequest& request, std::string& response) {
  static const std::shared_ptr<Module> module = load_module(u"kxhttp.dll");
  static const auto client = module ? reinterpret_cast<HttpFetch>(module->find("kx_http_fetch")) : nullptr;
  return client ? client(request, response) : HttpOutcome::failed;
}

// Hands what has arrived to the function internetdata of the application's object.
int16_t deliver(ObThis* s, OB_OBJECT_BASE* target, std::string_view response) {
  if (response.empty()) return -1;
  const OBDATA data = node_blob(s, {reinterpret_cast<const uint8_t*>(response.data()), response.size()});
  const bool ran = rtRoutineExecByName(s, {target, {}}, u"internetdata", {&data, 1}) == call_ran;
  rtReturnValFree(s);
  return ran ? 1 : -1;
}

int32_t answer_fetched(ObThis* s, Arguments& arguments, const HttpRequest& request, const OBDATA& target) {
  if (arguments.null && !target.is_object()) return arguments.answer(node_null(type_integer));
  arguments.null = false;
  if (!target.object) return arguments.answer(node_integer(-1));
  std::string response;
  switch (fetch(request, response)) {
    case HttpOutcome::done: return arguments.answer(node_integer(deliver(s, target.object, response)));
    case HttpOutcome::wrong_address: return arguments.answer(node_integer(-2));
    case HttpOutcome::wrong_scheme: return arguments.answer(node_integer(-5));
    default: return arguments.answer(node_integer(request.post ? -6 : -1));
  }
}

}  // namespace

int32_t ob_get_url(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const HttpRequest request{.url = to_utf8(arguments.text())};
  if (arguments.null) return arguments.answer(node_null(type_integer));
  return answer_fetched(s, arguments, request, arguments.any());
}

// (address, data, headers [, port], object)
int32_t ob_put_url(ObThis* s, uint32_t count) {
  Arguments arguments(s);
  HttpRequest request{.url = to_utf8(arguments.text()), .post = true};
  const std::span<const uint8_t> data = arguments.blob();
  request.data.assign(data.begin(), data.end());
  request.headers = to_utf8(arguments.text());
  if (count > 4) request.port = uint16_t(arguments.whole());
  if (arguments.null) return arguments.answer(node_null(type_integer));
  return answer_fetched(s, arguments, request, arguments.any());
}

// Opens the address as the desktop does, if it is one of those that only show something.
int32_t ob_hlink_to_url(ObThis* s, uint32_t) {
  constexpr std::u16string_view schemes[] = {u"http:", u"https:", u"ftp:", u"mailto:", u"file:"};
  Arguments arguments(s);
  const std::u16string_view url = arguments.text();
  const bool known = std::ranges::any_of(schemes, [&](auto scheme) { return same_name(url.substr(0, scheme.size()), scheme); });
  return arguments.answer(node_integer(known && open_on_desktop(to_utf8(url)) ? 1 : -1));
}
int32_t ob_destroy_inet(ObThis* s, uint32_t) { return done_without_result(s); }

}  // namespace kx
