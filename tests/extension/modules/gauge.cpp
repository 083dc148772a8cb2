// A visual extension: a bar that a click or a digit sets, and one whose control can't be made.
#include <kx/extension.h>

#include <string>
#include <thread>

namespace {

#define T KX_TEXT
int* volatile nowhere = nullptr;

class Gauge final : public IKX_VisualObject, IKX_Window {
 public:
  // Both ids are looked up once, from the class of the object itself, since GetEventID gets no
  // session to ask later.
  Gauge(KXSession* s, KXObject* self, bool broken)
      : changed_(s->GetEventID(s->GetClass(self), T("kxm_custom01"))),
        full_(s->GetMethodID(s->GetClass(self), T("full"), true, T(""), false)), broken_(broken) {}

  int32_t Invoke(KXSession*, KXObject*, uint16_t, KXCallInfo* call) override { return call->result->SetLong(level_); }
  // OnClose has to come before this if a control was attached: it clears site_, and only then is
  // the object deleted. A site that is still set ends in the write through null.
  void Destroy() override { site_ ? void(*nowhere = 1) : delete this; }

  const KXChar* GetWindowClassName() override { return T("gauge"); }
  uint32_t CreateControl(uint32_t, const KXChar*, uint32_t, int32_t, int32_t, int32_t, int32_t, uint32_t,
                         IKX_WindowSite* site) override {
    // The site is stored before Attach runs, so that it is already there for calls that arrive
    // during it.
    return broken_ ? *nowhere : (site_ = site)->Attach(this, true);
  }
  // A nonzero upper half of wparam picks full_: 0x10000 gives full_, while 0xFFFF gives changed_.
  int32_t GetEventID(uint32_t, uint32_t, uint32_t wparam, int32_t) override { return wparam >> 16 ? full_ : changed_; }

  void Paint(IKX_Canvas* canvas, int32_t width, int32_t height) override {
    const uint32_t dots[] = {0xFF0000FF, 0xFF0000FF};
    canvas->FillRectangle(0, 0, level_, height, 0x00C000);
    canvas->DrawLine(level_, 0, level_, height, 0x0000FF, 1);
    canvas->DrawText(4, 0, width, height, u"level", 0);
    // The two pixels fill the right end of the top row, at width - 2 and width - 1.
    canvas->DrawPixels(width - 2, 0, 2, 1, dots);
    // Kept beyond the call for OnMessage, which tries to paint with it after Paint has returned.
    canvas_ = canvas;
  }
  bool OnMessage(uint32_t message, uint32_t wparam, int32_t lparam) override {
    constexpr uint32_t pressed = 0x201, typed = 0x102;
    if (message != pressed && message != typed) return false;
    // A click gives its x from the low 16 bits of lparam with the sign kept, so 0x5FFFF gives -1.
    // A digit counts in tens: '7' gives 70, and '9' gives 90, from where on the notification is 1.
    level_ = message == pressed ? int16_t(lparam) : int32_t(wparam - '0') * 10;
    if (canvas_) canvas_->FillRectangle(0, 0, 100, 100, 0);  // too late: it paints nothing
    std::thread([this] {                                     // the site does nothing for another thread
      site_->Invalidate();
      site_->Notify(0);
      if (site_->Attach(nullptr, false)) *nowhere = 1;
    })
        .join();
    site_->Invalidate();
    // The last use of site_, because a script that hears of this may close the window, and OnClose
    // then sets site_ to null.
    site_->Notify(level_ >= 90);
    return level_ >= 0;  // it is still there, though the window may not be
  }
  void OnClose() override { site_ = nullptr; }

 private:
  const KXId changed_, full_;
  const bool broken_;
  IKX_WindowSite* site_ = nullptr;
  IKX_Canvas* canvas_ = nullptr;
  int32_t level_ = 0;
};

}  // namespace

uint32_t KXX_GetVersion() { return KX_VERSION; }

const KXChar* KXX_GetDescription() {
  return T("class u_gauge from userobject\n"
           "function long level()\n"
           "event changed kxm_custom01\n"
           "event void full()\n"
           "end class\n"
           "class u_broken from userobject\n");
}

int32_t KXX_CreateVisualObject(KXSession* s, KXObject* self, const KXChar* name, IKX_VisualObject** made) {
  *made = new Gauge(s, self, std::basic_string<KXChar>(name) == T("u_broken"));
  return KXR_OK;
}

int32_t KXX_DrawVisualObject(IKX_Canvas*, const KXChar* name, const KXDrawItem* item) {
  // The sum shows in one number whether the fields of the item have arrived: width 100, colour 5
  // and enabled 1 give 106.
  return std::basic_string<KXChar>(name) == T("u_gauge") ? int32_t(item->width + item->backColor + item->enabled) : -1;
}
