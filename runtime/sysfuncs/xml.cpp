// Built-in functions that check XML documents.
#include <system_error>

#include "platform/file/shared_file.h"
#include "platform/library/modules.h"
#include "platform/text/messages.h"
#include "platform/xml/xml.h"
#include "runtime/events/dialogs.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

constexpr int32_t wrong_arguments = -2;

// The arguments that follow the document. Each may be left out, so the type of an argument tells what it is for.
struct Choices {
  XmlChecks checks;
  RefPackage* errors = nullptr;
};
std::optional<Choices> read_choices(ObThis* s, uint32_t count) {
  Choices result;
  bool full_schema = false;  // asks to check the schema itself, which is done in any case
  bool* const switches[] = {&result.checks.namespaces, &result.checks.schema, &full_schema};
  size_t booleans = 0;
  for (uint32_t i = 1; i < count; ++i) {  // the first argument is the document
    const OBDATA* given = ot_get_next_evaled_arg_no_convert(s);
    if (!given) return {};
    if (given->is_reference()) {
      const OBDATA* variable = referred_place(s, *given->ref);
      if (variable && !variable->is_null()) result.errors = given->ref;
    } else if (given->type == type_boolean && booleans < std::size(switches)) {
      *switches[booleans] = given->u != 0 && !given->is_null();
      ++booleans;
    } else if (given->is_enumerated() && !given->is_null() && given->u <= XmlChecks::when_described) {
      result.checks.validation = XmlChecks::Validation(given->u);
    } else {
      return {};
    }
  }
  return result;
}

// A message, and what the parser has found if it has found anything.
std::u16string FN_XMLErrorText(int message, const XmlProblem* problem) {
  std::u16string text(message_text(message));
  text += u"\r\n";
  if (problem && !problem->text.empty()) {
    text.append(problem->kind).append(u"\r\n").append(problem->text).append(u", ");
    text += format_message(says_xml_place, problem->line, problem->column);
  } else if (problem) {
    text += message_text(says_unknown_xml_error);
  }
  return text;
}

// The bytes of a file; nothing when the file can't be read.
std::optional<std::string> contents(const std::string& path) {
  try {
    const FileDescriptor file = open_shared(path, {});
    if (!file) return {};
    std::string bytes(file_size(file.get()), '\0');
    bytes.resize(read_at(file.get(), std::as_writable_bytes(std::span(bytes)), 0));
    return bytes;
  } catch (const std::system_error&) {
    return {};
  }
}

// (document [, switches] [, validation] [, ref errors]): answers 0, -1 for a document with mistakes, or -2 for wrong
// arguments. Without a variable for the errors, a message box shows them.
int32_t FN_XMLParse(ObThis* s, uint32_t count, bool is_file) {
  Arguments arguments(s);
  const std::u16string source(arguments.text());
  if (arguments.null) return arguments.answer(node_long(wrong_arguments));
  const std::optional<Choices> choices = read_choices(s, count);
  if (!choices) return arguments.answer(node_long(wrong_arguments));

  std::u16string errors;
  XmlProblem problem;
  std::optional<std::string> path = std::string();  // a document that is given as a text has no path
  std::optional<std::string> document;
  if (is_file) {
    path = find_file(source);
    if (path) document = contents(*path);
  } else {
    document = to_utf8(source);
  }

  const auto check = reinterpret_cast<CheckXml>(lasting_function(u"kxxml.dll", "kx_check_xml"));
  if (!check) errors = FN_XMLErrorText(says_no_xml_parser, nullptr);
  else if (!document) errors = FN_XMLErrorText(says_xml_not_parsed, nullptr) + u"This file can't be read: " + source;
  else if (!check(*document, *path, choices->checks, problem)) errors = FN_XMLErrorText(says_xml_not_parsed, &problem);

  if (choices->errors) ot_assign_ref_string(s, choices->errors, errors);
  else if (!errors.empty())
    open_message_box(s, message_text(says_xml_parser), errors, box_ok | box_stop | box_task_modal);
  return arguments.answer(node_long(errors.empty() ? 0 : -1));
}

}  // namespace

int32_t fnXMLParseFile(ObThis* s, uint32_t count) { return FN_XMLParse(s, count, true); }
int32_t fnXMLParseString(ObThis* s, uint32_t count) { return FN_XMLParse(s, count, false); }

}  // namespace kx
