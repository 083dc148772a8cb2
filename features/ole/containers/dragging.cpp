// Dragging a component from one control to another. Plain moves it, Ctrl copies, Ctrl and Shift make a link. The
// target's script hears of it all along and can refuse.
#include "features/ole/containers/transfer.h"
#include "features/windows/resources.h"
#include "platform/toolkit/desktop.h"
#include "runtime/typedef/ids/dragobject.h"
#include "runtime/typedef/ids/omcontrol.h"
#include "runtime/typedef/ids/types.h"

namespace kx::ole {

bool OleRecord::is_drag_target() const {
  const bool holds_component = classId == ids::type::olecontrol || classId == ids::type::olecustomcontrol;
  return holds_component && flag(ids::omcontrol::isdragtarget);
}

namespace {

enum class Effect { none, copy, move, link };

Effect effect_of_keys() {
  const ui::Modifiers keys = ui::desktop().modifiers();
  return !keys.control ? Effect::move : keys.shift ? Effect::link : Effect::copy;
}

// Any event may end the source, the target or the drag.
class Drag {
 public:
  Drag(OleRecord& source, Ref<IDataObject> data)
      : source_(std::static_pointer_cast<OleRecord>(source.self())), data_(std::move(data)) {
    if (const draw::ImageRef icon = FN_ResCacheIcon(source.runtime, source.text(ids::dragobject::dragicon)))
      icon_ = {.image = icon, .hot_spot = {icon->size().width / 2, icon->size().height / 2}};
  }

  int16_t run() {
    ui::desktop().cancel_modes();
    ui::desktop().set_capture(source_->widget.get());
    const auto watcher = ui::desktop().watch_input([this](ui::Widget&, const Message& m) { return take(m); });
    move();
    std::function(ui::desktop().run_until)(
        [this] { return over_ || source_->widget->ended() || !source_->widget->has_mouse(); });
    ui::desktop().force_cursor({});
    if (source_->widget->has_mouse()) ui::desktop().set_capture(nullptr);
    const std::shared_ptr<OleRecord> target = target_.lock();
    if (!dropped_ || !willing_) {
      tell(target, kxm_omndragleave);
      return dropped_ ? 0 : 1;
    }
    if (!target || FAILED(put_in(*target->control, data_.get(), effect_ == Effect::link))) return 0;
    tell(target, kxm_omndragdrop);
    if (effect_ == Effect::move) {
      source_->control->Clear();
      return 2;
    }
    return 0;
  }

 private:
  bool take(const Message& m) {
    if (over_) return false;
    if (m.message == WM_KEYDOWN && m.wparam == ui::key_escape) over_ = true;
    else if (m.message == WM_LBUTTONUP) {
      over_ = dropped_ = true;
      effect_ = effect_of_keys();
    } else if (m.message == WM_MOUSEMOVE) move();
    else if (m.message == WM_KEYDOWN || m.message == WM_KEYUP) show();
    return true;
  }

  // False: the script refuses.
  bool tell(const std::shared_ptr<OleRecord>& target, SystemEvent event) {
    return !target || !target->live || target->trigger(event, {source_->value()}).value_or(0) >= 0;
  }

  std::shared_ptr<OleRecord> at_pointer() const {
    const ui::Ref<CtlData> found =
        FN_FindRecordOfWindowOrParent(ui::desktop().widget_at(ui::desktop().pointer()).get());
    const auto target = std::dynamic_pointer_cast<OleRecord>(found);
    return target && target != source_ && target->runtime == source_->runtime && target->is_drag_target() ? target
                                                                                                          : nullptr;
  }

  void move() {
    const std::shared_ptr<OleRecord> now = at_pointer(), before = under_.lock();
    under_ = now;
    if (now != before) {
      if (target_.lock()) tell(std::exchange(target_, {}).lock(), kxm_omndragleave);
      if (now && tell(now, kxm_omndragenter)) target_ = now;
      willing_ = true;
    } else if (target_.lock()) willing_ = tell(now, kxm_omndragwithin);
    show();
  }

  void show() {
    const Effect effect = target_.lock() && willing_ ? effect_of_keys() : Effect::none;
    constexpr const char* names[] = {"not-allowed", "copy", "move", "alias"};
    ui::desktop().force_cursor(effect != Effect::none && icon_ ? icon_ : ui::Cursor{names[int(effect)]});
  }

  const std::shared_ptr<OleRecord> source_;
  const Ref<IDataObject> data_;
  ui::Cursor icon_;
  std::weak_ptr<OleRecord> under_, target_;  // the second has accepted the drag
  bool willing_ = true, over_ = false, dropped_ = false;
  Effect effect_ = Effect::none;  // when it was dropped
};

}  // namespace

int16_t DoDragDrop(OleRecord& source) {
  constexpr int16_t empty = -1, other = -9, cancelled = 1;
  if (source.classId == ids::type::olecustomcontrol) return other;
  if (!source.control->object()) return empty;
  const Ref<IDataObject> data = data_of_component(*source.control);
  if (!data) return other;
  return ui::desktop().has_user() ? Drag(source, data).run() : cancelled;
}

std::optional<int16_t> OleRecord::drag_content(int16_t mode) {
  return mode == no_drag_mode ? std::optional(DoDragDrop(*this)) : std::nullopt;
}

// ---- Files from another program. No control is dragged then, so the events get none.

bool OleRecord::tell_of_files(SystemEvent event) {
  return trigger(event, {node_reference_to(runtime, nullptr, ids::type::dragobject)}).value_or(0) >= 0;
}

bool OleRecord::wants_files() const { return live && is_drag_target() && !runtime->restrictions; }

bool OleRecord::files_over(bool first) {
  if (first) takes_files_ = tell_of_files(kxm_omndragenter);
  return takes_files_ && (first || tell_of_files(kxm_omndragwithin));
}

void OleRecord::files_left() {
  if (std::exchange(takes_files_, false)) tell_of_files(kxm_omndragleave);
}

void OleRecord::files_dropped(const std::string& uris, bool link) {
  const auto keep = self();
  takes_files_ = false;
  const Ref<IDataObject> data = com::data_object({{com::files_type, uris}});
  if (OleQueryCreateFromData(data.get(), link) != S_OK || FAILED(put_in(*control, data.get(), link)))
    return void(tell_of_files(kxm_omndragleave));
  tell_of_files(kxm_omndragdrop);
}

}  // namespace kx::ole
