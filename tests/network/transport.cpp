// Messages byte by byte, and connections over every transport: long messages, lost peers, limits.
#include <gtest/gtest.h>

#include "features/network/transport/connection.h"
#include "platform/library/modules.h"
#include "hosts/application/application.h"

namespace kx {
namespace {

// Two upper case digits for each byte, without blanks, as the expected texts below are written.
std::string hex(std::span<const uint8_t> bytes) {
  std::string text;
  for (const uint8_t byte : bytes) text += to_utf8(format_text(u"%02X", byte));
  return text;
}

TEST(NetworkMessages, AreTheseBytes) {
  SMIMSG message;
  // The header is 18 bytes, and its first two say so: 0012. After the six letters of the name come
  // 00 and the service number 05, then the sequence number 258 as 00000102.
  message.initRequest(5, 258);
  EXPECT_EQ(hex(message.bytes().first(14)), "0012534D494D5347000500000102");
  message.initReply(0, 1, true);
  // The same two places in a reply: the first byte is now 07, and the service number 0 follows it.
  EXPECT_EQ(hex(message.bytes().subspan(8, 2)), "0700");
  // -12.5 becomes 80 for the sign, 000001 for one decimal place, and the digits 125 as 007D with
  // the lowest part first.
  Decimal decimal;
  dec_from_string(decimal, "-12.5");
  DateTime date;
  // The microseconds come first, 250000 as 0003D090. The year is counted from 1900, so 2004 is 104
  // or 0068, and the month from 0, so March is 02. Day, hour, minute and second are as given.
  datetime_set(date, 2004, 3, 5, 9, 5, 3, 250000);
  const uint8_t blob[] = {1, 2, 3};
  // A null string is a length of FFFFFFFF with nothing after it, while an empty one has length 1
  // for its closing zero. Any boolean but 0 is written as 01.
  const struct {
    std::function<void()> write;
    std::string_view bytes;
  } cases[] = {{[&] { message.writeString(u"ab"); }, "00000003006100620000"},
               {[&] { message.writeString(u""); }, "000000010000"},
               {[&] { message.writeNullString(); }, "FFFFFFFF"},
               {[&] { message.writeBoolean(7); }, "01"},
               {[&] { message.writeShort(-2); }, "FFFE"},
               {[&] { message.writeDouble(1); }, "3FF0000000000000"},
               {[&] { message.writeFloat(-2); }, "C0000000"},
               {[&] { message.writeBlob(blob); }, "00000003010203"},
               {[&] { message.writeDecimal(decimal); }, "80000001007D0000000000000000"},
               {[&] { message.writeDateTime(date); }, "0003D09000680205090503"}};
  for (const auto& c : cases) {
    // All cases write to one message, so each looks only at what was added since this position.
    const size_t begin = message.size();
    c.write();
    EXPECT_EQ(hex(message.bytes().subspan(begin)), c.bytes);
  }
  // The reader gets a copy of the whole message and starts after its header. Values carry no type,
  // so they must be read in the order in which they were written.
  const auto whole = std::make_shared<SMIMSG>(std::vector(message.bytes().begin(), message.bytes().end()));
  SMIMSG_READER reader(whole);
  EXPECT_EQ(reader.readString(), u"ab");
  EXPECT_EQ(reader.readString(), u"");
  EXPECT_EQ(reader.readString(), std::nullopt);
  EXPECT_TRUE(reader.readBoolean());
  EXPECT_EQ(reader.readShort(), -2);
  EXPECT_EQ(reader.readDouble(), 1);
  EXPECT_EQ(reader.readFloat(), -2);
  EXPECT_EQ(reader.readBlob().size(), 3u);
  EXPECT_EQ(dec_to_string(reader.readDecimal()), u"-12.5");
  EXPECT_EQ(reader.readDateTime().microseconds, 250000u);
  EXPECT_FALSE(reader.failed());
  // Reading past the end gives 0 and sets the error, which stays unset while there is enough data.
  // A caller may therefore read several values and ask once afterwards.
  EXPECT_EQ(reader.readByte(), 0);
  EXPECT_EQ(reader.error(), smi_end_of_data);
}

TEST(NetworkMessages, AreCheckedByTheirReader) {
  // Here the reader gets bare bytes and starts at the first of them, with no header to skip. Its
  // error is asked for after the read, as the values themselves don't tell of it.
  const auto read = [](std::vector<uint8_t> bytes, auto what) {
    SMIMSG_READER reader{std::span(bytes)};
    what(reader);
    return reader.error();
  };
  // One less than the mark of a null string, so it is taken as a length, and far more than the two
  // bytes left.
  EXPECT_EQ(read({0xFF, 0xFF, 0xFF, 0xFE, 0, 65}, [](auto& r) { r.readString(); }), smi_end_of_data);
  EXPECT_EQ(read({0, 0, 0, 1, 0, 65}, [](auto& r) { r.readString(); }), smi_bad_value);  // no last 0
  // The length says 256 bytes, but one is there.
  EXPECT_EQ(read({0, 0, 1, 0, 1}, [](auto& r) { r.readBlob(); }), smi_end_of_data);
  // A count of 268,435,456 is refused at once, as only three bytes follow it.
  EXPECT_EQ(read({0x10, 0, 0, 0, 1, 1, 1}, [](auto& r) { r.readCount(2); }), smi_end_of_data);
  // Months count from 0, so this is 30 February 2004: all bytes are there, but there is no such
  // day.
  EXPECT_EQ(read({0, 0, 0, 0, 0, 104, 1, 30, 0, 0, 0}, [](auto& r) { r.readDateTime(); }), smi_bad_value);
  // 14 bytes are just what a decimal takes, so it is the value that is wrong and not the length.
  EXPECT_EQ(read(std::vector<uint8_t>(14, 0xFF), [](auto& r) { r.readDecimal(); }), smi_bad_value);
  SMIMSG::Header header;
  // The header is checked from front to back: the length 0013 is refused although nothing follows
  // it, a wrong last letter is a wrong name, and only a right beginning that stops too soon is the
  // end of the data.
  EXPECT_EQ(SMIMSG({0, 0x13}).readHeader(header), smi_header_length);
  EXPECT_EQ(SMIMSG({0, 0x12, 'S', 'M', 'I', 'M', 'S', 'X'}).readHeader(header), smi_header_name);
  EXPECT_EQ(SMIMSG({0, 0x12, 'S', 'M', 'I', 'M', 'S', 'G', 0}).readHeader(header), smi_end_of_data);
}

TEST(NetworkSettings, ArePropertiesOfTheirOwn) {
  SmiProperties properties;
  EXPECT_TRUE(properties.setList(u"__Options", u"BufSize=4096, TimeOut=3000"));
  // A new list under the same name replaces the old one as a whole, so TimeOut is back to the
  // default that is asked for. Names match in any case, and blanks around the equals sign don't
  // count.
  EXPECT_TRUE(properties.setList(u"__Options", u"bufsize = 1024"));
  EXPECT_EQ(properties.getLong(u"BufSize", 0), 1024);
  EXPECT_EQ(properties.getLong(u"TimeOut", -1), -1);
  EXPECT_FALSE(properties.setList(u"__Options", u"BufSize 4"));
  // The list is refused, yet BufSize is 5 afterwards and not 1024: the return value has to be
  // looked at, as a refusal does not bring back the former settings.
  EXPECT_FALSE(properties.setList(u"__Options", u"BufSize=5; TimeOut=1"));
  EXPECT_EQ(properties.getLong(u"BufSize", 0), 5);
}

TEST(NetworkSettings, OfAServerAreChecked) {
  // The second text is the first wrong setting as it was written, or empty if there is none.
  // Most=00 comes before Other=1, so it is the one reported. An unknown name, a value that is no
  // number and a name without a value are all wrong, while quotes allow a blank.
  const std::pair<std::u16string_view, std::u16string_view> cases[] = {{u"most=2, Idle=0, File='a b'", u""},
                                                                       {u"Idle=0, Most=00, Other=1", u"Most=00"},
                                                                       {u"Idle=x", u"Idle=x"},
                                                                       {u"Most=1, Other=1", u"Other=1"},
                                                                       {u"Most", u"Most"}};
  for (const auto& [text, wrong] : cases)
    EXPECT_EQ(find_wrong_setting(text, {{u"Most"}, {u"Idle"}, {u"File"}}), wrong) << to_utf8(text);
  // The folder doesn't exist, so the log can't be created, and the text returned names the file.
  EXPECT_EQ(SMI_TRACE().setOptions(u"Log=/no/such/file"), u"/no/such/file can't be written");
}

TEST(NetworkErrors, HaveTheTextsThatScriptsKnow) {
  // The second argument is put into the text. Only the beginning is compared, up to the
  // parenthesis.
  const SmiError driver = connection_error(smi_no_driver, u"radio");
  EXPECT_EQ(driver.number, 50);
  EXPECT_TRUE(driver.text.starts_with(u"Distributed Service Error: E19 Unsupported driver name, 'radio'. ("));
  EXPECT_EQ(connection_error(smi_not_connected).number, 57);
  // This code has no text of its own, so it is shown in hex in the general one.
  EXPECT_EQ(connection_error(smi_header_length).text,
            u"Distributed Service Error: E06 General error. ReasonCode(8004212D).");
}

// ---- Connections

// Sends back what it gets. Number 1 never answers.
class Echo final : public SMI_SERVICE {
 public:
  explicit Echo(SMI_CONNECTION& connection) : connection_(connection) { connection.admit(); }
  // The reply carries the sequence number of the request, by which the waiting client finds it.
  // The reader starts after the request's header, so only the body is sent back, behind a new
  // header.
  SmiError handleRequest(const MessagePtr& request) override {
    SMIMSG_READER reader(request);
    SMIMSG reply;
    reply.initReply(7, request->getSequenceNumber());
    reply.writeBytes(reader.take(reader.remaining()));
    return connection_.send(reply);
  }
  bool onDisconnected() override { return false; }
  void forceDisconnect(std::u16string_view) override { connection_.close(); }
  bool isIdle() override { return true; }

