// Choosing the ends of an axis and round numbers on it.
#include "features/ravelin/charts/scale.h"

#include <algorithm>
#include <numeric>

#include "platform/text/text.h"

namespace kx::ravelin {
namespace {

constexpr double vast = 1e300;         // numbers are kept below this, so that their differences don't overflow
constexpr double hair = 1e-9;          // what calculating may have added to a whole number
constexpr double second = 1 / 86400.;  // moments are counted in days

// The smallest number of the series 1, 2, 5, 10, 20 ... that is no smaller than `wanted`.
double round_step(double wanted) {
  const double power = std::pow(10, std::floor(std::log10(wanted)));
  for (const double factor : {1, 2, 5})
    if (factor * power >= wanted * (1 - hair)) return factor * power;
  return 10 * power;
}

// Months count from the year 0. The calendar has the years 1 to 9999.
constexpr int first_month = 12;
constexpr int last_month = 9999 * 12 + 11;

int month_of(double day) {
  const Datum date = Datum::on_scale(day, type_date);
  if (date.null()) return day < 0 ? first_month : last_month;  // beyond the calendar
  return (date.moment.year + 1900) * 12 + date.moment.month;   // a DateTime counts months from 0
}

double start_of_month(int month) {
  month = std::clamp(month, first_month, last_month);
  DateTime date;
  datetime_set(date, month / 12, month % 12 + 1, 1);
  return Datum(date, type_date).number;
}

// The first and last month of an axis on which both moments lie. Both are multiples of `step`: the first is rounded
// down, the last one up.
std::pair<int, int> months_around(double least, double most, int step) {
  int last = month_of(most);
  if (start_of_month(last) < most) ++last;
  return {month_of(least) / step * step, (last + step - 1) / step * step};
}

// Whether an axis can run between these ends. They must differ by more than calculating may have added, and neither may
// be NAN.
bool has_length(double least, double most) { return most - least > std::max(std::abs(most) * 1e-12, 1 / vast); }

}  // namespace

// The axis takes the type of its first datum. An axis of dates shows times, too, as soon as a datum has one. A new text
// gets the next number.
double Extent::number_of(const Datum& datum) {
  if (datum.null()) return NAN;
  const bool gets_time = type == type_date && datum.type == type_datetime;
  if (type == type_void || gets_time) type = datum.type;
  if (type != type_string) return std::clamp(datum.number, -vast, vast);
  const auto [known, fresh] = text_places.try_emplace(datum.name(), texts.size() + 1);
  if (fresh) texts.push_back(known->first);
  return double(known->second);
}

void Extent::include(double number) {
  if (std::isnan(number)) return;
  least = std::min(least, number);
  most = std::max(most, number);
  if (number > 0) least_positive = std::min(least_positive, number);
}

// The categories lie at 0, 1, 2 ..., with half a step free before the first and after the last.
Scale::Scale(const std::vector<Datum>& categories)
    : least_(-.5), most_(double(std::max<size_t>(categories.size(), 1)) - .5), type_(type_string),
      marks_(categories.size()), categories_(&categories) {
  std::iota(marks_.begin(), marks_.end(), 0);
}

Scale::Scale(const Extent& extent, const AxisLook& look, bool from_zero, int steps)
    : type_(extent.type ? extent.type : uint16_t(type_double)), percent_(look.percent), texts_(&extent.texts) {
  steps = std::clamp(steps, 1, 12);
  if (type_ == type_string) {
    least_ = from_zero ? 0 : .5;  // the first text lies at 1, and its bar has to be seen
    most_ = std::max(double(extent.texts.size()), 1.) + .5;
    for (size_t i = 1; i <= extent.texts.size(); ++i) marks_.push_back(double(i));
    return;
  }

  // The axis begins with the ends of the data, and with zero where that is near or bars need it.
  if (type_ == type_double) log_base_ = look.base;
  if (extent.least <= extent.most) {
    least_ = std::max(extent.least, -vast);
    most_ = std::min(extent.most, vast);
  }
  if (log_base_) {
    least_ = 1;  // kept if the data have no positive number, as only those have a logarithm
    if (extent.least_positive <= most_) {
      least_ = extent.least_positive;
      if (from_zero) least_ *= .99;  // so that also the smallest number has a bar
    }
    most_ = std::max(most_, least_ * 1.01);
  } else if (type_ == type_double && (from_zero || least_ < most_ / 3)) {
    least_ = std::min(least_, 0.);
    most_ = std::max(most_, 0.);
  } else if (from_zero && type_ != type_double) {
    least_ -= (most_ - least_) / 20;  // so that also the earliest moment has a bar
  }

  // Around a single number or moment there has to be some room.
  if (!log_base_ && !has_length(least_, most_)) {
    const bool at_zero = std::abs(most_) < 1 / vast;
    double room = std::abs(most_) / 10;
    if (type_ == type_time) room = 1 / 24.;  // an hour
    else if (is_moment(type_) || at_zero) room = 1;
    if (!at_zero) least_ -= room;  // a lone 0 stands at the axis' end
    most_ += room;
  }
  if (type_ == type_time) least_ = std::max(least_, 0.);

  // The script may have chosen other ends. Ends that it hasn't chosen move out to round marks.
  const bool given = take_bounds(look);
  const bool rounded = !given && look.round_to > 0 && !log_base_;
  if (rounded) round_bounds(look);
  const bool free = !given && !rounded;
  const int parts = look.major_divisions;  // 0 unless the script has chosen a number
  if (log_base_) mark_powers(steps, !given);
  else if (is_moment(type_)) mark_moments(steps, free);
  else mark_numbers(parts ? parts : steps, free, look.text);

  // If the script has chosen a number of divisions, the axis has exactly so many. Round marks go on at the upper end if
  // there are too few of them. Otherwise the axis is divided evenly, whether the marks are round numbers or not.
  if (parts) {
    const bool round_numbers = free && !log_base_ && type_ == type_double;
    if (round_numbers && int(marks_.size()) <= parts + 1) most_ = least_ + (marks_[1] - marks_[0]) * parts;
    marks_.clear();
    for (int i = 0; i <= parts; ++i) {
      const double part = double(i) / parts;
      if (log_base_) marks_.push_back(std::exp(std::lerp(std::log(least_), std::log(most_), part)));
      else marks_.push_back(std::lerp(least_, most_, part));
    }
  }
  if (type_ == type_double) choose_number_format();
}

// False if the script has chosen no ends that an axis can have.
bool Scale::take_bounds(const AxisLook& look) {
  if (look.autoscale) return false;
  double least = std::max(look.least, -vast);
  double most = std::min(look.most, vast);
  if (is_moment(type_)) {
    const uint16_t type = type_ == type_time ? type_time : type_datetime;
    least = look.first_moment.as(type).value_or(Datum()).number;
    most = look.last_moment.as(type).value_or(Datum()).number;
  }
  if (!has_length(least, most)) return false;  // also if a moment isn't set, whose number is NAN
  if (log_base_ && least <= 0) return false;
  least_ = least;
  most_ = most;
  return true;
}

// Moves the ends out to whole units that the script has chosen, such as 3 months.
void Scale::round_bounds(const AxisLook& look) {
  const bool by_years = look.round_unit == AxisLook::years;
  const bool by_months = by_years || look.round_unit == AxisLook::months;
  if (is_moment(type_) && by_months) {
    if (type_ == type_time) return;
    const int months = int(std::clamp(look.round_to * (by_years ? 12 : 1), 1., 12000.));
    const auto [first, last] = months_around(least_, most_, months);
    least_ = std::min(least_, start_of_month(first));
    most_ = std::max(most_, start_of_month(last));
    return;
  }
  // The lengths of the units in days, by AxisLook::Unit. Years and months have no fixed length; they were dealt with
  // above.
  constexpr double days[] = {/*automatic=*/1,
                             /*years=*/0,
                             /*months=*/0,
                             /*days=*/1,
                             /*hours=*/3600 * second,
                             /*minutes=*/60 * second,
                             /*seconds=*/second,
                             /*microseconds=*/second / 1e6};
  double unit = std::min(look.round_to, vast);
  if (is_moment(type_)) unit *= days[look.round_unit];
  const double least = std::floor(least_ / unit + hair) * unit;
  const double most = std::ceil(most_ / unit - hair) * unit;
  if (std::isfinite(most - least) && least < most) {
    least_ = least;
    most_ = most;
  }
}

// Marks all whole steps, counted from `offset`.
void Scale::mark_evenly(double step, double offset, bool widen) {
  const double from = (least_ - offset) / step;
  const double to = (most_ - offset) / step;
  // The first and the last whole step on the axis; with `widen`, those just outside.
  double first = std::ceil(from - hair);
  double last = std::floor(to + hair);
  if (widen) {
    first = std::floor(from + hair);
    last = std::ceil(to - hair);
  }
  constexpr int most_marks = 1000;  // never reached, since a script can choose at most 200 divisions
  for (int i = 0; i <= last - first && i <= most_marks; ++i) marks_.push_back((first + i) * step + offset);
  if (widen && marks_.size() > 1) {
    least_ = marks_.front();
    most_ = marks_.back();
  }
  if (marks_.size() < 2) marks_ = {least_, most_};
}

void Scale::mark_numbers(int steps, bool widen, const TextLook& look) {
  const double wanted = round_step((most_ - least_) / steps);
  double step = wanted;
  constexpr int most_tries = 50;  // some formats have no digits at all
  for (int tried = 0; !can_tell_apart(step, look); ++tried) {
    if (tried == most_tries) {
      step = wanted;
      break;
    }
    step = round_step(step * 1.5);
  }
  mark_evenly(step, /*offset=*/0, widen);
}

// A format without decimals makes the same text of .2 and .4.
bool Scale::can_tell_apart(double step, const TextLook& look) const {
  if (look.format.empty()) return true;  // then choose_number_format() finds one
  const double first = std::floor(least_ / step + hair);
  const double last = std::ceil(most_ / step - hair);
  std::u16string before;
  for (double mark = first; mark <= last; ++mark) {
    const std::u16string text = look.formatted(shown_number(mark * step, look));
    if (mark > first && text == before) return false;
    before = text;
  }
  return true;
}

// A format with a % takes 1 for 100%, while marks are percentages.
double Scale::shown_number(double mark, const TextLook& look) const {
  return percent_ && look.format.find(u'%') != Text::npos ? mark / 100 : mark;
}

// Marks powers of the base: 1, 10, 100 ...
void Scale::mark_powers(int steps, bool widen) {
  const double unit = std::log(log_base_);
  const double from = std::log(std::max(least_, 1 / vast)) / unit;
  const double to = std::log(most_) / unit;
  double first = std::ceil(from - hair);
  double last = std::floor(to + hair);
  if (widen) {
    first = std::floor(from + hair);
    last = std::max(std::ceil(to - hair), first + 1);
    least_ = std::pow(log_base_, first);
    most_ = std::pow(log_base_, last);
  }
  const double step = std::max(1., std::ceil((last - first) / steps));
  for (double power = first; power <= last; power += step) marks_.push_back(std::pow(log_base_, power));
  if (marks_.size() < 2) marks_ = {least_, most_};
}

// Marks whole seconds, minutes, hours, days or weeks, whichever is the shortest step that leaves room for the labels;
// beyond two weeks, whole months or years.
void Scale::mark_moments(int steps, bool widen) {
  constexpr double monday = 5;  // the number of a day that is a Monday
  constexpr double hour = 3600;
  constexpr double day = 86400;
  const double wanted = (most_ - least_) / steps / second;  // in seconds
  for (const double seconds : {1., 5., 15., 30., 60., 300., 900., 1800., hour, 3 * hour, 6 * hour, 12 * hour, day,
                               2 * day, 7 * day, 14 * day}) {
    if (seconds < wanted || (type_ == type_date && seconds < day)) continue;
    const std::u16string clock = seconds < 60 ? u"hh:mm:ss" : u"hh:mm";
    if (type_ == type_time) format_ = clock;
    else if (seconds >= day) format_ = u"[SHORTDATE]";
    else if (most_ - least_ <= 1) format_ = clock;
    else format_ = u"[SHORTDATE] " + clock;
    const bool by_weeks = seconds >= 7 * day;
    return mark_evenly(seconds * second, by_weeks ? monday : 0, widen);
  }

  // A month has 30.4 days on average, and the calendar 120,000 months.
  const double months = std::min(wanted / day / 30.4, 120'000.);
  int step = 12 * int(round_step(std::max(months / 12, 1.)));
  for (const int part_of_year : {6, 3, 1})
    if (months <= part_of_year) step = part_of_year;
  const auto [first, last] = months_around(least_, most_, step);
  if (widen) {
    least_ = std::min(least_, start_of_month(first));
    most_ = std::max(most_, start_of_month(last));
  }
  for (int month = first; month <= last; month += step) {
    const double start = start_of_month(month);
    if (start >= least_ && start <= most_) marks_.push_back(start);
  }
  format_ = step < 12 ? u"mmm yyyy" : u"yyyy";
}

// Labels have as many decimals as the marks need, the same number for all. Vast and tiny numbers have an exponent.
void Scale::choose_number_format() {
  double smallest = least_;  // what the labels have to show at least: the first mark, or the step between marks
  if (!log_base_) smallest = marks_[1] - marks_[0];
  const double largest = std::max(std::abs(least_), std::abs(most_));
  if (largest >= 1e15 || smallest < 1e-7) {
    format_ = u"0.###E+00";
    return;
  }
  // Two digits may follow the first digit that isn't 0, so .02 may have four decimals.
  const int most_places = std::max(0, 2 - int(std::floor(std::log10(smallest))));
  const auto is_exact = [this](int places) {
    const double factor = std::pow(10, places);
    for (const double mark : marks_) {
      const bool is_whole = std::abs(std::remainder(mark * factor, 1)) < 1e-4;
      const bool vanishes = mark && std::abs(mark * factor) <= .5;  // it would be written as 0
      if (!is_whole || vanishes) return false;
    }
    return true;
  };
  int places = 0;
  while (places < most_places && !is_exact(places)) ++places;
  format_ = u"#,##0";
  // On a logarithmic scale only the small marks need their decimals: `#` leaves out zeros at the end.
  if (places) format_ += u'.' + std::u16string(size_t(places), log_base_ ? u'#' : u'0');
}

double Scale::at(double number) const {
  if (log_base_ && !(number > 0)) return NAN;
  double part = (number - least_) / (most_ - least_);
  if (log_base_) part = (std::log(number) - std::log(least_)) / (std::log(most_) - std::log(least_));
  return std::clamp(part, -1e6, 1e6);
}

double Scale::origin() const {
  if (log_base_ || type_ != type_double) return 0;
  return std::clamp(at(0), 0., 1.);
}

std::vector<double> Scale::places_between(int divisions) const {
  std::vector<double> places;
  if (!divisions) divisions = log_base_ == 10 ? 9 : 2;  // from 10 to 100, the marks lie at 20, 30 ...
  if (marks_.size() > 500) return places;               // so many marks are close enough without minor ones
  for (size_t i = 1; i < marks_.size(); ++i)
    for (int part = 1; part < divisions; ++part)
      places.push_back(at(std::lerp(marks_[i - 1], marks_[i], double(part) / divisions)));
  return places;
}

std::u16string Scale::label(double mark, const TextLook& look) const {
  if (type_ == type_string) {
    const auto index = size_t(mark);
    std::u16string text;
    if (categories_) text = look.formatted((*categories_)[index]);
    else text = look.formatted(Datum(Text((*texts_)[index - 1])));  // the first text lies at 1
    return look.shown(text, {.category = text});
  }
  std::u16string text;
  if (type_ == type_double) text = look.formatted(shown_number(mark, look), format_);
  else text = look.formatted(Datum::on_scale(mark, type_), format_);
  // The format "0.##" leaves the point of a whole number.
  if (look.format.empty() && type_ == type_double && text.ends_with(u'.')) text.pop_back();
  if (percent_ && look.format.empty()) text += u'%';
  return look.shown(text, {.value = mark, .percent = percent_ ? mark : NAN});
}

}  // namespace kx::ravelin
