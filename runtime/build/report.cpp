#include "runtime/build/report.h"

#include <algorithm>

#include "runtime/build/build_session.h"
#include "runtime/build/resources.h"
#include "runtime/classes/classes.h"

namespace kx {
namespace {

// Lists what objects refer to; with `deep`, it also lists what these refer to, but each object only once.
class Reporter {
 public:
  Reporter(const BuildSession& build, bool deep) : build_(build), deep_(deep), seen_(size_t(no_group) + 1) {}

  ReportEntry ob_appl_report_walk_refs(uint16_t group) {
    const std::u16string entry = s_->group_table[group].name;
    ReportEntry report{ob_get_group_lib(s_, group), std::u16string(object_name(entry)), kind_of(entry), {}};
    seen_[group] = true;
    const OB_GROUP_DATA* data = ob_group_data_srch(s_, group);
    if (!data) return report;
    std::vector<GlobalSymbol> symbols = data->globals;  // a copy, in which each reference is resolved
    for (GlobalSymbol& symbol : symbols) {
      if (symbol.is_reference() && symbol.kind() != GlobalSymbol::variable) add_target(report, group, symbol);
    }
    if (report.kind == kind_user_object || report.kind == kind_window) add_data_objects(report, group);
    return report;
  }

 private:
  // The ObjectKind that belongs to the entry's extension.
  static uint16_t kind_of(std::u16string_view entry) {
    for (const uint16_t kind :
         {kind_application, kind_data_object, kind_function, kind_menu, kind_structure, kind_user_object}) {
      if (same_name(entry, ob_get_qualified_name(object_name(entry), kind))) return kind;
    }
    return kind_window;
  }
  static bool has(const ReportEntry& parent, std::u16string_view name) {
    return std::ranges::any_of(parent.children, [&](const ReportEntry& child) { return same_name(child.name, name); });
  }
  // Adds the object for which the reference `symbol` of the group `from` stands, unless `parent` already has this
  // object.
  void add_target(ReportEntry& parent, uint16_t from, GlobalSymbol& symbol) {
    const OB_GROUP_DATA* data = ob_group_data_srch(s_, from);
    if (!data) return;
    // If no application runs, the search for an unknown name also answers true, but `symbol` stays unresolved.
    if (!ob_resolve_indirect_ref(s_, *data, symbol) || !symbol.is_resolved()) {
      const std::u16string name(data->constants.text(symbol.name));
      if (!has(parent, name)) parent.children.push_back({.name = name, .kind = no_class});  // it is missing
      return;
    }
    const std::u16string entry = s_->group_table[symbol.group].name;
    const std::u16string name(object_name(entry));
    if (build_.is_built_in(symbol.group) || has(parent, name)) return;
    if (deep_ && !seen_[symbol.group]) parent.children.push_back(ob_appl_report_walk_refs(symbol.group));
    else parent.children.push_back({ob_get_group_lib(s_, symbol.group), name, kind_of(entry), /*children=*/{}});
  }
  void add_data_objects(ReportEntry& parent, uint16_t group) {
    Resources resources;
    if (OB_GROUP_DATA* data = ob_group_data_srch(s_, group)) ob_collect_object_resources(s_, *data, resources);
    for (const Resources::Entry& object : resources.data_objects) {
      const std::u16string name(object_name(object.entry));
      if (!has(parent, name)) parent.children.push_back({object.library, name, kind_data_object, /*children=*/{}});
    }
  }

  const BuildSession& build_;
  ObThis* const s_ = build_.s;
  const bool deep_;
  std::vector<bool> seen_;  // by the number of the group
};

}  // namespace

std::optional<ReportEntry> ob_create_appl_report(ObThis* from) {
  const BuildSession build(from, SessionMode::appl_report);
  const uint16_t application = build.application();
  if (application == no_group) return {};
  return Reporter(build, /*deep=*/true).ob_appl_report_walk_refs(application);
}

std::optional<ReportEntry> ob_create_object_report(ObThis* from, std::u16string_view library, std::u16string_view name,
                                                   uint16_t kind) {
  const BuildSession build(from, SessionMode::object_report);
  const OB_GROUP_DATA* group = ob_loader_open_group(build.s, library, ob_get_qualified_name(name, kind));
  if (!group) return {};
  return Reporter(build, /*deep=*/false).ob_appl_report_walk_refs(group->id);
}

}  // namespace kx
