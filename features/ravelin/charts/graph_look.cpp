// Reading the look of a graph.
#include "features/ravelin/charts/graph_look.h"

#include <numbers>

#include "features/ravelin/store/calculator.h"
#include "platform/toolkit/look.h"

namespace kx::ravelin {
namespace {

// Controls and elements begin with these colours, so they can't be told from none.
bool is_usual_ink(int32_t color) { return color == 0 || color == 0x2000000; }
bool is_usual_back(int32_t color) { return color == 0xFFFFFF || color == 0x40000000; }

// The base of a logarithmic scale; 0 for a linear one.
double logarithm_base(int32_t scale_type) {
  switch (scale_type) {
    case 1: return 10;
    case 2: return std::numbers::e;
    default: return 0;
  }
}

// Reads the texts and axes of a graph. `growth_` is by how much texts with `autosize` follow the graph's size.
class Reader {
 public:
  Reader(Properties& from, const GraphLook& look, const draw::Font& font, draw::Size size)
      : from_(from), look_(look), font_(font),
        growth_(std::clamp(std::min(size.width / 400., size.height / 260.), .7, 3.)) {
    if (font_.height <= 0) font_.height = 12;
  }

  // `size`, `weight` and `strength` are the usual ones for this kind of text.
  TextLook text(const std::u16string& part, double size, int16_t weight, double strength) {
    TextLook text;
    text.font = from_.font(part);
    if (text.font.face.empty() && !text.font.fixed_pitch) text.font.face = font_.face;
    if (text.font.height <= 0) text.font.height = float(std::round(font_.height * size));
    if (!whole(part + u"weight")) text.font.weight = std::max(weight, font_.weight);
    if (whole(part + u"autosize")) text.font.height = float(std::round(text.font.height * growth_));
    const int32_t color = whole(part + u"textcolor");
    const int32_t back = whole(part + u"backcolor");
    text.color = look_.faint(strength);
    if (!is_usual_ink(color)) text.color = ui::look::script_color(color);
    Color ground = draw::transparent;
    if (!is_usual_back(back)) ground = ui::look::script_color(back);
    text.back = {ground, hatch_of(whole(part + u"fillpattern")), text.color.faded(.25)};
    text.align = draw::Align(std::clamp(whole(part + u"alignment"), 0, 2));
    text.degrees = std::remainder(whole(part + u"escapement") / 10., 360);
    text.format = from_.text(part + u"format");
    text.display = from_.display(part + u"displayexpression");
    return text;
  }

  // `name` ends with a point, as in "values.".
  AxisLook axis(const std::u16string& name) {
    const auto get = [&](const char16_t* field) { return whole(name + field); };
    AxisLook axis;
    axis.label = from_.text(name + u"label");
    axis.text = text(name + u"dispattr.", .92, 400, .68);
    axis.label_text = text(name + u"labeldispattr.", .92, 400, .85);
    axis.autoscale = get(u"autoscale");
    axis.shaded = get(u"shadebackedge");
    axis.cumulative = get(u"scalevalue") & 1;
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
  shade = faint(.05);  // of these two
  if (shade_color) shade = ui::look::script_color(shade_color);
  overlap = std::clamp(read.whole(u"overlappercent"), -100, 100) / 100.;
  const int32_t spacing = read.whole(u"spacing");  // in percent; negative: not chosen
  gap = usual_gap;
  if (spacing >= 0) gap = std::min(spacing, 1000) / 100.;

  // Seen straight from the front there would be no depth, so two zeros mean the usual view.
  int up = std::clamp(read.whole(u"elevation"), 0, 90);
  int round = read.whole(u"rotation");
  if (type == GraphType::pie || type == GraphType::pie_3d) {
    if (!up) up = 35;
  } else if (!up && !round) {
    up = 20;
    round = 25;
  } else {
    round = std::clamp(round, -90, 90);
  }
  elevation = up * std::numbers::pi / 180;
  rotation = round * std::numbers::pi / 180;
  perspective = std::clamp(read.whole(u"perspective"), 0, 100) / 200.;
  const int32_t depth_percent = read.whole(u"depth");
  depth = 1;
  if (depth_percent > 0) depth = std::min(depth_percent, 500) / 100.;

  title = from.text(u"title");
  legend = Legend(std::clamp(read.whole(u"legend"), 0, int(bottom)));
  nulls_as_zero = read.whole(u"plotnulldata");
  title_text = read.text(u"titledispattr.", 1.08, 700, 1);
  legend_text = read.text(u"legenddispattr.", .92, 400, .68);
  pie_text = read.text(u"piedispattr.", .92, 400, .85);
  series = read.axis(u"series.");
  category = read.axis(u"category.");
  values = read.axis(u"values.");
}

// By the script's format, else the usual one. A value that neither fits is written plainly.
std::u16string TextLook::formatted(const Datum& datum, Text usual_format) const {
  if (datum.null()) return {};
  std::optional<DisplayFormat> picture;
  if (!format.empty()) picture = compile_format(format, datum.type);
  if (!picture) picture = compile_format(usual_format, datum.type);
  if (!picture) return datum.name();
  std::u16string text;
  if (datum.type == type_string) format_string(text, *picture, datum.text);
  else if (datum.type == type_double) format_double(text, *picture, datum.number);
  else format_datetime(text, *picture, datum.moment);
  return text;
}

Display display_by(Store& store, std::shared_ptr<const Expression> expression) {
  return [store = store.shared_from_this(), expression](Text text, const TextAbout& about) {
    if (store->stopped()) return std::u16string(text);
    const Value variables[] = {text, about.series, about.category, Datum(about.value).value(),
                               Datum(about.percent).value()};
    Calculator calculator(*store);
    calculator.variables = variables;
    return plain_text(calculator(*expression, calculator.place(store->current_row())), expression->type);
  };
}

}  // namespace kx::ravelin
