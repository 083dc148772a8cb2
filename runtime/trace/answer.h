// The natives of tracing and profiling return a value of the enumeration errorreturn, by one of these functions.
#pragma once
#include "runtime/model/session.h"
#include "runtime/trace/format.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

inline int32_t answer_result(ObThis* s, TraceResult result) {
  ot_set_return_val(s, node_enumerated(uint16_t(result), ids::type::errorreturn, s->typedef_group_id));
  return 1;
}

// The answer when an argument was null: null, too.
inline int32_t answer_no_result(ObThis* s) {
  ot_set_return_val(s,
                    make_node(/*word=*/0, flags_enumerated | flag_null, ids::type::errorreturn, s->typedef_group_id));
  return 1;
}

}  // namespace kx
