// Graphs with axes. Their data lie in a box of which each side runs from 0 to 1: `u` goes along the categories, `v`
// along the values, and `z` into the depth.
#pragma once
#include "features/ravelin/charts/scale.h"
#include "features/ravelin/charts/scene.h"

namespace kx::ravelin {

// How that box lies in the picture.
struct Projection {
  Rect front;
  bool lying = false;  // the categories run down and the values across
  ScenePoint shift;    // by which the back lies off the front
  double shrink = 0;   // by which part the back is smaller than the front

  bool flat() const { return shift == ScenePoint() && !shrink; }
  ScenePoint operator()(double u, double v, double z = 0) const {
    if (lying) return in_box(v, 1 - u, z);
    return in_box(u, v, z);
  }
  ScenePoint in_box(double across, double up, double z) const;
  ScenePoint vanishing_point() const;  // one sees the sides that face this point
};

// The numbers as they are plotted. They can differ from the data: summed up, as percentages, or stacked on each other.
struct Plotted {
  Plotted(const GraphModel&, const GraphLook&);

  enum Form { area, bar, line, scatter } form;
  bool lying;
  bool stacked;
  bool in_rows;  // each series has a row of its own in the depth

  struct Point {
    double x;  // NAN, here or as the value: nothing is shown
    double value;
    double foot = NAN;  // where a part of a stack begins; NAN: at the origin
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

// All that is needed to draw the data.
struct Plot {
  Scene& scene;
  const GraphModel& model;
  const GraphLook& look;
  const Plotted& data;
  Projection project;
  Scale categories;
  Scale values;
};

void add_marks(const Plot&);  // the bars, areas, lines and points themselves

}  // namespace kx::ravelin
