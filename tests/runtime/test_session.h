// A session for tests of values: memory, errors that are written down, and objects with plain fields.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "runtime/values/values.h"

namespace kx {

class TestSession {
 public:
  TestSession();
  ~TestSession();                                   // fails the test if a value was leaked
  operator ObThis*() { return session_; }
  ObThis* operator->() { return session_; }
  uint32_t error();                                 // number of the last runtime error, which is then forgotten
  // A class with these fields in the session's own group.
  OB_CLASS_HNDL add_class(std::u16string_view name, std::vector<OBDATA> fields, bool structure);

 private:
  alignas(ObThis) std::byte memory_[sizeof(ObThis)] = {};
  ObThis* session_;
};

std::string show(const OBDATA&);                    // "long 5", "null string", "{integer 1, string ab}"
std::string show(const ScriptArray&);

}  // namespace kx
