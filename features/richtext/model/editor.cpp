// Selecting, replacing, formatting and undoing. spliced() tells the layout which paragraphs have been replaced.
#include "features/richtext/model/editor.h"

#include <algorithm>
#include <utility>

#include "platform/text/characters.h"

namespace kx::richtext {

void Editor::load(Document document) {
  std::swap(document_, document);  // `document` is the old one from here on
  for (const Band band : {detail, header, footer})
    spliced(band, 0, document.bands[band].size(), document_.bands[band].size());
  undo_.clear();
  redo_.clear();
  band_ = detail;
  select({}, {});
  modified = false;
  ++revision_;
  ++loads_;
}

void Editor::set_page(const PageSetup& page) {
  document_.page = page;
  ++revision_;
}

bool Editor::set_value(Text name, Text value) {
  std::u16string& kept = document_.values[std::u16string(name)];
  if (kept == value) return false;
  kept = value;
  ++revision_;
  return true;
}

void Editor::edit_value(Text name, Text value) {
  if (!set_value(name, value)) return;
  modified = true;
  ++edits_;
}

// ---- The selection

// Places that don't exist become the nearest that do.
void Editor::select(Place anchor, Place caret) {
  // Neither end may lie between the halves of a surrogate pair (a character that takes two units of UTF-16): the later
  // end moves after the pair, and the earlier one, or a caret alone, in front.
  const auto valid = [&](Place at, bool is_end) {
    if (at.paragraph >= paragraphs().size()) return whole(paragraphs()).to;
    const std::u16string& text = paragraphs()[at.paragraph]->text;
    at.offset = std::min(at.offset, text.size());
    const bool is_inside_pair = at.offset > 0 && ends_pair(text[at.offset]);
    if (is_inside_pair && is_end) ++at.offset;
    else if (is_inside_pair) --at.offset;
    return at;
  };
  anchor_ = valid(anchor, anchor > caret);
  caret_ = valid(caret, caret > anchor);
  next_style_.reset();
  typing_ = false;
}

void Editor::enter(Band band) {
  if (band == band_) return;
  band_ = band;
  select({}, {});
}

const Object* Editor::selected_object() const {
  const auto [from, to] = selection();
  const Place next{from.paragraph, from.offset + 1};
  if (to != next) return nullptr;
  return paragraphs()[from.paragraph]->object_at(from.offset);
}

// ---- Replacing

// Puts `made` in the place of `count` paragraphs. The step that is returned would take it back.
Editor::Step Editor::splice(Band band, size_t first, size_t count, Paragraphs made) {
  Paragraphs& all = document_.bands[band];
  const auto at = all.begin() + ptrdiff_t(first);
  Step step{band, first, made.size(), Paragraphs(at, at + ptrdiff_t(count)), anchor_, caret_};

  if (made.size() > count) all.insert(at, made.size() - count, nullptr);
  else all.erase(at, at + ptrdiff_t(count - made.size()));
  std::ranges::move(made, all.begin() + ptrdiff_t(first));

  spliced(band, first, count, step.count);
  modified = true;
  typing_ = false;
  ++revision_;
  ++edits_;
  return step;
}

// Puts the part in place of the selection. At either end, its paragraph joins the one that was cut there. The joined
// paragraph has the format of the old text, if anything is left of that.
void Editor::replace(const Paragraphs& part) {
  const auto [from, to] = selection();
  if (from == to && is_blank(part)) return;
  const Paragraph& head = *paragraphs()[from.paragraph];
  const Paragraph& tail = *paragraphs()[to.paragraph];
  Paragraphs made = part;

  // The first paragraph begins with the old text in front of the selection.
  Paragraph first{.format = from.offset > 0 ? head.format : part[0]->format, .end_style = part[0]->end_style};
  if (head.format.new_page) first.format.new_page = true;
  first.append(head, 0, from.offset);
  first.append(*part[0], 0, part[0]->size());

  // The last one, which may be the same, goes on with the old text after the selection.
  Paragraph last = part.size() == 1 ? first : *part.back();
  const Place end{from.paragraph + part.size() - 1, last.size()};
  const bool keeps_head = part.size() == 1 && from.offset > 0;
  if (to.offset < tail.size() && !keeps_head) {
    const bool new_page = last.format.new_page;  // whether a page begins here depends on the start of the paragraph
    last.format = tail.format;
    last.format.new_page = new_page;
  }
  last.append(tail, to.offset, tail.size());
  made.front() = share(std::move(first));
  made.back() = share(std::move(last));

  remember(splice(band_, from.paragraph, to.paragraph - from.paragraph + 1, std::move(made)));
  select(end, end);
}

// Whether a field of this name stays when the selection is replaced. If none does, a new field of that name begins
// without the old value, which undo brings back.
bool Editor::has_unselected_field(Text name) const {
  for (const Band band : {detail, header, footer}) {
    Range replaced;  // stays empty in bands without the selection
    if (band == band_) replaced = selection();
    const Paragraphs& all = document_.bands[band];
    if (find_field(all, replaced.from, /*forward=*/false, name)) return true;
    if (find_field(all, replaced.to, /*forward=*/true, name)) return true;
  }
  return false;
}

// Gives fields these values, and answers those that they had.
Values Editor::exchange_values(const Values& values) {
  Values before;
  for (const auto& [name, value] : values) {
    before[name] = value_of(document_.values, name);
    set_value(name, value);
  }
  return before;
}

// Header, footer and text are a step each. The later steps are joined to the first, so that one undo takes back all.
void Editor::insert(const Document& other) {
  const bool was_blank = std::ranges::all_of(document_.bands, is_blank);
  const uint64_t edits_before = edits_;

  // Fields that are here already keep their values.
  Values values = other.values;
  std::erase_if(values, [&](const auto& field) {
    return has_unselected_field(field.first) && !value_of(document_.values, field.first).empty();
  });
  values = exchange_values(values);

  const bool in_body = band_ == detail;
  if (was_blank && in_body) set_page(other.page);
  for (const Band band : {header, footer}) {
    const bool is_wanted = is_blank(document_.bands[band]) && !is_blank(other.bands[band]);
    if (!in_body || !is_wanted) continue;
    Step step = splice(band, /*first=*/0, /*count=*/1, other.bands[band]);
    const bool is_first = edits_ == edits_before + 1;  // `splice` has counted this one
    step.joined = !is_first;
    remember(std::move(step));
  }
  const uint64_t edits_with_bands = edits_;
  replace(other.bands[detail]);  // which does nothing if there is nothing to insert
  const bool bands_were_added = edits_with_bands > edits_before;
  const bool text_was_replaced = edits_ > edits_with_bands;
  if (bands_were_added && text_was_replaced) undo_.back().joined = true;
  if (edits_ > edits_before) undo_.back().values = std::move(values);
}

void Editor::insert(Text plain) {
  const uint64_t before = edits_;
  replace(paragraphs_of(plain, style(), format()));
  if (edits_ > before) drop_idle_step();
}

void Editor::insert(ObjectRef object) {
  Values values;
  if (object->is_field() && !has_unselected_field(object->name)) values = exchange_values({{object->name, {}}});
  Paragraph part{.format = format()};
  part.append(std::move(object), style());
  replace({share(std::move(part))});
  undo_.back().values = std::move(values);
}

// Letters of one word are one step: the step of the word's first letters is put aside, and grows by the new one.
void Editor::type(Text plain) {
  const bool joins = typing_ && !undo_.empty();
  std::optional<Step> word;
  if (joins) {
    word = std::move(undo_.back());
    undo_.pop_back();
  }
  const uint64_t before = edits_;
  replace(paragraphs_of(plain, style(), format()));
  if (word && edits_ > before) {
    // The new step has replaced one of the paragraphs that the word's step counts.
    word->count += undo_.back().count - 1;
    undo_.pop_back();
  }
  if (word) undo_.push_back(std::move(*word));
  const bool ends_word = plain.find_first_of(u" \t\r\f\u2028") != Text::npos;
  typing_ = edits_ > before && !drop_idle_step() && !ends_word;
}

void Editor::erase_to(Place far_end) {
  const Place before = caret_;
  const uint64_t edits = edits_;
  select(far_end, before);
  insert(Text());
  if (edits_ == edits) return;
  undo_.back().anchor = before;
  undo_.back().caret = before;
}

// ---- Formatting

Style Editor::style() const {
  if (next_style_) return *next_style_;
  const auto [from, to] = selection();
  size_t offset = from.offset;
  if (from == to && offset > 0) --offset;  // what is typed looks like the text in front of it
  return paragraphs()[from.paragraph]->style_at(offset);
}

// Without a selection, the change holds for what is typed next.
void Editor::change_style(const std::function<void(Style&)>& change) {
  const auto changed = [&](Style style) {
    change(style);
    return style;
  };
  const auto [from, to] = selection();
  if (from == to) {
    next_style_ = changed(style());
    return;
  }

  Paragraphs made;
  for (size_t i = from.paragraph; i <= to.paragraph; ++i) {
    const Paragraph& old = *paragraphs()[i];
    const auto [start, end] = offsets_in(paragraphs(), selection(), i);
    Paragraph next{.format = old.format, .end_style = changed(old.end_style)};
    next.append(old, 0, start);
    old.each_run(start, end, [&](size_t run_start, size_t run_end, const Run& run) {
      if (run.object) next.append(run.object, changed(run.style));
      else next.append(Text(old.text).substr(run_start, run_end - run_start), changed(run.style));
    });
    next.append(old, end, old.size());
    made.push_back(share(std::move(next)));
  }
  remember(splice(band_, from.paragraph, to.paragraph - from.paragraph + 1, std::move(made)));
}

// If the selection ends at the very start of a paragraph, that paragraph isn't changed.
void Editor::change_format(const std::function<void(Format&)>& change) {
  const auto [from, to] = selection();
  size_t end = to.paragraph;  // after the last paragraph that changes
  if (to.offset > 0 || to.paragraph == from.paragraph) ++end;
  const size_t count = end - from.paragraph;
  Paragraphs made;
  bool differs = false;
  for (const ParagraphRef& old : std::span(paragraphs()).subspan(from.paragraph, count)) {
    Paragraph next = *old;
    change(next.format);
    if (next.format != old->format) differs = true;
    made.push_back(share(std::move(next)));
  }
  if (differs) remember(splice(band_, from.paragraph, count, std::move(made)));
}

// ---- Undo

void Editor::set_undo_depth(int32_t depth) {
  undo_depth_ = std::max(depth, 0);
  const size_t most = undo_depth_ > 0 ? size_t(undo_depth_) : 100;
  while (undo_.size() > most) undo_.pop_front();
}

void Editor::remember(Step step) {
  undo_.push_back(std::move(step));
  redo_.clear();
  set_undo_depth(undo_depth_);  // forgets the oldest step, if there are too many now
}

// If somebody enters again what was selected, there is nothing to take back. True: the last step was such a one.
bool Editor::drop_idle_step() {
  const Step& step = undo_.back();
  const Paragraphs& all = document_.bands[step.band];
  const auto now = std::span(all).subspan(step.first, step.count);
  const auto same = [](const ParagraphRef& a, const ParagraphRef& b) { return same_content(*a, *b); };
  if (!std::ranges::equal(now, step.old, same)) return false;
  undo_.pop_back();
  return true;
}

// Takes back a step with those that are joined to it, and puts what would take that back onto the other stack.
bool Editor::revert(std::deque<Step>& from, std::deque<Step>& to) {
  if (from.empty()) return false;
  bool is_first = true;
  bool more = true;
  while (more && !from.empty()) {
    Step step = std::move(from.back());
    from.pop_back();
    more = step.joined;
    to.push_back(splice(step.band, step.first, step.count, std::move(step.old)));
    to.back().values = exchange_values(step.values);
    to.back().joined = !is_first;  // on the other stack, the step that was taken back first lies below the others
    // Joined steps belong to several bands: the caret stays in its own.
    if (is_first && !more && can_enter(step.band)) band_ = step.band;
    if (step.band == band_) select(step.anchor, step.caret);
    is_first = false;
  }
  return true;
}

}  // namespace kx::richtext
