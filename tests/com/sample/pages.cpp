// A document that fills its container: it has pages, and remembers which one was open beside what it saves itself.
#include "examples/components/visible.h"

namespace {

constexpr CLSID pages_id = {0x5A3D1E02, 1, 2, {0, 1, 2, 3, 4, 5, 6, 7}};

class Pages final : public Visible<IPersistStorage, IOleDocument, IOleDocumentView> {
 public:
  HRESULT GetUserClassID(CLSID* out) override {
    *out = pages_id;
    return S_OK;
  }
  HRESULT GetUserType(uint32_t, BSTR* out) override { return give_text(u"Pages", out); }
  HRESULT GetMiscStatus(uint32_t* out) override {
    *out = 0;
    return S_OK;
  }
  HRESULT GetVerb(uint32_t, OLEVERB*) override { return S_FALSE; }
  HRESULT DoVerb(int32_t verb, const RECT*) override {
    if (verb == OLEIVERB_HIDE) return S_OK;
    const auto whole = Held<IOleDocumentSite>::asked_of(site_.get());
    return whole ? whole->ActivateMe(nullptr) : E_NOTIMPL;
  }
  HRESULT Draw(IKX_Canvas* canvas, SIZE size) override {
    const std::u16string text = std::u16string(u"Page ") + char16_t(u'0' + page_) + (shown_ ? u", open" : u"");
    canvas->DrawText(0, 0, size.width, 20, text.c_str(), 0);
    return S_OK;
  }
  HRESULT OnMessage(uint32_t message, uint32_t, int32_t) override {
    if (message != 0x102) return S_FALSE;
    ++page_;
    repaint();
    return S_OK;
  }

  HRESULT CreateView(IOleInPlaceSite*, IStream* state, IOleDocumentView** out) override {
    if (state) ApplyViewState(state);
    AddRef();
    *out = this;
    return S_OK;
  }
  HRESULT SetInPlaceSite(IOleInPlaceSite*) override { return S_OK; }
  HRESULT SetRect(const RECT*) override { return S_OK; }
  HRESULT Show(int32_t show) override {
    shown_ = show;
    repaint();
    return S_OK;
  }
  HRESULT UIActivate(int32_t active) override {
    active ? activate_in_place() : false;
    return S_OK;
  }
  HRESULT SaveViewState(IStream* to) override { return to->Write(&page_, sizeof page_); }
  HRESULT ApplyViewState(IStream* from) override { return from->Read(&page_, sizeof page_, nullptr); }

  HRESULT GetClassID(CLSID* out) override { return GetUserClassID(out); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT InitNew() override { return S_OK; }
  HRESULT Load(IStorage*) override { return S_OK; }
  HRESULT Save(IStorage*, int32_t) override { return S_OK; }

 private:
  uint8_t page_ = 1;
  bool shown_ = false;
};

Factory<Pages> factory;

}  // namespace

HRESULT DllGetClassObject(const CLSID*, const IID* id, void** out) { return factory.QueryInterface(id, out); }
HRESULT DllCanUnloadNow() { return nothing_lives(); }
HRESULT DllRegisterServer() { return RegisterClass(&pages_id, u"Sample.Pages", own_library(&factory).c_str()); }
