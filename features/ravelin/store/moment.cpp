#include "features/ravelin/store/moment.h"

#include <utility>

namespace kx::ravelin {
namespace {

thread_local uint64_t current = 0;  // the number of the moment; 0: no work is under way
thread_local uint64_t last = 0;
thread_local uint64_t asked = 0;

}  // namespace

Moment::Moment() : Moment(current ? current : make()) {}
Moment::Moment(uint64_t number) : outer_(std::exchange(current, number)) {}
Moment::~Moment() { current = outer_; }

uint64_t Moment::make() { return ++last; }
void Moment::ask_for_more() { ++asked; }

Term::Term() : asked_(asked) {}

void Term::close() {
  if (asked_ != asked) moment_ = current ? current : Moment::make();
}

// Whatever is made of such a result depends on more than the rows, too.
bool Term::holds_now() const {
  if (moment_ != current) return false;
  Moment::ask_for_more();
  return true;
}

}  // namespace kx::ravelin
