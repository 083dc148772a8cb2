// A control as painters handle it: the property page for such controls shows its members `attributes` and `readonly`.
// It is also its own second page, with a list to choose from; that one refuses the last choice.
// A number above 20 is the size that it asks for. Enter can press it, and it tells whether it does.
#include "examples/components/visible.h"

namespace {

constexpr CLSID handled_id = {0x5A3D1E03, 1, 2, {0, 1, 2, 3, 4, 5, 6, 7}}, painters_page = KX_GUID(0x105);
// The choices are split by newlines and their position is the value: Round is 0, Square 1 and None
// 2.
constexpr PROPPAGEFIELD fields[] = {{u"&Shape", VT_I4, u"Round\nSquare\nNone"}};
enum Member : DISPID { attributes_member, readonly_member, shape_member };
// Kept in the order of Member, because GetIDsOfNames returns the position as the id.
constexpr const char16_t* names[] = {u"attributes", u"readonly", u"shape"};

class Handled final : public Visible<IPersistStreamInit, IOleControl, IDispatch, ISpecifyPropertyPages, IPropertyPage> {
 public:
  HRESULT GetUserClassID(CLSID* out) override {
    *out = handled_id;
    return S_OK;
  }
  HRESULT GetUserType(uint32_t, BSTR* out) override { return give_text(u"Sample Handled", out); }
  HRESULT GetMiscStatus(uint32_t* out) override {
    *out = OLEMISC_ACTSLIKEBUTTON;
    return S_OK;
  }
  HRESULT GetVerb(uint32_t, OLEVERB*) override { return S_FALSE; }
  HRESULT DoVerb(int32_t, const RECT*) override { return E_NOTIMPL; }
  HRESULT Draw(IKX_Canvas* canvas, SIZE size) override {
    // The text shows the state for a test to read: a new control draws "plain 0", and with
    // `readonly` set to 1 and shape 1 it draws "plain fixed 1".
    std::u16string text = attributes_ + (readonly_ ? u" fixed " : u" ") + char16_t(u'0' + shape_);
    if (is_default_) text += u" on Enter";
    canvas->DrawText(0, 0, size.width, 20, text.c_str(), 0);
    return S_OK;
  }
  HRESULT OnMessage(uint32_t, uint32_t, int32_t) override { return S_FALSE; }

  HRESULT GetControlInfo(CONTROLINFO* out) override {
    *out = {};
    return S_OK;
  }
  HRESULT OnMnemonic(OLECHAR) override { return E_NOTIMPL; }
  HRESULT OnAmbientPropertyChange(DISPID id) override {
    // The container only says which ambient property changed, so the new value has to be fetched
    // from it.
    if (id == DISPID_AMBIENT_DISPLAYASDEFAULT) is_default_ = ambient(id).boolVal;
    return S_OK;
  }
  HRESULT GetClassID(CLSID* out) override { return GetUserClassID(out); }
  // The control never reports changes, which fits Load and Save below: they succeed without
  // reading or writing anything.
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT InitNew() override { return S_OK; }
  HRESULT Load(IStream*) override { return S_OK; }
  HRESULT Save(IStream*, int32_t) override { return S_OK; }

