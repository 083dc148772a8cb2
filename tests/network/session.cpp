// A server's sessions as a client sees them that was written from the description of the messages alone: what it sends
// and gets is bytes.
#include <gmock/gmock.h>

#include "features/network/session/messages.h"
#include "platform/file/temporary_folder.h"
#include "platform/file/whole_file.h"
#include "runtime/objmgr/sessions/process.h"
#include "tests/hosts/hosted.h"

namespace kx {
namespace {

// Each test runs against this script. The answer of connectionbegin depends on userid alone, so a
// test chooses its case by the user name it logs in with. Only "somebody" shows a message at
// connectionend, so other clients leaving add nothing to what was seen. The private and
// privatewrite members of n_test are there to be refused, and fail reads a[5] of an array of three
// so that a script error happens during a call.
constexpr const char* server = R"(
event connectionbegin
   if userid = "nobody" then return noconnectprivilege
   if userid = "fails" then halt_here()
   if userid = "root" then return connectwithadminprivilege
   return connectprivilege
end event
event connectionend
   if userid = "somebody" then messagebox("left", userid)
end event
subroutine halt_here ()
   runtimeerror e
   e = create runtimeerror
   e.text = "no way in"
   throw e
end subroutine

-- s_point.srs --
global type s_point from structure
   integer x
   string name
end type

-- n_test.sru --
global type n_test from nonvisualobject
   long number
   s_point point
   private long secret
   privatewrite long guarded
   transaction trans
end type
function any echo (any value)
   return value
end function
function long twice (long n)
   return 2 * n
end function
function integer change (ref integer n, ref string text, ref s_point p, long add[2])
   n += 2
   text += "!"
   p.x = add[1] + add[2]
   return n
end function
function string point_name (s_point p)
   return p.name
end function
private function long hidden ()
   return 7
end function
function long fail ()
   integer a[3]
   return a[5]
end function
event remember
   number = 42
end event
)";

// Only blanks are skipped, so they may group digits anywhere, as in "000C 5345534E53525643 00",
// which gives 11 bytes. A last digit without a partner is dropped.
std::vector<uint8_t> bytes(std::string_view hex) {
  std::vector<uint8_t> all;
  std::string digits;
  for (const char c : hex)
    if (c != ' ') digits += c;
  for (size_t i = 0; i + 1 < digits.size(); i += 2) all.push_back(uint8_t(std::stoi(digits.substr(i, 2), nullptr, 16)));
  return all;
}

// Digits are upper case and have no blanks between them, since the tests compare replies with
// literals written that way and cut them at fixed places: one byte is always two characters.
std::string hex(std::span<const uint8_t> all) {
  std::string text;
  for (const uint8_t byte : all) {
    text += "0123456789ABCDEF"[byte >> 4];
    text += "0123456789ABCDEF"[byte & 15];
  }
  return text;
}

// A text as messages have it.
std::string text(std::string_view ascii) {
  // The length counts the closing zero and is four bytes, high byte first. Only the lowest is
  // filled in, so a text may have at most 254 characters. text("ab") is 00000003 0061 0062 0000,
  // and an empty text is still 00000001 0000.
  std::string all = hex({{0, 0, 0, uint8_t(ascii.size() + 1)}});
  for (const char c : ascii) all += "00" + hex({{uint8_t(c)}});
  return all + "0000";
}

// Runs the script as a server inside the test's own process and listens over Loopback, so that no
// port or pipe is needed. Tests add clients of their own; what the script shows is gathered in
// seen.
class Sessions : public Hosted {
 protected:
  Sessions() {
    // The script must exist first, because the next line hands on its application class. The
    // session service and the listener's callback are then in place before listening begins, so
    // even the first client finds them.
    create(server);
    ob_register_main_session(s, s->appl_class);
    dkx_register_session_service();
    listener->properties->set(u"__DriverName", u"Loopback");
    // The callback holds this fixture by its address and uses s, so it must not be called once the
    // fixture is gone; the destructor therefore ends the connections and the listening itself.
    listener->createSession = [this] { return ob_get_process_mgr(s).createSession(s, ObSession::outside); };
    EXPECT_FALSE(listener->startListening().failed());
  }
  ~Sessions() override {
    listener->closeAllConnections();
    listener->stopListening();
  }

