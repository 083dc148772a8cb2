// What open, openwithparm, opensheet and opensheetwithparm have in common.
#pragma once
#include "features/windows/window.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {

// Reads (variable [, parameter] [, class name] [, window]); what follows is the native's to read from `arguments`.
class OpenRequest {
 public:
  OpenRequest(ObThis*, uint32_t count, bool with_parameter);
  Arguments arguments;
  Ref<WindowRecord> parent;  // null when none was given

  // Ends the native. A window that is open already goes to `raise`. Otherwise the variable gets a new object, which
  // `open` is to open, answering 1 or -1.
  int32_t finish(void (*raise)(WindowRecord&), const std::function<int32_t(OB_OBJECT_BASE*)>& open);

 private:
  int16_t run(void (*raise)(WindowRecord&), const std::function<int32_t(OB_OBJECT_BASE*)>& open);
  ObThis* const s_;
  RefPackage* variable_;
  std::optional<OBDATA> parameter_;
  std::optional<std::u16string> class_name_;
  bool parent_missing_ = false;
};

}  // namespace kx
