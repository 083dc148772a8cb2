// A control: a bar that shows a value and can be set with mouse and keys. Its script is asked first, and can refuse.
//
//   c++ -std=c++20 -shared -fPIC -o libgauge.so gauge.cpp $(pkg-config --cflags --libs kx) -lkxcom
//   kx register ./libgauge.so
//
// Then an olecustomcontrol whose `binarykey` is "Sample.Gauge" shows one. In scripts `ole_1.object.value` is its value.
// The events `changing(long value, ref boolean refuse)`, `click(long value)` and `context(long xpos, long ypos)` are
// the control's; the last one says where a menu should open. Scrolling messages that it is sent change the value.
#include <algorithm>

#include "visible.h"

namespace {

// Containers and the registry know the control by this id. The next one names its event interface,
// and FindConnectionPoint compares against it, so both must stay as they are once something has
// stored them.
constexpr CLSID gauge_id = {0x7C1E4A10, 0x22B3, 0x4D5E, {0x91, 1, 2, 3, 4, 5, 6, 7}};
constexpr IID events_id = {0x7C1E4A11, 0x22B3, 0x4D5E, {0x91, 1, 2, 3, 4, 5, 6, 7}};

// ---- What others can find out about it

// clang-format off
enum Member : DISPID { value_member, maximum_member, half_member, fail_member };
enum Event : DISPID { changing_event = 1, click_event, context_event };
// A name's position here is its DISPID, so this must keep the order of Member: `maximum` stands at
// 1 and maximum_member is 1.
constexpr std::u16string_view names[] = {u"value", u"maximum", u"half", u"fail"};

// The 3 is an index into `types` below, where Refusal stands as another name for VT_BOOL. Moving
// the entries there would make `refuse` mean something else.
constexpr ELEMDESC changing_parameters[] = {{u"value", {VT_I4}, PARAMFLAG_FIN}, {u"refuse", {VT_PTR, VT_USERDEFINED, 3}, PARAMFLAG_FOUT}};
constexpr ELEMDESC click_parameters[] = {{u"value", {VT_I4}, PARAMFLAG_FIN}};
constexpr ELEMDESC context_parameters[] = {{u"xpos", {VT_I4}, PARAMFLAG_FIN}, {u"ypos", {VT_I4}, PARAMFLAG_FIN}};
constexpr ELEMDESC half_parameters[] = {{u"half", {VT_PTR, VT_I4}, PARAMFLAG_FOUT}};
constexpr ELEMDESC fail_parameters[] = {{u"reason", {VT_BSTR}, PARAMFLAG_FIN}};
constexpr FUNCDESC functions[] = {
    {u"half", half_member, INVOKE_FUNC, 1, half_parameters, {u"", {VT_VOID}}, 0},
    {u"fail", fail_member, INVOKE_FUNC, 1, fail_parameters, {u"", {VT_BOOL}}, 0}};
constexpr VARDESC properties[] = {{u"value", value_member, {VT_I4}, 0, 0}, {u"maximum", maximum_member, {VT_I4}, 0, 0}};
constexpr FUNCDESC events[] = {
    {u"Changing", changing_event, INVOKE_FUNC, 2, changing_parameters, {u"", {VT_VOID}}, 0},
    {u"Click", click_event, INVOKE_FUNC, 1, click_parameters, {u"", {VT_VOID}}, 0},
    {u"Context", context_event, INVOKE_FUNC, 2, context_parameters, {u"", {VT_VOID}}, 0}};
// The first number in each is again an index into `types`: 0 is IGauge, which the control
// implements, and 1 is GaugeEvents, which it calls, hence the source flag.
constexpr IMPLDESC parts[] = {{0, IMPLTYPEFLAG_FDEFAULT}, {1, IMPLTYPEFLAG_FDEFAULT | IMPLTYPEFLAG_FSOURCE}};
// The counts before each table are written by hand and must follow it: IGauge has 2 functions and
// 2 properties, GaugeEvents 3 functions. GetTypeInfo and GetClassInfo rely on the positions 0 and
// 2.
constexpr TYPEATTR types[] = {
    {u"IGauge", u"", {}, TKIND_DISPATCH, 0, 2, functions, 2, properties, 0, nullptr, {}},
    {u"GaugeEvents", u"", events_id, TKIND_DISPATCH, 0, 3, events, 0, nullptr, 0, nullptr, {}},
    {u"Gauge", u"A bar that shows a value", gauge_id, TKIND_COCLASS, 0, 0, nullptr, 0, nullptr, 2, parts, {}},
    {u"Refusal", u"Whether a change is refused", {}, TKIND_ALIAS, 0, 0, nullptr, 0, nullptr, 0, nullptr, {VT_BOOL}}};
constexpr TLIBATTR tables{u"Gauges", u"", {}, 1, 0, 0, 4, types, nullptr, 0};
// clang-format on

// The description of one of the types above.
HRESULT type_information(uint32_t index, ITypeInfo** out) {
  // The library is built from the tables anew for each call and released on return. The caller
  // owns the reference that it gets in `out`.
  Held<ITypeLib> library;
  const HRESULT made = CreateTypeLib(&tables, library.out());
  if (FAILED(made)) return made;
  return library->GetTypeInfo(index, out);
}

// ---- The control

// Those who want to know of events, or of changed properties.
template <class Sink>
class ConnectionPoint final : public Component<IConnectionPoint> {
 public:
  HRESULT Advise(IUnknown* sink, uint32_t* cookie) override {
    // The sink has to offer the very interface that this point calls. One that doesn't is turned
    // away here instead of failing at the first event.
    const auto found = Held<Sink>::asked_of(sink);
    if (!found) return E_NOINTERFACE;
    // Counting before use makes 1 the first cookie, so that 0 can mean no connection. A number
    // isn't given again after Unadvise, because last_ only grows.
    ++last_;
    sinks.emplace(last_, found);
    *cookie = last_;
    return S_OK;
  }
  HRESULT Unadvise(uint32_t cookie) override { return sinks.erase(cookie) ? S_OK : CONNECT_E_NOCONNECTION; }
  // Open to Gauge, which goes through it to call the sinks. It is sorted by cookie, so they are
  // called in the order in which they came.
  std::map<uint32_t, Held<Sink>> sinks;

