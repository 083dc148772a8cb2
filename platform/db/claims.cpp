// Claims on tables (Connection::claim).
#include <algorithm>

#include "platform/db/driver.h"
#include "platform/text/text.h"

namespace kx::db {

// Servers let a connection claim a table again, so that is judged here.
const Outcome& Connection::claim(const TableName& table, bool alone) {
  const auto excludes = [&](const Claim& other) {
    const bool may_be_same_owner =
        table.owner.empty() || other.table.owner.empty() || same_name(table.owner, other.table.owner);
    return same_name(table.name, other.table.name) && may_be_same_owner && (alone || other.alone);
  };
  if (std::ranges::any_of(claims_, excludes) || !keep_others_out(table, alone))
    return fail(code_refused, format_text(u"Another pipeline is working on table \"%s\"", table.name));
  claims_.push_back({table, alone});
  return succeed();
}

void Connection::give_up_claim(const TableName& table, bool work_is_open) {
  const auto claim = std::ranges::find(claims_, table, &Claim::table);
  if (claim == claims_.end()) return;
  const bool alone = claim->alone;
  claims_.erase(claim);
  if (!is_broken()) let_others_in(table, alone, work_is_open);
}

void Connection::give_up_claims() {
  while (!claims_.empty()) give_up_claim(TableName(claims_.back().table));
}

}  // namespace kx::db
