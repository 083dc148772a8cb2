// How a graph shall look. This is read from the fields of a graph control, or from the attributes of a graph that is an
// element of a data store's definition. The fields and the attributes have the same names.
#pragma once
#include <functional>

#include "features/ravelin/graphs/model.h"
#include "platform/draw/draw.h"

namespace kx::ravelin {

using draw::Color;
using draw::Rect;

// Each text of a graph can have a `displayexpression`, which gives what is shown in place of the text. Besides the
// text, such an expression can use what the text is about: a series, a category or a value.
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
  // The font of one kind of text, which `part` names, such as "titledispattr.". If its height is 0 or its face "", the
  // script has chosen none.
  virtual draw::Font font(const std::u16string& part) = 0;
  virtual Display display(Text path) = 0;  // empty without an expression

 protected:
  ~Properties() = default;
};

// How one kind of text is written.
struct TextLook {
  draw::Font font;
  Color color;
  draw::Fill back;
  draw::Align align = draw::Align::center;
  double degrees = 0;  // by which the text is turned against the clock
  std::u16string format;
  Display display;

  // What the `displayexpression` gives in place of the text; without such an expression, the text itself.
  std::u16string shown(Text text, const TextAbout& about = {}) const {
    if (display) return display(text, about);
    return std::u16string(text);
  }
  // A value as text, by `format` or else by `usual_format`. A value that suits neither format is written plainly.
  std::u16string formatted(const Datum&, Text usual_format = {}) const;
};

// Scripts know lines and patterns by their numbers in draw::Dashes and draw::Hatch. Any other number stands for none.
using Line = std::optional<draw::Dashes>;
constexpr Line line_of(int linestyle) {
  const bool exists = linestyle >= 0 && linestyle <= int(draw::Dashes::dash_dot_dot);
  return exists ? Line(draw::Dashes(linestyle)) : Line();
}
constexpr draw::Hatch hatch_of(int pattern) {
  const bool exists = pattern >= 0 && pattern <= int(draw::Hatch::diagonal_cross);
  return exists ? draw::Hatch(pattern) : draw::Hatch::none;
}

// How an axis is divided, labelled and drawn.
struct AxisLook {
  enum Ticks { no_ticks, inside, outside, across };
  enum Unit { automatic, years, months, days, hours, minutes, seconds, microseconds };

  std::u16string label;     // the title of the axis
  TextLook label_text;      // how that title looks
  TextLook text;            // how the labels at the marks look
  bool autoscale = true;    // false: the script has chosen the ends of the axis
  bool shaded = false;      // the wall of the axis has the colour GraphLook::shade
  bool cumulative = false;  // each value is shown as the sum of all values up to it
  bool percent = false;     // each value is shown as its percentage of all values
  double least = 0;         // the chosen ends of an axis of numbers
  double most = 0;
  Datum first_moment;  // the chosen ends of an axis of moments
  Datum last_moment;
  double round_to = 0;  // the ends lie at multiples of so many `round_unit`; 0: where they look best
  Unit round_unit = automatic;
  double base = 0;          // of a logarithmic scale; 0: a linear one
  int major_divisions = 0;  // 0: chosen by the room there is
  int minor_divisions = 0;
  int every = 0;   // which marks have a label: 1 all, 2 every second
  Line frame;      // around the wall
  Line primary;    // the axis itself
  Line secondary;  // the edge opposite
  Line major_grid;
  Line minor_grid;
  Line drop;    // from a point to the axis
  Line origin;  // through zero
  Ticks major_ticks = no_ticks;
  Ticks minor_ticks = no_ticks;
};

struct GraphLook {
  enum Legend { no_legend, left, right, top, bottom };  // where the legend stands
  static constexpr double usual_gap = .705;  // for `gap`; scripts can't choose it, since they give whole percentages

  // `font` and `ink` are used where the properties choose none. Texts with `autosize` are larger in a larger graph.
  GraphLook(Properties&, draw::Size, const draw::Font& font, Color ink);

  GraphType type;
  Color ink;
  Color back;
  Color shade;       // of walls that are `shaded`
  double overlap;    // of neighbouring bars, in widths of a bar
  double gap;        // between categories, in widths of a bar
  double elevation;  // this and `rotation`: from where a graph with depth is seen, in radians
  double rotation;
  double perspective;  // how much smaller the back is than the front: .5 for half as large
  double depth;        // as a multiple of the usual depth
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

  bool is_3d() const { return type >= GraphType::area_3d; }  // the first of the types with depth
  // A colour between the ground (0) and the ink (1). A ground that isn't painted counts as white.
  Color faint(double part) const { return mix(back.alpha ? back : Color::hex(0xFFFFFF), ink, part); }
};

class Store;
struct Expression;
// Shows texts by an expression. The result keeps both the store and the expression alive.
Display display_by(Store&, std::shared_ptr<const Expression>);

}  // namespace kx::ravelin