 private:
  // Only a reference, so the connection has to live longer than its service.
  SMI_CONNECTION& connection_;
};
class Silence final : public SMI_SERVICE {
 public:
  // Reports success but sends nothing, so a client that waits for service 8 can only be released
  // by the end of its connection.
  SmiError handleRequest(const MessagePtr&) override { return {}; }
  bool onDisconnected() override { return false; }
  void forceDisconnect(std::u16string_view) override {}
  bool isIdle() override { return true; }
};

// Each test runs once for each transport, and the parameter is the name of its driver. Services 7
// and 8 are the two classes above, made anew for each connection.
class NetworkTransports : public testing::TestWithParam<const char16_t*> {
 protected:
  void SetUp() override {
    smi_get_service_manager().setServiceFactory(7, [](SMI_CONNECTION& c) { return std::make_shared<Echo>(c); });
    smi_get_service_manager().setServiceFactory(8, [](SMI_CONNECTION&) { return std::make_shared<Silence>(); });
    server->properties->set(u"__DriverName", GetParam());
    // Port 0 lets the system choose a free one, so that runs don't disturb each other. The other
    // transports are found by the name "echo", with pipes in the temporary folder of this test.
    server->properties->set(u"__Location", GetParam() == std::u16string_view(u"Winsock") ? u"127.0.0.1" : u"");
    server->properties->set(u"__ApplicationName", GetParam() == std::u16string_view(u"Winsock") ? u"0" : u"echo");
    server->properties->set(u"PipeFolder", folder.file(""));
  }
  void TearDown() override {
    // Listening ends first, so that no new connection can come in while the others are closed.
    server->stopListening();
    server->closeAllConnections();
    EXPECT_TRUE(server->connections().empty());
  }

