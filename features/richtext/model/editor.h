// A document with a selection, and all that changes it. Every change replaces some paragraphs by others.
#pragma once
#include <deque>
#include <functional>

#include "features/richtext/model/document.h"

namespace kx::richtext {

class Editor {
 public:
  virtual ~Editor() = default;

  const Document& document() const { return document_; }
  const Paragraphs& paragraphs() const { return document_.bands[band_]; }  // of the band with the selection
  uint64_t revision() const { return revision_; }       // grows with every change of the text, its values or its page
  uint64_t edits() const { return edits_; }             // grows with the changes that make the text `modified`
  uint64_t changes() const { return edits_ + loads_; }  // grows with edits, and when another document is loaded
  bool modified = false;

  void load(Document);  // replaces everything; nothing of before can be undone
  void set_page(const PageSetup&);
  bool set_value(Text name, Text value);   // of all fields with this name; false: they have it already
  void edit_value(Text name, Text value);  // the same, as an edit of the text

  // ---- The selection

  Band band() const { return band_; }
  Place anchor() const { return anchor_; }
  Place caret() const { return caret_; }
  Range selection() const { return {std::min(anchor_, caret_), std::max(anchor_, caret_)}; }
  void select(Place anchor, Place caret);
  void select(Range range) { select(range.from, range.to); }
  virtual bool can_enter(Band) const { return true; }  // whether the caret can go there
  void enter(Band);                                    // goes to another band, to its start
  std::u16string selected_text() const { return plain_text(paragraphs(), selection(), document_.values); }
  const Object* selected_object() const;  // null unless the selection is just a field or picture

  // ---- Changing the selection

  void replace(const Paragraphs&);
  void insert(const Document&);  // with its header and footer, where this text has none
  void insert(Text plain);
  void insert(ObjectRef);
  void type(Text plain);  // as insert(), but undo takes back a word at once
  void erase_to(Place);   // from the caret; undo leaves the caret where it was

  // The style of the first selected character; without a selection, of what is typed next.
  Style style() const;
  const Format& format() const { return paragraphs()[selection().from.paragraph]->format; }
  void change_style(const std::function<void(Style&)>&);
  void change_format(const std::function<void(Format&)>&);

  // ---- Undo

  int32_t undo_depth() const { return undo_depth_; }
  void set_undo_depth(int32_t);  // how many steps are kept; 0 stands for 100
  bool can_undo() const { return !undo_.empty(); }
  bool undo() { return revert(undo_, redo_); }
  bool redo() { return revert(redo_, undo_); }

 protected:
  // Paragraphs were replaced by others.
  virtual void spliced(Band, size_t /*first*/, size_t /*removed*/, size_t /*added*/) {}

 private:
  // A step that can be taken back: `old` then replaces the `count` paragraphs from `first` on.
  struct Step {
    Band band;
    size_t first;
    size_t count;
    Paragraphs old;
    Place anchor;  // this and the caret as they were before
    Place caret;
    bool joined = false;  // taken back together with the step below it on the stack
    Values values;        // of fields, as they were before the step gave them others
  };
  Step splice(Band, size_t first, size_t count, Paragraphs);
  bool has_unselected_field(Text name) const;
  Values exchange_values(const Values&);
  void remember(Step);
  bool drop_idle_step();
  bool revert(std::deque<Step>& from, std::deque<Step>& to);

  Document document_;
  Band band_ = detail;
  Place anchor_;  // where the selection was begun; its other end is the caret
  Place caret_;
  std::optional<Style> next_style_;  // chosen for what is typed next
  bool typing_ = false;              // the last step was typed, and the caret hasn't moved
  std::deque<Step> undo_;
  std::deque<Step> redo_;
  int32_t undo_depth_ = 0;
  uint64_t revision_ = 1;
  uint64_t edits_ = 0;  // see edits()
  uint64_t loads_ = 0;  // how often load() has run
};

}  // namespace kx::richtext
