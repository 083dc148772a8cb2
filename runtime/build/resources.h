// Files and data-presentation objects (the definitions of data stores) that objects name in their fields. A program is
// delivered with them.
#pragma once
#include <string>
#include <vector>

#include "runtime/classes/declare.h"

namespace kx {

struct Resources {
  struct DataObject {
    std::u16string library;
    std::u16string entry;
  };
  std::vector<std::u16string> files;  // the names as the objects have them
  std::vector<DataObject> data_objects;
  std::vector<std::u16string> messages;  // what is missing
};

// Adds what the fields of the group's classes name.
void ob_collect_object_resources(ObThis*, OB_GROUP_DATA&, Resources&);
// Names that end with ! stand for pictures and pointers of the system, and not for files.
void collect_file(ObThis*, std::u16string_view name, Resources&);
void ob_collect_data_object(ObThis*, std::u16string_view name, Resources&);
// The path of such a file: as it is named, or beside the application's library. Empty when there is no such file.
std::string resource_path(ObThis*, std::u16string_view name);

}  // namespace kx