 private:
  uint32_t last_ = 0;
};

// Messages
constexpr uint32_t focus_gained = 7;
constexpr uint32_t focus_lost = 8;
constexpr uint32_t key_down = 0x100;
constexpr uint32_t left_down = 0x201;
constexpr uint32_t right_up = 0x205;

// Mouse, keys, scrolling messages and scripts all change the value through set_value, which limits
// it, asks the listeners and then tells the watchers. Only Load sets it directly, and so raises no
// event. The container's ambient properties give the colours, the font size and the name for Draw.
class Gauge final
    : public Visible<IPersistStreamInit, IOleControl, IDispatch, IProvideClassInfo, IConnectionPointContainer> {
 public:
  // ---- What the container does with it

  HRESULT GetUserClassID(CLSID* out) override {
    *out = gauge_id;
    return S_OK;
  }
  HRESULT GetUserType(uint32_t form, BSTR* out) override {
    return give_text(form == USERCLASSTYPE_SHORT ? u"Gauge" : u"Sample Gauge", out);
  }
  HRESULT GetMiscStatus(uint32_t* out) override {
    *out = OLEMISC_ACTIVATEWHENVISIBLE | OLEMISC_SETCLIENTSITEFIRST;
    return S_OK;
  }
  HRESULT GetVerb(uint32_t, OLEVERB*) override { return S_FALSE; }
  HRESULT DoVerb(int32_t verb, const RECT*) override {
    const bool known = verb == OLEIVERB_INPLACEACTIVATE || verb == OLEIVERB_UIACTIVATE || verb == OLEIVERB_SHOW;
    if (!known) return E_NOTIMPL;
    return activate_in_place() ? S_OK : E_FAIL;
  }

  HRESULT Draw(IKX_Canvas* canvas, SIZE size) override {
    constexpr int32_t border = 2;
    constexpr uint32_t strong_blue = 0xC08040;
    constexpr uint32_t pale_blue = 0xD8B090;
    int32_t filled = 0;
    // A maximum of 0 leaves the bar empty and avoids a division by zero. The product is made in 64
    // bits, since a width times a large value can exceed 32. With a width of 204, a value of 25
    // and a maximum of 100, this fills 200 * 25 / 100 = 50 pixels.
    if (maximum_) filled = int32_t(int64_t(size.width - 2 * border) * value_ / maximum_);
    canvas->FillRectangle(0, 0, size.width, size.height, back_);
    canvas->FillRectangle(border, border, filled, size.height - 2 * border, focused_ ? strong_blue : pale_blue);
    draw_outline(*canvas, 0, 0, size.width, size.height, text_);

    const std::string number = std::to_string(value_) + " of " + std::to_string(maximum_);
    // Widening each char to a char16_t is enough here, since the digits and " of " are plain
    // ASCII.
    std::u16string label(number.begin(), number.end());
    if (!name_.empty()) label = name_ + u": " + label;
    canvas->DrawText(font_size_ / 2, 0, size.width - font_size_, size.height, label.c_str(), text_);
    return S_OK;
  }

  HRESULT OnMessage(uint32_t message, uint32_t wparam, int32_t lparam) override {
    // Both coordinates are signed halves of lparam, so the mouse can be left of or above the
    // control: 0x0014FFFB is x = -5 and y = 20. Without the cast, x would come out as a large
    // number.
    const int32_t x = int16_t(lparam);  // of the mouse
    const int32_t y = lparam >> 16;
    switch (message) {
      case focus_gained:
      case focus_lost:
        focused_ = message == focus_gained;
        repaint();
        return S_OK;
      case left_down: click(x); return S_OK;
      case right_up: ask_for_menu({x, y}); return S_OK;
      case OCM_HSCROLL: scroll(wparam & 0xFFFF); return S_OK;
      case key_down: return press(wparam);
      // S_FALSE says that the message wasn't used here; press answers the same for keys it doesn't
      // know.
      default: return S_FALSE;
    }
  }

  // ---- Its surroundings

  HRESULT SetClientSite(IOleClientSite* site) override {
    // The base class takes the site first, because the ambient properties read next come from it.
    // Without a site there is nothing to read.
    Visible::SetClientSite(site);
    return site ? OnAmbientPropertyChange(DISPID_UNKNOWN) : S_OK;
  }
  HRESULT OnAmbientPropertyChange(DISPID) override {
    // Whichever property has changed, all are read again. One that the container doesn't give as a
    // VT_I4 leaves the field as it was, so the defaults below hold until then.
    const auto number = [&](DISPID id, auto& into) {
      const VARIANT value = ambient(id);
      if (value.vt == VT_I4) into = value.lVal;
    };
    number(DISPID_AMBIENT_BACKCOLOR, back_);
    number(DISPID_AMBIENT_FORECOLOR, text_);
    number(DISPID_AMBIENT_FONTSIZE, font_size_);
    VARIANT name = ambient(DISPID_AMBIENT_DISPLAYNAME);
    // A BSTR may be null, which stands for an empty text, and a u16string can't be made from a
    // null pointer.
    const bool has_name = name.vt == VT_BSTR && name.bstrVal;
    name_ = has_name ? name.bstrVal : u"";
    // Only after name_ has its own copy, since this frees the text.
    VariantClear(&name);
    repaint();
    return S_OK;
  }
  HRESULT GetControlInfo(CONTROLINFO* out) override {
    *out = {};
    return S_OK;
  }
  HRESULT OnMnemonic(OLECHAR) override { return E_NOTIMPL; }

  // ---- Saving

  HRESULT GetClassID(CLSID* out) override { return GetUserClassID(out); }
  HRESULT IsDirty() override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT InitNew() override { return S_OK; }
  HRESULT Load(IStream* from) override {
    int32_t numbers[2];
    uint32_t size = 0;
    // The stream holds what Save writes: the value, then the maximum, 8 bytes together. A read can
    // succeed with fewer bytes, so the size is checked too.
    if (FAILED(from->Read(numbers, sizeof numbers, &size)) || size != sizeof numbers) return E_FAIL;
    const auto [value, maximum] = numbers;
    // Together these also refuse a negative maximum, which std::clamp in set_value couldn't take.
    // 30 of 100 is accepted, 30 of 20 isn't. The fields are set only afterwards, so a failed Load
    // changes nothing.
    if (value < 0 || value > maximum) return E_FAIL;
    value_ = value;
    maximum_ = maximum;
    return S_OK;
  }
  HRESULT Save(IStream* to, int32_t clear_dirty) override {
    const int32_t numbers[] = {value_, maximum_};
    const HRESULT written = to->Write(numbers, sizeof numbers);
    // A container that writes a mere copy passes 0, and the control then still counts as changed.
    if (SUCCEEDED(written) && clear_dirty) dirty_ = false;
    return written;
  }

  // ---- Members by name

  HRESULT GetTypeInfoCount(uint32_t* count) override {
    *count = 1;
    return S_OK;
  }
  HRESULT GetTypeInfo(uint32_t, LCID, ITypeInfo** out) override { return type_information(0, out); }
  HRESULT GetClassInfo(ITypeInfo** out) override { return type_information(2, out); }
  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const* wanted, uint32_t, LCID, DISPID* id) override {
    // Only the first name is looked up; any names of arguments after it are ignored.
    const auto found = std::ranges::find(names, std::u16string_view(*wanted));
    if (found == std::end(names)) return DISP_E_UNKNOWNNAME;
    *id = DISPID(found - names);
    return S_OK;
  }
  HRESULT Invoke(DISPID id, const IID*, LCID, uint16_t flags, DISPPARAMS* given, VARIANT* result, EXCEPINFO*,
                 uint32_t*) override {
    const bool put = flags & DISPATCH_PROPERTYPUT;
    const bool get = flags & DISPATCH_PROPERTYGET;
    // Arguments come last one first, but each member here takes at most one, so the first entry is
    // enough. Calling `half` without a long by reference, or `fail` without an argument, gets past
    // the functions and ends as DISP_E_MEMBERNOTFOUND.
    VARIANT* const first = given->cArgs ? given->rgvarg : nullptr;

    // The functions
    if (id == half_member && first && first->vt == (VT_BYREF | VT_I4)) {
      *first->plVal = value_ / 2;
      return S_OK;
    }
    if (id == fail_member && first) return fail(*first, result);

    // The properties
    if (id != value_member && id != maximum_member) return DISP_E_MEMBERNOTFOUND;
    if (!put && !get) return DISP_E_MEMBERNOTFOUND;
    if (!put) {
      if (result) *result = {.vt = VT_I4, .lVal = id == value_member ? value_ : maximum_};
      return S_OK;
    }
    VARIANT number{};
    // Other types are converted where possible, so the text "42" sets 42.
    if (!first || FAILED(VariantChangeType(&number, first, VT_I4))) return DISP_E_TYPEMISMATCH;
    if (id == value_member) {
      // The caller gets S_OK even if the value was limited or refused: setting 150 with a maximum
      // of 100 asks for 100. A script that must know reads the value back.
      set_value(number.lVal);
      return S_OK;
    }
    maximum_ = std::max(number.lVal, 0);
    set_value(value_);
    // set_value returns early if the value still fits, but the bar and its label depend on the
    // maximum as well.
    repaint();
    return S_OK;
  }