  // A function of its own that returns void, as ASSERT requires. The text of the error is printed
  // if listening fails.
  void listen() {
    const SmiError error = server->startListening();
    ASSERT_FALSE(error.failed()) << to_utf8(error.text);
  }
  std::shared_ptr<SMI_CONNECTION> client() {
    const auto properties = std::make_shared<SmiProperties>();
    for (const char16_t* name : {u"__DriverName", u"__Location", u"__ApplicationName", u"PipeFolder"})
      properties->set(name, server->properties->getString(name));
    const std::u16string address = server->getAddress();
    if (GetParam() == std::u16string_view(u"Winsock") && !address.empty())
      properties->set(u"__ApplicationName", address.substr(address.rfind(u':') + 1));
    return smi_get_service_manager().createConnection(properties, std::make_shared<SMI_TRACE>());
  }
  // Sends size bytes and waits for the answer. An error is returned and not checked here, because
  // many callers expect a certain one.
  static SmiError ask(SMI_CONNECTION& connection, size_t size, uint8_t service = 7) {
    SMIMSG request;
    request.initRequest(service);
    request.writeBytes(std::vector<uint8_t>(size, 'x'));
    if (SmiError error = connection.send(request, true); error.failed()) return error;
    MessagePtr reply;
    SmiError error = connection.waitForReply(request.getSequenceNumber(), reply);
    if (!error.failed()) {
      // The first 18 bytes are the header, which differs between request and reply, so only the
      // bodies are compared.
      EXPECT_EQ(hex(reply->bytes().subspan(18)), hex(request.bytes().subspan(18)));
    }
    return error;
  }

