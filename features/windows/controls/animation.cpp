// The class animation: a control that plays a clip.
#include "runtime/typedef/ids/animation.h"

#include "features/windows/method.h"
#include "features/windows/resources.h"
#include "platform/text/text.h"
#include "platform/toolkit/controls/picture.h"

namespace kx {
namespace {

namespace f = ids::animation;  // the fields
using ui::Animation;

class AnimationRecord final : public CtlData {
 public:
  std::u16string name;  // of the clip that was last opened
};

void fit_to_clip(CtlData& control) {
  const draw::ImageRef clip = control.as<Animation>().clip();
  const ui::Rect now = control.bounds();
  if (clip && control.flag(f::originalsize))
    control.set_bounds({now.x, now.y, clip->size().width, clip->size().height});
  control.store_size();
}

void open_clip(CtlData& control, const Field&) {
  const std::u16string name = control.text(f::animationname);
  std::u16string& opened = static_cast<AnimationRecord&>(control).name;
  const bool is_open = same_name(opened, name);
  opened = name;
  if (is_open && control.assigned == f::animationname) return;
  draw::ImageRef clip = FN_ResCreateBitmap(control.runtime, name);
  if (clip && control.flag(f::transparent)) {
    const ui::Color background = clip->pixel({0, 0});
    if (background.alpha) clip = clip->cut_out(background);  // the background of many a GIF is transparent already
  }

  Animation& animation = control.as<Animation>();
  animation.set_clip(clip);
  animation.set_centered(!control.flag(f::originalsize));
  if (control.flag(f::autoplay)) animation.play(/*from=*/0, /*to=*/-1, /*times=*/-1);  // all of it, for ever
  // At creation the control keeps the size that its fields say.
  if (control.assigned == f::originalsize || control.assigned == f::animationname) fit_to_clip(control);
}

// A script that gives the control another size doesn't want that of the clip.
void give_up_original_size(CtlData& control, const Field&) {
  const draw::ImageRef clip = control.as<Animation>().clip();
  if (clip && clip->size() == control.bounds().size()) return;
  control.store_number(f::originalsize, false);
  control.as<Animation>().set_centered(true);
}

constexpr Field fields[] = {
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetBorder, {f::border, f::borderstyle}},
    {set<&ui::Widget::set_tip>, {f::fluxtiptext}},
    {open_clip, {f::animationname, f::originalsize, f::autoplay, f::transparent}},
    {give_up_original_size, {f::width, f::height}, Field::when_assigned},
};

constexpr NoticeRow notices[] = {
    {Animation::started, kxm_animatestart},
    {Animation::stopped, kxm_animatestop},
};

// Frames and repetitions have 16 bits; -1 stands for the last frame, or for no end.
constexpr bool is_count(int32_t number) { return number >= -1 && number <= 0xFFFF; }

}  // namespace

extern const ControlClass animation_control{
    .make = make_control<Animation, AnimationRecord>, .base = &button_like, .fields = fields, .notices = notices};

int32_t fnPlayAnimation(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](Animation& animation, int32_t from, int32_t to, int32_t times) {
    if (!is_count(from) || !is_count(to) || !is_count(times)) return -1;
    return animation.play(from, to, times) ? 1 : -1;
  });
}

int32_t fnSeekAnimation(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](Animation& animation, int32_t frame) {
    if (!is_count(frame)) return -1;
    return animation.play(frame, frame, /*times=*/1) ? 1 : -1;
  });
}

int32_t fnStopAnimation(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](Animation& animation) { return animation.stop() ? 1 : -1; });
}

}  // namespace kx
