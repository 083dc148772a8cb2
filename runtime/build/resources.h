// Files and data-presentation objects (the definitions of data stores) that objects name in their fields. A program is
// delivered with them.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "runtime/classes/declare.h"

namespace kx {

struct Resources {
  struct Entry {
    std::u16string library;
    std::u16string entry;
  };
  std::vector<std::u16string> files;  // the names as the objects have them
  std::vector<Entry> carried_files;   // that no folder has, but a library that was built with them
  std::vector<Entry> data_objects;
  std::vector<std::u16string> messages;  // what is missing
  std::vector<std::u16string> warnings;  // missing letters: people or the program itself may write them later
};

// What an object names in its fields, or the definition of a data store in its text.
struct NamesUsed {
  std::vector<std::u16string> files, letters, data_objects, functions, pipelines;
};
NamesUsed names_used_by(ObThis*, OB_GROUP_DATA&);
NamesUsed names_used_by(ObThis*, std::span<const std::byte> definition);  // throws if no library can read definitions

// Adds what the group names.
void ob_collect_object_resources(ObThis*, OB_GROUP_DATA&, Resources&);
// Names that end with ! stand for pictures and pointers of the system, and not for files.
void collect_file(ObThis*, std::u16string_view name, Resources&);
// The library that has it. A name that ends in .vqr is that of a file, which no library has. What is missing is added
// to the messages.
std::u16string find_data_object(ObThis*, std::u16string_view name, Resources&);
void find_pipeline(ObThis*, const std::u16string& name, Resources&);
// With all that it names itself.
void ob_collect_data_object(ObThis*, std::u16string_view name, Resources&);
// The path of such a file: as it is named, or beside the application's library. A session without an application looks
// beside its first library. Empty when there is no such file.
std::string resource_path(ObThis*, std::u16string_view name);

}  // namespace kx
