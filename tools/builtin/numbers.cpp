// Writes what C++ code needs of the built-in types: headers with the numbers of types, fields and slots, the list of
// native functions, the tables of machine code, and which slot an event has as a value of trigevent. It also writes the
// reference.
//
//   kx_numbers DECLARATIONS FOLDER
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>
#include <sstream>

#include "tools/builtin/declarations.h"
#include "tools/builtin/reference.h"
#include "tools/builtin/tables.h"

using namespace kx::typedefs;

namespace {

std::filesystem::path folder;  // where all files go

// Files that stay the same keep their time, so nothing is compiled again for them.
void write(const std::string& name, const std::string& text) {
  const std::filesystem::path path = folder / name;
  std::ifstream old(path, std::ios::binary);
  if (old && std::string(std::istreambuf_iterator<char>(old), {}) == text) return;
  std::filesystem::create_directories(path.parent_path());
  std::ofstream file(path, std::ios::binary);
  if (!(file << text).flush()) throw std::runtime_error(path.string() + ": can't be written");
}

// A name of the script language in C++. Names that C++ or these headers use for something else get a "_" after them.
std::string identifier(const std::string& name) {
  static const std::set<std::string> taken = {
      "and",      "asm",       "auto",     "bool",     "break",     "case",     "catch",  "char",     "class",
      "const",    "continue",  "default",  "delete",   "do",        "double",   "else",   "enum",     "event",
      "explicit", "export",    "extern",   "false",    "float",     "for",      "friend", "function", "goto",
      "if",       "inline",    "int",      "long",     "namespace", "new",      "not",    "operator", "or",
      "private",  "protected", "public",   "register", "return",    "short",    "signed", "sizeof",   "static",
      "struct",   "switch",    "template", "this",     "throw",     "true",     "try",    "typename", "typeof",
      "union",    "unsigned",  "using",    "virtual",  "void",      "volatile", "while"};
  if (taken.contains(name)) return name + "_";
  return name;
}

std::string number(const std::string& name, int value) {
  return "constexpr uint16_t " + identifier(name) + " = " + std::to_string(value) + ";\n";
}

const std::string heading = "// Made from runtime/typedef/builtin.\n#pragma once\n#include <cstdint>\n";

// ids/types.h: the ids of all types
std::string type_header(const Declarations& d) {
  std::string text = heading + "\nnamespace kx::ids::type {\n";
  for (const TypeLines& t : d.types) text += number(t.name, t.id);
  return text + "}\n";
}

// ids/enums.h: the values of all enumerations
std::string enum_header(const Declarations& d) {
  std::string text = heading + "\nnamespace kx::ids {\n";
  for (const TypeLines& t : d.types) {
    if (t.values.empty()) continue;
    text += "namespace " + identifier(t.name) + " {\n";
    for (const auto& [name, value] : t.values)
      text += "constexpr int16_t " + identifier(name) + " = " + std::to_string(value) + ";\n";
    text += "}\n";
  }
  return text + "}\n";
}

// ids/CLASS.h: the numbers of the fields, events and functions of a class. Inherited members are found there, too, such
// as ids::window::visible.
std::string class_header(const TypeLines& c) {
  std::string text = heading;
  std::string above;
  if (c.ancestor) {
    text += "#include \"runtime/typedef/ids/" + c.ancestor->name + ".h\"\n";
    above = "using namespace ::kx::ids::" + identifier(c.ancestor->name);
  }
  text += "\nnamespace kx::ids::" + identifier(c.name) + " {\n";
  if (!above.empty()) text += above + ";\n";
  for (const FieldLine& f : c.fields) text += number(f.name, f.index);
  for (const bool events : {true, false}) {
    text += events ? "namespace event {\n" : "namespace function {\n";
    if (!above.empty()) text += above + (events ? "::event;\n" : "::function;\n");
    std::set<std::string> named;  // the first form of each name
    for (const FunctionLine& f : c.functions)
      if (f.event == events && named.insert(f.name).second) text += number(f.name, f.slot);
    text += "}\n";
  }
  return text + "}\n";
}

// The library of a feature. Two libraries have names of their own, since applications declare them.
std::string library_of(const std::string& feature) {
  if (feature == "ravelin") return "kxzqe100";
  if (feature == "richtext") return "kxrtc100";
  return "kx" + feature;
}

// The row by which a library declares a native that it has.
std::string row_of(const std::string& native, const NativeHome& home) {
  return (home.quick ? "QUICK(" : "NATIVE(") + native + ")\n";
}

// Which restrictions (runtime/model/rights.h) keep a session from calling the native, and what the error then calls it.
std::string refusal_of(const NativeHome& home) {
  std::string restrictions = "no_" + home.right;
  if (home.right == "safe") restrictions = "0";
  if (home.right == "any") restrictions = "any_restriction";
  return restrictions + ", u\"" + home.refused_as + "\"";
}

// natives.inc: the natives of the runtime, and all natives for which it has to load a feature or ask for a right. For a
// native of a feature there are two libraries: the one that compiled groups name, and the one that really has it.
std::string native_list(const Declarations& d) {
  std::string text;
  for (const auto& [name, home] : d.natives) {
    if (!home.feature.empty()) {
      const std::string libraries = "u\"" + home.library + "\", u\"" + library_of(home.feature) + "\"";
      text += "ELSEWHERE(" + name + ", " + libraries + ", " + refusal_of(home) + ")\n";
    } else if (home.right != "safe") {
      text += "GUARDED(" + name + ", " + refusal_of(home) + ")\n";
    } else {
      text += row_of(name, home);
    }
  }
  return text;
}

// feature_natives.inc: the natives of all features. Each feature includes only its own part of the file.
std::string feature_natives(const Declarations& d) {
  std::map<std::string, std::string> lists;
  for (const auto& [name, home] : d.natives)
    if (!home.feature.empty()) lists[home.feature] += row_of(name, home);
  std::string text;
  for (const auto& [feature, list] : lists) text += "#ifdef KX_FEATURE_" + feature + "\n" + list + "#endif\n";
  return text;
}

// quick_functions.inc: the names of functions that have a quick form.
std::string quick_functions(const Declarations& d) {
  std::set<std::string> names;
  for (const TypeLines& t : d.types) {
    for (const FunctionLine& f : t.functions) {
      const auto home = d.natives.find(f.alias);  // `alias`: the function's name in C++
      if (home != d.natives.end() && home->second.quick) names.insert(f.name);
    }
  }
  std::string text;
  for (const std::string& name : names) text += "u\"" + name + "\",\n";
  return text;
}

// posted_events.inc, for classes whose events can be posted by a value of `trigevent`: the class, the value's number,
// and the event's slot.
std::string posted_events(const Declarations& d) {
  const auto& values = d.type("trigevent").values;
  std::ostringstream text;
  for (const TypeLines& t : d.types) {
    if (!t.posts) continue;
    for (const TypeLines* declaring = &t; declaring; declaring = declaring->ancestor) {
      for (const FunctionLine& f : declaring->functions) {
        if (!f.event) continue;
        const auto value = std::ranges::find(values, f.name, &std::pair<std::string, int>::first);
        if (value != values.end()) text << "{" << t.id << ", " << value->second << ", " << f.slot << "},\n";
      }
    }
  }
  return text.str();
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 3) {
    std::cerr << "kx_numbers DECLARATIONS FOLDER\n";
    return 2;
  }
  const Declarations d = read_declarations(arguments[1]);
  folder = arguments[2];
  write("ids/types.h", type_header(d));
  write("ids/enums.h", enum_header(d));
  for (const TypeLines& t : d.types)
    if (!t.is_enum) write("ids/" + t.name + ".h", class_header(t));
  write("natives.inc", native_list(d));
  write("quick_functions.inc", quick_functions(d));
  write("feature_natives.inc", feature_natives(d));
  for (const auto& [name, page] : reference_pages(d)) write("reference/" + name, page);
  write("tables.inc", machine_code_tables(d));
  write("posted_events.inc", posted_events(d));
} catch (const std::exception& e) {
  std::cerr << e.what() << "\n";
  return 1;
}
