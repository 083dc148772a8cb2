// Scripts become sound code, and people are told what names, types and calls are wrong.
#include <gmock/gmock.h>

#include <random>

#include "runtime/engine/decode/verify.h"
#include "tests/compiler/world.h"
#include "tests/places.h"

using namespace kx;
using namespace kx::compiler;
using testing::ElementsAre;

namespace {

std::u16string read(const char* name) {
  std::ifstream in(std::string(KX_SOURCE "/tests/compiler/").append(name));
  std::stringstream text;
  text << in.rdbuf();
  return to_utf16(text.str());
}

// What each path through a routine leaves on the stack: the same at every meeting of two, enough for every instruction,
// and never more than the routine declares. Empty when all is well.
std::string unsound(const Routine& r) {
  const auto& code = r.code.code;
  std::vector<std::string> known(code.size() + 1, "?");
  std::vector<std::pair<size_t, std::string>> paths{{0, ""}};
  while (!paths.empty()) {
    auto [at, stack] = paths.back();
    paths.pop_back();
    if (at >= code.size()) return "runs past its end";
    if (known[at] != "?") {
      if (known[at] != stack) return "two depths at " + std::to_string(at * 2);
      continue;
    }
    known[at] = stack;
    const uint16_t* op = &code[at];
    const OpcodeInfo& info = *opcode_info(*op);
    std::string takes, leaves;
    expand_stack_use(op, takes, leaves);
    std::ranges::replace(takes, 'n', 'v');  // the stack only knows that it is a value
    if (takes.size() > stack.size()) return std::string(info.name) + " takes too much at " + std::to_string(at * 2);
    std::string below = stack.substr(stack.size() - takes.size());
    for (size_t i = 0; i < takes.size(); ++i) {
      const char given = below[i], wanted = takes[i];
      bool ok = wanted == given || wanted == 'x' || wanted == 'l' ||
                (wanted == 'a' && (given == 'v' || given == 'r')) ||
                (wanted == 't' && (op[1] ? given == 'r' : given == 'p' || given == 'i'));
      if (!ok)
        return std::string(info.name) + " takes " + takes + " but finds " + below + " at " + std::to_string(at * 2);
    }
    stack.resize(stack.size() - takes.size());
    for (char c : leaves) stack += c == 'l' || c == 'x' ? below[0] : c;
    if (stack.size() > r.code.depth) return "deeper than declared";
    size_t next = at + 1 + info.operands;
    bool ends = *op == SM_RETURN || *op == SM_RETURN_SUB || *op == SM_JUMP || *op == SM_HALT;
    if (*op == SM_RETURN && !stack.empty()) return "something is left at the end";
    if (!ends) paths.push_back({next, stack});
    if (*op == SM_JUMP || *op == SM_JUMPTRUE || *op == SM_JUMPFALSE || *op == SM_PUSH_TRY || *op == SM_GOSUB)
      for (int i = 1; i <= info.operands; ++i) paths.push_back({op[i] / 2u, stack});
  }
  return "";
}

TEST(Code, EveryConstruct) {
  World world(read("library.kxs"));
  EXPECT_THAT(world.compile(read("constructs.kxs")), ElementsAre());
  EXPECT_GT(world.routines.size(), 15u);
  for (auto& r : world.routines) EXPECT_EQ(unsound(*r.routine), "") << r.name << "\n" << listing(*r.routine);
}

// Each case is the body of a function long f (long a, ref string r, readonly string k) of a class with the fields
// below.
TEST(Code, FaultsAreExplained) {
  // clang-format off
  const struct { const char* lines; std::vector<std::string> errors; } cases[] = {
      {"a = b\na = b + 1", {"2: there is no variable, field or value 'b'"}},
      {"a = a-1", {"2: there is no 'a-1'; a minus needs blanks around it: a - 1"}},
      {"r = \"n = \" + a", {"2: '+' can't join string and long; string(...) makes a text of a number"}},
      {"nothing x\nx = 1\nx.y = 2", {"2: there is no type 'nothing'"}},
      {"a = 'x'", {"2: 'a' takes long, not string"}},
      {"if a then return 1", {"2: a condition is true or false, but this is long"}},
      {"k = 'x'\nLIMIT = 3", {"2: 'k' is readonly and can't be given a value", "3: 'limit' is constant and can't be given a value"}},
      {"a = other.hidden()", {"2: there is no function 'hidden' of n_case"}},
      {"f(1, 'x', k)", {"2: the function 'f' fills in a ref parameter: give it a variable, field or item that may be changed here"}},
      {"f(1, r)", {"2: the function 'f' doesn't take 2 arguments"}},
      {"a = items[1, 2]\na = a[1]", {"2: this array takes 1 subscripts, not 2", "3: long isn't an array"}},
      {"return", {"2: 'return' needs a value here: long"}},
      {"try\nfinally\nreturn 1\nend try", {"4: 'return' can't leave a 'finally' part"}},
      {"long a, b, b", {"2: 'a' is a parameter of this script already", "2: 'b' is declared in this script already"}},
      {"throw other", {"2: only exceptions can be thrown, but this is n_case"}},
      {"open c;", {"2: there is no cursor or procedure 'c'"}},
      {"declare p procedure for total;\ntotal = 1", {"3: there is no variable, field or value 'total'"}},
      {"select x into :a from t using other;", {"2: this SQL statement needs a transaction, not n_case"}},
  };
  // clang-format on
  for (const auto& c : cases) {
    World world(read("library.kxs"));
    std::string text =
        "-- n_case.sru --\nglobal type n_case from nonvisualobject\n   constant long LIMIT = 5\n   long items[], "
        "fixed[10]\n   n_case other\nend type\nfunction long f (long a, ref string r, readonly string k)\n";
    text.append(c.lines).append("\nend function\n");
    std::vector<std::string> errors = world.compile(to_utf16(text));
    for (std::string& e : errors) e = std::to_string(atoi(e.c_str()) - 5) + e.substr(e.find(':'));
    EXPECT_EQ(errors, c.errors) << c.lines;
  }
}

// Lines of the constructs, mixed: whatever has no errors is sound code. KX_FUZZ_SECONDS makes it go on for longer.
TEST(Code, WhateverCompilesIsSound) {
  std::u16string library = read("library.kxs"), source = read("constructs.kxs");
  size_t first = source.find(u"subroutine numbers");
  std::vector<std::u16string> lines;
  for (size_t at = first; at < source.size();) {
    size_t stop = source.find(u'\n', at) + 1;
    lines.push_back(source.substr(at, stop - at));
    at = stop;
  }
  const char* seconds = getenv("KX_FUZZ_SECONDS");
  auto stop = std::chrono::steady_clock::now() + std::chrono::seconds(seconds ? atoi(seconds) : 0);
  std::mt19937 random(seconds ? std::random_device{}() : 1);
  for (int round = 0; round < 500 || std::chrono::steady_clock::now() < stop; ++round) {
    std::u16string text = source.substr(0, first);
    for (const std::u16string& line : lines) {
      std::u16string changed = line;
      unsigned dice = random() % 60;
      if (dice == 0) continue;
      if (dice == 1) text += lines[random() % lines.size()];
      if (dice < 4) {
        const std::u16string& other = lines[random() % lines.size()];
        size_t word = changed.find_first_of(u" (=.,", random() % changed.size()), from = random() % other.size();
        if (word != changed.npos)
          changed.insert(word + 1, other.substr(from, other.find_first_of(u" (),=", from + 1) - from));
      }
      text += changed;
    }
    World world(library);
    world.compile(text);
    if (world.errors.count()) continue;
    for (auto& r : world.routines)
      ASSERT_EQ(unsound(*r.routine), "") << r.name << "\n" << listing(*r.routine) << to_utf8(text);
  }
}

}  // namespace
