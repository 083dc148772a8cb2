// Fifty shared objects call each other, post, and end each other's sessions at random, and the application ends in the
// middle of it. Both ends of every message note its number; the sums must agree. KX_SOAK_SECONDS makes it last.
#include <gtest/gtest.h>

#include <map>

#include "tests/hosts/hosted.h"

namespace kx {
namespace {

constexpr const char* application = R"(
global variables
   long travelling
end variables

event open
   n_worker w
   n_home home
   long seed
   home = create n_home
   randomize(integer(commandline))
   for seed = 1 to 50
      sharedobjectregister("n_worker", string(seed))
   end for
   while messagebox("go on", "0", question, yesno) = 1
      if travelling < 60 and sharedobjectget(string(rand(40)), w) = success then
         w.post travel(home, 20, rand(32000))
         travelling++
      else
         yield()
      end if
   end while
end event

-- n_home.sru --
global type n_home from nonvisualobject
end type
subroutine back ()
   travelling--
end subroutine

-- s_load.srs --
global type s_load from structure
   string texts[]
   n_token token
end type

-- n_token.sru --
global type n_token from nonvisualobject
   long number
end type
event constructor
   messagebox("made", 1)
end event
event destructor
   messagebox("ended", 1)
end event

-- n_worker.sru --
global type n_worker from nonvisualobject
   s_load kept
end type

event constructor
   messagebox("session", 1)
end event

// Numbers 1 to 40 only lose their names, so what they have accepted must run. The others are destroyed and halted, too.
subroutine travel (n_home home, long hops, long seed)
   n_worker w
   long i
   randomize(seed)
   act()
   for i = 1 to 100
      if hops > 0 and sharedobjectget(string(rand(40)), w) = success then
         w.post travel(home, hops - 1, rand(32000))
         return
      end if
   end for
   home.post back()
end subroutine

subroutine act ()
   n_worker w
   s_load load
   long what, which, number
   what = rand(100)
   which = rand(50)
   number = rand(32000)
   load.texts[3] = string(number)
   load.token = create n_token
   load.token.number = number
   try
      if sharedobjectget(string(which), w) <> success then
         sharedobjectregister("n_worker", string(which))
      elseif what <= 40 then
         if w.call(load, rand(3)) <> number or load.texts[4] <> "seen" then messagebox("wrong", 1)
         messagebox("answered", number)
      elseif what <= 80 then
         w.post take(load, which <= 40)
         if which <= 40 then messagebox("posted", number)
      elseif what <= 90 then
         w.kept = load
         w.kept.texts[1] = w.kept.texts[3]
      elseif what <= 96 then
         yield()
      elseif what <= 98 or which <= 40 then
         sharedobjectunregister(string(which))
      elseif what = 99 then
         destroy w
      else
         w.post stop()
      end if
   catch (runtimeerror e)
      messagebox("error " + string(e.number), 1)
      if what <= 40 then messagebox("failed", number)
   end try
end subroutine

function long call (ref s_load load, long depth)
   messagebox("called", long(load.texts[3]))
   if depth = 1 then act()
   load.texts[4] = "seen"
   return load.token.number
end function

subroutine take (s_load load, boolean counts)
   if counts then messagebox("taken", long(load.texts[3]))
end subroutine

subroutine stop ()
   halt
end subroutine
)";

size_t count_in(const char* folder) { return size_t(std::distance(std::filesystem::directory_iterator(folder), {})); }

TEST_F(Hosted, FiftySessionsOnThreadsLoseNothing) {
  using namespace std::chrono;
  struct Tally {
    int64_t count = 0, sum = 0;
    bool operator==(const Tally&) const = default;
  };
  create(application);
  std::mutex guard;
  std::map<std::string, Tally> tallies;
  steady_clock::time_point end;
  int64_t least = 0;
  set_dialog_responder([&](ObThis*, std::u16string_view title, std::u16string_view text, uint32_t) {
    std::lock_guard lock(guard);
    if (title == u"go on") return tallies["made"].count < least || steady_clock::now() < end ? id_yes : id_no;
    const std::string number = to_utf8(text);
    Tally& tally = tallies[std::isdigit(number[0]) ? to_utf8(title) : "uncaught: " + number];
    ++tally.count;
    tally.sum += std::atoi(number.c_str());
    return default_button;
  });
  const char* const asked = std::getenv("KX_SOAK_SECONDS");
  size_t files = 0;
  for (int round = 1; round <= 2; ++round) {
    end = steady_clock::now() + seconds(asked ? std::atoi(asked) / 2 : 0);
    least = tallies["made"].count + 1500;
    const int status = run(to_utf16(std::to_string(round)));
    EXPECT_TRUE(status == 0 || status == 1);  // 1: an object has ended before it could do what was posted to it
    if (round == 1) files = count_in("/proc/self/fd");
    EXPECT_EQ(count_in("/proc/self/fd"), files);
  }
  for (const auto& [what, tally] : tallies) {
    if (asked) std::printf("%10lld %s\n", static_cast<long long>(tally.count), what.c_str());
    EXPECT_FALSE(what.starts_with("uncaught") || what == "wrong") << what;
  }
  EXPECT_EQ(tallies["posted"], tallies["taken"]);
  EXPECT_EQ(tallies["made"], tallies["ended"]);
  // A call that fails may have been begun.
  EXPECT_LE(tallies["answered"].sum, tallies["called"].sum);
  EXPECT_LE(tallies["called"].sum, tallies["answered"].sum + tallies["failed"].sum);
}

}  // namespace
}  // namespace kx
