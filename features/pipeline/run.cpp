// A run of a pipeline: it starts the source's statement, makes or empties the destination's table, and copies the rows
// in batches.
#include <algorithm>
#include <filesystem>

#include "features/pipeline/destination.h"
#include "features/pipeline/pipe.h"
#include "platform/date/infinity.h"
#include "platform/db/driver.h"
#include "platform/text/messages.h"
#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

constexpr int32_t largest_batch = 100;  // rows

// Whether two connections have the same embedded database. Then each can lock the other one out.
bool share_a_file(db::Connection& a, db::Connection& b) {
  if (&a == &b) return false;
  std::error_code ignored;
  return std::filesystem::equivalent(to_utf8(a.file()), to_utf8(b.file()), ignored);
}

size_t batch_size(const Definition& definition) {
  if (definition.commit < 1) return largest_batch;
  return size_t(std::min(definition.commit, largest_batch));
}

// One run, from the first check to the last row.
class Run : Work {
 public:
  Run(Pipe& pipe, Host& host, const Definition& definition)
      : Work(pipe, host, definition), width_(definition.source.columns.size()), batch_size_(batch_size(definition)) {}
  void go(std::optional<std::vector<Argument>> arguments);

 private:
  Place find_table();  // throws if the table doesn't suit the definition's type
  void check_blobs(const Place&);
  bool works_alone(const Place&);
  std::vector<Argument> ask_arguments();
  void open_source(std::span<const Argument>, Place destination);
  void limit_waits(bool on);
  void in_own_transaction(const std::function<void()>& step);
  void empty_table(const Place&);
  bool copy_rows();
  bool replace_table();
  void give_up_table();
  bool fetch_batch();  // false at the end of the rows
  std::optional<DateTime> utc_of(db::Connection& source, const DateTime&, size_t column);
  void leave_unread(std::u16string reason, size_t column);
  void write_batch();
  void refuse(std::u16string message, Row source, Row values, std::vector<size_t> missing = {});

  const size_t width_;  // how many columns a row of the source has
  const size_t batch_size_;
  // Where the new table is filled, since an old one stays until then. None when no table is replaced.
  std::optional<Place> beside_;
  std::optional<RowWriter> writer_;
  std::vector<db::Value> batch_;       // rows of the source, one after the other
  size_t count_ = 0;                   // of the rows in the batch
  std::vector<bool> decimals_;         // by column of the source: the decimals in it are fetched as texts
  std::vector<std::u16string> texts_;  // the texts in the batch, since fetched texts only last until the next row
  std::vector<db::Value> values_;      // of the row that is being written, for the destination's columns

  std::vector<db::Column> columns_;  // of the source's result
  // By column of the source: its moments have a zone, and the destination's column keeps it.
  std::vector<bool> zoned_;
  // By column of the source: its moments have a zone, and rows are found by what the clocks show then.
  std::vector<bool> found_by_clocks_;
  bool is_in_utc_ = false;  // the result has these moments as the clocks of UTC show them, not those of the session
  Clocks clocks_;           // of the source
  // Rows of the batch that can't be written, by their number: why, and which columns have no value that is known.
  struct Unread {
    std::u16string reason;
    std::vector<size_t> columns;
  };
  std::map<size_t, Unread> unread_;
};

Place Run::find_table() {
  Place place(connection(Side::destination), Side::destination, definition_.destination.name);
  if (place.exists && definition_.mode == Mode::create) throw Failure{table_exists};
  if (!place.exists && !definition_.makes_table()) throw Failure{table_missing};
  if (definition_.mode == Mode::update && std::ranges::none_of(definition_.destination.columns, &Column::key)) {
    throw Failure{no_key};
  }
  return place;
}

