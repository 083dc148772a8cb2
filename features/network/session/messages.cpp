// Writes and reads the messages of the session service, field by field.
#include "features/network/session/messages.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <climits>

#include "runtime/objmgr/sessions/queue.h"

namespace kx {
namespace {

constexpr uint16_t header_length = 12;
constexpr std::string_view service_name = "SESNSRVC";
constexpr uint8_t stream_version = 0;
// What may be wrong with the body header. Traces and scripts see these numbers as the reason within smi_bad_format.
constexpr uint32_t bad_length = 0x80042065;
constexpr uint32_t bad_name = 0x80042066;
// Lists of a server's clients: the newest form, and the fewest bytes that one client takes in any form.
constexpr uint8_t newest_info_version = 1;
constexpr size_t smallest_info = 39;  // three null texts, a boolean, a number and two times

void write_body_header(SMIMSG& message, uint8_t kind) {
  message.writeUShort(header_length);
  message.writeBytes({reinterpret_cast<const uint8_t*>(service_name.data()), service_name.size()});
  message.writeByte(stream_version);
  message.writeByte(kind);
}

// The server's calls back have the id that goes with the request. By it the session can tell them from other calls, and
// runs them while it waits.
void begin_request(ObThis* s, SMIMSG& message, DKX_Request kind) {
  dkx_write_request_header(message, kind);
  message.writeString(guid_text(ob_get_queue_id(s)));
}

// The names by which the server lists this client. They are cut to the lengths that old servers expect.
std::u16string computer_name() {
  char name[HOST_NAME_MAX + 1] = {};
  if (::gethostname(name, sizeof name - 1) || !*name) return u"<unknown>";
  return to_utf16(name).substr(0, 16);
}

std::u16string user_name() {
  passwd entry;
  passwd* found = nullptr;
  char texts[4096];
  if (::getpwuid_r(::getuid(), &entry, texts, sizeof texts, &found) || !found) return u"<unknown>";
  return to_utf16(entry.pw_name).substr(0, 31);
}

}  // namespace

// ---- Headers

void dkx_write_request_header(SMIMSG& message, DKX_Request kind, uint32_t sequence) {
  message.initRequest(session_service_id, sequence);
  write_body_header(message, kind);
}

void dkx_write_reply_header(SMIMSG& message, DKX_Reply kind, uint32_t sequence) {
  if (kind == reply_failed) message.initFailure(session_service_id, sequence);
  else message.initReply(session_service_id, sequence);
  write_body_header(message, kind);
}

// Checks the name of the service. The version is checked only in requests, by whoever reads them.
DKX_BodyHeader dkx_read_body_header(SMIMSG_READER& reader) {
  const uint16_t length = reader.readUShort();
  if (!reader.failed() && length != header_length) reader.fail(bad_length);
  const std::span<const uint8_t> name = reader.take(service_name.size());
  if (!reader.failed() && !std::equal(name.begin(), name.end(), service_name.begin())) reader.fail(bad_name);
  DKX_BodyHeader header;
  header.version = reader.readByte();
  header.kind = reader.readByte();
  if (reader.failed()) return {};
  return header;
}

// ---- Requests

void dkx_write_create_session(ObThis* s, SMIMSG& message, std::u16string_view user, std::u16string_view password,
                              std::u16string_view connect_string, uint32_t connection) {
  begin_request(s, message, create_session);
  message.secret = true;  // no trace may show the password
  message.writeString(computer_name());
  message.writeString(user_name());
  message.writeString(user);
  message.writeString(password);
  message.writeString(connect_string);
  message.writeULong(connection);
}

void dkx_write_disconnect(ObThis* s, SMIMSG& message) { begin_request(s, message, disconnect_session); }

void dkx_write_create_instance(ObThis* s, SMIMSG& message, std::u16string_view class_name) {
  begin_request(s, message, create_instance);
  message.writeString(class_name);
}

void write_release_of_instance(ObThis* s, SMIMSG& message, uint32_t instance) {
  begin_request(s, message, release_instance);
  message.writeULong(instance);
}

void dkx_write_get_connection_info(SMIMSG& message) {
  dkx_write_request_header(message, get_connection_info);
  message.writeBoolean(true);  // all clients, if the server tells them to this one
}

void dkx_write_stop_connect(ObThis* s, SMIMSG& message, std::u16string_view client) {
  begin_request(s, message, stop_connect);
  message.writeString(client);
  message.writeBoolean(false);  // part of the message, though our servers don't read it
}

void dkx_write_stop_server(ObThis* s, SMIMSG& message) {
  begin_request(s, message, stop_server);
  message.writeBoolean(false);  // part of the message, though our servers only trace it
}

// ---- Answers

namespace {

SmiError read_error(SMIMSG_READER& reader) {
  SmiError error{.code = smi_reported};
  error.text = reader.readText();
  error.number = uint16_t(reader.readShort());
  error.line = reader.readUShort();
  error.group = reader.readText();
  error.object = reader.readText();
  error.routine = reader.readText();
  return error;  // if the message ends early, the rest stays empty
}

}  // namespace

SmiError read_reply(const MessagePtr& message, SMIMSG_READER& reader, DKX_Reply expected) {
  SMIMSG::Header header;
  if (const uint32_t reason = message->readHeader(header)) return connection_error(smi_bad_header, reason);
  // A server that is busy, for example, answers without a body header.
  if (SmiError error = error_in_reply(*message); error.failed()) return error;
  const DKX_BodyHeader body = dkx_read_body_header(reader);
  if (reader.failed() || !header.reply) return connection_error(smi_internal);
  if (body.kind == reply_failed) return read_error(reader);
  if (body.kind != expected) return connection_error(smi_internal);
  return {};
}

SmiError dkx_read_session_reply(const MessagePtr& message, uint32_t& session, DKX_Privilege& privilege) {
  privilege = noconnectprivilege;
  SMIMSG_READER reader(message);
  if (SmiError error = read_reply(message, reader, reply_session); error.failed()) return error;
  session = reader.readULong();
  const uint8_t granted = reader.readByte();
  if (reader.failed()) return reading_error(reader.error());
  if (granted == connectwithadminprivilege) privilege = connectwithadminprivilege;
  else if (granted) privilege = connectprivilege;
  return {};
}

SmiError dkx_read_instance_reply(const MessagePtr& message, uint32_t& instance) {
  SMIMSG_READER reader(message);
  if (SmiError error = read_reply(message, reader, reply_instance); error.failed()) return error;
  instance = reader.readULong();
  if (reader.failed()) return reading_error(reader.error());
  return {};
}

SmiError dkx_read_ok_reply(const MessagePtr& message) {
  SMIMSG_READER reader(message);
  return read_reply(message, reader, reply_done);
}

SmiError dkx_read_connection_info_reply(const MessagePtr& message, std::vector<DKX_ConnectionInfo>& all) {
  SMIMSG_READER reader(message);
  if (SmiError error = read_reply(message, reader, reply_connections); error.failed()) return error;
  const uint8_t version = reader.readByte();
  if (version > newest_info_version) return connection_error(smi_bad_version, version);
  const uint32_t count = reader.readCount(smallest_info);
  for (uint32_t i = 0; i < count && !reader.failed(); ++i) {
    DKX_ConnectionInfo& info = all.emplace_back();
    info.client_id = reader.readText();
    info.location = reader.readText();
    info.user = reader.readText();
    info.busy = reader.readBoolean();
    info.calls = reader.readLong();
    info.connected = reader.readDateTime();
    info.last_call = reader.readDateTime();
    if (version < newest_info_version) continue;  // an old server doesn't tell the rest
    info.connect_user = reader.readText();
    info.connect_string = reader.readText();
  }
  if (reader.failed()) return reading_error(reader.error());
  return {};
}

void write_connection_info(SMIMSG& message, const std::vector<DKX_ConnectionInfo>& all) {
  message.writeByte(newest_info_version);
  message.writeULong(uint32_t(all.size()));
  for (const DKX_ConnectionInfo& info : all) {
    message.writeString(info.client_id);
    message.writeString(info.location);
    message.writeString(info.user);
    message.writeBoolean(info.busy);
    message.writeLong(info.calls);
    message.writeDateTime(info.connected);
    message.writeDateTime(info.last_call);
    message.writeString(info.connect_user);
    message.writeString(info.connect_string);
  }
}

}  // namespace kx
