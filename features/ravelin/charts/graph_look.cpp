// Reading the look of a graph.
#include "features/ravelin/charts/graph_look.h"

#include <numbers>

#include "features/ravelin/store/calculator.h"
#include "platform/toolkit/look.h"

namespace kx::ravelin {
namespace {

// Controls and elements begin with these colours. They count as not chosen, since nobody can tell whether a script has
// chosen them.
bool is_usual_ink(int32_t color) { return color == 0 || color == 0x2000000; }
bool is_usual_back(int32_t color) { return color == 0xFFFFFF || color == 0x40000000; }

double logarithm_base(int32_t scale_type) {
  switch (scale_type) {
    case 1: return 10;
    case 2: return std::numbers::e;
    default: return 0;
  }
}

// Reads the texts and axes of a graph. A graph of 400 by 260 pixels shows its texts in the sizes that were chosen; in a
// larger or smaller one, those with `autosize` are larger or smaller, too, by the factor `growth_`.
class Reader {
 public:
  Reader(Properties& from, const GraphLook& look, const draw::Font& font, draw::Size size)
      : from_(from), look_(look), font_(font),
        growth_(std::clamp(std::min(size.width / 400., size.height / 260.), .7, 3.)) {
    if (font_.height <= 0) font_.height = 12;
  }

  // How a kind of text looks where the script has chosen nothing.
  struct Usual {
    double size;  // as a multiple of the size of the graph's own font
    int16_t weight;
    double strength;  // of the colour, from the ground (0) to the ink (1)
  };

  // `part` ends with a point, as in "titledispattr.".
  TextLook text(const std::u16string& part, const Usual& usual) {
    TextLook text;
    text.font = from_.font(part);
    const bool has_font = !text.font.face.empty() || text.font.fixed_pitch;  // `fixed_pitch` alone chooses one, too
    if (!has_font) text.font.face = font_.face;
    if (text.font.height <= 0) text.font.height = float(std::round(font_.height * usual.size));
    if (!whole(part + u"weight")) text.font.weight = std::max(usual.weight, font_.weight);
    if (whole(part + u"autosize")) text.font.height = float(std::round(text.font.height * growth_));
    const int32_t color = whole(part + u"textcolor");
    const int32_t back = whole(part + u"backcolor");
    text.color = look_.faint(usual.strength);
    if (!is_usual_ink(color)) text.color = ui::look::script_color(color);
    Color ground = draw::transparent;
    if (!is_usual_back(back)) ground = ui::look::script_color(back);
    const Color hatch_color = text.color.faded(.25);
    text.back = {ground, hatch_of(whole(part + u"fillpattern")), hatch_color};
    text.align = draw::Align(std::clamp(whole(part + u"alignment"), 0, 2));
    text.degrees = std::remainder(whole(part + u"escapement") / 10., 360);  // scripts give tenths of a degree
    text.format = from_.text(part + u"format");
    text.display = from_.display(part + u"displayexpression");
    return text;
  }

  // `name` ends with a point, as in "values.".
  AxisLook axis(const std::u16string& name) {
    const auto get = [&](const char16_t* field) { return whole(name + field); };
    // `& 7` and `& 3` keep the numbers of enumerated values within their enumerations.
    AxisLook axis;
    axis.label = from_.text(name + u"label");
    axis.text = text(name + u"dispattr.", {.size = .92, .weight = 400, .strength = .68});
    axis.label_text = text(name + u"labeldispattr.", {.size = .92, .weight = 400, .strength = .85});
    axis.autoscale = get(u"autoscale");
    axis.shaded = get(u"shadebackedge");
    axis.cumulative = get(u"scalevalue") & 1;  // scalecumulativepercent has both bits
    axis.percent = get(u"scalevalue") & 2;
    axis.least = from_.number(name + u"minimumvalue");
    axis.most = from_.number(name + u"maximumvalue");
    axis.first_moment = from_.moment(name + u"minvaldatetime");
    axis.last_moment = from_.moment(name + u"maxvaldatetime");
    axis.round_to = from_.number(name + u"roundto");
    axis.round_unit = AxisLook::Unit(get(u"roundtounit") & 7);
    axis.base = logarithm_base(get(u"scaletype"));
    axis.major_divisions = std::clamp(get(u"majordivisions"), 0, 200);
    axis.minor_divisions = std::clamp(get(u"minordivisions"), 0, 20);
    axis.every = std::max(get(u"displayeverynlabels"), 1);
    axis.frame = line_of(get(u"frame"));
    axis.origin = line_of(get(u"originline"));
    axis.drop = line_of(get(u"droplines"));
    axis.primary = line_of(get(u"primaryline"));
    axis.secondary = line_of(get(u"secondaryline"));
    axis.major_grid = line_of(get(u"majorgridline"));
    axis.minor_grid = line_of(get(u"minorgridline"));
    axis.major_ticks = AxisLook::Ticks(get(u"majortic") & 3);
    axis.minor_ticks = AxisLook::Ticks(get(u"minortic") & 3);
    return axis;
  }

