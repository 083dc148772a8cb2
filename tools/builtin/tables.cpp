// Writes the text that runtime/typedef/tables.cpp includes: for each function of the built-in classes what runs when it
// is called. This is a native, or a C++ function that is made from one of the few scripts.
#include "tools/builtin/tables.h"
#include <algorithm>
#include <sstream>
#include <stdexcept>

namespace kx::typedefs {
namespace {

// ---- Scripts

// Turns a script into a function in C++, which for each statement calls a member of the class Statements
// (runtime/typedef/tables.cpp).
class ScriptWriter {
 public:
  ScriptWriter(const TypeLines& type, const FunctionLine& function) : type_(type), function_(function) {}

  std::string body() {
    // Errors tell the line. The first statement of a function is in line 2, after its header; events have no header.
    const std::string lines_before = function_.event ? "0" : "1";
    std::string text = "  Statements f(s, " + lines_before + ");\n";
    std::string end = "f.finish()";
    for (const std::string& line : statements_of(function_)) {
      const std::string answer = "return ";
      if (line.starts_with(answer + "this.")) end = "f.answer_field(" + field(line.substr(answer.size())) + ")";
      else text += "  if (!f." + statement(line) + ") return f.error_tail();\n";
    }
    return text + "  return " + end + ";\n";
  }

 private:
  // The call for one statement; only a few forms of statements are known.
  std::string statement(const std::string& line) {
    if (line == "disconnect using this;") return "disconnect()";
    if (const size_t sign = line.find(" = "); sign != line.npos) {
      const std::string place = field(line.substr(0, sign));
      const std::string value = line.substr(sign + 3);
      if (value.ends_with("()")) return "store_result(" + place + ", " + slot(value, /*arguments=*/0) + ")";
      return "store_argument(" + place + ", " + parameter(value) + ")";
    }
    const size_t open = line.find('(');
    if (open == line.npos || !line.ends_with(")")) fail(line);
    const std::string argument = line.substr(open + 1, line.size() - open - 2);
    if (argument.empty()) return "call(" + slot(line, /*arguments=*/0) + ")";
    const std::string function = slot(line, /*arguments=*/1);
    if (argument == "classname()") return "call_with_class_name(" + function + ")";
    return "call_with_field(" + function + ", " + field(argument) + ")";
  }

  // The slot of the function that this call means.
  std::string slot(const std::string& call, size_t arguments) {
    for (const TypeLines* declaring = &type_; declaring; declaring = declaring->ancestor) {
      for (const FunctionLine& f : declaring->functions) {
        const bool named = !f.event && call.starts_with(f.name + "(");
        if (named && f.parameters.size() == arguments) return std::to_string(f.slot);
      }
    }
    fail(call);
  }

  // The number of a field that is written as this.FIELD.
  std::string field(const std::string& place) {
    for (const TypeLines* declaring = &type_; declaring; declaring = declaring->ancestor) {
      for (const FieldLine& f : declaring->fields)
        if (place == "this." + f.name) return std::to_string(f.index);
    }
    fail(place);
  }

  // The number of a parameter, from 0.
  std::string parameter(const std::string& name) {
    const auto found = std::ranges::find(function_.parameters, name, &ParameterLine::name);
    if (found == function_.parameters.end()) fail(name);
    return std::to_string(found - function_.parameters.begin());
  }

  [[noreturn]] void fail(const std::string& what) const {
    throw std::runtime_error(function_.place + ": '" + what + "' can't become machine code");
  }

  const TypeLines& type_;
  const FunctionLine& function_;
};

// ---- Rows

// Collects the rows of the tables for all classes, and the names that they share. A native of the machine itself is an
// "own" one; functions of other libraries are reached through forwarders. `alias` is a native's name in C++.
class TableWriter {
 public:
  // Adds a row for each function that has a script or a native. In the end, the exports of all forwarders stand in
  // front of the machine's own exports; `forwarder_count` says how many they will be.
  void add_class(const TypeLines& type, size_t forwarder_count) {
    const size_t first = rows_;
    for (const FunctionLine& f : type.functions) {
      if (f.script.empty() && f.alias.empty()) continue;
      ++rows_;
      method_rows_ << "{" << f.slot << ", MethodRow::";
      if (!f.script.empty()) method_rows_ << "script, " << add_script(type, f);
      else if (f.library != machine_library) method_rows_ << "forwarder, " << add_export(forwarded_, f);
      else method_rows_ << "native, " << forwarder_count + add_export(own_, f);
      method_rows_ << "},\n";
    }
    class_records_ << "{" << type.id << ", " << rows_ - first << ", " << first << "},  // " << type.name << "\n";
  }

  std::string text() const {
    std::ostringstream out;
    out << "constexpr char export_names[] =\n" << names_ << ";\nconstexpr Export exports[] = {\n";
    for (const auto* list : {&forwarded_, &own_})
      for (const std::string& one : *list) out << one;
    out << "};\nconstexpr size_t forwarder_count = " << forwarded_.size() << ", script_count = " << script_count_
        << ";\n"
        << scripts_ << "constexpr MethodRow method_rows[] = {\n"
        << method_rows_.str() << "};\nconstexpr NativeClassRecord class_records[] = {\n"
        << class_records_.str() << "};\n";
    return out.str();
  }

 private:
  // Answers the script's number.
  size_t add_script(const TypeLines& type, const FunctionLine& f) {
    scripts_ += "template <>\nint32_t typdef_method_body<" + std::to_string(script_count_) +
                ">(ObThis* s, uint32_t) {  // " + type.name + "." + f.name + "\n" + ScriptWriter(type, f).body() +
                "}\n";
    ++script_count_;
    return script_count_ - 1;
  }

  // Answers the function's place in the list.
  size_t add_export(std::vector<std::string>& list, const FunctionLine& f) {
    const std::string library = name(f.library);
    const std::string alias = name(f.alias);
    list.push_back("{" + library + ", " + alias + "},\n");
    return list.size() - 1;
  }

  // Where a name stands in the common text, which has each name once.
  std::string name(const std::string& text) {
    const auto [known, fresh] = offsets_.emplace(text, names_size_);
    if (fresh) {
      names_ += "\"" + text + "\\0\"\n";
      names_size_ += text.size() + 1;
    }
    return std::to_string(known->second);
  }

  std::ostringstream method_rows_;
  std::ostringstream class_records_;
  std::string names_;
  std::string scripts_;
  std::map<std::string, size_t> offsets_;
  std::vector<std::string> forwarded_;
  std::vector<std::string> own_;
  size_t rows_ = 1;  // from 1, since tables.cpp puts an empty row in front
  size_t names_size_ = 0;
  size_t script_count_ = 0;
};

}  // namespace

std::string machine_code_tables(const Declarations& d) {
  const auto forwarded = [](const FunctionLine& f) { return !f.alias.empty() && f.library != machine_library; };
  size_t forwarder_count = 0;
  for (const TypeLines& type : d.types) forwarder_count += size_t(std::ranges::count_if(type.functions, forwarded));
  TableWriter writer;
  for (const TypeLines& type : d.types)
    if (!type.is_enum) writer.add_class(type, forwarder_count);
  return writer.text();
}

}  // namespace kx::typedefs
