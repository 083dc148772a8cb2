// How long the results of formulas are remembered.
//
// A formula may ask for more than the rows: for the time, or through a global function for whatever a script knows,
// such as a rate. Nobody hears when that changes. So what was made of it holds for one piece of work only: a repaint, a
// copy on paper, or one thing that a script reads. What was made of today's date holds for the day, and all that
// depends on rows alone until they change.
#pragma once
#include <cstdint>

namespace kx::ravelin {

// While it lives, a piece of work is under way in this thread.
class Moment {
 public:
  Moment();                          // within another one, it belongs to that
  explicit Moment(uint64_t number);  // goes on with the one of this number
  ~Moment();
  Moment(const Moment&) = delete;
  Moment& operator=(const Moment&) = delete;

  static uint64_t make();      // the number of a new one
  static void ask_for_more();  // a formula asks for more than rows and date
  static void ask_for_date();

 private:
  const uint64_t outer_;
};

// Stands beside a result that is remembered. It is made before the result is calculated, and closed afterwards.
class Term {
 public:
  Term();
  void close();
  bool is_short() const { return moment_ != 0; }  // the result depends on more than rows and date
  bool holds() const { return (!moment_ && !day_) || holds_now(); }

 private:
  bool holds_now() const;
  uint64_t asked_;           // how often any formula had asked for more before,
  uint64_t asked_for_date_;  // and for the date
  uint64_t moment_ = 0;      // in which alone the result holds; 0: in all
  int64_t day_ = 0;          // the same
};

}  // namespace kx::ravelin
