// Colours, pictures, icons and pointers as scripts name them. A name is a stock name with "!" at its end, an entry of
// one of the application's libraries, or a file. A picture is loaded once, and shared by all who ask for it while
// anybody has it.
#pragma once
#include "platform/file/file_state.h"
#include "platform/toolkit/input.h"
#include "runtime/model/session.h"

namespace kx {

constexpr int32_t transparent_color = 0x20000000;  // a bit in a script's number for a colour

// The colour for a script's number. With the bit `transparent_color`, its alpha is 0, and red, green and blue are kept.
ui::Color FN_ResolveColor(int32_t value);

// All give null for what is missing, damaged or no picture. A caller that hands over a FileReading can ask it later
// whether the picture may have changed.
draw::ImageRef FN_ResCreateBitmap(ObThis*, std::u16string_view name,
                                  FileReading* = nullptr);  // also stock icons, in 16 pixels
draw::ImageRef FN_ResCreateBitmap3D(ObThis*, std::u16string_view name,
                                    FileReading* = nullptr);  // the same, through map_3d_colors
draw::ImageRef FN_ResCacheIcon(ObThis*, std::u16string_view name,
                               int32_t stock_side = 32);  // the side of stock icons, in pixels
ui::Cursor FN_ResCacheCursor(ObThis*, std::u16string_view name);

// Whether the name stands for another picture by now. One that can't be read, since it is just being written, is none.
bool FN_ResHasNewPicture(ObThis*, std::u16string_view name, const FileReading& last);

// Old pictures were drawn for grey buttons. This gives their greys the colours that buttons have here.
draw::ImageRef map_3d_colors(const draw::ImageRef&);

// The pictures of a list, tree or tab. They are drawn in one size: Canvas::image stretches them.
struct PictureList {
  ui::Size size;                     // a side of 0 becomes that of the first picture
  int32_t mask = transparent_color;  // the colour that is left out of pictures added from now on; at first: none
  std::vector<draw::ImageRef> pictures;

  const draw::Image* at(int32_t number) const {  // from 1; null when there is none
    if (number < 1 || size_t(number) > pictures.size()) return nullptr;
    return pictures[size_t(number) - 1].get();
  }
};

// Adds a picture to the list, and answers its number, or -1. With `small` an icon has a side of 16 pixels, else of 32.
int32_t FN_ResAddListPicture(ObThis*, PictureList&, std::u16string_view name, bool small = true);

}  // namespace kx
