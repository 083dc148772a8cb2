// What components answer and are asked: values of every kind, null marks and exceptions. Each value that could be read
// is written again, and must then be read as the same.
#include "features/components/orb/internal.h"

#include "features/components/marshal/marshal.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/values/values.h"
#include "tests/bundle.h"

using namespace kx;

namespace {

// Feeds bytes to the reader of component values and checks that what it accepts survives a round
// trip. The low seven bits of the first byte choose one of the types that World gathers from
// n_all, and the top bit adds null marks. Choices beyond those types go to the reader of
// exceptions instead. One session serves all inputs, so each path releases the exception it may
// have left pending.
constexpr char classes[] = R"(-- t.sra --
global type t from application
end type
event open
end event
-- n_all.sru --
global type n_all from corbaobject
public:
   int i
   decimal d
   string s
   datetime dt
   blob b
   s_all one
   s_all many[]
   s_side sides[]
   long grid[2, 3]
   s_tree trees[2]
   resultset rs
   resultsets more
   n_choice choice
   n_all other
end type
-- s_side.srs --
global type s_side from enumerated
   left_side
   right_side
end type
-- s_tree.srs --
global type s_tree from structure
   s_tree below[]
   s_side side
end type
-- s_all.srs --
global type s_all from structure
   int i
   long l
   real r
   double d
   decimal m
   string s
   boolean b
   uint ui
   ulong ul
   blob bl
   date dt
   time tm
   datetime moment
   char c
   longlong ll
   string names[]
   n_all other
end type
-- n_choice.sru --
global type n_choice from corbaunion
   discriminatortype = 2
   long tag
end type
public function any _d ()
   return tag
end function
public subroutine _d (any value)
   tag = value
end subroutine
public function string _v ()
   string none
   setnull(none)
   if tag = 0 then return none
   return char(tag)
end function
-- demo_refused.sru --
global type demo_refused from corbauserexception
public:
   string why
   s_all detail
end type
)";

// A link that leads nowhere: it makes no channel and answers a request with call_failed, so
// nothing read here reaches a remote object through it.
struct Link final : ComponentLink {
  std::shared_ptr<OB_MARSHALING> createChannel(ObThis*, RemoteCall) override { return nullptr; }
  int32_t addRequest(const std::shared_ptr<ObInprocRequest>&) override { return call_failed; }
};

struct World {
  World() {
    orb::start();
    // Static, so that the folder is still there after the constructor returns, when the session
    // opened on its library lives on.
    static const TemporaryFolder place;
    const LibraryNames libraries{place.file("t.kxl")};
    compile_bundle(libraries, classes);
    session.emplace(libraries);
    const ClassPlace type = class_place(s(), u"n_all");
    // The position in this list is what the first byte of an input selects, so changing the fields
    // of n_all changes what saved inputs mean.
    for (const OBDATA& field : type.entry->image) types.push_back(type_of_place(field));
  }
  ObThis* s() { return session->get(); }
  std::optional<ApplicationSession> session;
  std::vector<ValueType> types;
  std::shared_ptr<Link> link = std::make_shared<Link>();
};

using Bytes = std::span<const uint8_t>;

orb::Stream arrived(Bytes bytes, uint32_t status) {
  orb::Stream stream;
  cdrMemoryStream raw;
  raw.put_octet_array(bytes.data(), int(bytes.size()));
  orb::StreamAccess::take(stream, raw);
  stream.status = status;
  return stream;
}

// What reading and writing makes of the bytes; empty when they are no such value.
std::string passed_on(World& world, Bytes bytes, const ValueType& type, bool marks) {
  ObThis* const s = world.s();
  orb::Stream in = arrived(bytes, orb::fine), out;
  // The braces destroy the arrivals, the reader and the writer before the pending exception is
  // taken, so one raised during their cleanup would be released as well.
  std::string result;
  {
    Arrivals arrivals(s);
    ComponentValueReader reader(s, in, arrivals, world.link);
    ComponentValueWriter writer(s, out);
    OBDATA value;
    std::vector<bool> top;
    if (reader.read(type, value)) {
      // The null marks follow the value in the stream, so they are read after it and written after
      // it. If reading them or writing the value fails, the result stays empty.
      if ((!marks || reader.read_null_marks(0, top)) && writer.write(value, type)) {
        if (marks) writer.write_null_marks(top);
        cdrMemoryStream raw(0, true);  // clears what is left out for alignment
        orb::StreamAccess::send(out, raw);
        result.assign(static_cast<const char*>(raw.bufPtr()), raw.bufSize());
      }
      drop_value(s, value);
    }
  }
  if (OB_OBJECT_BASE* e = std::exchange(s->engine.pending_exception, nullptr)) release_object(s, e);
  return result;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static World* const world = new World;
  if (size < 2) return 0;
  const Bytes body(data + 1, size - 1);
  const size_t choice = data[0] & 0x7F;
  if (choice < world->types.size()) {
    // For example, 0x83 means types[3] with null marks, and 0x03 the same type without them.
    const bool marks = data[0] & 0x80;
    const std::string once = passed_on(*world, body, world->types[choice], marks);
    if (once.empty()) return 0;
    const Bytes again(reinterpret_cast<const uint8_t*>(once.data()), once.size());
    // The second output is compared with the first and not with the input, which may differ in
    // padding or have bytes left over after the value.
    if (passed_on(*world, again, world->types[choice], marks) != once) __builtin_trap();
    return 0;
  }
  ObThis* const s = world->s();
  // An odd choice claims a user exception; an even one takes the status from the input. Choice 103
  // gives a user exception with the second id below, as 103 % 4 is 3; choice 100 gives status
  // data[1] with the first id.
  orb::Stream in = arrived(body, choice % 2 ? uint32_t(orb::user_exception) : data[1]);
  in.exception_id = choice % 4 < 2 ? "IDL:Demo/Refused:1.0" : "IDL:NYX/KXUserException:1.0";
  Arrivals arrivals(s);
  read_exception(s, in, arrivals, world->link, [] { return false; });
  if (OB_OBJECT_BASE* e = std::exchange(s->engine.pending_exception, nullptr)) release_object(s, e);
  return 0;
}
