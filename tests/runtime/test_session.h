// A session for tests, with a group of its own and the built-in classes of runtime errors.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "runtime/values/values.h"

namespace kx {

class TestSession {
 public:
  TestSession();
  ~TestSession();  // fails the test if a value was leaked
  operator ObThis*() { return session_.get(); }
  ObThis* operator->() { return session_.get(); }
  uint32_t error();  // number of the last runtime error, which is then forgotten
  // A class with these fields in the session's own group.
  OB_CLASS_HNDL add_class(std::u16string_view name, std::vector<OBDATA> fields, bool structure);

 private:
  std::unique_ptr<OB_GROUP_DATA> group_;
  std::unique_ptr<ObThis> session_;
};

std::string show(const OBDATA&);  // "long 5", "null string", "{integer 1, string ab}"
std::string show(const ScriptArray&);

}  // namespace kx
