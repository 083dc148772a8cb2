// How a graph is to look, read from the fields of a control or the attributes of an element, which have the same names.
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

// By paths such as "values.dispattr.format".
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

struct TextLook {
  draw::Font font;
  Color color;
  draw::Fill back;
  draw::Align align = draw::Align::center;
  double degrees = 0;  // against the clock
  std::u16string format;
  Display display;

  std::u16string shown(Text text, const TextAbout& about = {}) const {
    return display ? display(text, about) : std::u16string(text);
  }
  std::u16string formatted(const Datum&, Text usual_format = {}) const;
};

using Line = std::optional<draw::Dashes>;
constexpr Line line_of(int linestyle) {
  return linestyle >= 0 && linestyle < 5 ? Line(draw::Dashes(linestyle)) : Line();
}
constexpr draw::Hatch hatch_of(int pattern) { return draw::Hatch(pattern >= 0 && pattern < 7 ? pattern : 0); }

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
  double base = 0;  // of a logarithmic scale
  int major_divisions = 0;
  int minor_divisions = 0;
  int every = 0;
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
  double overlap, gap;                             // in widths of a bar
  double elevation, rotation, perspective, depth;  // two angles in radians, and two factors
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
  Color faint(double part) const { return mix(back.alpha ? back : Color::hex(0xFFFFFF), ink, part); }
};

class Store;
struct Expression;
// It holds the store and the expression.
Display display_by(Store&, std::shared_ptr<const Expression>);

}  // namespace kx::ravelin