  HRESULT FindConnectionPoint(const IID* id, IConnectionPoint** out) override {
    *out = nullptr;
    if (*id == events_id) *out = listeners_.get();
    if (*id == IPropertyNotifySink::iid) *out = watchers_.get();
    if (!*out) return CONNECT_E_NOCONNECTION;
    (*out)->AddRef();
    return S_OK;
  }

 private:
  // ---- Mouse and keys

  void click(int32_t x) {
    // A control without a width yet would otherwise divide by zero.
    const int32_t width = std::max(size_.width, 1);
    // With a width of 200 and a maximum of 100, a click at 50 asks for 25. Positions outside the
    // control give numbers out of range, which set_value limits.
    set_value(int32_t(int64_t(x) * maximum_ / width));
    // Read after set_value, so the event carries the value that holds now, also when the change
    // was refused.
    VARIANT value = {.vt = VT_I4, .lVal = value_};
    raise(click_event, &value, 1);
  }
  // The script opens the menu. It counts in units, not in pixels.
  void ask_for_menu(POINT at) {
    const auto container = Held<IOleControlSite>::asked_of(site_.get());
    if (container) container->TransformCoords(&at, XFORMCOORDS_UNITS);
    // Reversed, as raise expects: ypos comes first here, though the event declares xpos first.
    VARIANT place[] = {{.vt = VT_I4, .lVal = at.y}, {.vt = VT_I4, .lVal = at.x}};
    raise(context_event, place, 2);
  }
  void scroll(uint32_t how) {
    // The scroll code is the index: 2, a page to the left, takes 10 away. Higher codes, such as
    // those for dragging, are ignored.
    constexpr int32_t steps[] = {-1, 1, -10, 10};  // a line or a page to the left or right
    if (how < std::size(steps)) set_value(value_ + steps[how]);
  }
  HRESULT press(uint32_t key) {
    constexpr uint32_t left_key = 37;
    constexpr uint32_t right_key = 39;
    if (key != left_key && key != right_key) return S_FALSE;
    set_value(key == right_key ? value_ + 1 : value_ - 1);
    return S_OK;
  }

