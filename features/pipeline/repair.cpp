// Refused rows: how they are shown, and writing them again with what people have corrected.
#include <algorithm>
#include <cmath>

#include "features/pipeline/pipe.h"
#include "platform/db/driver.h"
#include "platform/format/format.h"
#include "platform/format/typed.h"
#include "platform/text/text.h"

namespace kx::pipeline {
namespace {

std::u16string replaced(std::u16string text, std::u16string_view old, std::u16string_view by) {
  if (old.empty()) return text;
  const size_t at = text.find(old);
  if (at != text.npos) text.replace(at, old.size(), by);
  return text;
}
// Numbers have a point in the program, and the user's separator where people see them.
std::u16string with_separator(std::u16string number) {
  return replaced(std::move(number), u".", display_settings().decimal_separator);
}
std::u16string with_point(std::u16string number) {
  return replaced(std::move(number), display_settings().decimal_separator, u".");
}

// How people write values of this type; nothing for texts, which are taken as they are.
std::optional<Typed> typed_as(db::Type type) {
  switch (db::group_of(type)) {
    case db::Group::whole:
    case db::Group::real:
    case db::Group::decimal: return Typed::number;
    case db::Group::moment:
      if (type == db::Type::date) return Typed::date;
      return type == db::Type::time ? Typed::time : Typed::datetime;
    default: return {};
  }
}

// As people read numbers, but never so short that another number would be read back.
std::u16string shown_double(double number) {
  const bool readable = std::abs(number) <= INT32_MAX;  // without an exponent
  std::u16string text;
  format_double(text, *compile_number_format(readable ? u"[GENERAL]" : u"0.0##############e+##0"), number);
  if (parse_double(with_point(text)) != number) text = double_text(number);  // with all its digits
  return with_separator(text);
}

// A date and time as the user's settings want them.
std::u16string shown_moment(const DateTime& moment) {
  const std::u16string time = moment.microseconds ? u"hh:mm:ss.ffffff" : u"[TIME]";
  std::u16string format = u"[SHORTDATE] " + time;
  if (!moment.has_date()) format = time;
  if (!moment.has_time()) format = u"[SHORTDATE]";
  std::u16string text;
  // datetime_normal puts something in place of a missing date or time, which isn't shown.
  format_datetime(text, *compile_datetime_format(format), datetime_normal(moment));
  return text;
}

std::vector<db::Value> borrowed(const std::vector<OwnedValue>& values) {
  std::vector<db::Value> row;
  for (const OwnedValue& value : values) row.push_back(value.get());
  return row;
}

// As shown(), but a date that comes as a text looks like the others of its column.
Cell shown_in(const Column& column, const db::Value& value) {
  const auto* const text = std::get_if<std::u16string_view>(&value);
  const bool is_moment = db::group_of(column.type) == db::Group::moment;
  db::Value moment = value;
  std::u16string unused;
  if (text && is_moment && is_standard_moment(*text) && !db::read_offset(*text))
    db::convert(moment, column.type, unused);
  return shown(moment);
}

// False when the text is nothing that such a column takes.
bool read_cell(const Cell& cell, db::Type type, OwnedValue& result) {
  if (!cell || cell->empty()) {
    result = {};
    return true;
  }
  std::optional<std::u16string> text = cell;
  if (db::group_of(type) == db::Group::moment && db::read_offset(*cell)) {  // as such a moment is shown
    result = db::Value(*cell);
    return true;
  }
  if (const std::optional<Typed> as = typed_as(type)) text = read_typed(*cell, /*format=*/{}, *as);
  if (!text) return false;
  db::Value value = std::u16string_view(*text);
  std::u16string buffer;
  // Whole numbers travel with 64 bits, as in a run: whether one fits is for the destination to say.
  const db::Type kept_as = db::group_of(type) == db::Group::whole ? db::Type::int64 : type;
  if (!db::convert(value, db::Column{.type = type}, kept_as, buffer)) return false;
  result = value;
  return true;
}

// One repair: each refused row is written again, and is either refused anew or no error row any more.
class Repair : Work {
 public:
  Repair(Pipe& pipe, Host& host, std::shared_ptr<Refused> refused) : Work(pipe, host, refused->definition) {
    refused_ = std::move(refused);
  }
  void go();

 private:
  bool write_rows(const std::vector<int32_t>& ids);
  void write_row(int32_t id, const std::vector<Cell>& cells);
  std::u16string corrected(const std::vector<Cell>& cells, Refused::Values& row);  // "", or what is wrong
  void remove(int32_t id);
  void keep_written();

