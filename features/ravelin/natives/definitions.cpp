// Natives that give a store its definition, and read and change that.
#include "features/ravelin/natives/call.h"
#include "platform/file/paths.h"
#include "platform/library/library.h"
#include "platform/text/messages.h"
#include "runtime/classes/declare.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

using namespace ravelin;

namespace {

// The block of a column or formula; null when there is none with that number, or its block can't have the attribute.
const Block* block_with(Call& call, int column, Text attribute) {
  if (!call.ready()) return nullptr;
  if (call->has_field(column)) {
    const Block* const block = call->definition().field(column - 1).block;
    if (find_attribute(block->kind, attribute)) return block;
  }
  call->fail(u"there is no column %d", column);
  return nullptr;
}

int32_t get_text(ObThis* s, uint32_t count, Text attribute) {
  Call call(s, count);
  const Block* block = block_with(call, call.column(), attribute);
  return call.answer_text(block ? call->definition().effective_text(*block, attribute) : u"");
}

bool set_attribute(Call& call, int column, Text attribute, Text value) {
  if (!block_with(call, column, attribute)) return false;
  return call->set_property(format_text(u"#%d.%s", column, attribute), value);
}

int32_t set_text(ObThis* s, uint32_t count, Text attribute) {
  Call call(s, count);
  const int column = call.column();
  return call.status(set_attribute(call, column, attribute, call.text()));
}

// The choices of a column, the values that its editor offers, are the children of its block.
bool change_choices(Call& call, int column, const std::function<void(std::vector<Block>&)>& change) {
  if (!block_with(call, column, u"editor")) return false;
  return call->change_definition([&](Block& root) { change(column_block(root, column - 1).children); });
}

}  // namespace

// ---- Life

int32_t fnDataStoreCreate(ObThis* s, uint32_t) {
  return Arguments(s).answer(node_integer(begin_zq_host(s, ot_get_curr_obinst_expr(s)) ? 1 : -1));
}

int32_t fnDataStoreDestroy(ObThis* s, uint32_t) {
  return Arguments(s).answer(node_integer(end_zq_host(s, ot_get_curr_obinst_expr(s)) ? 1 : -1));
}

// (text [, ref reason]): the object gets the definition in the text.
int32_t fnzqCreate(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text text = call.text();
  RefPackage* reason = nullptr;
  if (call.more()) reason = call.variable();
  if (call.null || !find_host(s, call.self)) return call.status(false);
  std::u16string error;
  const DefinitionPtr definition = read_definition(s, text, error);
  if (reason && !definition) ot_assign_ref_string(s, reason, error);
  StorePtr store;
  if (definition) store = std::make_shared<Store>(s, definition);
  return call.status(call.install(store, error));
}

// (column, ref child): the variable gets the child of a lookup, the store in which the column looks its values up. The
// variable may hold null before, so it is read with place(): variable() would take that for a null argument.
int32_t fnzqGetChild(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text name = call.text();
  RefPackage* const place = call.place();
  if (!call.ready() || !place) return call.status(false);
  const int column = call->column_number(name);
  const auto is_lookup = [](const Field& field) { return field.block->choice<Editor>(u"editor") == Editor::lookup; };
  if (!call->has_column(column) || !is_lookup(call->definition().field(column - 1)))
    return call.status(call->fail(u"'%s' isn't a lookup", name));
  const StorePtr child = call->child(column);
  if (!child) return call.status(call->fail(u"the definition for the lookup '%s' is missing or wrong", name));
  // A child that the variable holds already is used again.
  const OBDATA* const variable = referred_place(s, *place);
  OB_OBJECT_BASE* object = variable ? variable->object : nullptr;
  if (!object) object = ot_create_obinst_at_lval(s, place);
  if (object) attach_child(s, object, child);
  return call.status(object);
}

// (library, entry, kind, text, ref errors [, comment]): puts a definition into a library, as the source (.srd) and in
// the form that applications read (.zqo).
int32_t fnLibraryImport(ObThis* s, uint32_t count) {
  constexpr uint16_t import_definition = 0;  // of libimporttype; nothing else can be imported
  Arguments arguments(s, count);
  const Text library = arguments.text();
  const Text name = arguments.text();
  const uint16_t kind = arguments.choice();
  const Text text = arguments.text();
  RefPackage* const errors = arguments.variable();
  Text comment;
  if (arguments.more()) comment = arguments.text();
  if (arguments.null) return arguments.answer(node_integer(-1));
  std::u16string error;
  bool done = false;
  if (name.empty() || name.find_first_of(u" .") != Text::npos) {
    error = message_text(says_invalid_entry_name);
  } else if (kind == import_definition && read_definition(s, text, error)) {
    try {
      Library file(native_path(library), Library::read_write);
      file.write(to_lower(name) + u".srd", std::as_bytes(std::span(text)), comment);
      file.write(to_lower(name) + u".zqo", stored_form(text));
      file.commit();
      done = true;
      ob_liblist_free_cached_lists(s);  // the session looks into its libraries anew
      note_import(s);                   // and stores read definitions anew
    } catch (const LibraryError& failure) {
      error = to_utf16(failure.what());
    }
  }
  ot_assign_ref_string(s, errors, error);
  return arguments.answer(node_integer(done ? 1 : -1));
}

