// Connections that stay open between uses, with a driver that only counts them.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "platform/db/pool.h"

namespace kx::db {
namespace {

std::atomic<int> made = 0, live = 0;
std::atomic<bool> links_break = false;

class CountedConnection final : public Connection {
 public:
  explicit CountedConnection(const Settings& settings) : Connection(settings) {
    made++;
    live++;
  }
  ~CountedConnection() override { live--; }
  bool alive() override { return !links_break; }
  const Outcome& begin() override { return succeed(); }
  const Outcome& commit() override { return succeed(); }
  const Outcome& rollback() override { return succeed(); }
  const Outcome& execute(std::u16string_view, std::span<const Value>, StatementPtr*) override { return succeed(); }
  const Outcome& open_cursor(std::u16string_view, std::u16string_view, std::span<const Value>, StatementPtr&) override {
    return succeed();
  }
  const Outcome& execute_at(Statement&, std::u16string_view, std::span<const Value>) override { return succeed(); }
  const Outcome& execute_procedure(std::u16string_view, std::span<const Value>, StatementPtr&) override {
    return succeed();
  }
  const Outcome& call(std::u16string_view, std::span<Argument>, Argument*) override { return succeed(); }
  const Outcome& describe(std::u16string_view, std::vector<Column>&) override { return succeed(); }
  const std::vector<TypeEntry>& types() override { return types_; }
  std::optional<TableName> find_table(const TableName&) override { return {}; }
  const Outcome& table_columns(const TableName&, std::vector<Column>&) override { return succeed(); }
  const Outcome& key_columns(const TableName&, std::vector<std::u16string>&) override { return succeed(); }

 private:
  std::vector<TypeEntry> types_;
};

struct PoolTest : testing::Test {
  PoolTest() {
    made = live = 0;
    links_break = false;
    add_driver("counted", [](const Settings& settings, Outcome& outcome) -> ConnectionPtr {
      if (settings.database == u"wrong") {
        outcome = {-1, -5, 0, u"No such database", u""};
        return nullptr;
      }
      return std::make_unique<CountedConnection>(settings);
    });
  }
  static Settings settings(const char16_t* dbms, const char16_t* password) {
    Settings result;
    result.dbms = dbms;
    result.dbpass = password;
    return result;
  }
  Outcome outcome;
  const Settings a = settings(u"Counted", u"secret"), b = settings(u"counted", u"Secret");
};

TEST_F(PoolTest, ReusesWhatFits) {
  Pool pool(1, 2, std::chrono::milliseconds(10));
  pool.give_back(pool.take(a, outcome));
  auto first = pool.take(settings(u"COUNTED", u"secret"), outcome);
  EXPECT_EQ(made, 1);
  auto second = pool.take(b, outcome);  // another password is another connection
  EXPECT_EQ(made, 2);
  EXPECT_TRUE(pool.full());
  EXPECT_FALSE(pool.take(a, outcome));
  EXPECT_EQ(outcome.status, -1);
  EXPECT_EQ(outcome.code, 999);
  pool.give_back(std::move(first));  // beyond the minimum
  EXPECT_EQ(live, 1);
  pool.give_back(std::move(second));
  EXPECT_EQ(live, 1);
  links_break = true;
  second = pool.take(b, outcome);  // a dead one is replaced
  EXPECT_TRUE(second);
  EXPECT_EQ(made, 3);
  pool.give_back(std::move(second), false);
  EXPECT_EQ(live, 0);
  Settings wrong = a;
  wrong.database = u"wrong";
  for (int i = 0; i < 3; i++) EXPECT_FALSE(pool.take(wrong, outcome));
  EXPECT_EQ(outcome.code, -5);
  EXPECT_FALSE(pool.full());
}

TEST_F(PoolTest, ReplacesAFreeOneWhenFull) {
  Pool pool(1, 1, std::chrono::milliseconds(0));
  pool.give_back(pool.take(a, outcome));
  pool.give_back(pool.take(b, outcome));
  EXPECT_EQ(made, 2);
  EXPECT_EQ(live, 1);
}

TEST_F(PoolTest, ServesManyThreads) {
  Pool pool(2, 3, std::chrono::seconds(20));
  std::atomic<int> used = 0, most = 0, failed = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; i++) {
    threads.emplace_back([&, i] {
      for (int round = 0; round < 200; round++) {
        Outcome mine;
        auto connection = pool.take(i % 2 ? a : b, mine);
        if (!connection) {
          failed++;
          continue;
        }
        const int now = ++used;
        for (int seen = most; seen < now && !most.compare_exchange_weak(seen, now);) {}
        used--;
        pool.give_back(std::move(connection), round % 7 != 0);
      }
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(failed, 0);
  EXPECT_LE(most, 3);
  EXPECT_LE(live, 2);
}

}  // namespace
}  // namespace kx::db
