// The graphs that have axes. Their data lies in a box whose sides all run from 0 to 1: `u` along the categories, `v`
// along the values, `z` into the depth.
#pragma once
#include "features/ravelin/charts/scale.h"
#include "features/ravelin/charts/scene.h"

namespace kx::ravelin {

// How that box lies in the picture.
struct Projection {
  Rect front;
  bool lying = false;  // the categories run down and the values across
  ScenePoint shift;    // of the back
  double shrink = 0;   // of the back

  bool flat() const { return shift == ScenePoint() && !shrink; }
  ScenePoint operator()(double u, double v, double z = 0) const { return in_box(lying ? v : u, lying ? 1 - u : v, z); }
  ScenePoint in_box(double across, double up, double z) const;
  ScenePoint vanishing_point() const;  // sides are seen that face it
};

// The numbers as they are plotted: summed up, as shares, stacked.
struct Plotted {
  Plotted(const GraphModel&, const GraphLook&);

  enum Form { area, bar, line, scatter } form;
  bool lying;
  bool stacked;
  bool in_rows;  // each series has a row of its own in the depth

  struct Point {
    double x, value;    // NAN: nothing is shown
    double foot = NAN;  // in a stack: where it begins
  };
  struct Series {
    size_t index;  // in the model
    std::vector<Point> points;
  };
  std::vector<Series> series;
  std::vector<Series> overlays;
  Extent xs;
  Extent values;
};

struct Plot {
  Scene& scene;
  const GraphModel& model;
  const GraphLook& look;
  const Plotted& data;
  Projection project;
  Scale categories;
  Scale values;
};

void add_marks(const Plot&);

}  // namespace kx::ravelin
