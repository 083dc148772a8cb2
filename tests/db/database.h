// Runs a test against each kind of database. Server databases need KX_TEST_ODBC, as tests/postgres.sh sets it.
#pragma once
#include <gtest/gtest.h>
#include <unistd.h>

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
  bool server() const { return std::string_view(GetParam()) != "sqlite"; }

  void SetUp() override {
    std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
    std::replace(name.begin(), name.end(), '/', '_');
    place_ = to_utf16("kx_" + to_utf8(to_lower(to_utf16(name))) + "_" + std::to_string(getpid()));
    if (server()) {
      const char* text = std::getenv("KX_TEST_ODBC");
      if (!text) GTEST_SKIP() << "no server: tests/postgres.sh starts one";
      settings_.dbms = u"ODBC";
      settings_.dbparm = u"connectstring='" + to_utf16(text) + u"'";
      settings_.logid = u"kx";
      settings_.logpass = u"secret";
    } else {
      settings_.dbms = u"sqlite";
      settings_.database = to_utf16((std::filesystem::temp_directory_path() / narrow(place_)).string());
      settings_.dbparm = u"create=yes, scroll=yes";
    }
    connection_ = open();
    if (!server()) run(u"pragma synchronous = off");  // quick: nobody needs these files after a power cut
    if (server()) run(u"create schema " + place_);
  }

  void TearDown() override {
    if (server() && connection_) connection_->rollback(), connection_->execute(u"drop schema " + place_ + u" cascade");
    connection_.reset();
    if (!server()) std::filesystem::remove(narrow(settings_.database));
  }

  ConnectionPtr open() {
    Outcome outcome;
    auto connection = connect(settings_, outcome);
    EXPECT_TRUE(connection) << testing::PrintToString(outcome);
    if (connection && server()) connection->execute(u"set search_path to " + place_);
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

  Settings settings_;
  ConnectionPtr connection_;
  std::u16string place_;  // the database file, or the schema
};

#define DATABASES(suite, ...) \
  INSTANTIATE_TEST_SUITE_P(, suite, testing::Values(__VA_ARGS__), [](auto& i) { return std::string(i.param); })

}  // namespace kx::db
