// A component that faults where it is told to: in the call of that name. Saving throws, or else tells the container in
// the middle of it. Told "leave", it refuses that once.
#include <stdexcept>

#include "examples/components/visible.h"

namespace {

constexpr CLSID faulty_id = {0x5A3D1E01, 1, 2, {0, 1, 2, 3, 4, 5, 6, 7}};

class Faulty final : public Visible<IPersistStreamInit, IDispatch> {
 public:
  HRESULT GetUserClassID(CLSID* out) override {
    *out = faulty_id;
    return S_OK;
  }
  HRESULT GetUserType(uint32_t, BSTR* out) override { return give_text(u"Faulty", out); }
  HRESULT GetMiscStatus(uint32_t* out) override {
    *out = OLEMISC_ACTIVATEWHENVISIBLE;
    return S_OK;
  }
  HRESULT GetVerb(uint32_t, OLEVERB*) override { return S_FALSE; }
  HRESULT DoVerb(int32_t, const RECT*) override {
    // The fault comes before activation, so a tripped verb leaves the object inactive.
    trip(u"verb");
    activate_in_place();
    return S_OK;
  }
  HRESULT Draw(IKX_Canvas* canvas, SIZE size) override {
    trip(u"draw");
    canvas->DrawText(0, 0, size.width, size.height, u"fine", 0);
    return S_OK;
  }
  HRESULT OnMessage(uint32_t, uint32_t, int32_t) override {
    trip(u"message");
    return S_OK;
  }
  HRESULT Close(uint32_t save) override {
    trip(u"close");
    return Visible::Close(save);
  }

  HRESULT InPlaceDeactivate() override {
    // The name is cleared before failing, so the next attempt reaches the base class and can
    // succeed.
    if (place_of_fault_ == u"leave") {
      place_of_fault_.clear();
      return E_FAIL;
    }
    return Visible::InPlaceDeactivate();
  }

  HRESULT GetClassID(CLSID* out) override { return GetUserClassID(out); }
  // It claims to have changes every time, so a container that asks first still goes on to Save.
  HRESULT IsDirty() override { return S_OK; }
  HRESULT InitNew() override { return S_OK; }
  // Loading throws whatever name was set, unlike the other calls, which go through trip().
  HRESULT Load(IStream*) override { throw std::runtime_error("thrown"); }
  HRESULT Save(IStream* to, int32_t) override {
    trip(u"save");
    const HRESULT written = to->Write("x", 1);
    // The container hears of the save while its own call to Save is still running, so its handler
    // is entered before this function returns.
    tell(&IAdviseSink::OnSave);
    return written;
  }

  HRESULT GetTypeInfoCount(uint32_t* count) override {
    *count = 0;
    return S_OK;
  }
  HRESULT GetTypeInfo(uint32_t, LCID, ITypeInfo** out) override {
    *out = nullptr;
    return E_NOTIMPL;
  }
  // Each name resolves to the same id, and Invoke ignores the id, so a call or an assignment under
  // whatever name sets the place of the fault.
  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const*, uint32_t, LCID, DISPID* id) override {
    *id = 1;
    return S_OK;
  }
  HRESULT Invoke(DISPID, const IID*, LCID, uint16_t, DISPPARAMS* given, VARIANT*, EXCEPINFO*, uint32_t*) override {
    // The string is taken from the last argument as it is, without a check of its type, so callers
    // must pass a BSTR.
    return given->cArgs ? (place_of_fault_ = given->rgvarg->bstrVal, S_OK) : DISP_E_BADPARAMCOUNT;
  }

 private:
  // Does nothing unless `here` is the chosen name. "save" leaves by a C++ exception; the others
  // write through a null pointer, which raises a memory fault that an ordinary catch doesn't see.
  // The volatile keeps that write from being optimized away.
  void trip(std::u16string_view here) {
    if (here == place_of_fault_ && here == u"save") throw std::runtime_error("thrown");
    if (here == place_of_fault_) *static_cast<volatile int*>(nowhere_) = 1;
  }
  std::u16string place_of_fault_;
  void* nowhere_ = nullptr;
};

Factory<Faulty> factory;

}  // namespace

HRESULT DllGetClassObject(const CLSID*, const IID* id, void** out) { return factory.QueryInterface(id, out); }
HRESULT DllRegisterServer() { return RegisterClass(&faulty_id, u"Sample.Faulty", own_library(&factory).c_str()); }
