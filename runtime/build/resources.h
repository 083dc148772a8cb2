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
  std::vector<std::u16string> files;  // as the objects name them
  std::vector<DataObject> data_objects;
  std::vector<std::u16string> messages;  // what is missing
};

// Adds what the fields of the group's classes name.
void ob_collect_object_resources(ObThis*, OB_GROUP_DATA&, Resources&);
// Names that end with ! are pictures and pointers of the system, and no files.
void ob_collect_file(ObThis*, std::u16string_view name, Resources&);
void ob_collect_data_object(ObThis*, std::u16string_view name, Resources&);
// Where such a file is: as it is named, or beside the application's library; empty: nowhere.
std::string ob_resource_path(ObThis*, std::u16string_view name);

}  // namespace kx