  std::optional<RowWriter> writer_;
  std::vector<int32_t> uncommitted_;  // the ids of written rows, which are error rows until a rollback can't undo them
};

// Rows that are refused again get new ids, which aren't among `ids`. So they wait for the next repair.
void Repair::go() {
  const std::vector<int32_t> ids = refused_->rows->ids();
  if (ids.empty()) return;
  try {
    db::Connection& destination = connection(Side::destination);
    const Place place(destination, Side::destination, definition_.destination.name);
    writer_.emplace(definition_, place, blob_source(), destination);
    transfer([&] { return write_rows(ids); });  // commits at the end; after a failure it rolls back
  } catch (Failure& failure) {
    // A script repairs with the destination's transaction object alone, which thus gets every error.
    if (failure.result == source_failed) failure.result = destination_failed;
    throw;
  }
}

bool Repair::write_rows(const std::vector<int32_t>& ids) {
  for (const int32_t id : ids) {
    if (cancelled_) return false;
    const std::optional<std::vector<Cell>> cells = refused_->rows->read(id);
    if (!cells) continue;
    progress_.read++;
    report(Notice::progress, Phase::fetched);
    write_row(id, *cells);
    progress_.written++;  // counts the attempts of a repair: also a row that is refused again
    report(Notice::progress, Phase::written);
    const bool commit_due = definition_.commit > 0 && progress_.written % definition_.commit == 0;
    if (!commits_ || commit_due) keep_written();  // without commits of ours, a row that is written has arrived
    if (!goes_on()) return false;                 // it lets others run, who may cancel the repair
  }
  keep_written();
  return true;
}

// The rows that have arrived for good are no errors any more.
void Repair::keep_written() {
  commit();  // does nothing if the commits are left to the host
  const std::vector<int32_t> arrived = std::exchange(uncommitted_, {});
  for (const int32_t id : arrived) remove(id);
}

void Repair::remove(int32_t id) {
  refused_->rows->remove(id);
  refused_->values.erase(id);
}

// Puts what people have changed into `values`, and answers what is wrong with it. A cell that still has its old text
// keeps the exact value, whatever the text leaves out.
std::u16string Repair::corrected(const std::vector<Cell>& cells, Refused::Values& row) {
  const std::vector<Column>& columns = definition_.destination.columns;
  std::vector<OwnedValue>& values = row.destination;
  values.resize(columns.size());
  std::u16string wrong;
  for (size_t i = 0; i < columns.size(); i++) {
    const size_t place = i + 1;  // the message stands in front
    const Cell cell = place < cells.size() ? cells[place] : Cell();
    const bool is_missing = std::ranges::count(row.missing, i) > 0;
    const bool is_unchanged = cell == shown_in(columns[i], values[i].get());
    if (is_unchanged && !is_missing) continue;
    if (!is_unchanged && read_cell(cell, writer_->type_of(i), values[i])) {
      std::erase(row.missing, i);
      continue;
    }
    if (wrong.empty()) wrong = db::conversion_message({.name = column_name(columns[i]).text}, writer_->type_of(i));
  }
  return wrong;
}

// A row that is refused again gets a new place among the error rows, with the new message.
void Repair::write_row(int32_t id, const std::vector<Cell>& cells) {
  const auto known = refused_->values.find(id);
  Refused::Values row;  // stays empty for a row that a person has added to the grid
  if (known != refused_->values.end()) row = known->second;
  std::u16string message = corrected(cells, row);
  std::vector<db::Value> values;
  writer_->complete(borrowed(row.destination), values);  // initial values stand in for nulls
  // Blobs aren't in the row: the writer reads them from the source, by the keys in the source's row.
  const std::vector<db::Value> source = row.source.empty() ? values : borrowed(row.source);
  if (message.empty()) {
    begin();
    db::Connection& destination = connection(Side::destination);
    if (writer_->write(blob_source(), destination, source, values)) {
      uncommitted_.push_back(id);
      return;
    }
    message = writer_->refusal();
  }
  refused_->add(std::move(message), source, borrowed(row.destination), row.missing, cells);
  remove(id);
  progress_.in_error++;
}

}  // namespace

Cell shown(const db::Value& value) {
  if (const auto* text = std::get_if<std::u16string_view>(&value)) return std::u16string(*text);
  if (const auto* number = std::get_if<int64_t>(&value)) return longlong_text(*number);
  if (const auto* number = std::get_if<double>(&value)) return shown_double(*number);
  if (const auto* number = std::get_if<Decimal>(&value)) return with_separator(dec_to_string(*number));
  if (const auto* moment = std::get_if<DateTime>(&value)) return shown_moment(*moment);
  return {};
}

void Refused::add(std::u16string message, Row source, Row destination, std::vector<size_t> missing,
                  std::vector<Cell> cells) {
  for (char16_t& c : message) {
    if (c == u'\r' || c == u'\n' || c == u'\t') c = u' ';  // a cell shows a single line
  }
  if (cells.empty()) {
    cells.emplace_back();
    for (size_t i = 0; i < destination.size(); i++)
      cells.push_back(shown_in(definition.destination.columns[i], destination[i]));
  }
  cells[0] = std::move(message);
  const int32_t id = rows->append(cells);
  if (id == 0) throw Failure{no_error_rows};
  values[id] = {{source.begin(), source.end()}, {destination.begin(), destination.end()}, std::move(missing)};
}

void repair_rows(Pipe& pipe, Host& host, std::shared_ptr<Refused> refused) {
  Repair(pipe, host, std::move(refused)).go();
}

}  // namespace kx::pipeline
