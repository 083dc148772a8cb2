#include "runtime/engine/arguments.h"

#include <utility>

#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/values.h"

namespace kx {

// ---- A variable

RefPackage package_to(OBDATA& variable) {
  RefPackage package;
  package.type = variable.flags & flag_any ? uint16_t(type_any) : variable.type;
  package.group = variable.group;
  package.flags = variable.flags;
  package.target.place = &variable;
  return package;
}

NativeVariable::NativeVariable(ObThis* s, const OBDATA& first) : value(first), session_(s) {
  s->call.returned.push_back(&value);                        // so the value's object counts as in use
  if (value.is_object()) ob_insert_instance_ref(s, &value);  // the variable holds its object from now on
}

NativeVariable::~NativeVariable() {
  std::erase(session_->call.returned, &value);  // first, or the object would still count as in use and stay
  ot_free_out_node(session_, value);
}

OBDATA NativeVariable::reference() {
  package_ = package_to(value);  // it ends with this variable, so the argument only borrows it
  return node_borrowed(node_reference(&package_, value.flags, value.type, value.group));
}

OBDATA NativeVariable::take() {
  const OBDATA taken = value;
  if (value.is_object()) ob_clear_instance_ref_no_del(session_, &value);  // lets go of the object, which lives on
  value = {};
  return taken;
}

// ---- A list

CallArguments::CallArguments(ObThis* s, std::vector<OBDATA> values) : session_(s), nodes_(std::move(values)) {}

CallArguments::CallArguments(CallArguments&& other) noexcept
    : session_(other.session_), nodes_(std::move(other.nodes_)), variables_(std::move(other.variables_)) {}

CallArguments& CallArguments::operator=(CallArguments&& other) noexcept {
  clear();
  session_ = other.session_;
  nodes_.swap(other.nodes_);
  variables_.swap(other.variables_);
  return *this;
}

void CallArguments::add_readonly(OBDATA value) {
  value.flags |= mode_readonly;
  add(value);
}

// The package is like that of package_to(), but belongs to the list, which frees it.
void CallArguments::add_reference(OBDATA& variable) {
  const uint16_t declared = variable.flags & flag_any ? uint16_t(type_any) : variable.type;
  RefPackage* const package = ot_build_simple_refpak(session_, variable, declared);
  add(node_reference(package, variable.flags, variable.type, variable.group));
}

NativeVariable& CallArguments::new_variable(const OBDATA& first) {
  return *variables_.emplace_back(std::make_unique<NativeVariable>(session_, first));
}

NativeVariable& CallArguments::add_variable(const OBDATA& first) {
  NativeVariable& variable = new_variable(first);
  add(variable.reference());
  return variable;
}

void CallArguments::clear() {
  shorten(0);
  variables_.clear();
}

// Frees what the list owns: packages that were made for it, and values such as texts. Objects are only passed on.
void CallArguments::shorten(size_t count) {
  while (nodes_.size() > count) {
    OBDATA last = nodes_.back();
    nodes_.pop_back();
    if (last.is_reference()) {
      if (last.mark == mark_owned) free_ref_package(session_, last.ref);
    } else if (!last.is_object()) {
      last.flags &= uint16_t(~mode_mask);  // add_readonly() has marked it as lent, but it is the list's own
      ot_free_out_node(session_, last);
    }
  }
}

}  // namespace kx
