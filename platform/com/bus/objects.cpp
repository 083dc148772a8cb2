// Objects across processes. If another process (the peer) uses an object of ours, the object is lent to it. The loan
// has a number, by which the peer names the object, and the peer has a proxy in place of the object. Only this one peer
// can use the loan. The loan ends with the request `Release`, or with the peer's connection. An object or factory can
// also be offered under its class; then every process can get it.
//
// The requests are `Obtain` (an object that is offered), `Find` (the id of a member by its name), `Invoke` (a call),
// `Ping` (is the object still there?) and `Release`. docs/automation.md has their values.
#include <map>
#include <ranges>

#include "platform/com/bus/exchange.h"
#include "platform/com/processes.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

constexpr IID IID_Proxy = KX_GUID(0x120);  // only a Proxy answers it, with itself

// An object of ours that other processes may use. Only its own thread may call or release it, so every use of it is
// posted to `home`, the Apartment of that thread.
struct Lent {
  IUnknown* object;
  std::shared_ptr<Apartment> home;
  std::string holder;  // of a loan: the peer; of an offer: the bus name
};
struct Tables {
  std::mutex mutex;                 // guards what follows
  std::map<uint32_t, Lent> loans;   // by number
  std::map<uint32_t, Lent> offers;  // by cookie
  uint32_t last = 0;                // the number of the newest loan
};
Tables& tables() {
  static Tables& one = *new Tables;  // never destroyed, since the bus's thread lasts as long as the process
  return one;
}
const std::string& own_name();  // of this process on the bus

// The name that a process takes on the bus when it offers an object of this class.
std::string bus_name(OfferKind kind, const CLSID& id) {
  std::string digits = to_utf8(to_lower(text_of(id)));
  std::erase_if(digits, [](char c) { return c == '{' || c == '}' || c == '-'; });
  const char* const prefix = kind == OfferKind::factory ? "kx.automation.class.x" : "kx.automation.running.x";
  return prefix + digits;
}

// The loan with that number, if it belongs to this peer. No process can use an object that was lent to another one.
std::optional<Lent> find_loan(int64_t number, const std::string& peer) {
  const std::lock_guard lock(tables().mutex);
  const auto found = tables().loans.find(uint32_t(number));
  if (found == tables().loans.end() || found->second.holder != peer) return {};
  return found->second;
}

// Ends a loan on the object's own thread, after all calls that came before.
void end_loan(uint32_t number, const std::string& peer) {
  const std::optional<Lent> loan = find_loan(number, peer);
  if (!loan) return;
  loan->home->post([number] {
    std::unique_lock lock(tables().mutex);
    const auto gone = tables().loans.extract(number);
    lock.unlock();
    if (!gone) return;
    --gone.mapped().home->held;  // each thread counts the objects that it has lent
    gone.mapped().object->Release();
  });
}

// Ends all loans to a peer. An empty name means that all peers have gone.
void peer_gone(const std::string& peer) {
  std::vector<std::pair<uint32_t, std::string>> ended;
  std::unique_lock lock(tables().mutex);
  for (const auto& [number, loan] : tables().loans) {
    if (peer.empty() || loan.holder == peer) ended.emplace_back(number, loan.holder);
  }
  lock.unlock();
  for (const auto& [number, holder] : ended) end_loan(number, holder);
}

// Ends all loans to a peer if the peer isn't there any more. It may have gone while we were answering its call. In this
// case peer_gone() was called before the new loan was made, and won't be called again.
void check_peer(const std::string& peer) {
  bus::post([peer](sd_bus* bus) {
    const auto answered = [](sd_bus_message* m, void* given, sd_bus_error*) {
      const std::unique_ptr<std::string> name(static_cast<std::string*>(given));
      if (sd_bus_message_is_method_error(m, nullptr)) peer_gone(*name);
      return 0;
    };
    auto name = std::make_unique<std::string>(peer);
    const int sent =
        sd_bus_call_method_async(bus, nullptr, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus",
                                 "GetNameOwner", answered, name.get(), "s", peer.c_str());
    if (sent >= 0) name.release();  // `answered` has it now
  });
}

Wire pack(const VARIANT&, const std::string& peer);                   // turns a value into what is sent
std::optional<Variant> unpack(const Wire&, const std::string& peer);  // the other way round

// ---- The caller's side

class Proxy final : public Object<UntypedDispatch> {
 public:
  Proxy(std::string peer, uint32_t number) : peer(std::move(peer)), number(number) {}
  ~Proxy() override { tell(peer, "Release", {wire_of(number)}); }

