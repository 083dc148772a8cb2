// Runs a test against each kind of database. Those behind ODBC need what tests/servers.sh provides.
#pragma once
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "platform/db/db.h"
#include "platform/text/text.h"

namespace kx::db {

inline std::string narrow(std::u16string_view text) { return to_utf8(text); }

inline void PrintTo(const Outcome& outcome, std::ostream* out) {
  *out << "status " << outcome.status << ", code " << outcome.code << ": " << narrow(outcome.message);
}

class DatabaseTest : public testing::TestWithParam<const char*> {
 protected:
  bool is(std::string_view kind) const { return GetParam() == kind; }
  bool server() const { return is("postgres") || is("mariadb"); }
  std::u16string blob_type() const { return is("postgres") ? u"bytea" : is("mariadb") ? u"longblob" : u"blob"; }

  void SetUp() override {
    std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
    std::replace(name.begin(), name.end(), '/', '_');
    place_ = to_lower(to_utf16("kx_" + std::to_string(getpid()) + "_" + name.substr(0, 40)));
    if (!server()) place_ = to_utf16((std::filesystem::temp_directory_path() / narrow(place_ + u"_\u4E2D")).string());
    if (is("sqlite")) {
      settings_.dbms = u"sqlite";
      settings_.database = place_;
      settings_.dbparm = u"create=yes, scroll=yes";
    } else {
      const char* text = std::getenv(narrow(u"KX_TEST_" + to_upper(to_utf16(GetParam()))).c_str());
      if (!text) GTEST_SKIP() << "not there: tests/servers.sh provides it";
      settings_.dbms = u"ODBC";
      settings_.dbparm = u"connectstring='" + to_utf16(text) + (server() ? u"" : u";Database=" + place_) + u"'";
      settings_.logid = u"kx";
      if (server()) settings_.logpass = u"secret";
    }
    connection_ = open();
    ASSERT_TRUE(connection_);
    if (!server()) run(u"pragma synchronous = off");  // quick: nobody needs these files after a power cut
    if (server()) run(u"create schema " + place_);
    if (is("mariadb")) run(u"use " + place_);
  }

  void TearDown() override {
    if (server() && connection_) {
      connection_->rollback();
      connection_->execute(u"drop schema " + place_ + (is("postgres") ? u" cascade" : u""));
    }
    connection_.reset();
    if (!server()) std::filesystem::remove(narrow(place_));
  }

  ConnectionPtr open() {
    Outcome outcome;
    auto connection = connect(settings_, outcome);
    EXPECT_TRUE(connection) << testing::PrintToString(outcome);
    if (connection && server()) connection->execute((is("postgres") ? u"set search_path to " : u"use ") + place_);
    return connection;
  }

  // Runs a statement that must succeed; returns the number of rows it changed.
  int64_t run(std::u16string_view text, const std::vector<Value>& values = {}) {
    const Outcome& outcome = connection_->execute(text, values);
    EXPECT_TRUE(outcome.ok()) << narrow(text) << "\n" << testing::PrintToString(outcome);
    return outcome.rows;
  }

  StatementPtr query(std::u16string_view text, const std::vector<Value>& values = {}) {
    StatementPtr statement;
    const Outcome& outcome = connection_->execute(text, values, &statement);
    EXPECT_TRUE(outcome.ok() && statement) << narrow(text) << "\n" << testing::PrintToString(outcome);
    return statement;
  }

  // All rows as text: "1,a;2,null".
  static std::string rest(Statement& statement) {
    std::string all;
    statement.bind(std::vector<Type>(statement.columns().size(), Type::text));
    while (statement.fetch().ok()) all += (all.empty() ? "" : ";") + row(statement);
    return all;
  }
  static std::string row(Statement& statement) {
    std::string text;
    for (const Value& value : statement.row()) {
      text += text.empty() ? "" : ",";
      if (is_null(value)) text += "null";
      else if (auto* number = std::get_if<int64_t>(&value)) text += std::to_string(*number);
      else if (auto* characters = std::get_if<std::u16string_view>(&value)) text += narrow(*characters);
      else text += "?";
    }
    return text;
  }
  std::string all(std::u16string_view text, const std::vector<Value>& values = {}) {
    const StatementPtr statement = query(text, values);
    return statement ? rest(*statement) : "";
  }

  // With more in the driver's connection text, and in `dbparm`.
  void reconnect(std::u16string_view more, std::u16string_view options = u"") {
    std::u16string text(std::u16string_view(settings_.dbparm));
    settings_.dbparm = text.insert(text.rfind(u'\''), more).append(options);
    connection_ = open();
  }

  Settings settings_;
  ConnectionPtr connection_;
  std::u16string place_;  // the database file, or the schema
};

// With a table to begin with.
class Database : public DatabaseTest {
 protected:
  void SetUp() override {
    DatabaseTest::SetUp();
    if (connection_) run(u"create table item (id integer primary key, name varchar(40))");
  }
  void fill(int count) {
    for (int i = 1; i <= count; i++) run(u"insert into item values (?, ?)", {int64_t(i), u"n"});
  }
};

#define EVERY_DATABASE "sqlite", "sqlite_odbc", "postgres", "mariadb"
#define DATABASES(suite, ...) \
  INSTANTIATE_TEST_SUITE_P(, suite, testing::Values(__VA_ARGS__), [](auto& i) { return std::string(i.param); })

}  // namespace kx::db
