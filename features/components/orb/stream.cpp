// Typed items as the ORB sends and receives them, and calls made of them.
#include "features/components/orb/internal.h"

#include <omniORB4/callDescriptor.h>
#include <omniORB4/IOP_C.h>

namespace kx::orb {

// Each status with the ORB's class for that exception.
// clang-format off
#define SYSTEM_EXCEPTIONS(X) \
  X(bad_context, BAD_CONTEXT) X(bad_inv_order, BAD_INV_ORDER) X(bad_param, BAD_PARAM) X(bad_operation, BAD_OPERATION) \
  X(bad_typecode, BAD_TYPECODE) X(comm_failure, COMM_FAILURE) X(data_conversion, DATA_CONVERSION) \
  X(free_mem, FREE_MEM) X(imp_limit, IMP_LIMIT) X(internal, INTERNAL) X(intf_repos, INTF_REPOS) X(inv_flag, INV_FLAG) \
  X(inv_ident, INV_IDENT) X(inv_objref, INV_OBJREF) X(invalid_transaction, INVALID_TRANSACTION) \
  X(initialize, INITIALIZE) X(marshal, MARSHAL) X(no_implement, NO_IMPLEMENT) X(no_memory, NO_MEMORY) \
  X(no_resources, NO_RESOURCES) X(no_response, NO_RESPONSE) X(no_permission, NO_PERMISSION) \
  X(obj_adapter, OBJ_ADAPTER) X(object_not_exist, OBJECT_NOT_EXIST) X(persist_store, PERSIST_STORE) \
  X(transaction_required, TRANSACTION_REQUIRED) X(transaction_rolledback, TRANSACTION_ROLLEDBACK) X(transient, TRANSIENT)
// clang-format on

// The ORB has an exception of its own for calls that took too long.
uint32_t status_of(const CORBA::SystemException& e) {
#define X(status, name) \
  if (CORBA::name::_downcast(&e)) return status;
  SYSTEM_EXCEPTIONS(X)
  X(no_response, TIMEOUT)
#undef X
  return unknown;
}

// COMPLETED_MAYBE: whether the call has been carried out isn't known here.
void throw_system(uint32_t status) {
  if (status == too_long) throw CORBA::IMP_LIMIT(0, CORBA::COMPLETED_NO);
#define X(code, name) \
  if (status == code) throw CORBA::name(0, CORBA::COMPLETED_MAYBE);
  SYSTEM_EXCEPTIONS(X)
#undef X
  throw CORBA::UNKNOWN(0, CORBA::COMPLETED_MAYBE);
}

namespace {

// The ORB writes numbers to a stream with `>>=`, and reads them with `<<=`.
template <class T>
void encode(cdrStream& to, T number) {
  number >>= to;
}
void encode(cdrStream& to, int64_t number) { CORBA::LongLong(number) >>= to; }
void encode(cdrStream& to, bool value) { to.marshalBoolean(value); }
void encode(cdrStream& to, char value) { to.marshalOctet(CORBA::Octet(value)); }
void encode(cdrStream& to, const std::string& text) { to.marshalString(text.c_str()); }
void encode(cdrStream& to, const Ref& object) { CORBA::Object::_marshalObjRef(address_of(object), to); }
void encode(cdrStream& to, const Octets& bytes) {
  CORBA::ULong(bytes.size()) >>= to;
  to.put_octet_array(bytes.data(), int(bytes.size()));
}

template <class T>
void decode(cdrStream& from, T& number) {
  number <<= from;
}
void decode(cdrStream& from, int64_t& number) {
  CORBA::LongLong given;
  given <<= from;
  number = given;
}
void decode(cdrStream& from, bool& value) { value = from.unmarshalOctet() != 0; }
void decode(cdrStream& from, char& value) { value = char(from.unmarshalOctet()); }
void decode(cdrStream& from, std::string& text) { text = CORBA::String_var(from.unmarshalString()).in(); }
void decode(cdrStream& from, Ref& object) { object = own(CORBA::Object::_unmarshalObjRef(from)); }
void decode(cdrStream& from, Octets& bytes) {
  CORBA::ULong size;
  size <<= from;
  const bool is_all_there = from.checkInputOverrun(1, size);  // before room is made for what a peer has only claimed
  if (!is_all_there) throw CORBA::MARSHAL();
  bytes.resize(size);
  from.get_octet_array(bytes.data(), int(size));
}

// How many bytes the ORB has received that nobody has read. Only classes that derive from the ORB's stream learn where
// its buffer ends.
struct Buffered : cdrStream {
  static size_t in(cdrStream& s) { return size_t((char*)(s.*&Buffered::pd_inb_end) - (char*)s.inPtr()); }
};

// A call as the ORB wants it: the ORB asks the call for the arguments, and gives it the results or an exception. There
// is no local function, so the ORB encodes a call within the process like any other.
struct Call : omniCallDescriptor {
  Call(const std::string& operation, Stream& s, bool one_way)
      : omniCallDescriptor(/*local_function=*/nullptr, operation.c_str(), operation.size() + 1, one_way,
                           /*user_exceptions=*/nullptr, /*exception_count=*/0, /*is_upcall=*/false),
        stream(s) {}
  void marshalArguments(cdrStream& to) override { StreamAccess::send(stream, to); }
  void unmarshalReturnedValues(cdrStream& from) override { StreamAccess::take(stream, from); }
  void userException(cdrStream& from, omni::IOP_C* client, const char* id) override {
    stream.exception_id = id;
    StreamAccess::take(stream, from);
    if (stream.status != too_long) stream.status = user_exception;
    if (client) client->RequestCompleted();
  }
  Stream& stream;
};

}  // namespace

void StreamAccess::send(const Stream& stream, cdrStream& to) {
  for (const Item& item : stream.out) std::visit([&](const auto& value) { encode(to, value); }, item);
}

// Copies what is left of a message, fragment by fragment. Numbers are padded to multiples of their size, counted from
// the beginning of the message. So the copy must begin as far after a multiple of eight as the original does, which
// depends on the version of the protocol. A message that is too long is read to its end, since the connection goes on.
void StreamAccess::take(Stream& stream, cdrStream& from) {
  if (!stream.in_) stream.in_ = std::make_shared<cdrMemoryStream>();
  cdrMemoryStream& in = *stream.in_;
  const auto phase = [&] { return uintptr_t(from.inPtr()) % 8; };  // how far after a multiple of 8 the next byte lies
  in.rewindPtrs();
  in.setByteSwapFlag(from.unmarshal_byte_swap() != omni::myByteOrder);
  in.TCS_C(from.TCS_C());  // the character set of its texts
  size_t lead = 0;         // bytes in front of the copy, for its distance from a multiple of 8
  bool fits = true;
  for (bool first = true; from.checkInputOverrun(1, 1); first = false) {
    CORBA::Octet octet;
    try {
      octet = from.unmarshalOctet();  // fetches the next piece
    } catch (const CORBA::MARSHAL& e) {
      if (e.minor() != omni::MARSHAL_PassEndOfMessage) throw;
      break;  // the last fragment was empty
    }
    if (first) {
      lead = (phase() + 7) % 8;  // where this octet lay: one byte before the next one
      while (in.bufSize() < lead) in.marshalOctet(0);
    }
    // The rest of the piece is copied at once.
    const size_t size = Buffered::in(from);
    fits = fits && in.bufSize() + size < longest_message();
    if (fits) {
      in.marshalOctet(octet);
      if (in.bufSize() % 8 != phase()) throw CORBA::IMP_LIMIT();  // GIOP 1.1 pads each fragment by itself
      in.put_octet_array(static_cast<CORBA::Octet*>(from.inPtr()), int(size));
    }
    from.skipInput(CORBA::ULong(size));
  }
  if (!fits) {
    stream.in_.reset();
    stream.status = too_long;
    return;
  }
  in.rewindInputPtr();
  in.skipInput(CORBA::ULong(lead));
}

template <class T>
T Stream::get() {
  T value{};
  if (has_failed()) return value;
  try {
    if (!in_) throw CORBA::MARSHAL();
    decode(*in_, value);
  } catch (const CORBA::SystemException& e) {
    status = status_of(e);
  } catch (const std::bad_alloc&) {
    status = no_memory;
  }
  return value;
}
template int16_t Stream::get();
template uint16_t Stream::get();
template int32_t Stream::get();
template uint32_t Stream::get();
template int64_t Stream::get();
template float Stream::get();
template double Stream::get();
template bool Stream::get();
template char Stream::get();
template std::string Stream::get();
template Octets Stream::get();
template Ref Stream::get();

uint32_t Stream::left() const { return in_ ? in_->bufSize() - in_->currentInputPtr() : 0; }

void Stream::begin_user_exception(std::string id) {
  out.clear();
  exception_id = std::move(id);
  status = user_exception;
}

uint32_t invoke(const Ref& target, const std::string& operation, Stream& stream, bool one_way, uint32_t transaction) {
  stream.status = fine;
  const CarriedNumber carried(transaction);
  try {
    if (!target || !target->_PR_getobj()) throw CORBA::INV_OBJREF();
    Call call(operation, stream, one_way);
    target->_PR_getobj()->_invoke(call);
  } catch (const CORBA::SystemException& e) {
    stream.status = status_of(e);
  } catch (const std::bad_alloc&) {
    stream.status = no_memory;
  }
  return stream.status;
}

void limit_calls(const Ref& target, std::chrono::milliseconds time) {
  omniORB::setClientCallTimeout(target.get(), CORBA::ULong(time.count()));
}

}  // namespace kx::orb
