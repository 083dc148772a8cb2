// The icon that stands for a component where a control doesn't show its contents.
#pragma once
#include "features/ole/ole.h"
#include "include/kx/controls.h"
#include "platform/com/compound/compound.h"
#include "platform/toolkit/widget.h"

namespace kx::ole {

struct Icon {
  draw::ImageRef picture;
  std::u16string label;
};

draw::ImageRef picture_in(const std::optional<std::u16string>& path);  // null unless it is a picture
Icon icon_of_class(const CLSID&, std::u16string_view label);           // a registered picture, else the desktop's
Icon icon_of_file(const std::u16string& path);
Icon icon_of(IOleObject*);  // the icon of its class, with the name of the class, or of a link's file

void draw_icon(ui::Canvas&, ui::Size, const Icon&, const ui::Font&, ui::Color text);

// An icon that a person has chosen is stored with the component.
void save_icon(com::Element& storage, const Icon&);
std::optional<Icon> load_icon(const com::Element& storage);

// The look: a picture of the component, stored with it when it is saved, so that a grid can show the component without
// running its code. The picture is at most this large, and shows the upper left corner of a larger component.
constexpr ui::Size largest_look{480, 240};
constexpr int32_t look_scale = 2;  // pixels of the picture to one of the screen
void save_look(com::Element& storage, const draw::Image&);
draw::ImageRef load_look(const com::Element& storage);
void forget_look(com::Element& storage);

}  // namespace kx::ole