// Blobs are read one by one while the rows are copied, so their table must not be the one that is emptied beforehand.
void Run::check_blobs(const Place& place) {
  const bool empties = definition_.mode == Mode::replace || definition_.mode == Mode::refresh;
  if (!place.exists || !empties) return;
  db::Connection& source = connection(Side::source);
  db::Connection& destination = connection(Side::destination);
  // An embedded database has no owners, and one in memory has no file either.
  const bool on_server = source.file().empty() && source.capabilities().owners;
  const bool same_server = on_server && source.settings() == destination.settings();
  const bool same_database = &source == &destination || share_a_file(source, destination) || same_server;
  if (!same_database) return;
  for (const Blob& blob : definition_.blobs) {
    const db::TableName from = Place(source, Side::source, blob.table).name;
    const auto read = source.find_table(from);
    const auto emptied = destination.find_table(place.name);
    if (!read || !emptied) continue;
    const bool is_the_same = read->name == emptied->name && read->owner == emptied->owner;
    if (is_the_same)
      throw Failure{destination_failed, u"The table can't be emptied: the blobs are read from it", db::code_refused};
  }
}

std::vector<Argument> Run::ask_arguments() {
  std::vector<Argument> arguments;
  if (definition_.parameters.empty()) return arguments;
  const auto texts = host_.ask(definition_.parameters);
  if (!texts) throw Failure{bad_arguments};
  for (size_t i = 0; i < std::min(texts->size(), definition_.parameters.size()); i++) {
    arguments.push_back(parse_argument((*texts)[i], definition_.parameters[i]));
  }
  return arguments;
}

// The columns of the result must be those that the definition names, as far as their types tell.
//
// Where a moment keeps its zone, it is asked for as the clocks of UTC show it: those of the session show an hour twice
// when they are set back. They themselves stay as they are, since conditions of the statement mean what they show, and
// so may scripts that run meanwhile.
void Run::open_source(std::span<const Argument> arguments, Place place) {
  db::Connection& source = connection(Side::source);
  const BoundStatement bound = bind_arguments(source, definition_, arguments);
  const std::u16string& statement = bound.text;
  const std::vector<Column>& targets = definition_.destination.columns;
  if (definition_.makes_table()) place.columns.clear();  // those of the old table
  std::vector<bool> keeps_zone;
  for (const Column& target : targets) keeps_zone.push_back(is_zoned(connection(Side::destination), place, target));
  const auto find_zones = [&] {
    zoned_.resize(columns_.size());
    found_by_clocks_.resize(columns_.size());
    for (size_t i = 0; i < columns_.size() && i < targets.size(); i++) {
      const bool is_key = definition_.mode == Mode::update && targets[i].key;
      const bool is_day = targets[i].type == db::Type::date;
      zoned_[i] = columns_[i].zoned && keeps_zone[i];
      found_by_clocks_[i] = columns_[i].zoned && !keeps_zone[i] && is_key && !is_day;
    }
    return std::ranges::count(zoned_, true) > 0;
  };
  const bool may_have_zones = source.capabilities().zones && std::ranges::count(keeps_zone, true) > 0;
  if (may_have_zones && !calls_procedure(statement) && source.describe(statement, columns_).ok() && find_zones())
    source.execute(rows_in_utc(source, statement, zoned_), bound.values, &result_);
  is_in_utc_ = result_ != nullptr;
  if (!is_in_utc_) {
    result_ = open_result(source, statement, bound.values);
    columns_ = result_->columns();
    find_zones();
  }

  const std::vector<db::Column>& found = columns_;
  std::vector<db::Type> types;
  for (size_t i = 0; i < found.size() && i < width_; i++) {
    const db::Type defined = definition_.source.columns[i].type;
    if (!can_fetch(found[i], defined)) break;
    // Dates and times are fetched as the source has them, so that no part is lost, and so is what has no common type.
    const bool is_moment = db::group_of(found[i].type) == db::Group::moment;
    if (is_moment) types.push_back(source.capabilities().loose_types ? db::Type::text : found[i].type);
    else if (is_untyped(found[i]) && db::group_of(defined) == db::Group::text) types.push_back(db::Type::none);
    else types.push_back(fetched_as(defined));
    // In a column of whole numbers, a fraction stays as it is, or a server rounds it. In a key it is refused.
    const bool may_have_fractions = source.capabilities().loose_types && !found[i].in_key;
    if (may_have_fractions && types.back() == db::Type::int64) types.back() = db::Type::decimal;
    // A decimal may have more digits than a Decimal, and then goes on as a text.
    const bool is_decimal = found[i].type == db::Type::decimal && types.back() == db::Type::decimal;
    decimals_.push_back(is_decimal && keeps_decimals(source));
    if (decimals_.back()) types.back() = db::Type::text;
  }
  const bool all_suit = found.size() == width_ && types.size() == width_;
  if (!all_suit) throw Failure{columns_differ, std::u16string(message_text(says_columns_differ))};
  result_->bind(types);
  // A statement that is still being read would lock the destination out, so that it could never commit.
  if (share_a_file(source, connection(Side::destination))) result_->read_ahead();
}