  // Other interfaces can't be used from another process, but asking for one tells whether the object is still there.
  HRESULT QueryInterface(const IID* id, void** out) override {
    if (id && out && *id == IID_Proxy) {
      AddRef();
      *out = this;
      return S_OK;
    }
    const HRESULT result = Object::QueryInterface(id, out);
    if (result != E_NOINTERFACE) return result;
    const bool is_there = SUCCEEDED(call("Ping", {}).result);
    return is_there ? E_NOINTERFACE : RPC_E_DISCONNECTED;
  }

  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const* names, uint32_t count, LCID locale, DISPID* ids) override {
    if (!count || !names || !names[0] || !ids) return E_INVALIDARG;
    if (count > 1) return DISP_E_UNKNOWNNAME;  // the further names are those of arguments, which aren't supported
    const Answer answer = call("Find", {wire_of(names[0]), wire_of(locale)});
    *ids = DISPID_UNKNOWN;
    if (!answer.values.empty()) *ids = DISPID(answer.values[0].whole);
    return answer.result;
  }

  // The answer's first value is the result. The further values are for the arguments that the object may have changed.
  HRESULT Invoke(DISPID id, const IID*, LCID locale, uint16_t flags, DISPPARAMS* given, VARIANT* result,
                 EXCEPINFO* exception, uint32_t*) override {
    if (!given || (given->cArgs && !given->rgvarg)) return E_INVALIDARG;
    // The last argument stands first in `rgvarg`, but the answer has the values in the order of the arguments.
    std::vector<VARIANT*> places;
    for (VARIANT& argument : std::views::reverse(std::span(given->rgvarg, given->cArgs))) {
      if (argument.vt & VT_BYREF) places.push_back(&argument);
    }
    const Answer answer = call("Invoke", {wire_of(id), wire_of(flags), wire_of(locale)}, {given->rgvarg, given->cArgs});
    if (FAILED(answer.result)) return tell_failure(answer, exception);
    if (answer.values.size() != places.size() + 1) return RPC_E_DISCONNECTED;
    std::optional<Variant> returned = unpack(answer.values[0], peer);
    bool fits = returned.has_value();
    if (returned && result) *result = returned->take();
    for (size_t i = 0; i < places.size(); ++i) {
      std::optional<Variant> value = unpack(answer.values[i + 1], peer);
      if (!value || FAILED(store_through(*places[i], std::move(*value)))) fits = false;
    }
    if (!fits) return RPC_E_CALL_CANCELED;  // the call has run, and mustn't be tried in another way
    return answer.result;
  }

  const std::string peer;
  const uint32_t number;

 private:
  // Sends the object's number, the values `first`, and then the arguments, of which the last one stands first in
  // `reversed`.
  Answer call(const char* method, const Wires& first, std::span<const VARIANT> reversed = {}) const {
    Answer answer = ask(peer, method, [&] {
      Wires values{wire_of(number)};
      values.insert(values.end(), first.begin(), first.end());
      for (auto argument = reversed.rbegin(); argument != reversed.rend(); ++argument) {
        Wire& sent = values.emplace_back(pack(*argument, peer));
        sent.type |= argument->vt & VT_BYREF;
      }
      return values;
    });
    // Without a sender, this result means that nobody has the peer's name any more. With a sender, it is the object's
    // own result.
    const bool is_gone = answer.sender.empty() && answer.result == MK_E_UNAVAILABLE;
    if (is_gone) answer.result = RPC_E_DISCONNECTED;
    return answer;
  }

  // The answer has the values that `describe_failure` gave: six for an exception, two for the thread's last error.
  static HRESULT tell_failure(const Answer& answer, EXCEPINFO* exception) {
    const Wires& v = answer.values;
    const auto text = [&](size_t i) { return v[i].type == VT_BSTR ? new_text(to_utf16(v[i].text)) : nullptr; };
    if (v.size() == 2) set_error_texts({to_utf16(v[0].text), to_utf16(v[1].text)});
    const bool is_exception = answer.result == DISP_E_EXCEPTION && v.size() == 6;
    if (is_exception && exception)
      *exception = {uint16_t(v[3].whole), text(0), text(1), text(2), uint32_t(v[4].whole), HRESULT(v[5].whole)};
    return answer.result;
  }
};

// An object of ours is lent to the peer. A proxy for an object of the peer's is sent as that object's number, and
// becomes the object itself again there.
Wire pack(const VARIANT& value, const std::string& peer) {
  return to_wire(value, [&](IDispatch* object) {
    Ref<Proxy> proxy;
    const bool is_proxy = SUCCEEDED(object->QueryInterface(&IID_Proxy, proxy.out_any()));
    if (!is_proxy) proxy.take();
    // If the peer is another thread of this process, a number alone wouldn't tell whose object it is.
    const bool is_theirs = proxy && proxy->peer == peer && peer != own_name();
    if (is_theirs) return Wire{.type = VT_DISPATCH, .whole = proxy->number, .text = peer};
    object->AddRef();
    ++Apartment::of_thread()->held;
    const std::lock_guard lock(tables().mutex);
    // The next free number; 0 would mean no object.
    uint32_t& number = tables().last;
    do ++number;
    while (!number || tables().loans.contains(number));
    tables().loans[number] = {object, Apartment::of_thread(), peer};
    check_peer(peer);
    return Wire{.type = VT_DISPATCH, .whole = number, .text = own_name()};
  });
}

