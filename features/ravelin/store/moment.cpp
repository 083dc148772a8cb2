#include "features/ravelin/store/moment.h"

#include <utility>

#include "platform/date/date.h"

namespace kx::ravelin {
namespace {

thread_local uint64_t current = 0;  // the number of the moment; 0: no work is under way
thread_local uint64_t last = 0;
thread_local uint64_t asked = 0;
thread_local uint64_t asked_for_date = 0;
thread_local int64_t day = 0;  // of the moment; 0: nobody has asked so far

int64_t today() {
  if (!day) {
    double number = 0;
    double fraction = 0;
    datetime_to_daynum(datetime_now(), number, fraction);
    day = int64_t(number);
  }
  return day;
}

}  // namespace

Moment::Moment() : Moment(current ? current : make()) {}
Moment::Moment(uint64_t number) : outer_(std::exchange(current, number)) {
  if (current != outer_) day = 0;
}
Moment::~Moment() {
  if (current != outer_) day = 0;
  current = outer_;
}

uint64_t Moment::make() { return ++last; }
void Moment::ask_for_more() { ++asked; }
void Moment::ask_for_date() { ++asked_for_date; }

Term::Term() : asked_(asked), asked_for_date_(asked_for_date) {}

void Term::close() {
  if (asked_ != asked) moment_ = current ? current : Moment::make();
  if (asked_for_date_ != asked_for_date) day_ = today();
}

// Whatever is made of such a result depends on the same things.
bool Term::holds_now() const {
  if (moment_ && moment_ != current) return false;
  if (day_ && day_ != today()) return false;
  if (moment_) Moment::ask_for_more();
  if (day_) Moment::ask_for_date();
  return true;
}

}  // namespace kx::ravelin
