// Gives access to the pieces of an object's source, for programs that edit it. Pieces that aren't changed stay as they
// were written.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/build/compile.h"

namespace kx {

// Says which piece is meant: by its kind, by the type to which it belongs, and for scripts by the name and the number
// among scripts of the same name.
struct SourceKey {
  SourceKind kind;
  std::u16string_view owner = {};  // the type that owns a script, prototypes or instance variables
  std::u16string_view name = {};   // the name of a type or script; "global" or "shared" for variables
  bool is_event = false;
  uint32_t overload = 0;
};

// The length of the first token of a source: a word, a text in quotes, a comment or a single other character. Defined
// in source_fields.cpp, like is_identifier.
size_t token_length(std::u16string_view text);
bool is_identifier(std::u16string_view);

class ObjectText {
 public:
  // The compiler's library must be there.
  explicit ObjectText(std::u16string text);
  const std::u16string& text() const { return text_; }
  const std::vector<SourceBlock>& blocks() const { return blocks_; }
  std::u16string_view text_of(const SourceBlock& block) const {
    return std::u16string_view(text_).substr(block.start, block.length);
  }
  const SourceBlock* find(const SourceKey&) const;

  // Puts the piece in place of the one with this key. If there is no such piece, the new one is added where pieces of
  // its kind stand. An empty text takes the old piece out.
  void store(const SourceKey&, std::u16string_view piece);
  // These change the declaration of a field, but no script that uses it. False when the type declares no such field.
  bool rename_field(std::u16string_view type, std::u16string_view field, std::u16string_view name);
  bool delete_field(std::u16string_view type, std::u16string_view field);

 private:
  void replace(size_t start, size_t length, std::u16string_view piece);
  size_t place_for(const SourceKey&) const;
  // Writes the "forward prototypes" of a type anew after its functions have changed. `had_scripts` has the names of
  // those that had a script before.
  void ob_build_forward_prototypes(std::u16string_view owner, const std::vector<std::u16string>& had_scripts);
  std::vector<std::u16string> functions_of(std::u16string_view owner) const;

  std::u16string text_;
  std::vector<SourceBlock> blocks_;
};

// A script without the comments in front of it. The compiler counts the lines of a script from there.
std::u16string_view from_its_heading(std::u16string_view script);

// ---- Questions about a compiled entry that can be answered from its head

// `partially_built`: something that the object mentions was missing when it was compiled.
enum class EntryFormat : uint8_t { unreadable, old, partially_built, current, newer };
EntryFormat ob_is_vers2_obj(const std::u16string& library, std::u16string_view entry);
// Whether the object's built-in ancestor is or descends from the class of that name.
bool ob_entryInheritsFromClass(ObThis*, const std::u16string& library, std::u16string_view class_name,
                               std::u16string_view entry);

// The source of a global function in one of the first formats gets the "forward prototypes" that later ones have. The
// answer is also true for an entry that needs no such change.
bool ob_convert_to_ver2_source(const std::u16string& library, std::u16string_view entry);

}  // namespace kx
