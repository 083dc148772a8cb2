// How a graph shall look. That is read from the fields of a control or from the attributes of an element, which have
// the same names.
#pragma once
#include <functional>

#include "features/ravelin/graphs/model.h"
#include "platform/draw/draw.h"

namespace kx::ravelin {

using draw::Color;
using draw::Rect;

// What a `displayexpression` sees besides the text.
struct TextAbout {
  Text series = {};
  Text category = {};
  double value = NAN;
  double percent = NAN;
};
using Display = std::function<std::u16string(Text, const TextAbout&)>;

// Where a look is read from. Paths are such as "values.dispattr.format".
class Properties {
 public:
  virtual double number(Text path) = 0;
  virtual std::u16string text(Text path) = 0;
  virtual Datum moment(Text path) = 0;
  virtual draw::Font font(const std::u16string& part) = 0;  // of "titledispattr." and so on; 0 and "": not chosen
  virtual Display display(Text path) = 0;                   // empty without an expression

 protected:
  ~Properties() = default;
};

// How one kind of text is written.
struct TextLook {
  draw::Font font;
  Color color;
  draw::Fill back;
  draw::Align align = draw::Align::center;
  double degrees = 0;  // against the clock
  std::u16string format;
  Display display;

  // What stands there in place of the text, as a `displayexpression` says.
  std::u16string shown(Text text, const TextAbout& about = {}) const {
    if (display) return display(text, about);
    return std::u16string(text);
  }
  std::u16string formatted(const Datum&, Text usual_format = {}) const;
};

// Scripts know lines and patterns by numbers; another number stands for none.
using Line = std::optional<draw::Dashes>;
constexpr Line line_of(int linestyle) {
  const bool exists = linestyle >= 0 && linestyle < 5;
  return exists ? Line(draw::Dashes(linestyle)) : Line();
}
constexpr draw::Hatch hatch_of(int pattern) {
  const bool exists = pattern >= 0 && pattern < 7;
  return exists ? draw::Hatch(pattern) : draw::Hatch(0);
}

// How an axis is divided, labelled and drawn.
struct AxisLook {
  enum Ticks { no_ticks, inside, outside, across };
  enum Unit { automatic, years, months, days, hours, minutes, seconds, microseconds };

  std::u16string label;
  TextLook text;
  TextLook label_text;
  bool autoscale = true;
  bool shaded = false;
  bool cumulative = false;
  bool percent = false;
  double least = 0;
  double most = 0;
  double round_to = 0;
  Datum first_moment;
  Datum last_moment;
  Unit round_unit = automatic;
  double base = 0;          // of a logarithmic scale; 0: a linear one
  int major_divisions = 0;  // 0: chosen by the room there is
  int minor_divisions = 0;
  int every = 0;  // which marks have a label: 1 all, 2 every second
  Line frame;
  Line primary;
  Line secondary;
  Line major_grid;
  Line minor_grid;
  Line drop;
  Line origin;
  Ticks major_ticks = no_ticks;
  Ticks minor_ticks = no_ticks;
};

struct GraphLook {
  enum Legend { no_legend, left, right, top, bottom };
  static constexpr double usual_gap = .705;  // no whole percentage, so none that a script has chosen

  // `font` and `ink` hold where the properties choose none; texts with `autosize` follow the size.
  GraphLook(Properties&, draw::Size, const draw::Font&, Color ink);

  GraphType type;
  Color ink;
  Color back;
  Color shade;
  double overlap;    // of neighbouring bars, in widths of a bar
  double gap;        // between categories, likewise
  double elevation;  // from where a graph with depth is seen: angles in radians
  double rotation;
  double perspective;  // by which part the back is smaller than the front
  double depth;        // against the usual one
  std::u16string title;
  Legend legend;
  bool nulls_as_zero;
  TextLook title_text;
  TextLook legend_text;
  TextLook pie_text;
  AxisLook series;
  AxisLook category;
  AxisLook values;
  bool for_paper = false;

  bool is_3d() const { return type >= GraphType::area_3d; }
  // A colour between the ground (0) and the ink (1).
  Color faint(double part) const { return mix(back.alpha ? back : Color::hex(0xFFFFFF), ink, part); }
};

class Store;
struct Expression;
// Shows texts by an expression. The result keeps both the store and the expression alive.
Display display_by(Store&, std::shared_ptr<const Expression>);

}  // namespace kx::ravelin
