// A print job as scripts fill it: with numbered fonts, and a cursor where the next text goes. Lengths are thousandths
// of an inch. Positions count from the upper left corner within the margins, which are a quarter inch wide.
#pragma once
#include <map>

#include "platform/print/print.h"

namespace kx::printing {

using Text = std::u16string_view;

// Thousandths of an inch, rounded; there are 96 pixels to the inch.
constexpr int32_t mils(double pixels) { return int32_t(pixels * 1000 / 96 + .5); }
constexpr int32_t usual_font_height = 139;  // which are 10 points

// The job behind a number that scripts have from printopen.
class ScriptJob {
 public:
  explicit ScriptJob(std::shared_ptr<print::Job> job) : job(std::move(job)) {}
  const std::shared_ptr<print::Job> job;

  draw::Point cursor() const { return cursor_; }
  void define_font(int number, draw::Font font) { fonts_[number] = std::move(font); }
  bool has_font(int number) const { return fonts_.contains(number); }
  int32_t set_font(int number);  // answers the height of the font's lines
  void set_spacing(double factor) { spacing_ = factor; }

  // Writes at the cursor. `tab_before` is where in the line the cursor goes before the text; if it is negative, the
  // cursor stays. `tab_after` is where the cursor goes after the text; if it is negative, the line ends. A text that
  // would cover another one of its line goes to the next line.
  void write(int32_t tab_before, Text, int32_t tab_after);
  int32_t write_at(Text, draw::Point, std::optional<int> font);  // answers the x where the text ends
  int32_t width_of(Text) const;
  void draw(const std::function<void(draw::Canvas&)>&);

  void turn_page();
  void leave_page();  // ends the page; called before and after a report adds its own pages

 private:
  draw::Size room() const;  // of a page, within its margins
  const draw::Font& font() const { return fonts_.at(font_); }
  void write_paragraph(Text, int32_t left);
  void end_line();
  bool is_filled(int32_t from, int32_t to) const;
  void add_blank_pages();

  std::map<int, draw::Font> fonts_{{0, {u"Sans", usual_font_height}}};
  int font_ = 0;
  double spacing_ = 1;  // from line to line, in heights of a line
  draw::Point cursor_;
  int32_t line_height_ = 0;                          // of the tallest text in the open line
  std::vector<std::pair<int32_t, int32_t>> filled_;  // where the texts of the open line begin and end
  int32_t blank_pages_ = 0;                          // turned without any mark; they are printed once something follows
};

}  // namespace kx::printing
