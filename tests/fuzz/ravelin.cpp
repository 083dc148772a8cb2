// What a data store reads: definitions with their expressions, imported files, states, changes and posted forms. The
// first byte chooses. Blobs are given as changes to good ones, with the checksum mended.
#include "features/ravelin/files/files.h"
#include "features/ravelin/state/state.h"
#include "features/ravelin/store/hosts.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/sessions.h"

using namespace kx;
using namespace kx::ravelin;

namespace {

// Puts arbitrary or damaged input through the ways a store gets its definition, rows and state.
// The first byte picks the way, and filled makes a fresh store with these columns for each input,
// while the session is shared by all. Where a definition or a blob was taken in, use then works
// the store and traps if its definition does not read back as the same text. Problems with files
// and exhausted row ids are expected and end the input quietly.
constexpr Text columns =
    u"ravelin() SOURCE(COLUMN(name=n type=long key=yes) COLUMN(name=s size=9) COLUMN(name=p type=decimal places=2) "
    u"COLUMN(name=d type=date) COLUMN(name=t type=datetime) COLUMN(name=r type=real) COLUMN(name=b type=bigint)) ";
// Another edition, for changes.
constexpr Text other_columns =
    u"ravelin() SOURCE(COLUMN(name=P type=decimal) COLUMN(name=more formula.initial_value=\"s + 'x'\") "
    u"COLUMN(name=s) COLUMN(name=n type=long key=yes))";

ObThis* session() {
  static ObThis* const s = [] {
    ObThis* const made = ob_mgr_init();
    ob_set_liblist(made, {});
    ob_open_typedef_group(made);
    return made;
  }();
  return s;
}

StorePtr filled() {
  const auto store = std::make_shared<Store>(session(), Definition::read(session(), columns));
  import_text(*store, u"1,a,1.5,2024-02-29,2024-02-29 10:15:00,0.1,5\n2,B\n3,,-7\n", FileType::csv, {});
  // Otherwise the rows would keep the statuses that the import gave them.
  store->reset_statuses();
  return store;
}

void use(Store& store) {
  const std::u16string text = store.definition().text();
  if (Definition::read(session(), text)->text() != text) __builtin_trap();
  if (text.find(u"ill") != Text::npos || text.find(u"ILL") != Text::npos) return;  // fill() can ask for gigabytes
  store.insert_row(0);
  store.filter();
  store.sort();
  for (int32_t row = 1; row <= store.row_count(); ++row)
    for (int column = 1; store.has_field(column); ++column) store.shown(row, column);
}

Bytes spoilt(Bytes bytes, std::span<const uint8_t> changes) {
  // The last eight bytes are the checksum. They come off before the changes, and seal puts a
  // matching one back, so that the damage is not refused at once.
  bytes.resize(bytes.size() - 8);
  for (; changes.size() >= 3; changes = changes.subspan(3))
    bytes[(changes[0] << 8 | changes[1]) % bytes.size()] = changes[2];
  // One or two bytes left over shorten the blob, but never to nothing: 100 bytes with a 7 leave
  // 93, with 250 they leave 50.
  if (!changes.empty()) bytes.resize(bytes.size() - changes[0] % bytes.size());
  seal(bytes);
  return bytes;
}

void blobs(bool state, std::span<const uint8_t> changes) {
  const StorePtr sender = filled();
  Bytes bytes;
  std::u16string error;
  get_full_state(*sender, bytes);
  StorePtr receiver = store_from_state(session(), bytes, error);
  // Both stores are edited and the sender takes in the receiver's changes, so that the blob made
  // afterwards comes from rows that were inserted, altered and deleted on both sides.
  receiver->set_item(3, 2, Text(u"y"));
  receiver->set_item(receiver->insert_row(0), 1, int64_t(8));
  receiver->delete_row(1);
  get_changes(*receiver, {}, bytes);
  sender->set_item(sender->insert_row(0), 1, int64_t(7));
  set_changes(*sender, bytes, /*skip_conflicts=*/true);
  sender->set_item(1, 2, Text(u"x"));
  sender->delete_row(2);
  sender->delete_row(2);
  sender->set_item(sender->insert_row(0), 1, int64_t(9));
  if (state) get_full_state(*sender, bytes);
  else get_changes(*sender, {}, bytes);
  bytes = spoilt(bytes, changes);
  if (state) {
    receiver = store_from_state(session(), bytes, error);
  } else {
    set_changes(*receiver, bytes, changes.size() % 2);
    // A store with other columns, in another order and of partly other types, has to cope with the
    // same changes.
    const auto other = std::make_shared<Store>(session(), Definition::read(session(), other_columns));
    set_changes(*other, bytes, /*skip_conflicts=*/true);
    use(*other);
  }
  // A damaged state may be refused, and then there is no store.
  if (!receiver) return;
  use(*receiver);
  // Whatever the damage left in the receiver must still make changes that the sender can be given.
  get_changes(*receiver, {}, bytes);
  set_changes(*sender, bytes, /*skip_conflicts=*/true);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) try {
  if (!size) return 0;
  const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
  const std::u16string text = to_utf16(bytes);
  const StorePtr store = filled();
  std::u16string error;
  switch (data[0] % 9) {
    case 0:
      if (const DefinitionPtr definition = read_definition(session(), text, error))
        use(*std::make_shared<Store>(session(), definition));
      break;
    case 1:
      store->modify(text);
      use(*store);
      break;
    case 2:
      // Quoting makes the whole input the value of one property, so it reaches the reader of
      // expressions instead of breaking the syntax around it.
      store->modify(u"GROUP(name=g on=s) FORMULA(value=" + quoted(text) + u")");
      use(*store);
      break;
    case 3: import_text(*store, text, FileType::csv, {}); break;
    case 4: import_text(*store, text, FileType::xml, {}); break;
    case 5: read_dbase(bytes, [](std::span<const Cell>) { return true; }); break;
    case 6: apply_posted(*store, text); break;
    // Remainder 7 damages a full state, 8 a set of changes.
    default: blobs(data[0] % 9 == 7, {data + 1, size - 1});
  }
  return 0;
} catch (const FileProblem&) {
  return 0;
} catch (const std::length_error&) {  // row ids that a state has used up
  return 0;
}
