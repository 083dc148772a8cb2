// Searching for the next row on which a condition holds.
#include <algorithm>

#include "features/ravelin/store/calculator.h"

namespace kx::ravelin {
namespace {

// A condition in its parts, which must all hold.
struct Search {
  std::vector<Term> terms;
  std::vector<const Expression*> others;

  void add(const Expression& e) {
    if (e.op == Op::both) {
      for (const Expression& side : e.operands) add(side);
    } else if (auto term = term_of(e)) {
      terms.push_back(std::move(*term));
    } else {
      others.push_back(&e);
    }
  }
};

// What an index can find.
struct Key {
  int column;
  uint32_t hash;
  const KeyIndex* index;  // null: there is none yet
};

template <class Use>
void for_each_key(Rows& rows, std::span<const Term> terms, const Use& use) {
  for (const Term& term : terms) {
    const uint32_t hash = term.op == Op::equal ? KeyIndex::key_of(term.value) : KeyIndex::any_key;
    if (hash != KeyIndex::any_key) use(Key{term.column, hash, rows.keys(term.column)});
  }
}

// That of the column with the most different values, since the fewest rows have the wanted one.
std::optional<Key> best_key(Rows& rows, std::span<const Term> terms) {
  std::optional<Key> best;
  for_each_key(rows, terms, [&](const Key& key) {
    if (key.index && (!best || key.index->different_keys() > best->index->different_keys())) best = key;
  });
  return best;
}

// The first row where the terms hold and `others_hold`; 0: there is none.
template <class Holds>
int32_t search(Rows& rows, const Search& wanted, int32_t from, int32_t to, Holds&& others_hold) {
  const int step = to < from ? -1 : 1;
  const std::optional<Key> key = best_key(rows, wanted.terms);
  const KeyIndex* index = key ? key->index : nullptr;
  const auto within = [&](int32_t row) { return (to - row) * step >= 0; };
  int32_t found = 0, near = 0, looked_at = 0;
  for (int32_t row = from; !found && within(row); row += step) {
    // Rows with the same key are often neighbours, and then it is quicker to look at them.
    if (index && --near < 0) {
      row = index->next(key->hash, row, step);
      near = 8;
    }
    if (!row || !within(row)) break;
    ++looked_at;
    const RowSlot slot = rows.slot(Buffer::primary, row);
    const auto holds = [&](const Term& term) { return term.holds(rows.get(slot, term.column)); };
    if (std::ranges::all_of(wanted.terms, holds) && others_hold(Place{slot, row})) found = row;
    if (key && !wanted.others.empty()) index = rows.keys(key->column);  // a script may have changed it
  }
  constexpr int few = 8;  // no index would be quicker
  if (looked_at > few)
    for_each_key(rows, wanted.terms, [&](const Key& one) {
      if (!one.index) rows.note_search(one.column, looked_at);
    });
  return found;
}

}  // namespace

std::optional<int32_t> Store::find_plainly(Text text, int32_t from, int32_t to) {
  Search wanted;
  const auto field_number = [this](Text name) { return column_number(name); };
  if (!read_terms({.session = session, .definition = *definition_, .field_number = field_number}, text, wanted.terms))
    return {};
  if (!row_id(from)) return 0;
  return search(*rows_, wanted, from, std::clamp(to, 1, row_count()), [](Place) { return true; });
}

int32_t Store::find(Text text, int32_t from, int32_t to) {
  if (const auto row = find_plainly(text, from, to)) return *row;
  Calculator calculator(*this);
  Expression condition;
  try {
    condition = compile_condition({session, calculator.definition()}, text);
  } catch (const Mistake& mistake) {
    fail(u"%s", problem_in(text, mistake).text());
    return -1;
  }
  if (!row_id(from)) return 0;
  Search wanted;
  // Scripts may count on being called for each row.
  if (condition.uses & Expression::uses_order) wanted.others.push_back(&condition);
  else wanted.add(condition);
  const int32_t row = search(calculator.rows(), wanted, from, std::clamp(to, 1, row_count()), [&](Place place) {
    const auto holds = [&](const Expression* e) { return is_true(calculator(*e, place)); };
    return std::ranges::all_of(wanted.others, holds) || stopped();
  });
  return stopped() ? -1 : row;
}

}  // namespace kx::ravelin