// The source, or another connection of this program, may have the table locked until the run ends. So the destination
// mustn't wait for ever.
void Run::limit_waits(bool on) {
  auto* const patient = dynamic_cast<db::PatientServer*>(host_.connection(Side::destination));
  if (patient) patient->limit_waits(on);  // else no statement waits for ever
}

// Runs a step that makes or drops tables, and commits it. Some databases end the open transaction then. For these it is
// committed first, so that the step has one of its own. If the commits are left to the host, so is that of a table that
// is replaced, as far as the database can undo it.
void Run::in_own_transaction(const std::function<void()>& step) {
  db::Connection& destination = connection(Side::destination);
  const bool is_undone = destination.capabilities().transactional_ddl;  // by a rollback
  const bool is_for_host = beside_ && is_undone && definition_.commit == -1 && !host_.autocommit();
  const auto run = [&](std::u16string_view text) { throw_if_failed(Side::destination, destination.execute(text)); };
  try {
    if (transactional_ && !is_undone) throw_if_failed(Side::destination, destination.commit());
    if (is_for_host) run(u"SAVEPOINT kx_table");
    else throw_if_failed(Side::destination, destination.begin());
    limit_waits(true);
    step();
    limit_waits(false);
    if (is_for_host) run(u"RELEASE kx_table");
    else throw_if_failed(Side::destination, destination.commit());
  } catch (const Failure&) {
    if (is_for_host) {
      destination.execute(u"ROLLBACK TO kx_table");
      destination.execute(u"RELEASE kx_table");
    } else {
      destination.rollback();
    }
    limit_waits(false);
    restore_mode();
    throw;
  }
  restore_mode();
}

void Run::empty_table(const Place& place) {
  try {
    // With some isolation levels, a transaction that is open for longer doesn't see the rows that others have added.
    if (definition_.commit > 0) commit();
    begin();
    limit_waits(true);
    throw_if_failed(Side::destination, connection(Side::destination).check_emptying(place.name));
    throw_if_failed(Side::destination, connection(Side::destination).execute(u"DELETE FROM " + place.in_sql));
    limit_waits(false);
    if (definition_.commit > 0) commit();
  } catch (const Failure&) {
    roll_back();
    limit_waits(false);
    throw;
  }
}

// Others may append and update at the same time, as long as a key keeps two of them from inserting the same row.
bool Run::works_alone(const Place& place) {
  if (definition_.mode == Mode::append) return false;
  std::vector<std::u16string> key;
  if (definition_.mode == Mode::update) connection(Side::destination).key_columns(place.name, key);
  return key.empty();
}

// Nothing is dropped or deleted before all that can be checked has been.
void Run::go(std::optional<std::vector<Argument>> arguments) {
  const Place found = find_table();
  check_blobs(found);
  if (!arguments) arguments = ask_arguments();
  open_source(*arguments, found);

  db::Connection& destination = connection(Side::destination);
  claim(found, works_alone(found));
  Place place = find_table();  // another pipeline may have made or dropped it meanwhile
  const bool can_rename = destination.capabilities().renames_tables;
  if (definition_.mode == Mode::replace && can_rename) beside_ = place.beside(destination);
  if (definition_.makes_table()) place.columns.clear();  // those of an older table, which will be dropped
  const Place& filled = beside_ ? *beside_ : place;
  writer_.emplace(definition_, filled, blob_source(), destination);
  const auto make = [&] {
    if (beside_ && place.exists) throw_if_failed(Side::destination, destination.check_drop(place.name));
    const Place left = place.beside(destination);  // by a run that was killed, say
    if (can_rename && destination.find_table(left.name)) drop_table(destination, left);
    make_table({connection(Side::source), columns_}, destination, definition_, filled);
  };
  if (definition_.makes_table()) in_own_transaction(make);
  if (definition_.mode == Mode::refresh) empty_table(place);
  transfer([&] { return beside_ ? replace_table() : copy_rows(); });
}

