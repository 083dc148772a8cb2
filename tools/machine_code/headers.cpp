// Puts a header and all headers of ours that it includes into one text, and writes C++ source that contains this text.
// Modules of machine code are compiled with the text on machines that have nothing of this source tree. The stamp by
// which a runtime knows its modules is computed from the text, the compiler's options and the processor's name.
//
//   kx_module_headers HEADER OPTIONS OUTPUT.cpp STAMP.cpp DEPFILE FOLDER ...
#include <filesystem>
#include <fstream>
#include <iostream>
#include <set>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "runtime/engine/machine/fingerprint.h"

namespace {

std::vector<std::string> folders;
std::set<std::string> included;

std::string find(const std::string& name) {
  for (const std::string& folder : folders)
    if (std::string path = folder + "/" + name; std::filesystem::exists(path)) return path;
  throw std::runtime_error(name + ": no such header");
}

// Adds a file and the files that it includes. A header is added only once, any other file (a list to be read with a
// macro) each time.
void add(const std::string& name, std::string& text) {
  const std::string path = find(name);
  const bool again = !included.insert(path).second;
  std::ifstream file(path);
  std::string part;
  for (std::string line; std::getline(file, line);) {
    constexpr std::string_view include = "#include \"";
    if (line == "#pragma once") {
      if (again) return;
    } else if (line.starts_with(include)) {
      text += part;
      part.clear();
      add(line.substr(include.size(), line.rfind('"') - include.size()), text);
    } else {
      part += line + "\n";
    }
  }
  text += part;
}

void write(const char* path, const std::string& text) {
  std::ofstream file(path);
  if (!(file << text).flush()) throw std::runtime_error(std::string(path) + ": can't be written");
}

// C++ compilers limit the length of a literal, so a long text becomes several literals.
std::string literal(const std::string& text) {
  std::string result;
  for (size_t at = 0; at < text.size(); at += 16000) result += "R\"---(" + text.substr(at, 16000) + ")---\"\n";
  return result;
}

}  // namespace

int main(int count, char** words) try {
  if (count < 7) throw std::runtime_error("kx_module_headers: too few arguments");
  const char* const header = words[1];
  const std::string options = words[2];
  const char* const output = words[3];
  const char* const stamp_file = words[4];
  const char* const dependency_file = words[5];
  folders.assign(words + 6, words + count);

  std::string text;
  add(header, text);
  const std::string all = text + options + KX_PROCESSOR;
  const kx::Fingerprint stamp = kx::fingerprint_of(std::as_bytes(std::span(all)));
  std::ostringstream digits;
  digits << std::hex << stamp.high << '-' << stamp.low;
  write(output, "namespace kx {\nextern const char module_headers[] =\n" + literal(text) +
                    ";\nextern const char module_options[] = " + literal(options) + ";\n}\n");
  write(stamp_file, "namespace kx {\nextern const char machine_code_stamp[] = \"" + digits.str() + "\";\n}\n");
  std::string dependencies = std::string(output) + ":";
  for (const std::string& path : included) dependencies += " " + path;
  write(dependency_file, dependencies + "\n");
  return 0;
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
