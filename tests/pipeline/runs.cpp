// Pipelines between real databases, run as a host in C runs them.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <utility>

#include "include/kx/pipeline.h"
#include "platform/text/text.h"
#include "tests/db/database.h"

namespace kx::db {
namespace {

// Builds pipeline definitions as text, runs them through the DP_ functions against the test's own
// database, and compares result codes, row counts and table contents. A test fills item through
// connection_, composes a definition with text(), runs it with start() or repair(), and reads the
// tables back through connection_. That is a third connection beside source_ and destination_, so
// it sees what they have committed and nothing that is still open. A listener in on_notice_ lets a
// test look, cancel, start another run or cut a link in the middle of a run.
const std::string item_columns = "COLUMN(type=long,name=id,dbtype=integer,key=yes,nulls_allowed=no) "
                                 "COLUMN(type=varchar,name=name,dbtype=\"varchar(20)\",nulls_allowed=yes))";

// The columns have to end with one parenthesis more than they open, since it closes SOURCE here
// and DESTINATION at the end. What follows the returned text, such as a BLOB block, therefore
// stands beside these blocks and not within them. A statement with commas or parentheses of its
// own comes in quotes.
std::string text(const std::string& head, const std::string& statement = "\"select id, name from item order by id\"",
                 const std::string& columns = item_columns, const std::string& table = "copy") {
  return "PIPELINE(keyname=copy," + head + ") SOURCE(name=item," + columns + " RETRIEVE(statement=" + statement +
         ") DESTINATION(name=" + table + "," + columns;
}

// Both sides are the test's own database, on connections of their own.
class Pipeline : public Database {
 protected:
  // Without connection_ there is nothing to link to, and source_ and destination_ stay null.
  // TearDown still runs then and has to get by with the nulls.
  void SetUp() override {
    Database::SetUp();
    if (!connection_) return;
    source_ = link();
    destination_ = link();
    DP_SetConnections(pipe_, source_, destination_);
  }
  // The listener goes first, because it may hold references to locals of a test that has already
  // returned. The pipe is closed before the connections it was given.
  void TearDown() override {
    on_notice_ = nullptr;
    EXPECT_EQ(DP_RTClosePipe(pipe_), 0);
    DP_Disconnect(source_);
    DP_Disconnect(destination_);
    // Ended a second time on purpose: a handle that is no longer valid has to be harmless, just as
    // the closed pipe and the ended source are answered with a code below.
    DP_Disconnect(destination_);
    EXPECT_EQ(DP_RTClosePipe(pipe_), -1);  // what has ended is refused
    EXPECT_EQ(DP_Commit(source_), -5);
    Database::TearDown();
  }

  // Opens a connection to the schema or file of this test, which the caller then owns. The
  // additions for the driver go before the last quote of dbparm, within the connect string, so
  // dbparm must have a quote on a server. The options go after it, as parameters of their own.
  DPConnection* link(bool autocommit = true, const std::string& options = "", const std::string& for_driver = "") {
    std::string dbparm = narrow(settings_.dbparm);
    const std::string place = narrow(place_), dbms = narrow(settings_.dbms);
    // The search path leads unqualified names such as copy to the schema of this test. The
    // application name is what CountsNoRowThatDidNotArrive later finds the server process by.
    if (is("postgres"))
      dbparm.insert(dbparm.rfind('\''), ";pqopt={application_name=" + place + " options=-csearch_path=" + place + "}");
    if (is("mariadb")) dbparm.insert(dbparm.rfind('\''), ";Database=" + place);
    if (!for_driver.empty()) dbparm.insert(dbparm.rfind('\''), for_driver);
    dbparm += options;
    // The settings just point into the local strings, so dbparm must not change between here and
    // the call of DP_Connect.
    const DPSettings settings{.dbms = dbms.c_str(),
                              .database = is("sqlite") ? place.c_str() : nullptr,
                              .logid = "kx",
                              .logpass = server() ? "secret" : nullptr,
                              .dbparm = dbparm.c_str(),
                              .autocommit = autocommit};
    char error[300];
    DPConnection* made = DP_Connect(&settings, error, sizeof error);
    EXPECT_TRUE(made) << error;
    return made;
  }
  // Takes over the new connection and ends the old one. The pipe has to be told afterwards, or it
  // would go on with the handle that has just been ended.
  void use_destination(DPConnection* other) {
    DP_Disconnect(std::exchange(destination_, other));
    DP_SetConnections(pipe_, source_, destination_);
  }
  // One transaction around the inserts spares a commit for each row, which counts with hundreds of
  // them.
  void fill_quickly(int count) {
    connection_->begin();
    fill(count);
    connection_->commit();
  }

  // "RESULT READ/WRITTEN/IN ERROR"
  std::string summary(int32_t result) {
    // The counts come from the shared record, so this has to be called after the run whose result
    // is passed in. In start() and repair() the run is the argument and is therefore finished
    // first.
    return std::to_string(result) + " " + std::to_string(record_.rows_read) + "/" +
           std::to_string(record_.rows_written) + "/" + std::to_string(record_.rows_in_error);
  }
  std::string start(const std::string& definition) { return summary(DP_RTRunPipe(pipe_, definition.c_str())); }
  std::string repair() { return summary(DP_RTRepairPipe(pipe_, destination_)); }
  // Row 0 holds the headings and column 0 the error messages, so the first error row is 1 and its
  // first value is in column 1. A null pointer becomes the text "null", which can't be told from a
  // value spelled that way.
  std::string cell(int row, int column) {
    const char* found = DP_GetErrorCell(pipe_, row, column);
    return found ? found : "null";
  }
  // Counts through connection_, so rows the destination hasn't committed yet are missing from it.
  std::string copied() { return all(u"select count(*) from copy"); }