  const std::shared_ptr<SMI_LISTENER> listener = std::make_shared<SMI_LISTENER>();
};

// Everything after the transport's header.
class Client {
 public:
  // Connecting is not logging in: a new Client has a transport to the server but no session until
  // logIn is asked for. The driver name is the same as the listener's, which is all that Loopback
  // is given here to find it.
  Client() {
    const auto properties = std::make_shared<SmiProperties>();
    properties->set(u"__DriverName", u"Loopback");
    connection = smi_get_service_manager().createConnection(properties, std::make_shared<SMI_TRACE>());
    EXPECT_FALSE(connection->connect().failed());
  }
  ~Client() { connection->close(); }

  // Sends one request and waits for its reply, both in hex. The result begins with the reply's
  // kind, such as 80, 81, 82 or 84, as the part that is the same in each message is checked and
  // cut off. A failure of the transport gives "lost", which can't be mistaken for hex digits.
  std::string ask(std::string_view kind_and_body) {
    SMIMSG message;
    message.initRequest(0);
    // These 11 bytes come before the kind in both directions. In hex they are 22 characters, which
    // is where the 22 in the check of the reply below comes from.
    message.writeBytes(bytes("000C 5345534E53525643 00"));
    message.writeBytes(bytes(kind_and_body));
    MessagePtr reply;
    const SmiError error = connection->send(message, true);
    // The wait is only begun if sending worked. The sequence number is read from the message
    // itself, since initRequest was given none here.
    if (error.failed() || connection->waitForReply(message.getSequenceNumber(), reply).failed()) return "lost";
    const std::string all = hex(reply->bytes().subspan(SMIMSG::header_size));
    EXPECT_EQ(all.substr(0, 22), "000C5345534E5352564300");
    return all.substr(22);
  }
  // The text of an error reply, else nothing.
  std::string failure(std::string_view kind_and_body) {
    const std::string reply = ask(kind_and_body);
    // Kind 81 is the error reply. Any other reply gives an empty text, so a test that looks for an
    // error code fails if the server accepts the request. "lost" is passed on, so that a broken
    // connection shows up as such.
    if (!reply.starts_with("81")) return reply == "lost" ? reply : "";
    // The bytes need a variable of their own because the reader only looks at them and must not
    // outlive them.
    const std::vector<uint8_t> body = bytes(reply.substr(2));
    return to_utf8(SMIMSG_READER(body).readText());
  }
  // The third text is the one that the script gets as userid. The others are fixed, as the script
  // never looks at them.
  std::string logIn(std::string_view user) {
    return ask("01" + queue + text("here") + text("me") + text(user) + text("pw") + text("") + "00000001");
  }
  // After the kind, a good reply holds the new object's number; CalledObject keeps it in hex and
  // puts it into later requests unchanged.
  std::string create(std::string_view name) { return ask("03" + queue + text(name)); }