// ---- Properties

// Without a definition, only the property `ravelin.error` has an answer: why there is none.
int32_t fnzqDescribe(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text paths = call.text();
  if (call.ready()) return call.answer_text(call->describe(paths));
  const Host* const host = same_name(paths, u"ravelin.error") ? find_host(s, call.self) : nullptr;
  return call.answer_text(host ? Text(host->error) : Text());
}

int32_t fnzqModify(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text items = call.text();
  if (!call.ready()) return call.answer_text(u"there is no definition");
  return call.answer_text(call->modify(items));
}

int32_t fnGetFormat(ObThis* s, uint32_t count) { return get_text(s, count, u"format"); }
int32_t fnSetFormat(ObThis* s, uint32_t count) { return set_text(s, count, u"format"); }
int32_t fnGetValidate(ObThis* s, uint32_t count) { return get_text(s, count, u"check"); }
int32_t fnSetValidate(ObThis* s, uint32_t count) { return set_text(s, count, u"check"); }

int32_t fnGetBorderStyle(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Block* block = block_with(call, call.column(), u"border");
  std::optional<int> border;
  if (block) border = int(block->number(u"border"));
  return call.enumerated_result(border, ids::type::border);
}

int32_t fnSetBorderStyle(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int column = call.column();
  return call.status(set_attribute(call, column, u"border", longlong_text(call.choice())));
}

// Answers the old place in the order of the tab key.
int32_t fnSetTabOrder(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int column = call.column();
  const int order = call.integer();
  const Block* block = block_with(call, column, u"taborder");
  const int32_t old = block ? int32_t(call->definition().effective_number(*block, u"taborder")) : -1;
  const bool done = set_attribute(call, column, u"taborder", longlong_text(order));
  return call.integer_result(done ? old : -1);
}

int32_t fnGetSQLSelect(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.answer_text(call.ready() ? call->definition().part(Kind::retrieve).text(u"statement") : Text());
}

// Without a store there is no statement to change, which is a success.
int32_t fnSetSQLSelect(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text statement = call.text();
  return call.status(!call.ready() || call->set_property(u"ravelin.retrieve.statement", statement));
}

int32_t fnzqSetPosition(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Text name = call.text();
  const Text band = call.text();
  const bool to_front = call.boolean();
  if (!call.ready()) return call.status(false);
  return call.status(call->change_definition([&](Block& root) { move_element(root, name, band, to_front); }));
}

int32_t fnzqSetDetailHeight(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int32_t first = call.whole();
  const int32_t last = call.whole();
  const int32_t height = call.whole();
  return call.status(call.ready() && call->set_heights(first, last, height));
}

// ---- Choices, as VALUE=LABEL

int32_t fnGetValue(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int column = call.column();
  const int index = call.integer();
  const Block* block = block_with(call, column, u"editor");
  if (!block || index < 1 || size_t(index) > block->children.size()) return call.answer_text({});
  const Text value = block->children[size_t(index - 1)].text(u"value");
  // The field's list also has a label for a choice whose block has none.
  const Text label = call->definition().field(column - 1).choices[size_t(index - 1)].second;
  return call.answer_text(format_text(u"%s=%s", value, label));
}

// (column, number, "VALUE=LABEL"): changes a choice, or adds one after the last.
int32_t fnSetValue(ObThis* s, uint32_t count) {
  Call call(s, count);
  const int column = call.column();
  const int index = call.integer();
  const Text entry = call.text();
  return call.status(change_choices(call, column, [&](std::vector<Block>& choices) {
    // mistake() throws, and change_definition() then fails.
    if (index < 1 || size_t(index) > choices.size() + 1) mistake(nowhere, u"there is no choice %d", index);
    Block choice{Kind::choice};
    const size_t equals = entry.find(u'=');
    choice.set(u"value", std::u16string(entry.substr(0, equals)));
    // Without "=", the text is both: npos + 1 is 0.
    choice.set(u"label", std::u16string(entry.substr(equals + 1)));
    choices.resize(std::max(choices.size(), size_t(index)), choice);
    choices[size_t(index - 1)] = choice;
  }));
}

int32_t fnClearValues(ObThis* s, uint32_t count) {
  Call call(s, count);
  return call.status(change_choices(call, call.column(), [](std::vector<Block>& choices) { choices.clear(); }));
}

}  // namespace kx
