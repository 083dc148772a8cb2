// The class animation.
#include "runtime/typedef/ids/animation.h"

#include "features/windows/method.h"
#include "features/windows/resources.h"
#include "platform/text/text.h"
#include "platform/toolkit/controls/picture.h"

namespace kx {
namespace {

namespace f = ids::animation;
using ui::Animation;

class AnimationRecord final : public CtlData {
 public:
  std::u16string name;  // of the clip that was last opened
};

// With `originalsize` the control takes the size of the clip.
void fit_to_clip(CtlData& c) {
  const draw::ImageRef clip = c.as<Animation>().clip();
  const ui::Rect now = c.bounds();
  if (clip && c.flag(f::originalsize)) c.set_bounds({now.x, now.y, clip->size().width, clip->size().height});
  c.store_size();
}

// Opens the clip, unless the same name is assigned again, and plays it if it is to play by itself.
void open_clip(CtlData& c, const Field&) {
  const std::u16string name = c.text(f::animationname);
  std::u16string& opened = static_cast<AnimationRecord&>(c).name;
  const bool same = same_name(opened, name);
  opened = name;
  if (same && c.assigned == f::animationname) return;
  draw::ImageRef clip = FN_ResCreateBitmap(c.runtime, name);
  if (clip && c.flag(f::transparent)) {
    const ui::Color background = clip->pixel({0, 0});
    if (background.alpha) clip = clip->cut_out(background);  // many a GIF has a transparent one already
  }

  Animation& animation = c.as<Animation>();
  animation.set_clip(clip);
  animation.set_centered(!c.flag(f::originalsize));
  if (c.flag(f::autoplay)) animation.play(0, -1, -1);
  if (c.assigned == f::originalsize || c.assigned == f::animationname) fit_to_clip(c);
}

// Whoever gives it another size doesn't want the clip's.
void give_up_original_size(CtlData& c, const Field&) {
  const draw::ImageRef clip = c.as<Animation>().clip();
  if (clip && clip->size() == c.bounds().size()) return;
  c.store_number(f::originalsize, false);
  c.as<Animation>().set_centered(true);
}

constexpr Field fields[] = {
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetBorder, {f::border, f::borderstyle}},
    {set<&ui::Widget::set_tip>, {f::fluxtiptext}},
    {open_clip, {f::animationname, f::originalsize, f::autoplay, f::transparent}},
    {give_up_original_size, {f::width, f::height}, Field::when_assigned},
};

constexpr Notification notifications[] = {
    {Animation::started, kxm_animatestart},
    {Animation::stopped, kxm_animatestop},
};

// Frames and repetitions; -1 stands for the last frame, or for no end.
constexpr bool is_count(int32_t n) { return n >= -1 && n <= 0xFFFF; }

}  // namespace

extern const ControlClass animation_control{.make = make_control<Animation, AnimationRecord>,
                                            .base = &button_like,
                                            .fields = fields,
                                            .notifications = notifications};

int32_t fnPlayAnimation(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](Animation& animation, int32_t from, int32_t to, int32_t times) {
    if (!is_count(from) || !is_count(to) || !is_count(times)) return -1;
    const bool plays = animation.play(from, to, times);
    return plays ? 1 : -1;
  });
}

int32_t fnSeekAnimation(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](Animation& animation, int32_t frame) {
    if (!is_count(frame)) return -1;
    const bool shown = animation.play(frame, frame, 1);
    return shown ? 1 : -1;
  });
}

int32_t fnStopAnimation(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](Animation& animation) {
    const bool stopped = animation.stop();
    return stopped ? 1 : -1;
  });
}

}  // namespace kx
