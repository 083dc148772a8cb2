// The operations of a session (IKX_Session in kx/extension.h) that take more than a line of code, by topic. session.cpp
// has all shorter operations, and converts the texts of multibyte modules to UTF-16 before it calls the functions here.
//
// Where a value is an `optional`, it is empty if the extension has given the handle of something that is gone. A null
// value isn't empty.
#pragma once
#include "features/extension/session/places.h"

namespace kx::extension {

// ---- lookups.cpp. When nothing is found, the answer is KX_NO_ID, null, -1 or an empty text

// `signature` has the letters of the types, as the compiler makes them: "SA" answers a string and takes an any. With an
// empty signature, the first method of that name is found.
KXId find_method(Context&, KXClass*, std::u16string_view name, bool event, std::u16string_view signature,
                 bool public_only);
// `types` has the types of the arguments, as in "long, ref string[]".
KXId find_method_by_types(Context&, KXClass*, std::u16string_view name, bool event, std::u16string_view types);
KXId find_event(Context&, KXClass*, std::u16string_view system_event);
KXGroup* find_group(Context&, std::u16string_view name, int32_t kind);
KXClass* find_class(Context&, KXGroup*, std::u16string_view name);
int32_t enum_value(Context&, std::u16string_view enumeration, std::u16string_view name);
std::u16string_view enum_name(Context&, std::u16string_view enumeration, int32_t value);

// ---- variables.cpp

// This bit in the id of a field means that the field is indirect: functions of its class get and set it.
constexpr KXId indirect_field = 0x8000;
KXId find_field(Context&, KXClass*, std::u16string_view name);
// The field as it is declared; type_void when there is no such field.
OBDATA declared_field(Context&, KXClass*, KXId);
std::u16string_view field_name(Context&, KXClass*, KXId);
// For an indirect field, or an object that lives elsewhere, this is the place of a copy, which ends with the innermost
// frame.
Place field_place(Context&, KXObject*, KXId);
int32_t store_field(Context&, KXObject*, KXId, std::optional<OBDATA>);
void clear_field(Context&, KXObject*, KXId);
// Makes a control show the field's new value; storing the value doesn't do that.
void update_field(Context&, KXObject*, KXId);

KXGroup* application_group(Context&);
KXId find_variable(Context&, KXGroup*, std::u16string_view name);
KXId find_global_variable(Context&, std::u16string_view name);
Place variable_place(Context&, KXGroup*, KXId);
OBDATA declared_variable(Context&, KXGroup*, KXId);

// ---- arrays.cpp

// Without bounds the new array is unbounded.
KXArray* new_array(Context&, OB_CLASS_HNDL item_class, std::span<const KXArrayBound>);
const ScriptArray* array_of(Context&, KXArray*);
KXArrayInfo* array_info(Context&, KXArray*);
// `index` has a subscript for each dimension. With `grow`, an unbounded array becomes as large as it must for the item.
Place item_place(Context&, KXArray*, const int32_t* index, bool grow = false);
int32_t store_item(Context&, KXArray*, const int32_t* index, std::optional<OBDATA>);

// ---- calls.cpp

// First init_call makes the list of arguments and puts it into the KXCallInfo. Then the extension or host fills in the
// arguments, `invoke` calls the method with that list, and free_call frees the list.
int32_t init_call(Context&, KXClass*, KXId method, KXCallInfo*);
void free_call(Context&, KXCallInfo*);
int32_t add_argument(Context&, KXCallInfo*, std::optional<OBDATA>, bool null);
int32_t invoke(Context&, const ClassPlace&, OB_OBJECT_BASE*, KXId method, ValueList*);
KXObject* new_object(Context&, KXClass*);
void set_exception(Context&, OB_OBJECT_BASE*);  // null takes the pending exception away
bool process_message(Context&);                 // runs one request that waits for the session; false: there was none

// ---- dates.cpp

int32_t set_date(Context&, const void* handle, uint16_t type, int year, int month, int day, int hour, int minute,
                 double second);
struct DateParts {  // where each part is to be stored; null for parts that aren't wanted
  int16_t *year, *month, *day, *hour, *minute;
  double* second;
};
int32_t split_date(Context&, const void* handle, const DateParts&);
std::optional<std::u16string> date_text(Context&, const void* handle, uint16_t type);

// ---- result_sets.cpp

KXObject* create_result_set(Context&, IKX_ResultSetAccessor*);
IKX_ResultSetAccessor* open_result_set(Context&, KXObject*);

}  // namespace kx::extension
