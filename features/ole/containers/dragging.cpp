// Dragging components from control to control and to other programs. Plain moves one, Ctrl copies it, Ctrl and Shift
// make a link. The target's script hears of it all along and can refuse.
#include "features/ole/containers/component.h"
#include "features/ole/containers/transfer.h"
#include "features/windows/resources.h"
#include "platform/file/paths.h"
#include "platform/text/text.h"
#include "platform/toolkit/desktop.h"
#include "runtime/typedef/ids/dragobject.h"
#include "runtime/typedef/ids/omcontrol.h"
#include "runtime/typedef/ids/types.h"

namespace kx::ole {
namespace {

using ui::Drop;

const std::string object_type = to_utf8(com::object_type);
const std::string link_type = to_utf8(com::link_type);
const std::string files_type = to_utf8(com::files_type);

// What is dragged is a component or files. Files stay where they are: nobody who drops one into a document wants to
// lose it.
Drop effect_of(const ui::Cargo& cargo, Drop by_keys) {
  const bool is_component = cargo.has(object_type);
  if (by_keys == Drop::link) {
    const bool can_be_linked = !is_component || cargo.has(link_type);
    return can_be_linked ? Drop::link : Drop::none;
  }
  return is_component ? by_keys : Drop::copy;
}

// File managers take only files, so a component that comes from one also goes as that.
void add_file(std::vector<display::Clip>& clips, KXOLEIP& control) {
  const std::shared_ptr<Component> component = control.component();
  const std::string path = component ? com::file_of(component->object.get()) : "";
  if (!path.empty()) clips.push_back({files_type, file_uri(path) + "\r\n"});
}

}  // namespace

// The component goes as the clipboard would have it, so every program that can paste can also take it.
int16_t DoDragDrop(OleRecord& source) {
  constexpr int16_t empty = -1;
  constexpr int16_t other = -9;
  constexpr int16_t cancelled = 1;
  constexpr int16_t moved = 2;
  const auto keep = source.self();
  if (source.classId == ids::type::olecustomcontrol) return other;
  if (!source.control->object()) return empty;
  const Ref<IDataObject> data = data_of_component(*source.control);
  if (!data) return other;
  if (!ui::desktop().has_user()) return cancelled;
  std::vector<display::Clip> clips = clips_of(source, data.get());
  add_file(clips, *source.control);
  ui::Cursor cursor;
  const draw::ImageRef icon = FN_ResCacheIcon(source.runtime, source.text(ids::dragobject::dragicon));
  if (icon) cursor = {.image = icon, .hot_spot = {icon->size().width / 2, icon->size().height / 2}};
  const std::optional<Drop> outcome = ui::drag_away(*source.widget, std::move(clips), cursor);
  if (!outcome) return cancelled;
  if (outcome != Drop::move) return 0;
  source.control->Clear();
  return moved;
}

std::optional<int16_t> OleRecord::drag_content(int16_t mode) {
  if (mode != no_drag_mode) return {};
  return DoDragDrop(*this);
}

// ---- As the target

bool OleRecord::is_drag_target() const {
  const bool holds_component = classId == ids::type::olecontrol || classId == ids::type::olecustomcontrol;
  return holds_component && flag(ids::omcontrol::isdragtarget);
}

// The event gets the control from which the component comes. What another program offers has none.
bool OleRecord::tell_of_drag(SystemEvent event, const ui::Cargo& cargo) {
  if (!live) return false;
  const auto source = std::dynamic_pointer_cast<CtlData>(cargo.source);
  const bool is_ours = source && source->live && source->runtime == runtime;
  const OBDATA from = is_ours ? source->value() : node_reference_to(runtime, nullptr, ids::type::dragobject);
  return trigger(event, {from}).value_or(0) >= 0;
}

bool OleRecord::wants(const ui::Cargo& cargo) const {
  if (!live || !is_drag_target() || cargo.source.get() == this) return false;
  const bool comes_from_outside = !cargo.source;
  if (comes_from_outside && runtime->restrictions) return false;
  return cargo.has(object_type) || cargo.has(files_type);
}

// A script that refuses at the beginning isn't asked again until the drag comes back.
Drop OleRecord::dragged_over(const ui::Cargo& cargo, Drop by_keys, bool first) {
  if (first) is_willing_ = tell_of_drag(kxm_omndragenter, cargo);
  else if (is_willing_ && !tell_of_drag(kxm_omndragwithin, cargo)) return Drop::none;
  if (!is_willing_) return Drop::none;  // also when the drag has left while the script ran
  return effect_of(cargo, by_keys);
}

void OleRecord::dragged_away(const ui::Cargo& cargo) {
  if (!is_willing_) return;
  is_willing_ = false;
  tell_of_drag(kxm_omndragleave, cargo);
}

// `taken` tells the source what has become of the component, so that it can let a moved one go.
void OleRecord::dropped(const ui::Cargo& cargo, Drop by_keys, const std::function<void(Drop)>& taken) {
  const auto keep = self();
  const Drop effect = effect_of(cargo, by_keys);
  const bool link = effect == Drop::link;
  const Ref<IDataObject> data = offered_data(cargo.types, cargo.read);
  is_willing_ = false;
  const bool usable = effect != Drop::none && OleQueryCreateFromData(data.get(), link) == S_OK;
  if (!usable || FAILED(put_in(*control, data.get(), link))) {
    tell_of_drag(kxm_omndragleave, cargo);
    return;
  }
  taken(effect);
  tell_of_drag(kxm_omndragdrop, cargo);
}

}  // namespace kx::ole