// An old table only goes when the new one has all its rows.
bool Run::replace_table() {
  try {
    const bool finished = copy_rows();
    if (finished) {
      result_ = nullptr;  // it may read the old table
      in_own_transaction([&] { put_in_place(connection(Side::destination), definition_, find_table(), *beside_); });
    } else {
      give_up_table();
    }
    return finished;
  } catch (...) {
    give_up_table();
    throw;
  }
}

// Drops the new table, and with it all rows that were written.
void Run::give_up_table() {
  roll_back();
  committed_ = 0;
  progress_.written = 0;
  if (refused_) refused_->has_table = false;
  db::Connection* const destination = host_.connection(Side::destination);
  if (!destination) return;
  try {
    in_own_transaction([&] { drop_table(*destination, *beside_); });
  } catch (const Failure&) {  // the next run drops it
  }
}

// Copies batch after batch. The host is told when a batch is read and when it is written, and can stop the run there.
// False when the run was cancelled.
bool Run::copy_rows() {
  batch_.resize(batch_size_ * width_);
  texts_.resize(batch_.size());
  bool more = !cancelled_;
  while (more) {
    more = fetch_batch();
    report(Notice::progress, Phase::fetched);
    if (!goes_on()) return false;
    if (count_ == 0) break;
    const bool had_errors = refused_ != nullptr;
    write_batch();
    if (refused_ && !had_errors) report(Notice::error_rows, Phase::error_rows);
    report(Notice::progress, Phase::written);
    const bool may_go_on = goes_on();
    // The limit is told even if the run was cancelled, too.
    if (definition_.errors > 0 && progress_.in_error >= definition_.errors) {
      throw Failure{error_limit, std::u16string(message_text(says_error_limit))};
    }
    if (!may_go_on) return false;
    // A commit is due when the count has passed a multiple of the number in the definition.
    const int32_t every = definition_.commit;
    if (every > 0 && progress_.written / every > committed_ / every) commit();
  }
  return !cancelled_;
}

bool Run::fetch_batch() {
  db::Connection& source = connection(Side::source);  // fails if the source was disconnected meanwhile
  unread_.clear();
  for (count_ = 0; count_ < batch_size_; count_++) {
    const db::Outcome& outcome = result_->fetch();
    const bool has_misfits = outcome.code == db::code_conversion && !result_->misfits().empty();
    if (has_misfits) unread_[count_] = {outcome.message, {result_->misfits().begin(), result_->misfits().end()}};
    else if (!throw_if_failed(Side::source, outcome).ok()) return false;
    const std::span<const db::Value> row = result_->row();
    for (size_t i = 0; i < row.size(); i++) {
      const size_t at = count_ * width_ + i;  // in the batch
      batch_[at] = row[i];
      const auto* const moment = std::get_if<DateTime>(&row[i]);
      if (moment && zoned_[i] && !is_infinite(*moment)) {
        const std::optional<DateTime> utc = utc_of(source, *moment, i);
        if (!utc) continue;
        texts_[at] = db::text_of_utc(*utc);
        batch_[at] = std::u16string_view(texts_[at]);
        continue;
      }
      if (moment && found_by_clocks_[i]) {
        std::u16string doubt = clocks_.doubt(source, *moment);
        if (!doubt.empty()) leave_unread(std::move(doubt), i);
      }
      if (const auto* bytes = std::get_if<db::Bytes>(&row[i])) {
        texts_[at].resize((bytes->size() + 1) / 2);  // in units of two bytes
        std::ranges::copy(*bytes, reinterpret_cast<uint8_t*>(texts_[at].data()));
        batch_[at] = db::Bytes(reinterpret_cast<const uint8_t*>(texts_[at].data()), bytes->size());
      }
      const auto* text = std::get_if<std::u16string_view>(&row[i]);
      if (!text) continue;
      if (const auto number = decimals_[i] ? exact_decimal(*text) : std::nullopt) {
        batch_[at] = *number;
        continue;
      }
      texts_[at] = *text;
      batch_[at] = std::u16string_view(texts_[at]);
    }
    progress_.read++;
  }
  return true;
}

