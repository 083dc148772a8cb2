// What a debugger or reflection is told about variables, fields, classes and functions while a script stands still.
#include <gtest/gtest.h>

#include <functional>

#include "platform/text/text.h"
#include "runtime/classes/info.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/values/values.h"
#include "runtime/events/dialogs.h"
#include "tests/bundle.h"

using namespace kx;

namespace {

constexpr const char* source = R"(
-- demo.sra --
global type demo from application
end type

external prototypes
function long strlen (string s) library "libc.so.6" alias for "strlen;ansi"
end prototypes

global variables
   long g_count = 3
   n_child g_child
end variables

event open
   long total = 4
   g_child = create n_child
   g_child.count = 9
   g_child.add(total, {1, 2})
end event

-- n_base.sru --
global type n_base from nonvisualobject
private:
   long hidden = 2
public:
   privatewrite string name = "base"
   long count = 1
   constant string UNIT = "mm"
   long twice get get_twice
   event type long changed (ref string s)
   event refresh kxm_custom01
end type

function long get_twice ()
   return count * 2
end function

function long add (ref long sum, long more[]) throws exception
   return 0
end function

-- n_child.sru --
global type n_child from n_base
   name = "child"
   e_side side = right_side
   long grid[0 to 2]
   n_child next
end type

shared variables
   string note = "shared"
end variables

event changed
   return 1
end event

function long add (ref long into, long items[])
   long i
   for i = 1 to upperbound(items)
      into += items[i]
   end for
   messagebox("", "here")
   return into
end function

type e_side from enumerated
   left_side
   right_side = 5
end type

-- f_total.srf --
global function long f_total (long a)
   return a
end function
)";

using Text = std::u16string;

// "long count = 9", with a word for whatever is special.
Text text(const VariableInfo& v) {
  Text t = format_text(u"%s %s%s", v.type_name, v.name, v.bounds ? ob_format_array_bounds(*v.bounds) : u"");
  if (v.value.is_array()) t += u" = " + ob_get_array_bounds_string(v.value);
  else if (v.value.is_object()) t += v.value.object ? u" = a " + Text(v.value.object->getClassName()) : u"";
  else if (!v.value_name.empty()) t += u" = " + Text(v.value_name);
  else if (!v.value.is_null())
    t += u" = " + (v.value.type == type_string ? Text(text_of(v.value)) : longlong_text(v.value.i));
  if (v.constant) t += u" constant";
  if (v.indirect) t += format_text(u" through %s%s", v.functions.at(0).name, v.writable ? u"" : u" only");
  if (v.access == access_private || v.write == access_private) t += u" private";
  return t;
}
Text text(const std::optional<VariableInfo>& v) { return v ? text(*v) : u"none"; }
Text text(const ClassPlace& type) { return type ? Text(type.name()) : u"none"; }
Text text(const PrototypePlace& p) { return p ? Text(prototype_name(*p.owner.group, *p.prototype)) : u"none"; }
Text text(const ArgumentInfo& a) {
  return format_text(u"%s%s %s%s", a.mode == Parameter::by_reference ? u"ref " : u"", a.type_name, a.name, a.bounds);
}
template <class T>
Text text(const std::vector<T>& list) {
  Text t;
  for (const T& one : list) t += (t.empty() ? u"" : u", ") + text(one);
  return t;
}
Text text(const std::optional<PrototypeInfo>& p) {
  if (!p) return u"none";
  return format_text(u"%s%s%s %s(%s) %s %s%s", p->inherited ? u"inherited " : u"", p->event ? u"event " : u"",
                     p->return_type, p->name, text(p->arguments), p->signature, text(p->exceptions), p->library);
}

VariableList own(VariableList list) {
  std::erase_if(list, [](const VariableInfo& one) { return one.built_in; });
  return list;
}

void look_around(ObThis* s, const Text& library) {
  OB_OBJECT_BASE* const object = current_instance(s);
  const ClassPlace child = class_place(s, u"n_child"), base = class_place(s, u"n_base"), demo = class_place(s, u"demo");
  const uint16_t group = child.group->id;
  const auto prototype = [&](const ClassPlace& type, std::u16string_view name) {
    return ob_get_proto_info(s, type, ob_find_method_by_signature(s, type, name, {}, false).slot);
  };
  const std::pair<Text, const char*> cases[] = {
      {text(ob_get_local_var_info(s)), "long into = 7, long items[] = [], long i = 3"},
      {text(ob_get_local_var_info(s, 1)), "string commandline = , long total = 7"},
      {text(ob_named_local_var_info(s, u"TOTAL")), "none"},
      {text(ob_get_shared_var_info(s, group, VariableScope::both)), "string note = shared"},
      {text(ob_get_shared_var_info(s, group, VariableScope::global)), ""},
      {text(ob_named_global_var_info(s, u"g_count")), "long g_count = 3"},
      {text(ob_named_shared_var_info(s, group, u"Note")), "string note = shared"},
      {text(ob_named_shared_var_info(s, group, u"n_child")), "none"},
      {text(ob_named_special_var_info(s, u"THIS")), "n_child this = a n_child"},
      {text(ob_named_special_var_info(s, u"parent")), "none"},
      {text(own(ob_get_obinst_field_info(s, object, true))),
       "long hidden = 2 private, string name = child private, long count = 9, e_side side = right_side, "
       "long grid[0 TO 2] = [0 TO 2], n_child next"},
      {text(own(ob_get_instance_field_info(s, child))),
       "string name = child private, long count = 1, string unit = mm constant, long twice through get_twice only, "
       "e_side side = right_side, long grid[0 TO 2] = [0 TO 2], n_child next"},
      {text(ob_named_field_info(s, object, u"twice")), "none"},
      {text(ob_global_reference_in_lib(s, library, u"demo", kind_application)), "demo"},
      {text(ob_global_reference_in_lib(s, library, u"demo", kind_window)), "none"},
      {text(ob_find_common_ancestor(s, child, child)), "n_base"},
      {text(prototype(child, u"add")), "inherited long add(ref long into, long items[]) LRLL[] exception"},
      {text(prototype(base, u"changed")), "event long changed(ref string s) LRS "},
      {text(prototype(demo, u"strlen")), "long strlen(string s) LS libc.so.6"},
      {text(prototype(demo, u"nothing")), "none"},
      {text(ob_get_global_func_index(s, u"f_total")), "f_total"},
  };
  for (const auto& [seen, expected] : cases) EXPECT_EQ(to_utf8(seen), expected);
  // What is passed by reference is watched where it lies.
  EXPECT_EQ(ob_named_local_var_info(s, u"into")->node, ob_named_local_var_info(s, u"total", 1)->node);
  const std::optional<VariableInfo> count = ob_named_field_info(s, object, u"count");
  EXPECT_EQ(count->node, object->getFieldRef(count->index));
  EXPECT_FALSE(s->engine.pending_exception);
}

TEST(Views, TellWhatStandsWhere) {
  const TemporaryFolder folder;
  const LibraryNames libraries{folder.file("demo.kxl")};
  compile_bundle(libraries, source);
  int stops = 0;
  set_dialog_responder([&](ObThis* s, std::u16string_view, std::u16string_view, uint32_t) {
    if (!stops++) look_around(s, libraries.front());
    return default_button;
  });
  EXPECT_EQ(run_application(libraries, u"demo", {}), 0);
  set_dialog_responder({});
  EXPECT_EQ(stops, 1);
}

}  // namespace
