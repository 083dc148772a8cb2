// A control in C++: a lamp that a click switches, which its script is told.
//
//   c++ -shared -fPIC $(pkg-config --cflags kx) -o liblamp.so lamp.cpp
//   kx import -o lamps.kxl liblamp.so
//
// Then a window can have it: type lamp from u_lamp within w_main
#include <kx/extension.h>

namespace {

class Lamp final : public IKX_VisualObject, IKX_Window {
 public:
  // `switched` is declared for this system event, and can be found by its name.
  Lamp(KXSession* session, KXObject* self) : switched_(session->GetEventID(session->GetClass(self), u"kxm_custom01")) {}

  // ---- As an object

  int32_t Invoke(KXSession*, KXObject*, uint16_t method, KXCallInfo* call) override {
    enum { lit, switched };                 // in the order of the description
    if (method == switched) return KXR_OK;  // unless a descendant has a script for it
    return call->result->SetBoolean(lit_);
  }
  void Destroy() override { delete this; }  // after OnClose

  // ---- As a control

  const KXChar* GetWindowClassName() override { return u"lamp"; }
  uint32_t CreateControl(uint32_t, const KXChar*, uint32_t, int32_t, int32_t, int32_t, int32_t, uint32_t,
                         IKX_WindowSite* site) override {
    site_ = site;
    return site->Attach(this, true);
  }
  int32_t GetEventID(uint32_t, uint32_t, uint32_t, int32_t) override { return switched_; }  // it has only one notice

  void Paint(IKX_Canvas* canvas, int32_t width, int32_t height) override {
    constexpr uint32_t yellow = 0x00FFFF;  // blue, green, red
    constexpr uint32_t dark_grey = 0x404040;
    canvas->FillRectangle(0, 0, width, height, lit_ ? yellow : dark_grey);
  }
  bool OnMessage(uint32_t message, uint32_t, int32_t) override {
    constexpr uint32_t left_down = 0x201;
    if (message != left_down) return false;
    lit_ = !lit_;
    site_->Invalidate();
    site_->Notify(0);  // runs the script, which may close the window: there may be no site any more
    return true;
  }
  void OnClose() override { site_ = nullptr; }

 private:
  const KXId switched_;
  IKX_WindowSite* site_ = nullptr;
  bool lit_ = false;
};

}  // namespace

uint32_t KXX_GetVersion() { return KX_VERSION; }

const KXChar* KXX_GetDescription() {
  return u"class u_lamp from userobject\n"
         u"function boolean lit()\n"
         u"event switched kxm_custom01\n"
         u"end class\n";
}

int32_t KXX_CreateVisualObject(KXSession* session, KXObject* self, const KXChar*, IKX_VisualObject** made) {
  *made = new Lamp(session, self);
  return KXR_OK;
}