  // ---- Telling others

  // Runs an event of the script. Arguments are in reverse order.
  void raise(DISPID event, VARIANT* arguments, uint32_t count) {
    DISPPARAMS list{arguments, nullptr, count, 0};
    // Goes through a copy of the map, since a listener may call Advise or Unadvise during the
    // event, and changing the map would break the loop.
    for (const auto& [cookie, sink] : std::map(listeners_->sinks))
      sink->Invoke(event, &IID_NULL, 0, DISPATCH_METHOD, &list, nullptr, nullptr, nullptr);
  }

  // Any listener can refuse the new value.
  void set_value(int32_t wanted) {
    // std::clamp needs a maximum that isn't negative; Load and Invoke see to that.
    wanted = std::clamp(wanted, 0, maximum_);
    // Also ends attempts to go past either end: the right key at the maximum raises no event.
    if (wanted == value_) return;
    int16_t refused = VARIANT_FALSE;
    // The listeners write through the pointer into `refused`, which therefore has to live until
    // raise returns.
    VARIANT arguments[] = {{.vt = VT_BYREF | VT_BOOL, .byref = &refused}, {.vt = VT_I4, .lVal = wanted}};
    raise(changing_event, arguments, 2);
    if (refused) return;
    // Set after the question and before the news: a script that reads the value in `changing`
    // still gets the old one, while the watchers below find the new one.
    value_ = wanted;
    dirty_ = true;
    for (const auto& [cookie, sink] : std::map(watchers_->sinks)) sink->OnChanged(value_member);
    tell(&IAdviseSink::OnViewChange);
  }

