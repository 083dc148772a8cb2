// A definition says which columns a data store has, how its rows are read and written, and how they look. Its blocks
// are kept as they were written, but they have been checked, and their expressions are compiled. A definition never
// changes: a modification makes another definition. So whoever holds a definition may keep pointers into it.
#pragma once
#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "features/ravelin/definition/attributes.h"
#include "platform/format/format.h"
#include "platform/format/mask.h"
#include "platform/text/text.h"
#include "runtime/model/ravelin.h"

namespace kx::ravelin {

struct Expression;

// What is thrown when a definition can't be read. `at` is a place in the text that is read, or `nowhere`.
constexpr size_t nowhere = SIZE_MAX;
struct Mistake {
  size_t at;
  std::u16string reason;
};
template <class... Values>
[[noreturn]] void mistake(size_t at, Text format, const Values&... values) {
  throw Mistake{at, format_text(format, values...)};
}
// The reason with the line and column in the text that was read.
RavelinProblem problem_in(Text text, const Mistake&);

// An attribute that is set in a block.
struct Setting {
  const Attribute* attribute;
  bool computed = false;  // set as "formula.NAME": `expression` computes the attribute NAME for each row
  std::u16string text;
  double number = 0;  // the value of a numeric attribute, a switch or a word
  std::shared_ptr<const Expression> expression;
  size_t at = nowhere;  // where the value stands in the text
};

// Attributes are asked for by their paths; asking for one that the block can't have is the programmer's mistake, and
// throws.
struct Block {
  Kind kind;
  size_t at = nowhere;
  std::vector<Setting> settings;
  std::vector<Block> children;

  const Setting* find(Text path, bool computed = false) const;  // null when it isn't set
  Text text(Text path) const;                                   // the text that is set, else the attribute's standard
  double number(Text path) const;
  bool on(Text path) const { return number(path) != 0; }
  bool can_be_visible() const { return on(u"visible") || formula(u"visible"); }  // in some rows
  template <class Enum>
  Enum choice(Text path) const {
    return Enum(int(number(path)));
  }
  const Expression* expression(Text path) const;  // null when it isn't set
  const Expression* formula(Text path) const;     // the expression that computes the attribute row by row, or null
  Text name() const;                              // the name of a column, element or group; may be empty

  const Block* child(Kind) const;
  const Block& child_or_empty(Kind) const;
  Block& own_child(Kind);  // makes the child when there is none
  // An empty value takes a name, an expression or a number back to its standard.
  void set(Text path, std::u16string value, size_t at = nowhere);
};

// A column, or a formula.
struct Field : ItemType {
  bool shows_number() const;  // as digits, not as the label of a choice

  const Block* block = nullptr;
  Text name;
  const Expression* formula = nullptr;
  DisplayFormat format;
  // The mask of editor=mask; without a `format` it also decides how the value is shown.
  std::shared_ptr<const EditMask> mask;
  bool key = false;
  bool nullable = true;
  bool automatic = false;  // the database gives the value
  bool written = false;    // updates write the value to the database
  bool is_word = false;    // expressions use its name as a word, such as `not`, so the name can't mean the column there
  Kept initial;
  const Expression* initial_formula = nullptr;
  std::vector<std::pair<Kept, Text>> choices;  // values with their labels
};

// A retrieval argument as it is declared.
struct ArgumentType {
  Text name;
  uint16_t type;  // a number is a decimal
  bool array;
};

class Definition;
using DefinitionPtr = std::shared_ptr<const Definition>;

class Definition {
 public:
  // These throw a Mistake. The session is needed for the global functions that expressions call. The constructor is in
  // complete.cpp.
  static DefinitionPtr read(ObThis*, Text text);
  Definition(ObThis*, Block root);
  DefinitionPtr changed(ObThis*, const std::function<void(Block& root)>& change) const;
  Definition(const Definition&) = delete;
  Definition& operator=(const Definition&) = delete;

  std::u16string text() const;  // a text from which `read` makes the same definition

  const Block& root() const { return root_; }
  const Block& part(Kind kind) const { return root_.child_or_empty(kind); }  // SOURCE, a band, PAGE ...
  // The columns, then the formulas; counted from 0.
  const std::vector<Field>& fields() const { return fields_; }
  const Field& field(int index) const { return fields_[size_t(index)]; }
  std::span<const Field> columns() const { return std::span(fields_).first(size_t(column_count_)); }
  int column_count() const { return column_count_; }
  std::vector<uint16_t> column_types() const;
  int field_number(Text name) const;    // counted from 1, also for "#3"; 0: there is no such field
  const Block* named(Text name) const;  // a column, element or group
  const std::vector<const Block*>& groups() const { return groups_; }
  const std::vector<ArgumentType>& arguments() const { return arguments_; }
  std::vector<std::u16string> names_used() const;                // of the files and global functions that it needs
  bool watches_selection() const { return watches_selection_; }  // an expression has @current or @selected

  // The value of an attribute that isn't set, where this value depends on the block: a label is the block's name, and a
  // width follows from type and size. The layout decides about places and heights.
  std::u16string standard_text(const Block&, const Attribute&) const;
  std::u16string effective_text(const Block&, Text path) const;  // the text that is set, else the standard one
  double effective_number(const Block&, Text path) const;
  double pixels_per_unit() const;

 private:
  friend class Completion;  // fills in all members after `root_`
  struct Named {
    const Block* block;
    int field = 0;  // the field's number from 1; 0: an element or group that isn't a field
  };
  int field_number(const Block&) const;

  Block root_;
  std::vector<Field> fields_;
  int column_count_ = 0;
  std::vector<const Block*> groups_;
  std::vector<ArgumentType> arguments_;
  std::unordered_map<Text, Named, NameHash, NameEqual> names_;
  std::vector<std::u16string> functions_;  // the global functions that expressions call
  bool watches_selection_ = false;
};

// ---- blocks.cpp. Paths: NAME.attribute, #N.attribute, ravelin.page.paper, by_city.footer.height

// What a path leads to.
struct Target {
  const Block* block = nullptr;  // an empty block stands for a band that isn't there; null: the path is wrong
  Text rest;                     // the rest of the path, after the part that names the block
  const Attribute* attribute = nullptr;
  bool computed = false;
};
Target find_target(const Definition&, Text path);
// These functions change the blocks from which the next definition is made. They throw a Mistake.
void set_path(Block& root, Text path, std::u16string value, size_t path_at = nowhere, size_t value_at = nowhere);
void remove_named(Block& root, Text name, size_t at);
// Adds a block. A band or a block such as PAGE merges with the one that is there, and an element outside of a band goes
// to the detail.
void add_block(Block& parent, Block child);
void move_element(Block& root, Text name, Text band, bool to_front);
Block& column_block(Block& root, int index);

// ---- Texts (reader.cpp, writer.cpp)

Block read_blocks(Text text);
void read_modifications(Block& root, Text text);
std::u16string write_blocks(const Block& root);
std::u16string quoted(Text value);
std::optional<DisplayFormat> compile_format(Text format, uint16_t type);  // complete.cpp

// The form in which an entry ".zqo" of a library has a definition: a mark, a version and the text.
std::vector<std::byte> stored_form(Text text);
std::optional<std::u16string> stored_text(std::span<const std::byte> entry);

}  // namespace kx::ravelin
