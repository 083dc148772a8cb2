// Dragging components from control to control and to other programs. Without a key the component is moved, with Ctrl it
// is copied, with Ctrl and Shift linked. The script of the control under the pointer follows the drag by events and can
// refuse the component.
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

// What a drop does with the cargo, that is the component or the files that are dragged, when the keys ask for
// `by_keys`. Files are never moved: nobody who drops one into a document wants to lose it.
Drop effect_of(const ui::Cargo& cargo, Drop by_keys) {
  const bool is_component = cargo.has(object_type);
  if (by_keys == Drop::link) {
    const bool can_be_linked = !is_component || cargo.has(link_type);
    return can_be_linked ? Drop::link : Drop::none;
  }
  return is_component ? by_keys : Drop::copy;
}

// File managers take nothing but files, so an embedded file is also offered as one.
void add_file(std::vector<display::Clip>& clips, KXOLEIP& control) {
  const std::shared_ptr<Component> component = control.component();
  const std::string path = component ? com::file_of(component->object.get()) : "";
  if (!path.empty()) clips.push_back({files_type, file_uri(path) + "\r\n"});
}

}  // namespace

// The component is offered in the forms that it would have on the clipboard, so every program that could paste it can
// take it.
int16_t DoDragDrop(OleRecord& source) {
  // What scripts get from `drag`
  constexpr int16_t failed = -9;
  constexpr int16_t empty = -1;
  constexpr int16_t stays = 0;  // copied, linked, or dropped where nothing takes it
  constexpr int16_t cancelled = 1;
  constexpr int16_t moved = 2;
  const auto keep = source.self();  // scripts run during the drag, and may close the window
  if (source.classId == ids::type::olecustomcontrol) return failed;  // only an olecontrol's component can be dragged
  if (!source.control->object()) return empty;
  const Ref<IDataObject> data = data_of_component(*source.control);
  if (!data) return failed;
  if (!ui::desktop().has_user()) return cancelled;
  std::vector<display::Clip> clips = clips_of(source, data.get());
  add_file(clips, *source.control);
  ui::Cursor cursor;
  const draw::ImageRef icon = FN_ResCacheIcon(source.runtime, source.text(ids::dragobject::dragicon));
  if (icon) cursor = {.image = icon, .hot_spot = {icon->size().width / 2, icon->size().height / 2}};
  const std::optional<Drop> outcome = ui::drag_away(*source.widget, std::move(clips), cursor);
  if (!outcome) return cancelled;
  if (outcome != Drop::move) return stays;
  source.control->Clear();
  return moved;
}

// `drag()` drags the component. With a mode, as in `drag(begin)`, it drags the control, as for every other control.
std::optional<int16_t> OleRecord::drag_content(int16_t mode) {
  const bool drags_control = mode != no_drag_mode;
  if (drags_control) return {};
  return DoDragDrop(*this);
}

// ---- As the target

bool OleRecord::is_drag_target() const {
  const bool holds_component = classId == ids::type::olecontrol || classId == ids::type::olecustomcontrol;
  return holds_component && flag(ids::omcontrol::isdragtarget);
}

// The event gets the control from which the component comes, or a null reference if the component comes from another
// program or session.
bool OleRecord::tell_of_drag(SystemEvent event, const ui::Cargo& cargo) {
  if (!live) return false;
  const auto source = std::dynamic_pointer_cast<CtlData>(cargo.source);
  const bool is_ours = source && source->live && source->runtime == runtime;
  const OBDATA from = is_ours ? source->value() : node_reference_to(runtime, nullptr, ids::type::dragobject);
  const int32_t answer = trigger(event, {from}).value_or(0);  // without a script, nobody refuses
  return answer >= 0;
}

bool OleRecord::wants(const ui::Cargo& cargo) const {
  if (!live || !is_drag_target()) return false;
  if (cargo.source.get() == this) return false;
  const bool comes_from_outside = !cargo.source;
  if (comes_from_outside && runtime->restrictions) return false;  // a secured session takes nothing from other programs
  return cargo.has(object_type) || cargo.has(files_type);
}

// A script that refuses at the beginning isn't asked again until the drag has left the control and come back.
Drop OleRecord::dragged_over(const ui::Cargo& cargo, Drop by_keys, bool first) {
  if (first) is_willing_ = tell_of_drag(kxm_omndragenter, cargo);
  else if (is_willing_ && !tell_of_drag(kxm_omndragwithin, cargo)) return Drop::none;
  if (!is_willing_) return Drop::none;  // dragged_away() may have run during the script, too
  return effect_of(cargo, by_keys);
}

void OleRecord::dragged_away(const ui::Cargo& cargo) {
  if (!is_willing_) return;
  is_willing_ = false;
  tell_of_drag(kxm_omndragleave, cargo);
}

// `taken` tells the source what has become of the component, so that the source can remove a component that was moved.
// The source waits for that call, so the script's event runs after it.
void OleRecord::dropped(const ui::Cargo& cargo, Drop by_keys, const std::function<void(Drop)>& taken) {
  const auto keep = self();  // the script may close the window
  is_willing_ = false;       // the drag is over
  const Drop effect = effect_of(cargo, by_keys);
  const bool as_link = effect == Drop::link;
  const Ref<IDataObject> data = offered_data(cargo.types, cargo.read);  // the source is read when needed
  const bool is_usable = effect != Drop::none && OleQueryCreateFromData(data.get(), as_link) == S_OK;
  if (!is_usable || FAILED(put_in(*control, data.get(), as_link))) {
    tell_of_drag(kxm_omndragleave, cargo);
    return;
  }
  taken(effect);
  tell_of_drag(kxm_omndragdrop, cargo);
}

}  // namespace kx::ole
