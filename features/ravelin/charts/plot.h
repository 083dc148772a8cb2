// Graphs with axes. Their data lie in a box of which each side runs from 0 to 1: `u` goes along the categories, `v`
// along the values, and `z` into the depth.
#pragma once
#include "features/ravelin/charts/scale.h"
#include "features/ravelin/charts/scene.h"

namespace kx::ravelin {

// How the box of a graph lies in the picture.
struct Projection {
  Rect front;          // the side of the box that one looks at
  bool lying = false;  // the categories run down and the values across
  ScenePoint shift;    // from the middle of the front to that of the back
  double shrink = 0;   // how much smaller the back is: 0.1 for nine tenths of the front

  bool flat() const { return shift == ScenePoint() && !shrink; }
  double side_wall() const { return shift.x < 0 ? 1 : 0; }  // where it stands, from 0 at the left to 1 at the right
  ScenePoint operator()(double u, double v, double z = 0) const {
    if (lying) return in_box(v, 1 - u, z);
    return in_box(u, v, z);
  }
  // Where a place of the box lies in the picture. `across` counts from the left and `up` from below, whichever axis
  // runs there.
  ScenePoint in_box(double across, double up, double z) const;
  ScenePoint vanishing_point() const;  // where lines into the depth would meet; one sees the sides that face it
};

// The numbers as they are plotted. They can differ from the data: summed up, as percentages, or stacked on each other.
struct Plotted {
  Plotted(const GraphModel&, const GraphLook&);

  enum Form { area, bar, line, scatter } form;
  bool lying;    // as in Projection
  bool stacked;  // the series of a category are piled up
  bool in_rows;  // each series has a row of its own in the depth

  // Nothing is shown of a point whose x or value is NAN.
  struct Point {
    double x;  // the number of the category from 0; in a scatter graph, the point's own x
    double value;
    double foot = NAN;  // where a part of a stack begins; NAN: at the origin
  };
  struct Series {
    size_t index;  // in the model
    std::vector<Point> points;
  };
  std::vector<Series> series;
  std::vector<Series> overlays;  // drawn as lines over the others
  Extent xs;                     // the ranges that the axes have to show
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

void add_marks(const Plot&);  // the bars, areas, lines and points (marks.cpp)

}  // namespace kx::ravelin
