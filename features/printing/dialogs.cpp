// The dialogs for setting up printing. There are three, and each has some of the rows that a Form can add.
#include "features/printing/dialogs.h"

#include <cmath>

#include "features/printing/printing.h"
#include "platform/text/text.h"
#include "platform/toolkit/controls/choice.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "platform/toolkit/lists/drop_down.h"
#include "platform/toolkit/services.h"

namespace kx::printing {
namespace {

using ui::Ref;

class Form {
 public:
  explicit Form(std::u16string_view title) : dialog_(std::make_shared<ui::Dialog>(ui::translated(title))) {}

  void add_printer(print::Settings& settings) {
    const std::vector<std::u16string> names = print::printers(settings.may_write_files);
    if (names.empty()) return;
    const std::u16string now = settings.printer.empty() ? print::default_printer() : settings.printer;
    const auto found = std::ranges::find(names, now);
    const size_t place = found == names.end() ? 0 : size_t(found - names.begin());
    add_list(u"&Printer", names, place, [&settings, names](size_t chosen) { settings.printer = names[chosen]; });
  }

  void add_paper(print::Settings& settings) {
    std::vector<std::u16string> names{ui::translated(u"Default")};
    size_t now = 0;
    for (const print::NamedPaper& each : print::papers()) {
      if (each.paper == settings.paper) now = names.size();
      names.emplace_back(each.name);
    }
    // No paper has the name "Default", so this choice sets no paper, and the printer uses its own.
    add_list(u"&Paper", names, now,
             [&settings, names](size_t chosen) { settings.paper = print::paper_named(names[chosen]); });
    constexpr size_t landscape = 1;  // its place in the list
    add_list(u"&Orientation", {ui::translated(u"Portrait"), ui::translated(u"Landscape")},
             settings.landscape ? landscape : 0,
             [&settings](size_t chosen) { settings.landscape = chosen == landscape; });
  }

  void add_range(std::u16string& range) {
    const Ref<ui::Edit> edit =
        add_edit(u"Pa&ges", range, [](auto& text) { return print::PageRange::read(text).has_value(); });
    edit->set_tip(u"Such as 1-3,7. Empty: all pages");
    takers_.push_back([&range, edit] { range = edit->text(); });
  }

  // How many copies, and whether each copy is printed as a whole before the next one.
  void add_copies(print::Settings& settings) {
    const Ref<ui::Edit> edit = add_edit(u"&Copies", longlong_text(settings.copies), [](auto& text) {
      const double number = is_number(text) ? parse_double(text) : 0;
      return number >= 1 && number <= 9999 && number == std::trunc(number);
    });
    const auto collate = std::make_shared<ui::CheckBox>();
    // GTK's translations are found by the text "C&ollate". Without a translation, the "l" is marked, since Alt+O leads
    // to the orientation.
    const std::u16string usual = u"C&ollate";
    const std::u16string label = ui::translated(usual);
    collate->set_text(label == usual ? u"Co&llate" : label);
    collate->set_back_color(dialog_->back_color());
    collate->set_state(settings.collate ? ui::Choice::State::on : ui::Choice::State::off);
    dialog_->add_row(u" ", collate);  // without any label, the box would begin where the labels do
    takers_.push_back([&settings, edit, collate] {
      settings.copies = int32_t(parse_double(edit->text()));
      settings.collate = collate->state() == ui::Choice::State::on;
    });
  }

  // Shows the dialog. `accept` is the word on the button that accepts it. False: the user has cancelled.
  bool run(std::u16string_view accept) {
    dialog_->may_finish = [this](int32_t) { return all_valid(); };  // not asked when the user cancels
    constexpr int32_t accepted = 0;                                 // the first button
    if (dialog_->run({std::u16string(accept), u"Cancel"}) != accepted) return false;
    for (const auto& take : takers_) take();
    return true;
  }

 private:
  using Check = bool (*)(const std::u16string&);

  // Adds a row with a drop-down list. Once the dialog has been accepted, `take` gets the number of the chosen item,
  // from 0.
  void add_list(std::u16string_view label, const std::vector<std::u16string>& items, size_t chosen,
                std::function<void(size_t)> take) {
    const auto drop = std::make_shared<ui::DropDown>();
    for (const std::u16string& item : items) drop->list().add(item);
    drop->set_border(ui::Border::lowered);
    drop->set_shows_arrow(true);
    drop->choose(int32_t(chosen));
    dialog_->add_row(ui::translated(label), drop);
    takers_.push_back([drop, take] {
      if (drop->chosen() >= 0) take(size_t(drop->chosen()));
    });
  }

  Ref<ui::Edit> add_edit(std::u16string_view label, std::u16string_view text, Check valid) {
    return checks_.emplace_back(dialog_->add_edit(ui::translated(label), text), valid).first;
  }

  // False if a text is wrong. Its edit then gets the keyboard, so that the user can correct the text.
  bool all_valid() const {
    for (const auto& [edit, valid] : checks_) {
      if (valid(edit->text())) continue;
      ui::beep();
      edit->focus();
      edit->select_all();
      return false;
    }
    return true;
  }

  const Ref<ui::Dialog> dialog_;
  std::vector<std::pair<Ref<ui::Edit>, Check>> checks_;  // each edit with the check of its text
  std::vector<std::function<void()>> takers_;            // each puts what one row says into the settings
};

}  // namespace

bool choose_printer(print::Settings& settings) {
  Form form(u"Printer");
  form.add_printer(settings);
  return form.run(u"OK");
}

bool choose_paper(print::Settings& settings) {
  Form form(u"Page Setup");
  form.add_paper(settings);
  form.add_copies(settings);
  return form.run(u"OK");
}

bool ask_before_printing(ObThis* s, print::Settings& settings, std::u16string* range) {
  if (s->server_component || !ui::desktop().has_user()) return true;
  Form form(u"Print");
  form.add_printer(settings);
  if (range) form.add_range(*range);
  form.add_copies(settings);
  return form.run(u"Print");
}

}  // namespace kx::printing
