// What only servers have: deadlocks, links that break, passwords, procedures.
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "tests/db/database.h"

namespace kx::db {
namespace {

class AnyServer : public Database {};
DATABASES(AnyServer, "postgres", "mariadb");

// One of two is the victim. It keeps all of its earlier work, or none of it and can't commit.
TEST_P(AnyServer, CommitsNoHalfAfterADeadlock) {
  fill(2);
  const auto other = open();
  Connection* const both[] = {connection_.get(), other.get()};
  for (int64_t i = 0; i < 2; i++) {
    both[i]->begin();
    ASSERT_TRUE(both[i]->execute(u"update item set name = 'first' where id = ?", std::vector<Value>{i + 1}).ok());
    ASSERT_TRUE(both[i]->execute(u"insert into item values (?, 'before')", std::vector<Value>{i + 10}).ok());
  }
  bool victim[2], committed[2];
  auto go_on = [&](int64_t i) {
    victim[i] = !both[i]->execute(u"update item set name = 'second' where id = ?", std::vector<Value>{2 - i}).ok();
    both[i]->execute(u"insert into item values (?, 'after')", std::vector<Value>{i + 20});
    committed[i] = both[i]->commit().ok();
  };
  std::thread thread(go_on, 1);
  go_on(0);
  thread.join();
  EXPECT_NE(victim[0], victim[1]);
  for (int64_t i = 0; i < 2; i++) {
    EXPECT_EQ(all(u"select count(*) from item where id in (?, ?)", {i + 10, i + 20}), committed[i] ? "2" : "0");
    EXPECT_TRUE(both[i]->execute(u"select 1").ok());
  }
}

TEST_P(AnyServer, ConnectsAgainAfterALostLink) {
  const std::u16string id = to_utf16(all(is("postgres") ? u"select pg_backend_pid()" : u"select connection_id()"));
  connection_->begin();
  fill(1);
  EXPECT_TRUE(connection_->alive());
  open()->execute(is("postgres") ? u"select pg_terminate_backend(" + id + u", 200000)" : u"kill " + id);
  const Outcome& outcome = connection_->execute(u"select 1");
  EXPECT_EQ(outcome.status, -1);
  EXPECT_THAT(narrow(outcome.message), testing::StartsWith("The connection to the server is lost"));
  EXPECT_FALSE(connection_->alive());
  EXPECT_EQ(connection_->commit().code, -20003);  // by which callers know that only a new connection helps
  connection_ = open();
  EXPECT_EQ(all(u"select count(*) from item"), "0");
}

// Else a script would wait for a quarter of an hour, or for two.
TEST_P(AnyServer, NoticesWithinMinutesThatNothingArrives) {
  auto option = [](int socket, int level, int name) {
    int value = -1;
    socklen_t size = sizeof value;
    return ::getsockopt(socket, level, name, &value, &size) ? -1 : value;
  };
  int links = 0;
  for (int file = 3; file < 1000; file++) {
    if (option(file, SOL_SOCKET, SO_PROTOCOL) != IPPROTO_TCP) continue;
    links++;
    EXPECT_EQ(option(file, SOL_SOCKET, SO_KEEPALIVE), 1);
    EXPECT_LE(option(file, IPPROTO_TCP, TCP_KEEPIDLE), 60);
    EXPECT_EQ(option(file, IPPROTO_TCP, TCP_USER_TIMEOUT), 120'000);
  }
  EXPECT_GE(links, 1);
  if (!is("postgres")) return;
  EXPECT_EQ(all(u"show tcp_keepalives_idle"), "60");  // so does the server, which has our locks
}

TEST_P(AnyServer, NoticesThatATableHasChanged) {
  for (int i = 0; i < 3; i++) all(u"select * from item");
  fill(1);
  open()->execute(u"alter table item add other integer default 7");
  EXPECT_EQ(all(u"select * from item"), "1,n,7");
  open()->execute(is("postgres") ? u"alter table item alter other type float8"
                                 : u"alter table item modify other double");
  run(u"update item set other = 7.5");
  EXPECT_EQ(query(u"select * from item")->columns()[2].type, Type::real64);
  EXPECT_EQ(all(u"select * from item"), "1,n,7.5");
}

// The connection text as a data source that the machine has set up.
class DataSource : public Database {
 protected:
  void SetUp() override {
    Database::SetUp();
    if (!connection_) return;
    std::string text = narrow(*option(settings_.dbparm, u"connectstring"));
    std::ranges::replace(text, ';', '\n');
    std::ofstream(file_) << "[" << narrow(source_) << "]\n" << text << "\n";
    setenv("ODBCINI", file_.c_str(), 1);
    settings_.dbparm = u"";
    settings_.servername = source_;
    settings_.secured = true;
  }
  void TearDown() override {
    unsetenv("ODBCINI");
    std::filesystem::remove(file_);
    Database::TearDown();
  }
  std::string refusal(const Settings& settings) {
    Outcome outcome;
    return connect(settings, outcome) ? "none" : narrow(outcome.message);
  }
  const std::u16string source_ = u"kx_" + to_utf16(GetParam());  // the driver manager remembers what it has read
  const std::string file_ = std::filesystem::temp_directory_path() / ("kx_odbc_" + std::to_string(getpid()) + ".ini");
};
DATABASES(DataSource, "sqlite_odbc", "postgres", "mariadb");

TEST_P(DataSource, IsAllThatASecuredSessionCanName) {
  using testing::HasSubstr;
  if (is("sqlite_odbc")) {
    EXPECT_THAT(refusal(settings_), HasSubstr("sqlite"));
    return;
  }
  const auto with = [&](auto member, std::u16string_view value) {
    Settings changed = settings_;
    changed.*member = value;
    return refusal(changed);
  };
  EXPECT_EQ(refusal(settings_), "none");
  EXPECT_EQ(with(&Settings::database, is("postgres") ? u"template1" : u"information_schema"), "none");
  EXPECT_THAT(with(&Settings::servername, u"elsewhere"), HasSubstr("no data source"));
  EXPECT_THAT(with(&Settings::servername, source_ + u";Driver=x"), HasSubstr("no data source"));
  EXPECT_THAT(with(&Settings::dbparm, u"ConnectString='DSN=" + source_ + u"'"), HasSubstr("connectstring"));
  for (const auto member : {&Settings::database, &Settings::logid, &Settings::userid})
    EXPECT_THAT(with(member, u"kx;TraceFile=x"), HasSubstr("secured session"));
  EXPECT_THAT(with(&Settings::logpass, u"secret;TraceFile=x"), HasSubstr("secured session"));
}

// Whoever the server lets in gets in, and no name is more than a name.
TEST_P(DataSource, TakesNamesAndPasswordsAsTheyAre) {
  if (!server()) return;
  settings_.secured = false;
  const std::u16string options = u"connectstring='" + *option(connection_->settings().dbparm, u"connectstring") + u"'";
  constexpr std::pair<std::u16string_view, std::u16string_view> people[] = {{u"sales@shop.org", u"50%off"},
                                                                            {u"o'neill (sales)", u"a+b c"},
                                                                            {u"tom+1", u"{x}=1;y"},
                                                                            {u"a%20b}, {c", u"p}q\"'%41%"},
                                                                            {u"Zo\u00EB=[x]!*?", u"\u00E9#&"}};
  for (const auto& [name, password] : people) {
    std::u16string user = connection_->quote_name(name);
    if (is("mariadb")) user += u"@'127.0.0.1'";
    const auto keyword = is("mariadb") ? u" identified by " : u" password ";
    run(u"create user " + user + keyword + connection_->literal(password));
    if (is("mariadb")) run(u"grant select on *.* to " + user);
    settings_.logid = name;
    settings_.logpass = password;
    for (const std::u16string& dbparm : {std::u16string(), options}) {
      settings_.dbparm = dbparm;
      EXPECT_EQ(refusal(settings_), "none") << narrow(name) << " " << narrow(password);
    }
    run(u"drop user " + user);
  }

  settings_.dbparm = u"";
  settings_.logpass = u"";
  for (const std::u16string_view begin : {u"", u"{", u"{}", u"}"}) {
    for (const auto member : {&Settings::logid, &Settings::database, &Settings::servername}) {
      Settings changed = settings_;
      changed.logid = u"";
      changed.*member = std::u16string(begin) + source_ + u";UID=kx;PWD=secret";
      EXPECT_NE(refusal(changed), "none") << narrow(changed.*member);
    }
  }
}

class MariaDb : public Database {};
DATABASES(MariaDb, "mariadb");

TEST_P(MariaDb, ReadsProceduresToTheirEnd) {
  fill(2);
  run(u"create or replace procedure two(n integer, out total decimal(28, 8)) begin select id from item order by id; "
      u"select 'b', n; set total = n + 0.00000001; if n = 0 then signal sqlstate '45000'; end if; end");
  std::vector<Argument> arguments = {{int64_t(12345), Type::int32}, {{}, Type::decimal, true}};
  ASSERT_TRUE(connection_->call(u"two", arguments).ok()) << testing::PrintToString(connection_->outcome());
  EXPECT_EQ(dec_to_ascii(std::get<Decimal>(arguments[1].value)), "12345.00000001");
  arguments[0].value = int64_t(0);
  EXPECT_FALSE(connection_->call(u"two", arguments).ok());
  EXPECT_FALSE(connection_->execute(u"call two(0, @x)").ok());
  EXPECT_FALSE(connection_->execute(u"set statement max_statement_time = 9 for call two(0, @x)").ok());
  StatementPtr results;
  EXPECT_FALSE(connection_->execute_procedure(u"execute two 0, @x", {}, results).ok());

  ASSERT_TRUE(connection_->execute_procedure(u"execute two ?, @x", std::vector<Value>{int64_t(5)}, results).ok());
  run(u"delete from item");  // the link is free meanwhile
  EXPECT_EQ(rest(*results), "1;2");
  ASSERT_TRUE(results->next_result());
  EXPECT_EQ(rest(*results), "b,5");
  EXPECT_FALSE(results->next_result());
}

// Rows that the driver doesn't expect, and that may have nobody to take them, are no answer to the next statement.
TEST_P(MariaDb, GivesTheRowsOfRareStatements) {
  run(u"create table parted (id int) partition by hash(id) partitions 2");
  for (const auto& [text, expected] : {
           std::pair{u"values ('a'), ('b')", "a;b"},
           {u"(values (1))", "1"},
           {u"# tonight\nset statement max_statement_time = 9 for select 2", "2"},
           {u"xa recover", ""},
           {u"select(3)", "3"},
           {u"insert into parted values (4)returning id", "4"},
           {u"alter online table parted check partition p0", "check,status,OK"},
           {u"optimize table item;", "optimize,status,OK"},
       }) {
    SCOPED_TRACE(narrow(text));
    const std::string rows = all(text);
    EXPECT_TRUE(rows.ends_with(expected)) << rows;
    run(text);
    run(u"insert into item values (?, 'n')", {int64_t(7)});
    EXPECT_EQ(run(u"delete from item where id = 7"), 1);
  }
  EXPECT_EQ(run(u"insert into parted values (5), (6)returning id"), 2);
}

TEST_P(MariaDb, CallsFunctionsAndGetsEveryKindBack) {
  run(u"create function twice(a double) returns double return 2 * a");
  run(u"create procedure kinds(inout t text, inout n bigint, out d datetime(6), inout b blob) "
      u"begin set t = concat(t, '\u00DA'), n = n - 1, d = '2024-02-29 1:2:3.5', b = reverse(b); end");
  Argument number{0.1 + 0.2, Type::real64}, result{{}, Type::real64};
  ASSERT_TRUE(connection_->call(u"twice", {&number, 1}, &result).ok())
      << testing::PrintToString(connection_->outcome());
  EXPECT_EQ(std::get<double>(result.value), 2 * (0.1 + 0.2));
  const uint8_t bytes[] = {0, 0xFF, 7};
  std::vector<Argument> all = {{u"\U0001F600", Type::text, true},
                               {INT64_MAX, Type::int64, true},
                               {{}, Type::datetime, true},
                               {Bytes(bytes), Type::blob, true}};
  ASSERT_TRUE(connection_->call(u"kinds", all).ok()) << testing::PrintToString(connection_->outcome());
  EXPECT_EQ(std::get<std::u16string_view>(all[0].value), u"\U0001F600\u00DA");
  EXPECT_EQ(std::get<int64_t>(all[1].value), INT64_MAX - 1);
  EXPECT_EQ(std::get<DateTime>(all[2].value).microseconds, 500000u);
  EXPECT_TRUE(std::ranges::equal(std::get<Bytes>(all[3].value), std::vector<uint8_t>{7, 0xFF, 0}));
}

TEST_P(MariaDb, RefusesWhatNoVariableHolds) {
  run(u"create table odd (n bigint unsigned, m int unsigned, d date, t time)");
  run(u"insert into odd values (18446744073709551615, 4294967295, '0000-00-00', '100:00:00')");
  EXPECT_EQ(all(u"select n, m from odd"), "18446744073709551615,4294967295");
  for (const auto& [column, type] : {std::pair{u"n", Type::int64}, {u"d", Type::date}, {u"t", Type::time}}) {
    const auto found = query(u"select " + std::u16string(column) + u" from odd");
    found->bind(std::vector{type});
    EXPECT_EQ(found->fetch().status, -1) << narrow(column);
  }
}

class MariaDbSource : public DataSource {};
DATABASES(MariaDbSource, "mariadb");

TEST_P(MariaDbSource, LoadsNoFilesForASecuredSession) {
  run(u"create table read_lines (line text)");
  const std::u16string load = u"load data local infile '/etc/passwd' into table read_lines";
  const std::u16string ways[] = {load,
                                 u" \n" + load,
                                 u"{" + load + u"}",
                                 u"{ /* x */ # y\n" + load + u"}",
                                 u"select 1; " + load,
                                 u"/*!load*/" + load.substr(4),
                                 u"set statement max_statement_time = 9 for " + load};
  run(load);  // elsewhere it is an import like others
  EXPECT_NE(run(u"delete from read_lines"), 0);
  const auto secured = open();
  for (const std::u16string& way : ways) EXPECT_FALSE(secured->execute(way).ok()) << narrow(way);
  EXPECT_EQ(all(u"select count(*) from read_lines"), "0");
}

// The function would take the address of code from a host variable.
TEST(SecuredSqlite, LetsNobodyNameCodeByItsAddress) {
  Settings settings;
  settings.dbms = u"sqlite";
  settings.database = u":memory:";
  settings.secured = true;
  Outcome outcome;
  const ConnectionPtr connection = connect(settings, outcome);
  ASSERT_TRUE(connection) << narrow(outcome.message);
  EXPECT_THAT(narrow(connection->execute(u"select fts3_tokenizer('simple')").message),
              testing::HasSubstr("not authorized"));
}

class Postgres : public Database {};
DATABASES(Postgres, "postgres");

TEST_P(Postgres, KeepsPasswordsToItself) {
  Outcome outcome;
  settings_.logpass = u"wr{o}ng;pass";
  EXPECT_FALSE(connect(settings_, outcome));
  EXPECT_EQ(outcome.status, -1);
  EXPECT_EQ(outcome.message.find(u"ng;pass"), outcome.message.npos) << narrow(outcome.message);
  run(u"drop role if exists kx_odd");
  run(u"create role kx_odd login password 'p;w}d= {x'");
  settings_.logid = u"kx_odd";
  settings_.logpass = u"p;w}d= {x";
  EXPECT_TRUE(connect(settings_, outcome)) << testing::PrintToString(outcome);
  run(u"drop role kx_odd");
}

// Where it has decimal commas, the server would take the point of a number for one between thousands.
TEST_P(Postgres, StoresMoneyAsItIs) {
  if (!connection_->execute(u"set lc_monetary to 'de_DE.utf8'").ok()) GTEST_SKIP() << "there is no German locale";
  reconnect(u";pqopt={options=-clc_monetary=de_DE.utf8}");
  run(u"create table account (amount money)");
  run(u"insert into account values (?)", {77.25});
  reconnect(u";pqopt={options=-clc_monetary=de_DE.utf8}");
  run(u"update account set amount = amount + ? where amount = ?", {0.5, 77.25});
  EXPECT_EQ(all(u"select amount::numeric from account"), "77.75");

  run(u"drop table account");
  reconnect(u";pqopt={options=-clc_monetary=de_DE.utf8}");
  ASSERT_TRUE(open()->execute(u"create table account (amount money)").ok());
  run(u"insert into account values (?)", {77.25});
  EXPECT_EQ(all(u"select amount::numeric from account"), "77.25");
}

// The driver would take today for such a date, and a size of its own for columns that have none.
TEST_P(Postgres, ReadsNothingThatIsntThere) {
  run(u"create table odd (d date, t timestamp, rate numeric, price numeric(28, 6), name varchar, code varchar(255), more jsonb)");
  run(u"insert into odd values ('infinity', '12027-04-05', 0.000012345678, 1, 'n', 'c')");
  for (const auto* value : {u"d", u"t", u"timestamp '0044-03-15 12:30 BC'"}) {
    for (const Type type : {Type::datetime, Type::text}) {
      const auto found = query(u"select " + std::u16string(value) + u" from odd");
      found->bind(std::vector{type});
      EXPECT_EQ(found->fetch().status, -1) << narrow(value);
    }
  }
  std::vector<Column> columns;
  ASSERT_TRUE(connection_->describe(u"select rate, price, name, code, more from odd", columns).ok());
  ASSERT_EQ(columns.size(), 5u);
  EXPECT_EQ(columns[0].length + columns[2].length + columns[4].length, 0);
  EXPECT_EQ(columns[1].scale, 6);
  EXPECT_EQ(columns[3].length, 255);
  EXPECT_TRUE(connection_->describe(u"select d + ? from odd where ? is null or name = ?", columns).ok());
}

// Such columns take the text of a number, but no number as such. A blob is neither, and to refuse it harms nothing
// else.
TEST_P(Postgres, TakesNumbersForTexts) {
  run(u"create type grade as enum ('1', '2')");
  run(u"create table kinds (a text, b grade, c json, d boolean, e bigint, f char(3))");
  connection_->begin();
  for (const Value one : {Value(int64_t(1)), Value(1.0)}) {
    run(u"insert into kinds values (?, ?, ?, ?, ?, ?)", std::vector<Value>(6, one));
    EXPECT_EQ(run(u"update kinds set b = ? where a = ? and b = ? and d = ? and e = ? and f in (?, ?) and (?) < (?)",
                  {int64_t(2), one, one, one, one, one, one, int64_t(9), int64_t(10)}),
              1);
  }
  const uint8_t eight[8] = {};
  EXPECT_FALSE(connection_->execute(u"update kinds set e = ?", std::vector<Value>{Bytes(eight)}).ok());
  EXPECT_FALSE(connection_->is_broken());
  EXPECT_TRUE(connection_->commit().ok());
  EXPECT_EQ(all(u"select * from kinds"), "1,2,1,1,1,1  ;1,2,1,1,1,1  ");
}

// Many types have no "=" there, and others give a text back in another spelling than they took.
TEST_P(Postgres, FindsRowsByTextsOfAnyType) {
  run(u"create type pair as (a integer, b text)");
  run(u"create table kinds (a json, b xml, c point, d pair, e json[], f box, g uuid, h char(3), i varchar, j interval)");
  const std::vector<Value> row = {
      u"{\"a\": 1}", u"<a/>", u"(1, 2)", u"(1, x)", u"{1, 2}", u"(0,0),(2,1)", u"A0EEBC99-9C0B-4EF8-BB6D-6BB9BD380A11",
      u"a",          u"b",    u"1 day"};
  run(u"insert into kinds values (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)", row);
  std::vector<Column> columns;
  connection_->table_columns({u"kinds", place_}, columns);
  ASSERT_EQ(columns.size(), row.size());
  for (size_t i = 0; i < row.size(); i++) {
    const std::u16string condition = connection_->text_condition(columns[i].name, columns[i]);
    EXPECT_EQ(all(u"select count(*) from kinds where " + condition, {row[i]}), "1") << narrow(condition);
  }
  const std::u16string condition = connection_->text_condition(u"f", columns[5]);
  EXPECT_EQ(all(u"select count(*) from kinds where " + condition, {u"(0,0),(1,2)"}), "0");  // "=" compares areas
}

// A driver that doesn't protect a transaction from a failed statement: the server then says yes to a commit, but undoes
// it all.
// Also when it finds none at its first run, of which the driver says that there is nothing.
TEST_P(Postgres, GivesTheRowsThatAChangeHasFound) {
  fill(2);
  for (const int64_t id : {5, 1, 5, 2}) {
    const auto found = query(u"update item set name = 'x' where id = ? returning name, id", {id});
    ASSERT_TRUE(found);
    EXPECT_EQ(found->columns().size(), 2u);
    EXPECT_EQ(rest(*found), id == 5 ? "" : "x," + std::to_string(id));
    EXPECT_FALSE(found->fetch().has_failed());
  }
}

TEST_P(Postgres, SeesWhenACommitIsNone) {
  reconnect(u";Protocol=7.4-0");
  connection_->begin();
  fill(1);
  EXPECT_FALSE(connection_->execute(u"select 1 / 0").ok());
  EXPECT_EQ(connection_->commit().status, -1);
  run(u"start transaction");
  fill(1);
  EXPECT_FALSE(connection_->execute(u"select 1 / 0").ok());
  EXPECT_EQ(connection_->execute(u"commit").status, -1);
  EXPECT_EQ(all(u"select count(*) from item"), "0");
}

// The driver forgets its transaction when it can't close a cursor, and crashes when it is asked for a procedure.
TEST_P(Postgres, SeesALostLinkInWhateverComesNext) {
  Argument number{int64_t(21), Type::int32};
  const std::function<const Outcome&()> next[] = {[&]() -> const Outcome& { return connection_->commit(); },
                                                  [&]() -> const Outcome& { return connection_->rollback(); },
                                                  [&]() -> const Outcome& {
                                                    return connection_->call(u"twice", {&number, 1});
                                                  }};
  reconnect(u";UseDeclareFetch=1;Fetch=1");
  for (const auto& operation : next) {
    const std::u16string id = to_utf16(all(u"select pg_backend_pid()"));
    connection_->begin();
    fill(1);
    StatementPtr rows = query(u"select * from generate_series(1, 9)");
    rows->fetch();
    open()->execute(u"select pg_terminate_backend(" + id + u", 200000)");
    rows = nullptr;
    EXPECT_EQ(operation().code, -20003);
    connection_ = open();
    EXPECT_EQ(all(u"select count(*) from item"), "0");
  }
}

// The driver undoes a whole transaction after a failure when it is told to, and would after a fetch from a cursor.
TEST_P(Postgres, LosesNoEarlierWorkUnseen) {
  for (const auto& [options, kept] : {std::pair{u";UseDeclareFetch=1;Fetch=1", true}, {u";Protocol=7.4-1", false}}) {
    reconnect(options);
    run(u"delete from item");
    connection_->begin();
    EXPECT_FALSE(connection_->execute(u"select 1 / 0").ok());  // there is nothing to lose yet
    fill(2);
    const auto outer = query(u"select id from item");
    for (int i = 0; kept && i < 3; i++) {
      outer->fetch();
      EXPECT_FALSE(connection_->execute(u"insert into item values (1, 'twice')").ok());
    }
    EXPECT_EQ(all(u"select id from item order by id"), "1;2");
    EXPECT_FALSE(connection_->execute(u"insert into item values (1, 'twice')").ok());
    EXPECT_EQ(connection_->execute(u"insert into item values (3, 'c')").ok(), kept);
    EXPECT_EQ(connection_->commit().ok(), kept);
    EXPECT_EQ(all(u"select count(*) from item"), kept ? "3" : "0");
  }
}

TEST_P(Postgres, CallsProcedures) {
  run(u"create function twice(a integer) returns text language sql as 'select (2 * a)::text'");
  run(u"create function split(a integer, out half integer, inout b text, out d date) language sql as "
      u"$$ select a / 2, b || '!', date '2024-02-29' $$");
  run(u"create procedure add_item(id integer, inout count numeric) language plpgsql as "
      u"$$ begin insert into item values (id, 'p'); count := count + 0.25; raise notice 'added %', id; end $$");
  Argument number{int64_t(21), Type::int32}, result{{}, Type::text};
  ASSERT_TRUE(connection_->call(u"twice", {&number, 1}, &result).ok())
      << testing::PrintToString(connection_->outcome());
  EXPECT_EQ(narrow(std::get<std::u16string_view>(result.value)), "42");

  std::vector<Argument> split = {
      {int64_t(9), Type::int32}, {{}, Type::int32, true}, {u"hey", Type::text, true}, {{}, Type::date, true}};
  ASSERT_TRUE(connection_->call(u"split", split).ok()) << testing::PrintToString(connection_->outcome());
  EXPECT_EQ(std::get<int64_t>(split[1].value), 4);
  EXPECT_EQ(narrow(std::get<std::u16string_view>(split[2].value)), "hey!");
  EXPECT_EQ(std::get<DateTime>(split[3].value).month, 1);

  Decimal start;
  dec_from_string(start, std::string_view("1.50"));
  run(u"create function half(a numeric) returns numeric language sql as 'select a / 2'");
  for (const double whole : {5.0, 19.5, 19.75}) {
    Argument given{whole, Type::real64}, half{{}, Type::real64};
    ASSERT_TRUE(connection_->call(u"half", {&given, 1}, &half).ok()) << testing::PrintToString(connection_->outcome());
    EXPECT_EQ(std::get<double>(half.value), whole / 2);
  }

  std::vector<Argument> add = {{int64_t(5), Type::int32}, {start, Type::decimal, true}};
  ASSERT_TRUE(connection_->call(u"add_item", add).ok()) << testing::PrintToString(connection_->outcome());
  EXPECT_EQ(dec_to_ascii(std::get<Decimal>(add[1].value)), "1.75");
  EXPECT_EQ(narrow(connection_->outcome().return_text), "NOTICE: added 5");
  EXPECT_EQ(all(u"select * from item"), "5,p");
  EXPECT_FALSE(connection_->call(u"nowhere", {}).ok());
  const uint8_t four[4] = {1};
  Argument blob{Bytes(four), Type::blob};
  EXPECT_FALSE(connection_->call(u"twice", {&blob, 1}, &result).ok());
  run(u"create function size_of(a bytea) returns integer language sql as 'select length(a)'");
  const std::vector<uint8_t> photo(9000);
  for (const Bytes bytes : {Bytes(four), Bytes(photo)}) {
    blob.value = bytes;
    EXPECT_TRUE(connection_->call(u"size_of", {&blob, 1}, &result).ok());
    EXPECT_EQ(narrow(std::get<std::u16string_view>(result.value)), std::to_string(bytes.size()));
  }
}

TEST_P(Postgres, ReadsTheResultsOfProcedures) {
  fill(3);
  run(u"create function find_items(low integer) returns setof item language sql as "
      u"'select * from item where id >= low order by id'");
  StatementPtr results;
  const Value low = int64_t(2);
  ASSERT_TRUE(connection_->execute_procedure(u"execute find_items ?", {&low, 1}, results).ok())
      << testing::PrintToString(connection_->outcome());
  EXPECT_EQ(rest(*results), "2,n;3,n");
  EXPECT_FALSE(results->next_result());
  for (const auto* text : {u"execute find_items ((1) + 2)", u"execute find_items (1) + 2"}) {
    ASSERT_TRUE(connection_->execute_procedure(text, {}, results).ok())
        << testing::PrintToString(connection_->outcome());
    EXPECT_EQ(rest(*results), "3,n");
  }

  // A procedure gives several results as cursors, which the driver reads when it is told to.
  reconnect(u";FetchRefcursors=1");
  run(u"create procedure two(inout a refcursor, inout b refcursor) language plpgsql as $$ begin "
      u"open a for select id from item order by id; open b for select name, id from item where id = 3; end $$");
  connection_->begin();
  ASSERT_TRUE(connection_->execute_procedure(u"execute two 'a', 'b'", {}, results).ok())
      << testing::PrintToString(connection_->outcome());
  EXPECT_EQ(rest(*results), "1;2;3");
  ASSERT_TRUE(results->next_result());
  EXPECT_EQ(results->columns().size(), 2u);
  EXPECT_EQ(rest(*results), "n,3");
  EXPECT_FALSE(results->next_result());
}

}  // namespace
}  // namespace kx::db
