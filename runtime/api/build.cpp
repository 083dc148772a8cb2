// include/kx/build.h: building programs and libraries, and reports on what an application uses.
#include "kx/build.h"

#include "runtime/api/api.h"
#include "runtime/build/deliver.h"
#include "runtime/build/launcher.h"
#include "runtime/build/report.h"
#include "runtime/objmgr/groups/loader.h"

using namespace kx;
using namespace kx::api;

namespace {

void choose_application(ObThis* s, const char* name) {
  if (name && *name) ob_set_default_appl(s, /*library=*/{}, wide(name));
}

void need_output(const OB_BUILD_REQUEST& request) { need(!request.output.empty(), "a build needs an output"); }

// The result calls functions of `asked`, which must outlive it.
OB_BUILD_REQUEST request_of(const OBBuildRequest& asked) {
  OB_BUILD_REQUEST request;
  request.output = wide(asked.output);
  if (asked.launcher) request.launcher = asked.launcher;
  request.separate = wide(asked.separate, asked.separate_count);
  request.objects = wide(asked.objects, asked.object_count);
  request.machine_code = asked.machine_code;
  if (asked.progress)
    request.progress = [&asked](std::u16string_view entry, std::u16string_view library) {
      return asked.progress(to_utf8(entry).c_str(), to_utf8(library).c_str(), asked.context) != 0;
    };
  if (asked.compiling)
    request.compiling = [&asked](size_t done, size_t of) { return asked.compiling(done, of, asked.context) != 0; };
  return request;
}

// The messages of a build that has failed become the text of the failure, a line each.
template <class Work>
int build(FNRuntime* runtime, const OBBuildRequest* request, Work&& work) {
  return as_tool(runtime, [&](ObThis* s) {
    host(s).build_messages.clear();
    choose_application(s, given(request).application);
    const BuildResult result = work(s, request_of(*request));
    host(s).build_messages = result.messages;
    std::u16string lines;
    for (const std::u16string& message : result.messages) {
      if (!lines.empty()) lines += u"\n";
      lines += message;
    }
    return need(result.done, lines.empty() ? "the build was cancelled" : to_utf8(lines));
  });
}

// The entry with all that it uses, as a tree.
OBReport record(Answer& answer, const ReportEntry& entry) {
  auto& children = answer.make<std::vector<OBReport>>();
  for (const ReportEntry& child : entry.children) children.push_back(record(answer, child));
  const bool is_found = !entry.library.empty();
  return {.library = answer.text(entry.library),
          .name = answer.text(entry.name),
          .kind = is_found ? entry.kind : 0,
          .children = children.data(),
          .child_count = children.size()};
}

const OBReport* answer_report(const std::optional<ReportEntry>& report, const char* name) {
  need(report.has_value(), "there is no object " + quoted(name));
  Answer answer;
  return answer.finish(record(answer, *report));
}

}  // namespace

int ob_create_executable(FNRuntime* runtime, const OBBuildRequest* given_request) {
  return build(runtime, given_request, [](ObThis* s, OB_BUILD_REQUEST request) {
    need_output(request);
    std::optional<LocalLauncher> ours;  // its path is valid as long as this object exists
    if (request.launcher.empty()) request.launcher = ours.emplace().path();
    return kx::ob_create_executable(s, request);
  });
}

int ob_create_library(FNRuntime* runtime, const OBBuildRequest* given_request, const char* library) {
  return build(runtime, given_request, [&](ObThis* s, const OB_BUILD_REQUEST& request) {
    need_output(request);
    return kx::ob_create_library(s, request, wide(library));
  });
}

int ob_create_consolidated_library(FNRuntime* runtime, const OBBuildRequest* given_request, const OBInput* given_inputs,
                                   size_t count, const char* const* files, size_t file_count) {
  return build(runtime, given_request, [&](ObThis* s, const OB_BUILD_REQUEST& request) {
    std::vector<ConsolidatedInput> inputs;
    bool has_output = file_count > 0;  // not when all libraries stay separate
    for (const OBInput& input : given(given_inputs, count)) {
      need(input.take >= OB_SEPARATE && input.take <= OB_EVERYTHING, "there is no such way to include a library");
      inputs.push_back({wide(input.library), ConsolidatedInput::What(input.take)});
      has_output |= input.take != OB_SEPARATE;
    }
    if (has_output) need_output(request);
    return kx::ob_create_consolidated_library(s, request, inputs, wide(files, file_count));
  });
}

const char* const* ob_get_build_messages(FNRuntime* runtime, size_t* count) {
  return with(runtime, [&](ObThis* s) { return answer_texts(host(s).build_messages, count); });
}

const OBReport* ob_create_appl_report(FNRuntime* runtime, const char* application) {
  return as_tool(runtime, [&](ObThis* s) {
    choose_application(s, application);
    return answer_report(kx::ob_create_appl_report(s), application);
  });
}

const OBReport* ob_create_object_report(FNRuntime* runtime, const char* library, const char* name, int kind) {
  return as_tool(runtime, [&](ObThis* s) {
    return answer_report(kx::ob_create_object_report(s, wide(library), wide(name), kind_of(kind)), name);
  });
}