  // Reports a failure to its listeners, and returns whether one of them has dealt with it.
  HRESULT fail(const VARIANT& reason, VARIANT* result) {
    int16_t handled = VARIANT_FALSE;
    VARIANT text{};
    // Follows a reason that was passed by reference, so that the listeners get a plain value.
    VariantCopyInd(&text, &reason);
    VARIANT arguments[] = {{.vt = VT_BYREF | VT_BOOL, .byref = &handled},
                           {.vt = VT_I4},                  // help context
                           {.vt = VT_BSTR},                // help file
                           {.vt = VT_BSTR},                // source
                           {.vt = VT_I4, .lVal = E_FAIL},  // result
                           text,
                           {.vt = VT_I2, .iVal = 12}};  // the error's number
    raise(DISPID_ERROREVENT, arguments, std::size(arguments));
    // Not before raise has returned: the entry in `arguments` is a plain copy of `text` and points
    // to the same string, which must be freed just once.
    VariantClear(&text);
    if (result) *result = {.vt = VT_BOOL, .boolVal = handled};
    return S_OK;
  }

  // These are components with reference counts of their own, which is why FindConnectionPoint
  // hands them out with an AddRef.
  const Held<ConnectionPoint<IDispatch>> listeners_{new ConnectionPoint<IDispatch>};
  const Held<ConnectionPoint<IPropertyNotifySink>> watchers_{new ConnectionPoint<IPropertyNotifySink>};
  std::u16string name_;
  uint32_t back_ = 0xFFFFFF;  // colours
  uint32_t text_ = 0;
  int32_t font_size_ = 12;
  // A new control shows 0 of 100 from these defaults alone, so InitNew has nothing to do.
  int32_t value_ = 0;
  int32_t maximum_ = 100;
  bool focused_ = false;
  bool dirty_ = false;  // has changed since it was saved
};

Factory<Gauge> factory;

}  // namespace

// The class id is ignored, as this library has just one class, and the factory answers for
// whichever interface is asked of it.
HRESULT DllGetClassObject(const CLSID*, const IID* id, void** out) { return factory.QueryInterface(id, out); }
HRESULT DllCanUnloadNow() { return nothing_lives(); }
HRESULT DllRegisterServer() {
  return RegisterObjectClass(&gauge_id, u"Sample.Gauge", own_library(&factory).c_str(), u"Sample Gauge",
                             CLASSKIND_CONTROL);
}