  HRESULT GetTypeInfoCount(uint32_t* count) override {
    *count = 0;
    return S_OK;
  }
  HRESULT GetTypeInfo(uint32_t, LCID, ITypeInfo** out) override {
    *out = nullptr;
    return E_NOTIMPL;
  }
  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const* wanted, uint32_t, LCID, DISPID* id) override {
    for (*id = 0; *id < DISPID(std::size(names)); ++*id)
      if (std::u16string_view(names[*id]) == *wanted) return S_OK;
    return DISP_E_UNKNOWNNAME;
  }
  HRESULT Invoke(DISPID id, const IID*, LCID, uint16_t flags, DISPPARAMS* given, VARIANT* out, EXCEPINFO*,
                 uint32_t*) override {
    // Reading is decided by the flag alone; everything else is treated as an assignment and needs
    // exactly one argument.
    if (flags & DISPATCH_PROPERTYGET) {
      if (id == attributes_member) *out = {.vt = VT_BSTR, .bstrVal = SysAllocString(attributes_.c_str())};
      else *out = {.vt = VT_I4, .lVal = id == readonly_member ? readonly_ : shape_};
      return S_OK;
    }
    VARIANT value{};
    if (given->cArgs != 1) return DISP_E_BADPARAMCOUNT;
    // Text for `attributes` is kept as given, and other values must convert to an integer. A
    // number above 20 isn't stored: 50 asks the container for a 50 by 50 rectangle and returns its
    // answer without a repaint. A smaller one, such as 1, goes into the member and is drawn.
    if (id == attributes_member && given->rgvarg->vt == VT_BSTR) attributes_ = given->rgvarg->bstrVal;
    else if (FAILED(VariantChangeType(&value, given->rgvarg, VT_I4))) return DISP_E_TYPEMISMATCH;
    else if (const RECT wanted{0, 0, value.lVal, value.lVal}; value.lVal > 20) return place_->OnPosRectChange(&wanted);
    else (id == readonly_member ? readonly_ : shape_) = value.lVal;
    repaint();
    return S_OK;
  }

  // ---- As a page

  HRESULT GetPage(uint32_t index, CLSID* out) override {
    // Page 0 is the shared painters' page, page 1 is this class itself, and S_FALSE from index 2
    // on ends the list.
    return index > 1 ? S_FALSE : (*out = index ? handled_id : painters_page, S_OK);
  }
  HRESULT SetObjects(uint32_t count, IUnknown* const* objects) override {
    // Only the first of the selected objects is edited. An empty selection leaves nothing held,
    // and GetField and Apply must not be called then, since both use `shown_` directly.
    shown_ = Held<IDispatch>::asked_of(count ? *objects : nullptr);
    return S_OK;
  }
  HRESULT GetPageInfo(PROPPAGEINFO* out) override {
    *out = {u"Shape", 1, fields};
    return S_OK;
  }
  HRESULT GetField(uint32_t, VARIANT* out) override {
    DISPPARAMS none{};
    // Asks the object for its current shape, so a choice that is still waiting for Apply doesn't
    // show up here.
    return shown_->Invoke(shape_member, &IID_NULL, 0, DISPATCH_PROPERTYGET, &none, out, nullptr, nullptr);
  }
  HRESULT SetField(uint32_t, const VARIANT* value) override {
    // Round and Square are only remembered; the object doesn't change until Apply. None, which is
    // 2, is refused and leaves an earlier choice in place.
    return value->lVal > 1 ? E_INVALIDARG : (wanted_ = *value, S_OK);
  }
  // An empty variant stands for no pending choice, so no separate flag is needed.
  HRESULT IsPageDirty() override { return wanted_.vt == VT_EMPTY ? S_FALSE : S_OK; }
  HRESULT Apply() override {
    DISPPARAMS one{&wanted_, nullptr, 1, 0};
    const HRESULT set =
        shown_->Invoke(shape_member, &IID_NULL, 0, DISPATCH_PROPERTYPUT, &one, nullptr, nullptr, nullptr);
    // The choice is dropped whether or not the object took it, so the page is no longer dirty
    // after a failed Apply; the caller learns of the failure from the result.
    wanted_ = {};
    return set;
  }

 private:
  std::u16string attributes_ = u"plain";
  int32_t readonly_ = 0, shape_ = 0;
  bool is_default_ = false;
  Held<IDispatch> shown_;
  VARIANT wanted_{};
};

Factory<Handled> factory;

}  // namespace

HRESULT DllGetClassObject(const CLSID*, const IID* id, void** out) { return factory.QueryInterface(id, out); }
// Lets the host unload the library only when the helper finds none of its objects left.
HRESULT DllCanUnloadNow() { return nothing_lives(); }
HRESULT DllRegisterServer() {
  return RegisterObjectClass(&handled_id, u"Sample.Handled", own_library(&factory).c_str(), u"Sample Handled",
                             CLASSKIND_CONTROL);
}