// Procedures give their moments as the clocks of the session show them. One that these show twice isn't clear.
std::optional<DateTime> Run::utc_of(db::Connection& source, const DateTime& moment, size_t column) {
  if (is_in_utc_) return moment;
  std::u16string doubt = clocks_.doubt(source, moment);
  const std::optional<DateTime> utc = doubt.empty() ? clocks_.utc_of(source, moment) : std::nullopt;
  if (utc) return utc;
  if (doubt.empty()) doubt = db::conversion_message(columns_[column], db::Type::datetime);
  leave_unread(std::move(doubt), column);
  return {};
}

void Run::leave_unread(std::u16string reason, size_t column) {
  Unread& unread = unread_[count_];
  if (unread.reason.empty()) unread.reason = std::move(reason);
  unread.columns.push_back(column);
}

// Writes as many rows together as the database takes. From the first that fails on they are written one by one, so that
// each of the others gets through.
void Run::write_batch() {
  begin();
  db::Connection& destination = connection(Side::destination);
  db::Connection* const source = blob_source();
  Row rest = Row(batch_).first(count_ * width_);
  while (!rest.empty() && unread_.empty()) {
    const size_t count = writer_->write_together(destination, rest, width_);
    if (count == 0) break;
    progress_.written += int64_t(count);
    rest = rest.subspan(count * width_);
  }
  for (; !rest.empty(); rest = rest.subspan(width_)) {
    const Row row = rest.first(width_);
    writer_->complete(row, values_);
    const auto unread = unread_.find(count_ - rest.size() / width_);
    if (unread != unread_.end()) {
      for (const size_t column : unread->second.columns) {  // no initial value stands in for what is there
        if (column < values_.size()) values_[column] = row[column];
      }
      refuse(unread->second.reason, row, values_, unread->second.columns);
    } else if (writer_->write(source, destination, row, values_)) {
      progress_.written++;
      continue;
    } else {
      refuse(writer_->refusal(), row, values_);
    }
    // Showing the error row can run scripts, which may have ended a connection. Then these two throw.
    connection(Side::destination);
    blob_source();
    if (progress_.in_error == definition_.errors) return;  // the limit, at which copy_rows() ends the run
  }
}

// Shows the host a row that the database has refused, with the reason. For the first one, the host makes the table of
// error rows.
void Run::refuse(std::u16string message, Row source, Row values, std::vector<size_t> missing) {
  for (const std::u16string_view prefix : {new_table_prefix, new_key_prefix}) {  // people don't know names with these
    for (size_t at = 0; beside_ && (at = message.find(prefix, at)) != message.npos;) message.erase(at, prefix.size());
  }
  if (!refused_) {
    std::vector<std::u16string> headings = {std::u16string(message_text(says_message_heading))};
    for (const Column& column : definition_.destination.columns) headings.push_back(column_name(column).text);
    std::unique_ptr<ErrorRows> rows = host_.make_error_rows(headings);
    if (!rows) throw Failure{no_error_rows};
    refused_ = std::make_shared<Refused>(Refused{definition_, std::move(rows), {}});
    latest_ = refused_;  // the pipeline now shows these, in place of those of an earlier run
  }
  refused_->add(std::move(message), source, values, std::move(missing));
  progress_.in_error++;
}

}  // namespace

void run_rows(Pipe& pipe, Host& host, const Definition& definition, std::optional<std::vector<Argument>> arguments) {
  Run(pipe, host, definition).go(std::move(arguments));
}

}  // namespace kx::pipeline
