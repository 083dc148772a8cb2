// The messages of the session service: a client asks for a session, its objects and their calls; a server answers, and
// may call the client's objects in turn.
//
// After the transport's header each message has a body header of 12 bytes: its length (u16), "SESNSRVC", the version
// 0, and the kind of the request or reply. Calls and their answers are in features/network/marshal.
#pragma once
#include <memory>
#include <vector>

#include "features/network/transport/connection.h"
#include "runtime/distrib/distrib.h"

namespace kx {

class DKX_RemoteSession;    // features/network/connection
class DKX_SESSION_SERVICE;  // service.h

// The kinds of requests. `invoke_async` is a posted call, which nobody answers; `exec_web_kx` comes from a web server.
// clang-format off
enum DKX_Request : uint8_t {
  connect_session = 0, create_session = 1, disconnect_session = 2, create_instance = 3, delete_instance = 4,
  release_instance = 5, invoke = 6, invoke_async = 7, get_property = 8, set_property = 9, lookup_function = 10,
  check_downcast = 11, get_connection_info = 12, get_session_info = 13, stop_connect = 14, stop_server = 15,
  was_forced_disconnect = 16, exec_web_kx = 127
};
enum DKX_Reply : uint8_t {
  reply_done = 0x80, reply_failed = 0x81, reply_session = 0x82, reply_instance = 0x83, reply_result = 0x84,
  reply_connections = 0x85
};
// clang-format on

// What an application's event `connectionbegin` answers; the values of the enumeration `connectprivilege`.
enum DKX_Privilege : uint8_t { noconnectprivilege, connectprivilege, connectwithadminprivilege };

// The code of a failure that the other side reports: its number and text are those of a script's error there.
constexpr uint32_t smi_reported = 0x80042135;

// One client of a server, as `getserverinfo` tells.
struct DKX_ConnectionInfo {
  bool busy = false;
  std::u16string client_id;
  std::u16string location;
  std::u16string user;
  std::u16string connect_user;
  std::u16string connect_string;
  int32_t calls = 0;
  DateTime connected;
  DateTime last_call;
};

// ---- Headers

void dkx_write_request_header(SMIMSG&, DKX_Request, uint32_t sequence = 0);  // 0: a new number
void dkx_write_reply_header(SMIMSG&, DKX_Reply, uint32_t sequence);
struct DKX_BodyHeader {
  uint8_t kind = 0xFF;
  uint8_t version = 0xFF;
};
DKX_BodyHeader dkx_read_body_header(SMIMSG_READER&);

// ---- Requests of a client. These functions write the whole message.

// `connection` is the client's number for its connection. The server sends this number with each object that goes back
// to the client.
void dkx_write_create_session(ObThis*, SMIMSG&, std::u16string_view user, std::u16string_view password,
                              std::u16string_view connect_string, uint32_t connection);
void dkx_write_disconnect(ObThis*, SMIMSG&);
void dkx_write_create_instance(ObThis*, SMIMSG&, std::u16string_view class_name);
void write_release_of_instance(ObThis*, SMIMSG&, uint32_t instance);  // no answer
void dkx_write_get_connection_info(SMIMSG&);
void dkx_write_stop_connect(ObThis*, SMIMSG&, std::u16string_view client);  // the `client_id` of a DKX_ConnectionInfo
void dkx_write_stop_server(ObThis*, SMIMSG&);

// ---- The server's answers. An error is either one that the server reports, or says what is wrong with the message.

// Reads what all answers begin with. Without an error, the reader then stands after both headers, and the reply is of
// the expected kind.
SmiError read_reply(const MessagePtr&, SMIMSG_READER&, DKX_Reply expected);
SmiError dkx_read_session_reply(const MessagePtr&, uint32_t& session, DKX_Privilege&);
SmiError dkx_read_instance_reply(const MessagePtr&, uint32_t& instance);
SmiError dkx_read_ok_reply(const MessagePtr&);
SmiError dkx_read_connection_info_reply(const MessagePtr&, std::vector<DKX_ConnectionInfo>&);
void write_connection_info(SMIMSG&, const std::vector<DKX_ConnectionInfo>&);

// ---- Calls of objects at the other end

// A channel carries one call and its answer.
std::shared_ptr<OB_MARSHALING> create_channel(ObThis*, RemoteCall, std::shared_ptr<DKX_RemoteSession>);
// Sends the request of such a channel. If sending fails, a posted call becomes a runtime error at once. Any other call
// gets the error when it waits for its answer.
int32_t send_call(OB_MARSHALING&);
// Makes the failure a runtime error of the session's script.
void raise_connection_error(ObThis*, const SmiError&);

// ---- The service

// From now on each new connection gets a DKX_SESSION_SERVICE. So this must be called before a client connects or a
// server listens.
void dkx_register_session_service();
DKX_SESSION_SERVICE& session_service(SMI_CONNECTION&);

}  // namespace kx
