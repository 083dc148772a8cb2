// A graph laid out: shapes and texts at their places, each knowing what it stands for. The screen, paper and the
// pointer all use the same one.
#pragma once
#include "features/ravelin/charts/graph_look.h"
#include "features/ravelin/graphs/graphs.h"

namespace kx::ravelin {

// A place in the picture, or the way from one place to another. In pixels, down from the top left.
struct ScenePoint {
  double x = 0;
  double y = 0;
  ScenePoint operator+(ScenePoint other) const { return {x + other.x, y + other.y}; }
  ScenePoint operator-(ScenePoint other) const { return {x - other.x, y - other.y}; }
  ScenePoint operator*(double factor) const { return {x * factor, y * factor}; }
  bool operator==(const ScenePoint&) const = default;
};
using Outline = std::vector<ScenePoint>;
Outline outline_of(Rect);
double signed_area(const Outline&);  // positive when it runs with the clock

struct Stroke {
  Line dashes = {};  // none: no line
  Color color = {};
  double width = 1;
};

// An area, or a line that is open.
struct Shape {
  Outline points;
  bool closed = true;
  draw::Fill fill = {};
  Stroke stroke = {};
  GraphHit hit = {};  // `itself`: the pointer looks through it
};

// A text at its place.
struct Caption {
  std::u16string text;
  draw::Size size;  // a longer text is cut short
  ScenePoint middle;
  double degrees;  // by which the text is turned against the clock
  draw::Font font;
  Color color;
  draw::Fill back;
  draw::Align align;
  GraphHit hit;

  Outline outline() const;
  draw::Size extent() const;  // of the upright box around the turned text
};

struct Scene {
  Rect area;
  Color back = draw::transparent;
  bool for_paper = false;
  std::vector<Shape> shapes = {};  // from the back
  std::vector<Caption> captions = {};

  // A text with its size, still to be placed and added. Lines end only where the text has a line end.
  Caption caption(std::u16string, const TextLook&, int32_t widest, GraphHit) const;
  bool add_if_free(Caption);  // false where another text lies already, and beyond the area
  void add_line(ScenePoint from, ScenePoint to, Stroke, GraphHit = {});
  void add_symbol(ScenePoint, int symbol, Color, double radius, GraphHit);

  void paint(draw::Canvas&) const;
  GraphHit at(ScenePoint) const;
};

Scene compose(const GraphModel&, const GraphLook&, draw::Size);
std::vector<uint8_t> png_of(draw::Size, const std::function<void(draw::Canvas&)>& paint);
std::u16string write_pdf(const std::string& path, draw::Size, const std::function<void(draw::Canvas&)>& paint);

// ---- For the parts that compose

void add_plot(Scene&, const GraphModel&, const GraphLook&, Rect room);
void add_pies(Scene&, const GraphModel&, const GraphLook&, Rect room);

// The style of a series or a point, as paint.
struct Paint {
  Paint(const GraphModel&, size_t series, GraphModel::Place point);
  Color color;
  Color shade;
  draw::Fill fill;
  Stroke line;  // that joins the points
  Stroke edge;  // around an area, in the shade
  int symbol;
  GraphHit hit;
};

}  // namespace kx::ravelin