  // Declared before the server, so the folder is removed after the server is gone.
  const TemporaryFolder folder;
  const std::shared_ptr<SMI_LISTENER> server = std::make_shared<SMI_LISTENER>();
};

TEST_P(NetworkTransports, CarryLongMessagesBothWays) {
  listen();
  const auto first = client(), second = client();
  ASSERT_EQ(first->connect().code, smi_done);
  ASSERT_EQ(second->connect().code, smi_done);
  // From an empty body to 1,048,576 bytes, then 3 again, so that something left over from the long
  // message would be noticed. The two connections take turns.
  for (const size_t size : {0, 1, 4096, 1 << 20, 3}) {
    EXPECT_EQ(ask(*first, size).code, smi_done);
    EXPECT_EQ(ask(*second, size).code, smi_done);
  }
  first->close();
  // Closing one connection must leave the other working.
  EXPECT_EQ(ask(*first, 1).code, smi_not_connected);
  EXPECT_EQ(ask(*second, 1).code, smi_done);
  second->close();
}

TEST_P(NetworkTransports, EndAWaitWhenThePeerGoes) {
  listen();
  const auto connection = client();
  ASSERT_EQ(connection->connect().code, smi_done);
  std::thread killer([&] {
    // The server may not have its connection yet, so emptiness is tested before the first one is
    // looked at. Waiting for a received message makes sure that the request has arrived before the
    // connection is cut.
    while (server->connections().empty() || !server->connections()[0]->statistics.messages_received)
      std::this_thread::yield();
    server->connections()[0]->close();
  });
  // Nobody answers at service 8, so this call only returns because the other thread closes the
  // server's end. The next call is refused at once, as the connection is known to be gone.
  EXPECT_EQ(ask(*connection, 1, 8).code, smi_aborted);
  killer.join();
  EXPECT_EQ(ask(*connection, 1).code, smi_not_connected);
  EXPECT_EQ(connection->connect().code, smi_done);  // it can be used again
  EXPECT_EQ(ask(*connection, 1).code, smi_done);
  connection->close();
}

TEST_P(NetworkTransports, RefuseWhatIsTooMuch) {
  // The limits have to be set before the server starts to listen.
  server->properties->setList(u"__Options", u"MaxConnections=1, MaxMessage=100000");
  listen();
  const auto connection = client(), second = client();
  ASSERT_EQ(connection->connect().code, smi_done);
  // 90000 bytes and the header stay below the limit; 100000 bytes and the header are 100018, which
  // is too many.
  EXPECT_EQ(ask(*connection, 90000).code, smi_done);
  // Connecting still works for the second client. That the server is full is only told in answer
  // to its first request.
  ASSERT_EQ(second->connect().code, smi_done);
  EXPECT_EQ(ask(*second, 1).code, smi_busy);
  second->close();
  EXPECT_TRUE(ask(*connection, 100000).failed());
  connection->close();
}

TEST_P(NetworkTransports, TellThatNobodyListens) {
  const auto connection = client();
  const SmiError error = connection->connect();
  // There is no listener here. For Winsock the code is compared with itself, so any code will do
  // and only the failure below counts; the others must say that the server was not found.
  EXPECT_EQ(error.code, GetParam() == std::u16string_view(u"Winsock") ? error.code : uint32_t(smi_not_found));
  EXPECT_TRUE(error.failed());
}

// The driver's name becomes the last part of the test's name, so a failure tells which transport
// it was.
INSTANTIATE_TEST_SUITE_P(, NetworkTransports, testing::Values(u"Winsock", u"NamedPipes", u"Loopback"),
                         [](const auto& info) { return to_utf8(info.param); });

// ---- A driver of somebody else's

class TestDriver final : public SMI_DRIVER_CONNECTION {
 public:
  // Always refuses as busy, so a test can tell from the error that this driver was really asked.
  // At most 200 characters of the service name are copied into the error.
  bool connect(const SMI_ADDRESS& address, SMI_DRIVER_ERROR& error) override {
    error.reason = SMI_DRIVER_ERROR::busy;
    std::u16string_view(address.service).copy(error.text, 200);
    return false;
  }
  bool send(const uint8_t*, size_t, SMI_DRIVER_ERROR&) override { return false; }
  bool receive(SMI_INCOMING&, SMI_DRIVER_ERROR&) override { return false; }
  void disconnect() override {}
};

TEST(NetworkDrivers, ComeFromTheLibraryThatTheirNameTells) {
  // The lambda captures nothing, so it turns into a plain function pointer, which is what a
  // library's entry is.
  SMI_DRIVER_CONNECTION* (*const entry)(const SMI_SETTINGS&) = [](const SMI_SETTINGS&) -> SMI_DRIVER_CONNECTION* {
    return new TestDriver;
  };
  // The entry's name is GetConnection_ and the driver's name. It is provided under the library's
  // name, so no real file is needed.
  provide_function(u"waves.dll", "GetConnection_radio", reinterpret_cast<void*>(entry));
  const auto properties = std::make_shared<SmiProperties>();
  const auto connection = smi_get_service_manager().createConnection(properties, std::make_shared<SMI_TRACE>());
  properties->set(u"__ApplicationName", u"moon");
  // First the driver is named with its library, then without one and in upper case; both must lead
  // to the same driver. One connection serves for all names, as the driver is chosen anew at each
  // connect.
  for (const char16_t* name : {u"radio@waves.dll", u"RADIO"}) {
    properties->set(u"__DriverName", name);
    EXPECT_EQ(connection->connect().text, u"The server 'moon' is busy and not accepting new connections.");
  }
  properties->set(u"__DriverName", u"smoke");
  EXPECT_EQ(connection->connect().code, smi_no_driver);
}

// Another thread may set a property while a driver looks at its text.
TEST(NetworkDrivers, KeepTheTextsOfTheirSettingsDuringTheCall) {
  // These are static because the entry is a plain function pointer and can't capture anything.
  static SmiProperties* changed = nullptr;
  static std::u16string seen;
  const SMI_CONNECTION_ENTRY entry = [](const SMI_SETTINGS& settings) -> SMI_DRIVER_CONNECTION* {
    const char16_t* const channel = settings.getProperty(u"Channel");
    // The new text is longer than the old, so it would hardly fit in the same place. The old
    // pointer is read only after this change, and must still show "one".
    changed->set(u"Channel", u"a much longer one than that");
    seen = channel;
    return new TestDriver;
  };
  smi_get_service_manager().registerTransport(u"lamp", entry, nullptr);
  const auto properties = std::make_shared<SmiProperties>();
  // Must be set before connect, which is what calls the entry.
  changed = properties.get();
  properties->set(u"__DriverName", u"lamp");
  properties->set(u"Channel", u"one");
  const auto connection = smi_get_service_manager().createConnection(properties, std::make_shared<SMI_TRACE>());
  // The driver always refuses, so the failure is expected; the entry has run by then, and what it
  // saw is checked next.
  EXPECT_TRUE(connection->connect().failed());
  EXPECT_EQ(seen, u"one");
}

}  // namespace
}  // namespace kx