  int32_t whole(Text path) { return int32_t(std::clamp<double>(from_.number(path), INT32_MIN, INT32_MAX)); }

 private:
  Properties& from_;
  const GraphLook& look_;
  draw::Font font_;
  const double growth_;
};

}  // namespace

GraphLook::GraphLook(Properties& from, draw::Size size, const draw::Font& font, Color usual_ink) {
  Reader read(from, *this, font, size);
  type = graph_type(read.whole(u"graphtype"));
  const int32_t text_color = read.whole(u"textcolor");
  const int32_t shade_color = read.whole(u"shadecolor");
  ink = usual_ink;
  if (!is_usual_ink(text_color)) ink = ui::look::script_color(text_color);
  back = ui::look::script_color(read.whole(u"backcolor"));
  shade = faint(.05);  // a mixture of `back` and `ink`, which are known by now
  if (shade_color) shade = ui::look::script_color(shade_color);
  overlap = std::clamp(read.whole(u"overlappercent"), -100, 100) / 100.;
  const int32_t spacing = read.whole(u"spacing");  // in percent; negative: not chosen
  gap = usual_gap;
  if (spacing >= 0) gap = std::min(spacing, 1000) / 100.;

  // Seen straight from the front there would be no depth, so two zeros mean the usual view.
  int degrees_up = std::clamp(read.whole(u"elevation"), 0, 90);
  int degrees_around = read.whole(u"rotation");
  if (type == GraphType::pie || type == GraphType::pie_3d) {
    if (!degrees_up) degrees_up = 35;
  } else if (!degrees_up && !degrees_around) {
    degrees_up = 20;
    degrees_around = 25;
  } else {
    degrees_around = std::clamp(degrees_around, -90, 90);
  }
  elevation = degrees_up * std::numbers::pi / 180;
  rotation = degrees_around * std::numbers::pi / 180;
  perspective = std::clamp(read.whole(u"perspective"), 0, 100) / 200.;  // 100 makes the back half as large
  const int32_t depth_percent = read.whole(u"depth");
  depth = 1;
  if (depth_percent > 0) depth = std::min(depth_percent, 500) / 100.;

  title = from.text(u"title");
  constexpr int last_legend = Legend::bottom;
  legend = Legend(std::clamp(read.whole(u"legend"), 0, last_legend));
  nulls_as_zero = read.whole(u"plotnulldata");
  title_text = read.text(u"titledispattr.", {.size = 1.08, .weight = 700, .strength = 1});
  legend_text = read.text(u"legenddispattr.", {.size = .92, .weight = 400, .strength = .68});
  pie_text = read.text(u"piedispattr.", {.size = .92, .weight = 400, .strength = .85});
  series = read.axis(u"series.");
  category = read.axis(u"category.");
  values = read.axis(u"values.");
}

std::u16string TextLook::formatted(const Datum& datum, Text usual_format) const {
  if (datum.null()) return {};
  std::optional<DisplayFormat> compiled;
  if (!format.empty()) compiled = compile_format(format, datum.type);
  if (!compiled) compiled = compile_format(usual_format, datum.type);
  if (!compiled) return datum.name();
  std::u16string text;
  if (datum.type == type_string) format_string(text, *compiled, datum.text);
  else if (datum.type == type_double) format_double(text, *compiled, datum.number);
  else format_datetime(text, *compiled, datum.moment);
  return text;
}

Display display_by(Store& store, std::shared_ptr<const Expression> expression) {
  return [store = store.shared_from_this(), expression](Text text, const TextAbout& about) {
    if (store->stopped()) return std::u16string(text);
    // In the order of graph_variables.
    const Value variables[] = {text, about.series, about.category, Datum(about.value).value(),
                               Datum(about.percent).value()};
    Calculator calculator(*store);
    calculator.variables = variables;
    return plain_text(calculator(*expression, calculator.place(store->current_row())), expression->type);
  };
}

}  // namespace kx::ravelin