  std::function<void(const DPRunRecord&)> on_notice_;
  // Members are initialised in the order they are declared: on_notice_ exists before the pipe can
  // call it, and the pipe exists before record_ is bound to its record. Keep that order.
  DPinfo* const pipe_ = DP_RTCreatePipe(
      [](const DPRunRecord* record, void* self) {
        // The callback is a plain function without captures, so the fixture comes in as the second
        // argument. An empty on_notice_ means that nobody listens.
        if (auto& listener = static_cast<Pipeline*>(self)->on_notice_) listener(*record);
      },
      this);
  const DPRunRecord& record_ = *DP_GetRunRecord(pipe_);
  DPConnection *source_ = nullptr, *destination_ = nullptr;
};
DATABASES(Pipeline, EVERY_DATABASE);

TEST_P(Pipeline, CommitsInStepsStopsAtTheLimitAndRepairs) {
  fill_quickly(520);
  std::string seen;
  on_notice_ = [&](const DPRunRecord& r) { seen += r.phase == DP_PHASE_FETCHED ? copied() + " " : ""; };
  EXPECT_EQ(start(text("type=create,commit=250,errors=3")), "0 520/520/0") << record_.message;
  // Six fetches bring the 520 rows, and the count is taken at each, before its rows are written.
  // Commits come at the end of a block that reaches a multiple of 250: after 300 rows, which pass
  // 250, after 500, which reach it twice, and at the end with 520.
  EXPECT_EQ(seen + copied(), "0 0 0 300 300 500 520");
  on_notice_ = nullptr;
  // The table is there by now, and create doesn't touch an existing one.
  EXPECT_EQ(start(text("type=create")).substr(0, 2), "-3");

  run(u"delete from copy where id not in (150, 320, 410)");
  // The ids 150, 320 and 410 are taken. The first 300 rows give 299 written and are committed. The
  // third error falls into the fifth block and ends the run, which also takes back the 99 rows of
  // the fourth. With the 3 rows that stood there, 302 remain.
  EXPECT_EQ(start(text("type=append,commit=250,errors=3")), "-10 500/299/3");
  EXPECT_STREQ(record_.message, "Maximum error limit has been reached.");
  EXPECT_EQ(copied(), "302");

  run(u"delete from copy where id not in (150, 320, 410)");
  // With errors=0 there is no limit, so the run reaches the end: 520 read, less 3 refused, makes
  // 517.
  EXPECT_EQ(start(text("type=append,commit=250,errors=0")), "0 520/517/3");
  ASSERT_EQ(DP_ErrorRowCount(pipe_), 3);
  EXPECT_EQ(cell(0, 0) + cell(0, 2) + cell(2, 1), "Error Messagename320");
  DP_SetErrorCell(pipe_, 2, 1, "9000");
  // An empty cell stands for null, as the name of row 9000 shows after the repair.
  DP_SetErrorCell(pipe_, 2, 2, "");
  // As text in a statement this would empty the table. As a value for a whole number it is
  // refused, and the count of 521 below shows that nothing was deleted.
  DP_SetErrorCell(pipe_, 3, 1, "1); delete from copy; --");
  // The notice with two rows comes after 150 has failed again and 9000 has been written, so the
  // cancel has one good row to roll back.
  on_notice_ = [&](const DPRunRecord& r) { r.rows_written == 2 && DP_RTCancelPipe(pipe_); };
  EXPECT_EQ(repair(), "0 2/0/1");  // what is rolled back stays among the error rows
  EXPECT_EQ(copied() + " " + std::to_string(DP_ErrorRowCount(pipe_)), "520 3");
  on_notice_ = nullptr;
  // During a repair the middle number also counts rows that fail again. Three were gone through
  // and two are still in error, while the table grew by one row, from 520 to 521.
  EXPECT_EQ(repair(), "0 3/3/2");
  EXPECT_EQ(copied() + " " + all(u"select name from copy where id = 9000"), "521 null");
  ASSERT_EQ(DP_ErrorRowCount(pipe_), 2);
  // The two rows left have changed places: the one with the unreadable id now comes before 150.
  EXPECT_EQ(cell(1, 0), "The value of column \"id\" is not a whole number of this size");
  EXPECT_EQ(cell(2, 1), "150");
}

TEST_P(Pipeline, WritesNoRowOfAFailedBatchTwice) {
  // With "on conflict fail" SQLite stops at the bad row but keeps those the same statement has
  // already inserted. If rows 1 and 2 were then simply written again one by one, no key here would
  // stop them, and the count would be 4 instead of 2.
  fill(3);
  run(is("sqlite") ? u"create table copy (id integer, name text not null on conflict fail)"
                   : u"create table copy (id integer, name text not null)");
  run(u"update item set name = null where id = 3");
  EXPECT_EQ(start(text("type=append")), "0 3/2/1");
  EXPECT_EQ(copied(), "2");
}

TEST_P(Pipeline, RefreshesUpdatesAndReplaces) {
  fill(3);
  // The second round writes the values into the text of the statements instead of binding them,
  // and it begins with a copy that exists. Both have to give the same rows.
  for (const char* options : {"", ",disablebind=yes"}) {
    // Without autocommit, what connection_ sees below shows that the run commits by itself.
    use_destination(link(false, options));
    EXPECT_EQ(start(text("type=replace")), "0 3/3/0") << record_.message;
    // The ids 2 and 3 become 14 and 16. The update then finds 1 and changes it, finds no 2 or 3
    // and inserts them, and leaves 14 and 16 alone.
    run(u"update copy set name = 'old', id = id * 2 + 10 where id > 1");
    run(u"update copy set name = 'old'");
    EXPECT_EQ(start(text("type=update")), "0 3/3/0") << record_.message;
    EXPECT_EQ(all(u"select * from copy order by id"), "1,n;2,n;3,n;14,old;16,old");
    run(u"delete from copy where id = 2");
    // With the key as the sole column there is nothing to set in a row that exists, yet it counts
    // as written. Row 1 keeps its name, and row 2, deleted just before, comes back with null.
    EXPECT_EQ(start(text("type=update", "select id from item", "COLUMN(type=long,name=id,key=yes))")), "0 3/3/0");
    EXPECT_EQ(all(u"select * from copy where id < 3 order by id"), "1,n;2,null");
    // With commit=-1 the run leaves its transaction open. The rollback brings back the five rows
    // 1, 2, 3, 14 and 16, so emptying the table was part of that transaction too.
    EXPECT_EQ(start(text("type=refresh,commit=-1")), "0 3/3/0");
    EXPECT_EQ(DP_Rollback(destination_), 0);
    EXPECT_EQ(copied(), "5");
    EXPECT_EQ(start(text("type=refresh")), "0 3/3/0");
    EXPECT_EQ(copied(), "3");
  }
}

// Whatever ends the run, the old table stays, and nothing else does.
TEST_P(Pipeline, KeepsTheOldTableUntilTheNewOneIsWhole) {
  fill_quickly(130);
  run(u"create table copy (id integer primary key, name varchar(20))");
  run(u"insert into copy values (7, 'old'), (8, 'old')");
  // Both halves matter: the two old rows are as they were, and the table kx_new_copy, in which the
  // new rows are gathered, is gone.
  const auto kept = [&] {
    const bool is_tidy = !connection_->find_table({u"kx_new_copy", u""});
    return all(u"select * from copy order by id") == "7,old;8,old" && is_tidy;
  };
  // The id 30 comes a second time at the end, so the one error falls on the last of 131 rows, when
  // the new table is nearly whole.
  const std::string twice = "\"select id, name from item union all select 30, 'n'\"";
  const std::pair<bool, std::string> cases[] = {{true, "1"}, {true, "100"}, {false, "0"}, {false, "-1"}};
  for (const auto& [autocommit, commit] : cases) {
    use_destination(link(autocommit));
    const std::string head = "type=replace,commit=" + commit;
    EXPECT_EQ(start(text(head + ",errors=1", twice)), "-10 131/0/1") << commit;
    EXPECT_EQ(cell(1, 0).find("kx_"), std::string::npos) << cell(1, 0);  // people never gave it such a name
    EXPECT_TRUE(kept()) << commit;
    // The new table is gone after the failed run, so its error row has no place to go to and the
    // repair is refused.
    EXPECT_EQ(repair().substr(0, 2), "-4");

    // Cancelling isn't an error, so the result is 0. The rows written up to then went with the new
    // table, and the count has to say 0 too.
    on_notice_ = [&](const DPRunRecord& r) { r.rows_written >= 100 && DP_RTCancelPipe(pipe_); };
    EXPECT_EQ(start(text(head)).substr(0, 2), "0 ");
    on_notice_ = nullptr;
    EXPECT_EQ(record_.rows_written, 0);
    EXPECT_TRUE(kept()) << commit;
  }

  // The commit is left to the host, where the server can undo a table.
  EXPECT_EQ(start(text("type=replace,commit=-1")), "0 130/130/0") << record_.message;
  EXPECT_EQ(DP_Rollback(destination_), 0);
  // MariaDB commits by itself when a table is created, dropped or renamed, so the rollback comes
  // too late there. The others undo the exchange of the tables and have the 2 old rows again.
  EXPECT_EQ(copied(), is("mariadb") ? "130" : "2");
  run(u"delete from copy");
  run(u"insert into copy values (7, 'old'), (8, 'old')");

  // A table that wasn't there is only made when it is whole.
  use_destination(link());
  run(u"drop table copy");
  // A leftover of this name must neither stop the next run nor outlive it, even when that run
  // fails as well.
  run(u"create table kx_new_copy (id integer)");  // left by a run that was killed
  EXPECT_EQ(start(text("type=replace,errors=1", twice)), "-10 131/0/1");
  EXPECT_FALSE(connection_->find_table({u"copy", u""}) || connection_->find_table({u"kx_new_copy", u""}));
  run(u"create table copy (id integer primary key, name varchar(20))");
  run(u"insert into copy values (7, 'old'), (8, 'old')");

  // The rows of others would lose what they refer to.
  run(u"create table note (id integer, copy integer, foreign key (copy) references copy (id) on delete cascade)");
  run(u"insert into note values (1, 7)");
  for (const char* type : {"type=replace", "type=refresh"}) {
    EXPECT_EQ(start(text(type)).substr(0, 4), "-17 ") << type;
    EXPECT_TRUE(kept());
    EXPECT_EQ(all(u"select copy from note"), "7");
  }
}

// In the middle of one run another one begins, which works on the same table.
TEST_P(Pipeline, KeepsTwoRunsFromMixingTheirRows) {
  fill_quickly(300);
  // The second run is refused where both would replace or empty the same table, and the 300 rows
  // of the first stay. Two appends may overlap: without a key on copy, 300 and 300 make 600.
  const struct {
    const char* first;
    const char* second;
    std::string result;  // of the second run
    const char* there;
  } cases[] = {{"replace", "replace", "-17 0/0/0", "300"},
               {"refresh", "refresh", "-17 0/0/0", "300"},
               {"append", "append", "0 300/300/0", "600"}};
  DPConnection* const other = link(false);
  // A pipe of its own is needed, because one that is running refuses another run. It reads through
  // the same source_ as the first, whose result is still open.
  DPinfo* const second = DP_RTCreatePipe(nullptr, nullptr);
  DP_SetConnections(second, source_, other);
  const DPRunRecord& seen = *DP_GetRunRecord(second);
  for (const auto& [first, then, result, there] : cases) {
    run(u"drop table if exists copy");
    const bool is_made = std::string_view(first) == "replace";  // nobody sees it until it has all its rows
    if (!is_made) run(u"create table copy (id integer, name varchar(20))");
    on_notice_ = [&, then = std::string(then)](const DPRunRecord& r) {
      // True once in a run of 300 rows, when the second block has arrived and the third hasn't, so
      // the first run has work behind it and ahead of it.
      if (r.notification != DP_PROGRESS || r.phase != DP_PHASE_FETCHED || r.rows_read != 200) return;
      const int32_t answer = DP_RTRunPipe(second, text("type=" + then).c_str());
      EXPECT_EQ(std::to_string(answer) + " " + std::to_string(seen.rows_read) + "/" +
                    std::to_string(seen.rows_written) + "/" + std::to_string(seen.rows_in_error),
                result)
          << first << ": " << seen.message;
    };
    EXPECT_EQ(start(text("type=" + std::string(first))), "0 300/300/0") << record_.message;
    EXPECT_EQ(copied(), there) << first;
  }
  DP_RTClosePipe(second);
  DP_Disconnect(other);
}

// Its rows would have gone, or lost what they refer to.
TEST_P(Pipeline, RefreshesWhereNoOtherRowIsLost) {
  fill(2);
  run(u"create table copy (id integer primary key, name varchar(20))");
  run(u"create table note (copy integer, foreign key (copy) references copy (id) on delete set null)");
  EXPECT_EQ(start(text("type=refresh")), "0 2/2/0") << record_.message;
  run(u"insert into note values (null)");
  // A null refers to no row, so the note loses nothing. As soon as it says 2, the same refresh is
  // refused.
  EXPECT_EQ(start(text("type=refresh")), "0 2/2/0") << record_.message;
  run(u"insert into note values (2)");
  EXPECT_EQ(start(text("type=refresh")), "-17 0/0/0");  // without the counts of the run before
  // The first 2 is the value in note, the second is the number of rows in copy.
  EXPECT_EQ(all(u"select copy from note where copy is not null") + copied(), "22");
  if (!is("postgres")) return;
  run(u"drop table note");
  // In Postgres, deleting from a table also reaches the rows of those that inherit from it. An
  // empty child does no harm, but with row 7 in old_copy the refresh of copy is refused.
  run(u"create table old_copy () inherits (copy)");
  EXPECT_EQ(start(text("type=refresh")), "0 2/2/0") << record_.message;
  run(u"insert into old_copy values (7, 'old')");
  EXPECT_EQ(start(text("type=refresh")), "-17 0/0/0");
  EXPECT_EQ(all(u"select name from old_copy"), "old");
  // Nor may the child be replaced: a new table of that name would no longer inherit from copy.
  EXPECT_EQ(start(text("type=replace", "\"select id, name from item\"", item_columns, "old_copy")), "-17 0/0/0");
}

TEST_P(Pipeline, TellsCapitalsApartWhereTheServerDoes) {
  fill(1);
  const std::u16string capitals = connection_->quote_name(u"Copy");
  run(u"create table " + capitals + u" (id integer primary key)");
  // SQLite ignores case in names of tables, and MariaDB heeds it when lower_case_table_names is 0.
  // There, copy and Copy are two tables; elsewhere they are one.
  const bool can_be_two = server() && (!is("mariadb") || all(u"select @@lower_case_table_names") == "0");
  run(u"create table note (copy integer, foreign key (copy) references " + capitals + u" (id))");
  // Where the names mean one table, create finds it there, and replace is refused because note
  // refers to it. Where they mean two, the reference to Copy must not hold back the replacement of
  // copy.
  EXPECT_EQ(start(text("type=create")).substr(0, 2), can_be_two ? "0 " : "-3");
  EXPECT_EQ(start(text("type=replace")).substr(0, 2), can_be_two ? "0 " : "-1");
  EXPECT_EQ(all(u"select count(*) from " + capitals), "0");
}

// When summer time ends, the clocks of New York show the hour from one to two twice.
TEST_P(Pipeline, TakesNoMomentForAnother) {
  if (!is("postgres") && !is("mariadb")) return;
  std::string zone = "America/New_York";
  std::u16string type = u"timestamptz";
  std::string set = ";ConnSettings={set timezone to ";
  if (is("mariadb")) {  // a new server knows no zones by their names
    zone = "Coast";
    type = u"timestamp";
    set = ";INITSTMT={set time_zone = ";
    run(u"replace into mysql.time_zone values (990, 'N')");
    run(u"replace into mysql.time_zone_name values ('Coast', 990)");
    run(u"replace into mysql.time_zone_transition_type values (990, 0, -18000, 0, 'EST'), (990, 1, -14400, 1, 'EDT')");
    // The second moment is 06:00 UTC on 3 November, when the offset goes from -14400 to -18000
    // seconds. So 05:30 and 06:30 UTC both read 01:30 in this zone, as in New York.
    run(u"replace into mysql.time_zone_transition values (990, 1710054000, 1), (990, 1730613600, 0)");
  }
  const auto in_zone = [&](const std::string& name) { return link(true, "", set + "'" + name + "'}"); };
  // The literals inserted below are read by the clocks of the session, so connection_ has to be on
  // UTC first.
  run((is("mariadb") ? u"set time_zone = '+00:00'" : u"set timezone to 'UTC'"));
  for (const std::u16string table : {u"reading", u"copy"})
    run(u"create table " + table + u" (taken " + type + u" primary key, value integer)");
  run(u"create table archive (taken " + std::u16string(is("mariadb") ? u"datetime" : u"timestamp") +
      u" primary key, value integer)");
  for (const int hour : {4, 5, 6, 7, 8})
    run(format_text(u"insert into reading values ('2024-11-03 0%d:30', %d)", hour, hour));
  const std::string columns = "COLUMN(type=datetime,name=taken,dbtype=timestamptz,key=yes,nulls_allowed=no) "
                              "COLUMN(type=long,name=value))";
  const std::string utc = is("mariadb") ? "+00:00" : "UTC";
  // The two sessions agree in the first two pairs and differ in the others, so a moment passed on
  // as the bare reading of a clock would arrive shifted.
  for (const auto& [from, to] : {std::pair(utc, utc), {zone, zone}, {zone, utc}, {utc, zone}}) {
    DP_Disconnect(std::exchange(source_, in_zone(from)));
    use_destination(in_zone(to));
    // The line comment and the closing semicolon are part of the case: whatever is put around or
    // after the statement has to cope with both.
    const std::string all_readings = "\"select taken, value from reading -- all\n order by taken desc;\"";
    for (const char* head : {"type=refresh", "type=update", "type=replace"}) {
      // A replace would make the table with the type timestamptz of the definition, which MariaDB
      // doesn't have.
      if (head == std::string("type=replace") && is("mariadb")) continue;
      EXPECT_EQ(start(text(head, all_readings, columns)), "0 5/5/0") << record_.message << cell(1, 0);
      // The join compares both columns, so 5 means that each moment arrived with its own value.
      // The two that read 01:30 in the zone have to stay apart for that.
      EXPECT_EQ(all(u"select count(*) from copy natural join reading"), "5") << from << " " << to << " " << head;
    }
    // What the statement itself says means the clocks of the session.
    run(u"delete from copy");
    const std::string before_two = "\"select taken, value from reading where taken < '2024-11-03 02:00'\"";
    // On UTC the first reading is 04:30, so none lies before 02:00. In the zone they read 00:30,
    // 01:30, 01:30, 02:30 and 03:30, and three do.
    EXPECT_EQ(start(text("type=append", before_two, columns)), from == utc ? "0 0/0/0" : "0 3/3/0");
    // Where the table keeps no zone, one reading would be written over the other.
    for (int turn = 0; turn < 2; turn++)
      EXPECT_EQ(start(text("type=update", all_readings, columns, "archive")), from == utc ? "0 5/5/0" : "0 5/3/2");
    run(u"delete from archive");
    // Without a zone, it could be either one.
    const std::string local = "\"select timestamp '2024-11-03 01:30', 9\"";
    // A session on UTC has a single 01:30 that day. In the zone there are two, so the row is
    // refused.
    EXPECT_EQ(start(text("type=update", local, columns)), to == utc ? "0 1/1/0" : "0 1/0/1") << cell(1, 0);
  }
}

TEST_P(Pipeline, RefusesARowWithAValueThatCantBeRead) {
  fill(3);
  run(u"create table copy (id integer primary key, name varchar(20))");
  // The value 1e30 fits no whole number of the column, so row 2 can't even be read as defined.
  const std::string large = "\"select case id when 2 then 1e30 else id end, name from item order by id\"";
  EXPECT_EQ(start(text("type=append", large)), "0 3/2/1") << record_.message;
  // The value that couldn't be read shows as null, while the name beside it was kept.
  EXPECT_EQ(cell(1, 1) + cell(1, 2), "nulln");
  // That null isn't taken as a value: the row stays in error until its cell is set.
  EXPECT_EQ(repair(), "0 1/1/1") << "nobody has said what stands there";
  DP_SetErrorCell(pipe_, 1, 1, "2");
  EXPECT_EQ(repair(), "0 1/1/0") << cell(1, 0);
  EXPECT_EQ(copied(), "3");
}

TEST_P(Pipeline, TakesNoOtherKeyForTheGivenOne) {
  // MariaDB by default takes a 0 for such a column as a request for the next number. The row with
  // the key 0 has to keep it, or it could end up on the key of another row.
  run(is("mariadb") ? u"create table copy (id integer auto_increment primary key, name varchar(20))"
                    : u"create table copy (id integer primary key, name varchar(20))");
  run(u"insert into item values (1, 'b'), (0, 'a')");
  EXPECT_EQ(start(text("type=update", "\"select id, name from item order by id\"")), "0 2/2/0") << record_.message;
  EXPECT_EQ(all(u"select * from copy order by id"), "0,a;1,b");

  // Each row is written or refused, but none is written over.
  run(u"create table town (code varchar(20) primary key, name varchar(20))");
  run(u"insert into town values ('Muller', 'first'), ('ab', 'third')");
  run(u"delete from item");
  // In MariaDB, comparisons usually ignore case, accents and spaces at the end, so the first three
  // names would match the keys Muller and ab. They are refused there, and just the exact 'ab' is
  // updated. Elsewhere they are keys of their own and are inserted.
  run(u"insert into item values (1, 'M\u00FCller'), (2, 'AB'), (3, 'ab '), (4, 'ab')");
  const std::string columns = "COLUMN(type=varchar,name=code,dbtype=\"varchar(20)\",key=yes,nulls_allowed=no) "
                              "COLUMN(type=varchar,name=name,dbtype=\"varchar(20)\"))";
  EXPECT_EQ(start(text("type=update", "\"select name, 'new' from item order by id\"", columns, "town")),
            is("mariadb") ? "0 4/1/3" : "0 4/4/0")
      << record_.message;
  EXPECT_EQ(all(u"select name from town where code = 'Muller'"), "first");
  EXPECT_EQ(all(u"select name from town where code = 'ab'"), "new");
}

// SQLite keeps 15 digits, and a script's decimal 28.
TEST_P(Pipeline, CopiesAllDigitsOrNone) {
  if (!server()) return;
  run(u"create table amount (id integer, price decimal(38, 8))");
  // The first price uses all 38 digits of its type, far more than a double or a decimal of 28
  // digits can carry.
  run(u"insert into amount values (1, 123456789012345678901234567890.12345678), (2, -0.5)");
  run(u"create table copy (id integer, price decimal(38, 8), yes smallint)");
  const std::string columns = "COLUMN(type=long,name=id) COLUMN(type=decimal,name=price) COLUMN(type=bit,name=yes))";
  for (const char* options : {"", ",disablebind=yes"}) {
    use_destination(link(true, options));
    EXPECT_EQ(start(text("type=refresh", "\"select id, price, id - 1 from amount\"", columns)), "0 2/2/0")
        << cell(1, 0);
    // Compared as texts made by the server, so no digit can get lost on the way into the test.
    EXPECT_EQ(all(u"select cast(price as char(50)), yes from copy order by id"),
              all(u"select cast(price as char(50)), id - 1 from amount order by id"));
  }
}

// Dates are texts there, in any spelling, of which ours arrives. A column without a type holds everything, as one of
// blobs can.
TEST_P(Pipeline, CopiesWhatSqliteHoldsAsItIs) {
  if (!is("sqlite")) return;
  const std::u16string columns = u" (id integer primary key, at datetime, day date, clock time, x, photo blob)";
  run(u"create table visit" + columns);
  // The column x gets a number, a text and bytes, and photo a text, a number and bytes, so the
  // kind of a value has to travel with it and can't come from its column.
  run(u"insert into visit values (1, '2024-02-29T10:15', '2024-02-29T00:00', '10:15', 5, 'Gr\u00F6\u00DFe'), "
      u"(2, '2024-02-29', '2024-02-29', '10:15:30.25', '5', 7), "
      u"(3, '2024-02-29T10:15:00Z', null, '10:15:30', x'00ff41', x'00ff')");
  run(u"create table copy" + columns);
  const std::string visits = text("type=append", "\"select id, at, day, clock, x from visit\"",
                                  "COLUMN(type=long,name=id) COLUMN(type=datetime,name=at) COLUMN(type=date,name=day) "
                                  "COLUMN(type=time,name=clock) COLUMN(type=varchar,name=x))") +
                             " BLOB(source_table=visit,keylist=id,SOURCE_COLUMN(type=blob,name=photo) "
                             "DESTINATION_COLUMN(type=blob,name=photo))";
  EXPECT_EQ(start(visits), "0 3/3/0") << record_.message;
  // quote() writes 5, '5' and X'00FF41' differently, so the comparison also notices when a number
  // has become a text.
  const std::u16string all_texts = u"select id, quote(x), quote(photo) from ";
  EXPECT_EQ(all(all_texts + u"copy order by id"), all(all_texts + u"visit order by id"));
  // Known spellings are brought into one form, so '2024-02-29T10:15' becomes '2024-02-29
  // 10:15:00'. The one with a Z at the end is left as it is.
  EXPECT_EQ(all(u"select at, day, clock from copy order by id"),
            "2024-02-29 10:15:00,2024-02-29,10:15:00;2024-02-29 00:00:00,2024-02-29,10:15:30.250000;"
            "2024-02-29T10:15:00Z,null,10:15:30");
  // What is calculated has to be what the definition says.
  run(u"update visit set day = '' where id = 1");
  run(u"update visit set day = '2024-02-30' where id = 2");
  run(u"delete from copy");
  const std::string days = text("type=append", "\"select id, nullif(day, '') from visit\"",
                                "COLUMN(type=long,name=id) COLUMN(type=date,name=day))");
  // The day here is the result of an expression, so it has to be a real date. The empty one
  // becomes null through nullif and is written, while 30 February is refused.
  EXPECT_EQ(start(days), "0 3/2/1") << record_.message;
  EXPECT_EQ(all(u"select id, day from copy order by id"), "1,null;3,null");
  // A real has 64 bits there, and a column of whole numbers can have a fraction.
  run(u"create table load (kg real, hours integer)");
  // In 32 bits 1234567.891 would lose its fraction in part, 7.5 would be cut as a whole number,
  // and the last value is the largest that 64 bits hold, which a double would round.
  run(u"insert into load values (1234567.891, 7.5), (0, 9223372036854775807)");
  EXPECT_EQ(start(text("type=create", "\"select kg, hours from load\"",
                       "COLUMN(type=real,name=kg) COLUMN(type=long,name=hours))", "loads")),
            "0 2/2/0")
      << record_.message;
  EXPECT_EQ(all(u"select kg, cast(hours as text) from loads"), "1234567.891,7.5;0,9223372036854775807");
}

// A moment is the same key and the same argument, however SQLite has it.
TEST_P(Pipeline, FindsRowsByMoments) {
  if (server()) return;
  run(u"create table reading (at datetime primary key, value integer)");
  // The row of 28 February lies before the argument. The other three match rows in copy that spell
  // the same moments differently.
  run(u"insert into reading values ('2024-02-28', 0), ('2024-02-29', 1), ('2024-02-29T10:15', 2), "
      u"('2024-02-29 11:15:00.250', 3)");
  run(u"create table copy (at datetime primary key, value integer)");
  run(u"insert into copy values ('2024-02-29 00:00:00.000000', 7), ('2024-02-29 10:15:00', 7), "
      u"('2024-02-29T11:15:00.250000', 7)");
  const char* values[] = {"2024-02-29"};
  for (const char* options : {"", ",disablebind=yes"}) {
    use_destination(link(true, options));
    DP_SetArguments(pipe_, values, 1);
    EXPECT_EQ(
        start(text("type=update", "\"select at, value from reading where at >= :since\",arguments((since,Datetime))",
                   "COLUMN(type=datetime,name=at,key=yes) COLUMN(type=long,name=value))")),
        "0 3/3/0")
        << record_.message;
    // Had a moment been compared as text, the sevens would still be there and new rows beside
    // them.
    EXPECT_EQ(all(u"select value from copy order by value"), "1;2;3");
  }
}

TEST_P(Pipeline, LeavesTheTableAloneWhenItCannotBegin) {
  fill(2);
  ASSERT_EQ(start(text("type=create")), "0 2/2/0");
  const std::string all_items = "\"select id, name from item";
  // Nothing here sets arguments, which is why :low fails with -6. The others fail on the
  // statement, on columns that don't match it, on a blob without its key, on an update without a
  // key, on an unknown column, on a name that isn't a table's, and on a broken definition. Each
  // time the two rows have to survive, also under replace and refresh.
  const std::pair<std::string, int> cases[] = {
      {text("type=replace", "select * from nowhere"), -16},
      {text("type=replace", "KXSELECT"), -16},
      {text("type=refresh", "select id from item"), -7},
      {text("type=replace", "\"select name, id from item\""), -7},
      {text("type=replace", all_items + " where id > :low\",arguments((low,Number))"), -6},
      {text("type=replace") + "BLOB(source_table=item,keylist=none,SOURCE_COLUMN(name=a)DESTINATION_COLUMN(name=a))",
       -19},
      {text("type=update", "select id from item", "COLUMN(type=long,name=id))"), -13},
      {text("type=append", "select id from item", "COLUMN(type=long,name=missing))"), -17},
      {text("type=append", all_items + "\"", item_columns, "copy; drop table copy"), -4},
      {text("type=append", all_items + "\"", item_columns, "a.elsewhere.copy"), -4},
      {"PIPELINE(", -1}};
  for (const auto& [definition, result] : cases) {
    EXPECT_EQ(DP_RTRunPipe(pipe_, definition.c_str()), result) << definition << "\n" << record_.message;
    EXPECT_EQ(copied(), "2");
  }
}

TEST_P(Pipeline, TakesArgumentsAsValues) {
  // The first name would end a quoted text and make the condition true if it were pasted into the
  // statement. The third looks like an argument, and the last would lose its zeros as a number.
  run(u"insert into item values (1, ?), (2, 'b c'), (3, ':low'), (4, 'd'), (5, '007')", {u"\\' or ''='"});
  const char* values[] = {"0.5", "\\' or ''='", "'b c', x, 007", ""};
  DP_SetArguments(pipe_, values, 4);
  EXPECT_EQ(
      start(text("type=create", std::string("\"select id") + (is("postgres") ? "::integer" : "") +
                                    ", name from item /* :no */ where id > :low and (name = :ONE or name in (:many)"
                                    " or name = ':low' or name = :none)\",arguments((low,Number),(one,String),"
                                    "(many,String array),(none,String))")),
      "0 4/4/0")
      << record_.message;

  // 19.99 is another number in four bytes than in eight.
  run(u"create table parcel (id integer primary key, weight float(24))");
  run(u"insert into parcel values (1, 19.99), (2, 20.5)");
  const char* weight = "19.99";
  DP_SetArguments(pipe_, &weight, 1);
  EXPECT_EQ(start(text("type=replace", "\"select id from parcel where weight = :weight\",arguments((weight,Number))",
                       "COLUMN(type=long,name=id))")),
            "0 1/1/0")
      << record_.message;
}

// The definition is made from the database itself.
TEST_P(Pipeline, CarriesEveryTypeWholeAndThroughARepair) {
  // The types come from the connection itself, so the values inserted below have to follow the
  // order of types(), with the blob last. Whoever adds a type has to add a value for it.
  std::vector<Column> columns;
  for (const TypeEntry& type : connection_->types()) {
    if (type.type == Type::blob || type.zoned) continue;
    // The space and the capital mean that these names have to be quoted wherever they are used.
    columns.push_back({.name = u"The " + type.name.substr(0, type.name.find(u'(')),
                       .type = type.type,
                       .type_name = type.name,
                       .length = 14,
                       .scale = 4});
  }
  columns.push_back({.name = u"photo", .type_name = blob_type()});
  run(connection_->create_table_text({u"kinds", u""}, columns));
  // The key is on the third column, where the rows have 7 and 8. That also makes "order by 3" a
  // fixed order.
  run(connection_->key_text({u"kinds", u""}, u"kinds_x", {&columns[2].name, 1}));
  const std::u16string long_text(40'000, u'\u00E4');
  const uint8_t photo[] = {0, 1, 0xFF};
  // The number 9007199254740993 is 2 to the 53rd plus 1, the first whole number a double can't
  // hold.
  run(u"insert into kinds values ('it''s', 'c', 7, -2, 9007199254740993, 3000000000.25, 0.5, 1234567890.1234, "
      u"'2024-02-29 10:15:00.000123', '1899-12-31', '23:59:58.500000', ?, true, ?)",
      {long_text, Bytes(photo)});
  // The second row has nothing but its key, so each other type is carried once as null too.
  run(u"insert into kinds (" + connection_->quote_name(columns[2].name) + u") values (8)");
  std::u16string list;
  for (size_t i = 0; i + 1 < columns.size(); i++) list += (i ? u", " : u"") + connection_->quote_name(columns[i].name);
  const std::string statement = "select * from kinds order by 3";
  // The quotes make "Odd.Copy" one name with a dot in it, not a table Copy in a schema Odd.
  ASSERT_EQ(DP_genSQLData(pipe_, statement.c_str(), nullptr, "\"Odd.Copy\""), 0) << record_.message;
  std::string definition = DP_BlocksToText(pipe_);
  EXPECT_EQ(DP_setKeys(pipe_), 0);
  EXPECT_NE(std::string(DP_BlocksToText(pipe_)).find("keyname=\"kinds_x\""), std::string::npos);
  const std::u16string copy = connection_->quote_name(u"Odd.Copy");
  // Compares the photo by its bytes and the other columns as texts. The row with a photo has to
  // exist, or the fetch fails the test.
  auto contents = [&](const std::u16string& table) {
    const auto with_photo = query(u"select photo from " + table + u" where photo is not null");
    EXPECT_TRUE(with_photo->fetch().ok() && std::ranges::equal(std::get<Bytes>(with_photo->row()[0]), photo));
    return all(u"select " + list + u" from " + table + u" order by 3");
  };
  ASSERT_EQ(start(definition), "0 2/2/0") << record_.message << cell(1, 0);
  // Compared inside EXPECT_TRUE, so a failure doesn't print texts of 40,000 characters.
  EXPECT_TRUE(contents(copy) == contents(u"kinds"));

  ASSERT_EQ(DP_getTblDef(pipe_, "\"Odd.Copy\""), 0);
  EXPECT_NE(std::string(DP_BlocksToText(pipe_)).find("keyname=\"Odd.Copy\""), std::string::npos);
  definition.replace(definition.find("create"), 6, "append");
  // Both keys are there already, so both rows become error rows, and their values have to survive
  // as cells.
  ASSERT_EQ(start(definition), "0 2/0/2") << record_.message;
  EXPECT_EQ(cell(1, 5) + " " + cell(1, 6) + " " + cell(1, 9) + " " + cell(2, 1),
            "9007199254740993 3.00000000025e+9 2/29/2024 10:15:00.000123 null");
  run(u"delete from " + copy);
  // The same moment with a space after it: a cell that was set is read from its text, whereas the
  // others keep the values they came with. The tables have to be equal again after the repair,
  // photo included.
  DP_SetErrorCell(pipe_, 1, 9, "2/29/2024 10:15:00.000123 ");
  EXPECT_EQ(repair(), "0 2/2/0") << cell(1, 0);
  EXPECT_TRUE(contents(copy) == contents(u"kinds"));

  for (const char* options : {"", ",disablebind=yes"}) {  // without the blob, a server may take both rows at once
    use_destination(link(true, options));
    run(u"delete from " + copy);
    EXPECT_EQ(start(definition), "0 2/2/0") << cell(1, 0);
    EXPECT_TRUE(all(u"select " + list + u" from " + copy + u" order by 3") == contents(u"kinds"));
  }
}

// The blob leaves the list of columns, and "order by 3" means the second one then.
TEST_P(Pipeline, SortsByTheSameColumnWithoutTheBlob) {
  run(u"create table person (id integer primary key, photo " + blob_type() + u", name varchar(20), city varchar(20))");
  // Without photo, name moves from 3 to 2 and city from 4 to 3. A position that meant photo
  // becomes its name. Numbers that aren't positions stay: the limit, the one compared with
  // min(id), and those within the inner select.
  const std::pair<const char*, const char*> cases[] = {
      {"select id, photo, name, city from person order by 3 desc, lower(name), 4 limit 3",
       "from person order by 2 desc, lower(name), 3 limit 3"},
      {"select * from person where id in (select 3 from person order by 1) order by 1, 2",
       "order by 1) order by 1, photo"},
      {"select id, photo, name from person group by 1, 2, 3 having min(id) > 3",
       "group by 1, photo, 2 having min(id) > 3"}};
  for (const auto& [statement, expected] : cases) {
    ASSERT_EQ(DP_genSQLData(pipe_, statement, nullptr, "copy"), 0) << record_.message;
    const std::string made = DP_BlocksToText(pipe_);
    EXPECT_NE(made.find(expected), std::string::npos) << made;
  }
}

TEST_P(Pipeline, DoesNotEmptyTheTableOfItsBlobs) {
  run(is("postgres") ? u"create table copy (id integer, name varchar(20), photo bytea)"
                     : u"create table copy (id integer, name varchar(20), photo blob)");
  run(u"insert into copy values (1, 'n', 'x')");
  const std::string blob =
      " BLOB(source_table=copy,keylist=id,SOURCE_COLUMN(type=blob,name=photo) DESTINATION_COLUMN(type=blob,name=photo))";
  // The blobs would be read from the very table that a refresh empties first.
  EXPECT_EQ(start(text("type=refresh", "\"select id, name from copy\"") + blob), "-17 0/0/0");
  EXPECT_EQ(all(u"select id from copy where photo is not null"), "1");
  // Nor does a row arrive without its blob.
  const std::string other_ids = "\"select id + 1 as id, name from copy\"";
  run(u"create table other as select * from copy where id < 1");
  EXPECT_EQ(start(text("type=append", other_ids, item_columns, "other") + blob), "0 1/0/1");
}

TEST_P(Pipeline, ReadsAProcedureAndRefusesAReadOnlyDestination) {
  fill(3);
  if (is("mariadb")) {
    // The procedure gives two results, and the number before "execute" picks one. The second has
    // the items above 1, which are 2 of the 3, and a third doesn't exist.
    run(u"create procedure items(low integer) begin select 1; select id, name from item where id > low; end");
    EXPECT_EQ(start(text("type=create", "\"2 execute items :low\",arguments((low,Number))")).substr(0, 2), "-6");
    EXPECT_EQ(start(text("type=create", "2 execute items 1")), "0 2/2/0") << record_.message;
    EXPECT_EQ(start(text("type=replace", "3 execute items 1")).substr(0, 2), "-7");
  } else if (is("postgres")) {
    run(u"create function items(low integer) returns table (id integer, name varchar) language sql as "
        u"'select id, name from item where id > low'");
    EXPECT_EQ(start(text("type=create", "execute items 1")), "0 2/2/0") << record_.message;
    use_destination(link(true, "", ";ReadOnly=1"));
    // Whether the destination can be written is told with a code of its own, not as an error of
    // the database.
    EXPECT_EQ(start(text("type=replace")).substr(0, 3), "-18");
  }
}

TEST_P(Pipeline, PutsInitialValuesInPlaceOfNulls) {
  run(u"insert into item values (1, null)");
  const std::string definition = "PIPELINE(type=create) SOURCE(" + item_columns +
                                 " RETRIEVE(statement=\"select id, name from item\") DESTINATION(name=copy,"
                                 "COLUMN(type=long,name=id,nulls_allowed=no,initial_value=exclude,default_value=5) "
                                 "COLUMN(type=varchar,name=name,nulls_allowed=no,initial_value=spaces) "
                                 "COLUMN(type=money,name=price,nulls_allowed=no,initial_value=0.25) "
                                 "COLUMN(type=date,name=made,nulls_allowed=no,initial_value=today))";
  EXPECT_EQ(start(definition), "0 1/1/0") << record_.message << cell(1, 0);
  // The source has id 1, but an excluded column is left out of the insert and gets its default, 5.
  // The null name becomes a single space. The columns price and made have no partner in the source
  // and take their initial values.
  EXPECT_EQ(all(u"select id, length(name) from copy where price = 0.25 and made > '2020-01-01'"), "5,1");
}

// Left to a server, the first one would be in May, and the last one somewhere else.
TEST_P(Pipeline, ReadsDatesOfTextsAlikeEverywhere) {
  // With dots the day comes first, with slashes the month, and the last one names the month and
  // has a year of two digits. All three are 5 April 2027, so one distinct date remains.
  run(u"insert into item values (1, '5.4.2027'), (2, '4/5/2027'), (3, '5-Apr-27')");
  const std::string definition = "PIPELINE(type=create) SOURCE(" + item_columns +
                                 " RETRIEVE(statement=\"select id, name from item\") DESTINATION(name=copy,"
                                 "COLUMN(type=long,name=id) COLUMN(type=date,name=made))";
  EXPECT_EQ(start(definition), "0 3/3/0") << record_.message << cell(1, 0);
  EXPECT_EQ(all(u"select distinct made from copy"), "2027-04-05");
}

TEST_P(Pipeline, CarriesExtendedAttributesOver) {
  Outcome outcome;
  const std::u16string file =
      to_utf16((std::filesystem::temp_directory_path() / ("kx_catalog_" + std::to_string(getpid()))).string());
  const ConnectionPtr other = connect({.dbms = u"sqlite", .database = file, .dbparm = u"create=yes"}, outcome);
  for (const auto* statement :
       {u"create table item (id integer, name varchar(9))", u"create table kxcatfmt (a, b, c, d)",
        u"create table kxcatvld (a, b, c, d, e)", u"create table kxcatcol (a, b, c, d, e, f, g, h, i, j)",
        u"insert into kxcatfmt values ('Plain', 'it''s', 80, 5), ('unused', '0', 81, 0)",
        u"create table kxcatedt (a, b, c, d, e, f, g)",
        u"insert into kxcatedt values ('list', 'A', 85, 9, 1, 0, ''), ('list', 'B', 85, 9, 2, 0, '')",
        u"insert into kxcatvld values ('some', '> 0', 81, 2, null)",
        u"insert into kxcatcol values ('item', 'id', 1, 'plain', 'some', 'none', 'No.', '', '', ''), "
        u"('item', 'name', 2, 'PLAIN', '', 'list', 'Name', '', '', '')"}) {
    ASSERT_TRUE(other->execute(statement).ok());
  }
  const std::string path = narrow(file);
  const DPSettings settings{.dbms = "sqlite", .database = path.c_str()};
  DP_Disconnect(std::exchange(source_, DP_Connect(&settings, nullptr, 0)));
  DP_SetConnections(pipe_, source_, destination_);
  // The second run finds the attributes of the first and has to replace them, not add to them.
  for (int i = 0; i < 2; i++) EXPECT_EQ(start(text("type=replace,attributes=yes")), "0 0/0/0") << record_.message;
  // The unused format stays behind, and "plain" and "PLAIN" both lead to the one entry Plain. The
  // last number starts at 0 again instead of 5 and 2, and the null becomes an empty text.
  EXPECT_EQ(all(u"select * from kxcatfmt") + ";" + all(u"select * from kxcatvld"), "Plain,it's,80,0;some,> 0,81,0,");
  EXPECT_EQ(all(u"select table_name, column_name, label from kxcatcol order by place"), "copy,id,No.;copy,name,Name");
  EXPECT_EQ(all(u"select style_text, counter from kxcatedt order by place"), "A,1;B,1");

  // What the catalog tables have no room for makes neither a table nor an end to the old one.
  if (server()) {
    // The label gets 400 characters. A server enforces the length of its columns, while SQLite
    // doesn't.
    EXPECT_TRUE(
        other->execute(u"update kxcatcol set d = '', e = '', f = '', g = hex(zeroblob(200)) where b = 'name'").ok());
    run(u"insert into copy values (7, 'old')");
    EXPECT_EQ(start(text("type=replace,attributes=yes")).substr(0, 4), "-17 ");
    EXPECT_EQ(copied() + all(u"select label from kxcatcol order by place"), "1No.;Name");
    run(u"drop table copy");
    // If the first attempt left the table behind, the second would answer -3 instead.
    for (int i = 0; i < 2; i++) EXPECT_EQ(start(text("type=create,attributes=yes")).substr(0, 4), "-17 ");
  }
  std::filesystem::remove(path);
}

// Then no row would fare better than another, so it mustn't pass for rows that can't be stored.
TEST_P(Pipeline, EndsWhenTheServerHasNoRoom) {
  if (!server()) return;
  fill_quickly(300);
  run(u"create table copy (id integer primary key, name varchar(20))");
  if (is("postgres")) {
    run(u"create function refuse() returns trigger language plpgsql as "
        u"$$ begin raise exception 'No space left on device' using errcode = 'disk_full'; end $$");
    // The row 210 is in the third block, so the run already has 200 rows in place when the server
    // reports that it is full.
    run(u"create trigger full_disk before insert on copy for each row when (new.id = 210) execute function refuse()");
  } else {
    run(u"create trigger full_disk before insert on copy for each row "
        u"if new.id = 210 then signal sqlstate 'HY000' set mysql_errno = 1114, message_text = 'Full'; end if");
  }
  // Although errors=0 sets no limit, the run ends here, and row 210 isn't counted as one in error.
  EXPECT_EQ(start(text("type=append,errors=0")), "-17 300/200/0") << record_.message;
  EXPECT_EQ(copied(), "200");
}

TEST_P(Pipeline, CountsNoRowThatDidNotArrive) {
  fill_quickly(450);
  auto cut_link = [&] {
    if (is("postgres")) {
      // Both ends carry this application name, but the word copy is in the statements of the
      // destination and not in those of the source. The second argument waits for the process to
      // end, so the link is surely gone when the run goes on.
      all(u"select pg_terminate_backend(pid, 200000) from pg_stat_activity where application_name = ? and query ilike '%copy%'",
          {place_});
    } else if (is("mariadb")) {
      // The newest connection is the destination, because use_destination() opens it just before
      // the run.
      run(u"kill " + to_utf16(all(u"select max(id) from information_schema.processlist where db = ?", {place_})));
    } else {
      DP_Disconnect(std::exchange(destination_, nullptr));
    }
  };
  // Within a transaction, and just before its commit.
  for (const auto& [rows, way] : {std::pair(300, "create"), std::pair(400, "refresh")}) {
    use_destination(link());
    on_notice_ = [&](const DPRunRecord& r) {
      // A running pipe can be neither started again nor closed from its own notice, and trying has
      // to leave the run undisturbed.
      EXPECT_EQ(DP_RTRunPipe(pipe_, ""), -15);
      EXPECT_EQ(DP_RTClosePipe(pipe_), -14);
      if (r.notification == DP_PROGRESS && r.phase == DP_PHASE_WRITTEN && r.rows_written == rows) cut_link();
    };
    EXPECT_EQ(DP_RTRunPipe(pipe_, text("type=" + std::string(way) + ",commit=200,errors=0").c_str()), -17);
    // The count goes back from 300 or 400 to what was committed, so it agrees with the table. The
    // lost rows aren't in error either, since nothing was wrong with them.
    EXPECT_EQ(record_.rows_written, 200);
    EXPECT_EQ(record_.rows_in_error, 0);
    EXPECT_EQ(record_.notification, DP_DATABASE_ERROR);
    EXPECT_EQ(copied(), "200");
  }
}

}  // namespace
}  // namespace kx::db