  std::shared_ptr<SMI_CONNECTION> connection;
  const std::string queue = text("{00000001-0000-0000-0000-000000000000}");
};

// The steps on the first client depend on each other: an object is refused before the login (E15),
// a second login on the same connection is refused even for root (E23), and logging out with 02
// runs connectionend, which leaves the message in seen.
TEST_F(Sessions, TheApplicationDecidesWhoComesIn) {
  Client client;
  EXPECT_THAT(client.failure("03" + client.queue + text("n_test")), testing::HasSubstr("E15"));
  EXPECT_EQ(client.logIn("somebody").substr(0, 2), "82");
  EXPECT_THAT(
      client.failure("01" + client.queue + text("") + text("") + text("root") + text("") + text("") + "00000001"),
      testing::HasSubstr("E23"));
  EXPECT_THAT(client.failure("0F" + client.queue + "00"), testing::HasSubstr("E17"));
  EXPECT_EQ(client.ask("02" + client.queue), "80");
  EXPECT_EQ(seen, "[left] somebody\n");
  Client second, third;
  // A user who is turned away gets an ordinary reply, not an error. Ten characters are the kind
  // and the four bytes after it; the 00 behind them is what is left. A script that throws in
  // connectionbegin gives an error reply instead.
  EXPECT_EQ(second.logIn("nobody").substr(10), "00");
  EXPECT_EQ(bytes(third.logIn("fails").substr(0, 2))[0], 0x81);
}

// With an object of n_test.
class CalledObject : public Sessions {
 protected:
  // The server is already listening here, because the base class is built before the client member
  // connects. On the way out the order is reversed, so the client closes before the listener
  // stops.
  CalledObject() {
    client.logIn("somebody");
    object = client.create("n_test").substr(2);
  }
  // The signature starts with the type of the result, then has one entry for each argument: twice
  // is "LL", a long from a long. R marks a reference, C a class name ended by a dot, and [2] the
  // bounds of an array. With an empty signature the function is found without it. A name that
  // starts with + is an event.
  std::string call(std::string_view name, std::string_view signature, std::string_view count_and_arguments) {
    return "06" + client.queue + object + text(name) + text(signature) + std::string(count_and_arguments);
  }
  // Kind 08 reads a field and 09 sets it. The value is only given for setting, so it is empty by
  // default.
  std::string field(std::string_view kind, std::string_view name, std::string_view type, std::string_view value = {}) {
    return std::string(kind) + client.queue + object + text(name) + text(type) + std::string(value);
  }

  // Calls change with n = 5, text = "so", p = the point below and add = {3, 4}. The first three
  // are references: 78, a class name that is empty unless it is a structure, a type, then the
  // value. The array has one dimension from 1 to 2 and a count of 2 before its two longs. The
  // script makes n 5 + 2 = 7, text "so!" and p.x 3 + 4 = 7.
  std::string change() {
    return call("change", "IRIRSRCs_point.L[2]",
                "0004"
                "78" +
                    text("") +
                    "0500"
                    "010005"
                    "78" +
                    text("") +
                    "0D00"
                    "06" +
                    text("so") + "78" + text("s_point") + "0D00" + point +
                    "7982"
                    "1D00"
                    "0001"
                    "00000001"
                    "00000002"
                    "00000002"
                    "0200000003"
                    "0200000004");
  }

