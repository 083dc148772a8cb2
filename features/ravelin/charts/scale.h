// Where things lie along an axis, from 0 at its start to 1 at its end.
#pragma once
#include "features/ravelin/charts/graph_look.h"

namespace kx::ravelin {

// The range of data that an axis has to show. Texts lie at 1, 2, 3 and so on, in the order in which they come.
struct Extent {
  double least = INFINITY;
  double most = -INFINITY;
  double least_positive = INFINITY;
  uint16_t type = type_void;
  std::vector<std::u16string> texts;
  std::unordered_map<std::u16string, size_t> text_places;  // where each text lies

  double number_of(const Datum&);  // where the datum lies; NAN for null
  void include(double);            // widens the range; NAN changes nothing
};

// The two ends of an axis, with the marks between them.
class Scale {
 public:
  // `from_zero`: bars or areas stand on the axis' zero. `steps`: how many labels there is room for.
  Scale(const Extent&, const AxisLook&, bool from_zero, int steps);
  explicit Scale(const std::vector<Datum>& categories);  // each lies in the middle of an equal share of the axis

  double at(double number) const;  // less than 0 or more than 1 outside the axis; NAN: can't be shown
  double origin() const;           // where bars begin
  bool has_zero() const {
    if (log_base_ || type_ != type_double) return false;
    return least_ <= 0 && most_ >= 0;
  }
  const std::vector<double>& marks() const { return marks_; }  // the numbers that are worth a label
  // Where minor marks lie, from 0 to 1, when they divide the way from mark to mark into `divisions` parts. 0 stands for
  // the usual number of parts.
  std::vector<double> places_between(int divisions) const;
  std::u16string label(double mark, const TextLook&) const;
  double shown_number(double mark, const TextLook&) const;  // what the format of a label takes
  bool of_categories() const { return categories_; }

 private:
  bool take_bounds(const AxisLook&);
  void round_bounds(const AxisLook&);
  // The next four set the marks. With `widen`, the ends of the axis move out to marks.
  void mark_evenly(double step, double offset, bool widen);
  void mark_numbers(int steps, bool widen, const TextLook&);
  bool can_tell_apart(double step, const TextLook&) const;  // whether the labels have enough digits
  void mark_powers(int steps, bool widen);
  void mark_moments(int steps, bool widen);
  void choose_number_format();

  double least_ = 0;
  double most_ = 1;
  double log_base_ = 0;  // of a logarithmic scale; 0: the scale is linear
  uint16_t type_ = type_double;
  bool percent_ = false;
  std::vector<double> marks_;
  std::u16string format_;                               // for labels, unless the script has chosen one
  const std::vector<std::u16string>* texts_ = nullptr;  // the texts of the Extent
  const std::vector<Datum>* categories_ = nullptr;      // null unless it is an axis of categories
};

}  // namespace kx::ravelin