// Nothing when the value makes no sense. For an object of the peer's, this makes a proxy. An object that we have lent
// to the peer becomes itself again, but only on its own thread.
std::optional<Variant> unpack(const Wire& wire, const std::string& peer) {
  return from_wire(wire, [&](const Wire& object) -> Ref<IDispatch> {
    if (object.text == peer) return new Proxy(peer, uint32_t(object.whole));
    if (object.text != own_name()) return {};
    const std::optional<Lent> loan = find_loan(object.whole, peer);
    if (!loan || loan->home != Apartment::of_thread()) return {};
    return static_cast<IDispatch*>(loan->object);
  });
}

// ---- The object's side

// The values that tell of a failure: the fields of the exception or, without an exception, the texts of the thread's
// last error.
Wires describe_failure(HRESULT result, const EXCEPINFO& e) {
  const auto text = [](BSTR given) { return given ? wire_of(text_of(given)) : Wire(); };
  if (result == DISP_E_EXCEPTION)
    return {text(e.bstrSource), text(e.bstrDescription),  text(e.bstrHelpFile),
            wire_of(e.wCode),   wire_of(e.dwHelpContext), wire_of(e.scode)};
  const std::optional<ErrorTexts> error = take_error_texts();
  if (!error) return {};
  return {wire_of(error->source), wire_of(error->description)};
}

// A request has object, member, flags, locale, and then the arguments.
Answer invoke_for(const Request& r, IDispatch* object) {
  const std::span<const Wire> arguments = std::span(r.values).subspan(4);
  const size_t count = arguments.size();
  std::vector<Variant> values(count);  // in the order of the arguments
  std::vector<VARIANT> passed(count);  // for the object, which gets them in reverse order
  for (size_t i = 0; i < count; ++i) {
    std::optional<Variant> value = unpack(arguments[i], r.sender);
    if (!value) return {DISP_E_BADVARTYPE};
    values[i] = std::move(*value);
    VARIANT& place = passed[count - 1 - i];
    if (arguments[i].type & VT_BYREF) place = reference_to(values[i]);
    else place = values[i];
  }
  const auto member = DISPID(r.values[1].whole);
  const auto flags = uint16_t(r.values[2].whole);
  const auto locale = LCID(r.values[3].whole);
  // When a property is set, its new value, the last argument, has this id as its name.
  DISPID put = DISPID_PROPERTYPUT;
  const bool sets_property = count && flags >= DISPATCH_PROPERTYPUT;  // or DISPATCH_PROPERTYPUTREF, which is larger
  DISPPARAMS given{passed.data(), &put, uint32_t(count), /*cNamedArgs=*/sets_property};
  Variant result;
  Exception exception;
  uint32_t wrong;
  SetErrorInfo(nullptr);  // so that an older error isn't told for this call
  Answer answer{object->Invoke(member, &IID_NULL, locale, flags, &given, &result, &exception, &wrong)};
  if (FAILED(answer.result)) return {answer.result, describe_failure(answer.result, exception)};
  answer.values.push_back(pack(result, r.sender));
  for (size_t i = 0; i < count; ++i) {
    if (arguments[i].type & VT_BYREF) answer.values.push_back(pack(values[i], r.sender));
  }
  return answer;
}

// An empty answer tells the peer that the object has gone.
Answer answer_for_object(const Request& r) {
  const std::optional<Lent> loan = find_loan(r.values[0].whole, r.sender);
  if (!loan) return {};
  const Ref object(static_cast<IDispatch*>(loan->object));
  if (r.method == "Ping") return {S_OK};
  if (r.method == "Invoke" && r.values.size() >= 4) return invoke_for(r, object.get());
  if (r.method != "Find" || r.values.size() != 3) return {E_INVALIDARG};
  const std::u16string name = to_utf16(r.values[1].text);
  const OLECHAR* const names[] = {name.c_str()};
  DISPID id = DISPID_UNKNOWN;
  const HRESULT result = object->GetIDsOfNames(&IID_NULL, names, 1, LCID(r.values[2].whole), &id);
  return {result, {wire_of(id)}};
}