  Client client;
  std::string object;
  // A reply to a call ends with the number of reference arguments it returns, so nothing is the
  // end of one that returns none. point is a structure of two fields, x = 7 and name = "home", in
  // the order in which s_point declares them.
  const std::string nothing = "00000000", point = "7C" + text("s_point") +
                                                  "00000002"
                                                  "010007"
                                                  "06" +
                                                  text("home");
};

TEST_F(CalledObject, GetsAndGivesValuesOfAllKinds) {
  // Each value starts with its kind, and echo takes and returns any, so reading and writing must
  // agree on every byte. 01FFFE is the integer -2 and 033FC00000 the real 1.5. The elements may
  // have no value, as the 82 in the array from 3 to 4, which stands before a long of 2.
  const std::string values[] = {"01FFFE",
                                "81",
                                "090009",
                                "0200000005",
                                "0A00000001",
                                "033FC00000",
                                "043FF0000000000000",
                                "06" + text("ab"),
                                "86",
                                "0701",
                                "0B00000003010203",
                                "0C00000000007C0004000000",
                                "12"
                                "0041",
                                "7A" + text("connectprivilege") + "0002",
                                "7902"
                                "1D00"
                                "00000002"
                                "0200000001"
                                "0200000002",
                                "7982"
                                "1D00"
                                "0001"
                                "00000003"
                                "00000004"
                                "00000002"
                                "82"
                                "0200000002",
                                "797C" + text("s_point") + text("") +
                                    "0D00"
                                    "00000001"
                                    "00000002"
                                    "010007"
                                    "06" +
                                    text("home"),
                                point};
  for (const std::string& value : values)
    EXPECT_EQ(client.ask(call("echo", "", "0001" + value)), "84" + value + nothing);
}

TEST_F(CalledObject, ChangesVariablesAndFields) {
  // The reply has the result first, then the count 3 and the changed references in the order of
  // the arguments. The array was passed by value and does not come back.
  const std::string changed = client.ask(change());
  EXPECT_EQ(changed, "84"
                     "010007"
                     "00000003"
                     "010007"
                     "06" +
                         text("so!") + "7C" + text("s_point") +
                         "00000002"
                         "010007"
                         "06" +
                         text("home"));
  // The class name is given in another case than the script's, which must not matter. Reading the
  // field back shows that the structure was really stored.
  EXPECT_EQ(client.ask(field("09", "point", "S_Point", point)), "80");
  EXPECT_EQ(client.ask(field("08", "point", "s_point")), "84" + point + nothing);
  // Only the kind of the reply is checked here. That the event ran is seen from the field after
  // it, which must be 42, or 2A in hex.
  EXPECT_EQ(client.ask(call("+remember", "", "0000")).substr(0, 2), "84");
  EXPECT_EQ(client.ask(field("08", "number", "long")), "84"
                                                       "020000002A" +
                                                           nothing);
  EXPECT_THAT(client.failure(call("fail", "L", "0000")), testing::HasSubstr("Array boundary exceeded"));
}

TEST_F(CalledObject, IsTracedWithItsValues) {
  const TemporaryFolder folder;
  const std::u16string log = folder.file("log");
  // Tracing starts after the fixture has logged in and created its object, so the log holds this
  // one call and nothing before it.
  listener->trace->setOptions(u"DumpArgs=1, Log='" + log + u"'");
  client.ask(change());
  // The log is no longer named in the options when the file is read below.
  listener->trace->setOptions(u"");
  // The log is UTF-16, low byte first. A file that can't be read counts as empty and so fails the
  // comparison, and carriage returns are removed because the expected lines have none.
  std::string lines = to_utf8(decode(read_whole_file(to_utf8(log)).value_or(""), Encoding::utf16le));
  std::erase(lines, '\r');
  EXPECT_EQ(lines, R"(  Read Invoke Request: 1.change(IRIRSRCs_point.L[2])
    Read Reference:
      asClassName():
      Read INT: value(5)
    Read Reference:
      asClassName():
      Read STRING: value(so)
    Read Reference:
      asClassName(s_point):
      Read Structure: name(s_point), numFields(2)
        Read INT: value(7)
        Read STRING: value(home)
    Read Array: type(2), Bounded
      Dimension[0]: low(1), high(2)
      NumItems(2)
      Read LONG: value(3)
      Read LONG: value(4)
  Write Invoke Reply:
    Write INT: value(7)
    Write Returned Reference Args: (3)
      Write INT: value(7)
      Write STRING: value(so!)
      Write Structure: name(s_point), numFields(2)
        Write INT: value(7)
        Write STRING: value(home)
)");
}

TEST_F(CalledObject, RefusesWhatItShouldNotDo) {
  const std::string one_long = "0001"
                               "0200000001";
  // Creating takes only a fitting class of the script: a structure, the application and built-in
  // classes give E10. A private function is refused in two ways: E07 if the signature is given,
  // "not accessible" if only its name is. Fields are refused for their access, for a type that is
  // not the declared one, and for a value of another kind. A structure with three fields instead
  // of two gives E12, one with a long where x is an integer E14.
  const struct {
    std::string request, expected;
  } cases[] = {
      {"03" + client.queue + text("systemfunctions"), "E10"},
      {"03" + client.queue + text("transaction"), "E10"},
      {"03" + client.queue + text("s_point"), "E10"},
      {"03" + client.queue + text("demo"), "E10"},
      {call("hidden", "L", "0000"), "E07"},
      {call("hidden", "", "0000"), "not accessible"},
      {call("destroy", "", "0000"), "function not found"},
      {call("+destructor", "", "0000"), "not accessible"},
      {call("getcontextservice", "", "0000"), "Wrong number of arguments"},
      {call("getclassdefinition", "", "0000"), "not accessible"},
      {call("+unheard_of", "", "0000"), ""},
      {field("08", "secret", "long"), "E07"},
      {field("09", "guarded", "long", "0200000001"), "E07"},
      {field("08", "proxyname", "string"), "E07"},
      {field("08", "number", "string"), "E07"},
      {field("09", "number", "long", "06" + text("x")), "E07"},
      {call("twice", "LL",
            "0001"
            "06" +
                text("x")),
       "E07"},
      {call("twice", "LL",
            "0002"
            "0200000001"
            "0200000001"),
       "E07"},
      {call("twice", "LL",
            "0001"
            "78" +
                text("") +
                "0500"
                "0200000001"),
       ""},
      {call("point_name", "SCs_point.",
            "0001"
            "0200000001"),
       "E07"},
      {call("echo", "",
            "0001"
            "7C" +
                text("n_test") + "00000005"),
       "E13"},
      {call("echo", "",
            "0001"
            "7C" +
                text("transaction") +
                "00000001"
                "81"),
       "E13"},
      {call("echo", "",
            "0001"
            "7C" +
                text("s_point") +
                "00000003"
                "818181"),
       "E12"},
      {call("echo", "",
            "0001"
            "7C" +
                text("s_point") +
                "00000002"
                "0200000001"
                "86"),
       "E14"},
      {call("echo", "",
            "0001"
            "7A" +
                text("n_test") + "0000"),
       "E11"},
      {call("echo", "",
            "0001"
            "7A" +
                text("connectprivilege") + "7FFF"),
       "E07"},
      {call("echo", "",
            "0001"
            "7E00"
            "00000001"
            "00000001" +
                text("transaction") + text("")),
       "E10"},
      {call("echo", "",
            "0001"
            "1400000000"
            "00000001"),
       "E01"},
      {call("echo", "",
            "0001"
            "7902"
            "1D00"
            "7FFFFFFF"
            "0200000001"),
       "not fully"},
      {call("echo", "",
            "0001"
            "7902"
            "1D00"
            "00000001"
            "06" +
                text("x")),
       "E07"},
      {call("echo", "",
            "0001"
            "7982"
            "1D00"
            "0002"
            "00000001"
            "0000FFFF"
            "00000001"
            "0000FFFF"
            "00000001"
            "0200000001"),
       "E07"},
      {call("echo", "",
            "0001"
            "05FFFFFFFFFFFFFFFFFFFFFFFFFFFF"),
       "E07"},
      {call("echo", "",
            "0001"
            "0C00000000007C0F28000000"),
       "E07"},
      {call("echo", "",
            "FFFF"
            "81"),
       "not fully"},
      {"06" + client.queue + "00000063" + text("echo") + text("") + one_long, "does not exist"},
      {"0A", "E01"},
  };
  // Sizes in a message are not believed: 7FFFFFFF elements with only one present end as "not
  // fully", and two dimensions of 1 to 65535 would be 4,294,836,225 elements, which is E07. All
  // cases use one connection, so a refusal must leave it usable for the next. The request is
  // printed if a case fails.
  for (const auto& [request, expected] : cases)
    EXPECT_THAT(client.failure(request), testing::HasSubstr(expected)) << request;
  // Each round opens an array of one element inside the one before, which makes 100 levels from a
  // short message.
  std::string deep = "0001";
  for (int i = 0; i < 100; ++i)
    deep += "7908"
            "1D00"
            "00000001";
  // The 81 fills the innermost array, so the message is complete and it is the depth that is
  // refused.
  EXPECT_THAT(client.failure(call("echo", "", deep + "81")), testing::HasSubstr("E07"));
  // After all those refusals the same object still answers: twice of 1 is 2.
  EXPECT_EQ(client.ask(call("twice", "LL", one_long)), "84"
                                                       "0200000002" +
                                                           nothing);
}

// Another client's objects are out of reach, whatever their numbers.
TEST_F(CalledObject, BelongsToItsConnection) {
  Client other;
  // The other client has to log in, or it would be refused for that reason instead. It then gets
  // the same answer as for a number that was never given out.
  other.logIn("another");
  EXPECT_THAT(other.failure(call("twice", "LL",
                                 "0001"
                                 "0200000001")),
              testing::HasSubstr("does not exist"));
}

}  // namespace
}  // namespace kx