// Finds what is offered under this name, by any thread or only by the thread of `apartment`.
std::optional<Lent> find_offer(const std::string& name, const Apartment* apartment = nullptr) {
  const std::lock_guard lock(tables().mutex);
  for (const auto& [cookie, offer] : tables().offers) {
    const bool is_wanted = !apartment || offer.home.get() == apartment;
    if (is_wanted && offer.holder == name) return offer;
  }
  return {};
}

// A factory makes a new object for each request. A running object is shared.
Answer answer_for_offer(const Request& r) {
  const std::optional<Lent> offer = find_offer(r.values[0].text, Apartment::of_thread().get());
  if (!offer) return {MK_E_UNAVAILABLE};
  Ref<IDispatch> object;
  HRESULT result;
  if (offer->holder.starts_with("kx.automation.class.")) {
    auto* const factory = static_cast<IClassFactory*>(offer->object);
    result = factory->CreateInstance(nullptr, &IID_IDispatch, object.out_any());
  } else {
    result = offer->object->QueryInterface(&IID_IDispatch, object.out_any());
  }
  if (FAILED(result)) return {result};
  return {S_OK, {pack(Variant(object), r.sender)}};
}

// Hands a request to the thread of the object that it is for.
void route(std::shared_ptr<Request> r) {
  if (r->values.empty()) {
    r->answer.result = E_INVALIDARG;
    return;
  }
  if (r->method == "Release") {
    r->answer.result = S_OK;
    end_loan(uint32_t(r->values[0].whole), r->sender);
    return;
  }
  if (r->method == "Obtain") {
    r->answer.result = MK_E_UNAVAILABLE;
    const std::optional<Lent> offer = find_offer(r->values[0].text);
    if (offer) offer->home->post([r] { r->answer = answer_for_offer(*r); });
    return;
  }
  // Without a loan of that number the request is dropped, which tells the peer that the object has gone.
  const std::optional<Lent> loan = find_loan(r->values[0].whole, r->sender);
  if (loan) loan->home->post([r] { r->answer = answer_for_object(*r); });
}

// From the first call on, this process takes requests.
const std::string& own_name() {
  static const std::string& name = []() -> const std::string& {
    bus::watch_peers(peer_gone);
    return *new std::string(listen(route));
  }();
  return name;
}

class OnBus final : public Processes {
  bool available() override { return bus::available() && !own_name().empty(); }

  HRESULT obtain(OfferKind kind, const CLSID& id, Ref<IDispatch>& object) override {
    const std::string name = bus_name(kind, id);
    const Answer answer = ask(name, "Obtain", [&] { return Wires{{.type = VT_BSTR, .text = name}}; });
    if (FAILED(answer.result)) return answer.result;
    if (answer.values.empty()) return E_NOINTERFACE;
    const std::optional<Variant> value = unpack(answer.values[0], answer.sender);
    if (!value || value->vt != VT_DISPATCH) return E_NOINTERFACE;
    object = value->pdispVal;
    return object ? S_OK : E_NOINTERFACE;
  }

  // If several processes offer the same class, the next one gets the bus name when the first one has gone.
  void offer(OfferKind kind, const CLSID& id, uint32_t cookie, IUnknown* object) override {
    const std::string name = bus_name(kind, id);
    std::unique_lock lock(tables().mutex);
    tables().offers[cookie] = {object, Apartment::of_thread(), name};
    lock.unlock();
    bus::run([&](sd_bus* bus) { sd_bus_request_name(bus, name.c_str(), SD_BUS_NAME_QUEUE); });
  }

  // The name is given back when no thread of this process offers the class any more.
  void withdraw(uint32_t cookie) override {
    std::unique_lock lock(tables().mutex);
    const auto gone = tables().offers.extract(cookie);
    lock.unlock();
    if (gone && !find_offer(gone.mapped().holder))
      bus::run([&](sd_bus* bus) { sd_bus_release_name(bus, gone.mapped().holder.c_str()); });
  }

  uint32_t serve(uint32_t milliseconds) override {
    Apartment& own = *Apartment::of_thread();
    if (!own.run_waiting()) {
      own.arrived.wait(std::chrono::milliseconds(milliseconds));
      own.run_waiting();
    }
    return own.held;
  }

  // Each object ends without the lock, since its scripts may call others.
  void take_back() override {
    const std::shared_ptr<Apartment>& own = Apartment::of_thread();
    for (;;) {
      std::unique_lock lock(tables().mutex);
      const auto found = std::ranges::find(tables().loans, own, [](const auto& loan) { return loan.second.home; });
      if (found == tables().loans.end()) return;
      const Lent loan = found->second;
      tables().loans.erase(found);
      lock.unlock();
      --own->held;
      loan.object->Release();
    }
  }
};

}  // namespace

Processes* kx_com_processes() {
  static OnBus one;
  return &one;
}

}  // namespace kx::com
