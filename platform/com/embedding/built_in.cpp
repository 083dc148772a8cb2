// Built-in objects are objects in windows whose classes this library has itself. Here is what they all share, and the
// one that stands in for an object whose class isn't installed.
#include <bit>

#include "platform/com/embedding/embedding.h"
#include "platform/text/text.h"

namespace kx::com {

bool (*run_component)(const std::function<void()>&) = [](const std::function<void()>& work) {
  work();
  return true;
};

HRESULT BuiltIn::Advise(IAdviseSink* sink, uint32_t* cookie) {
  if (!sink || !cookie) return E_POINTER;
  *cookie = ++last_cookie_;
  sinks_.emplace_back(*cookie, sink);
  return S_OK;
}

HRESULT BuiltIn::Unadvise(uint32_t cookie) {
  const size_t removed = std::erase_if(sinks_, [&](const auto& one) { return one.first == cookie; });
  return removed ? S_OK : CONNECT_E_NOCONNECTION;
}

void BuiltIn::tell(void (IAdviseSink::*what)()) {
  const Ref keep(static_cast<IOleObject*>(this));
  for (const auto& [cookie, sink] : std::vector(sinks_)) {
    // A sink that was called before may have removed this sink.
    const bool still_there = std::ranges::count(sinks_, cookie, &std::pair<uint32_t, Ref<IAdviseSink>>::first);
    if (still_there) (sink.get()->*what)();
  }
}

static constexpr uint32_t white = 0xFFFFFF;
static constexpr uint32_t grey = 0x808080;
static constexpr int32_t margin = 6;  // pixels

static void draw_frame(IKX_Canvas& canvas, SIZE size) {
  const int32_t w = size.width;
  const int32_t h = size.height;
  canvas.FillRectangle(0, 0, w, h, white);  // the lines below are the frame
  canvas.DrawLine(0, 0, w, 0, grey, 1);
  canvas.DrawLine(0, h - 1, w, h - 1, grey, 1);
  canvas.DrawLine(0, 0, 0, h, grey, 1);
  canvas.DrawLine(w - 1, 0, w - 1, h, grey, 1);
}

static void draw_text(IKX_Canvas& canvas, SIZE size, int32_t left, const std::u16string& text) {
  constexpr uint32_t black = 0;
  const int32_t room = size.width - left - margin;
  if (room > 0) canvas.DrawText(left, 0, room, size.height, text.c_str(), black);
}

void draw_labelled(IKX_Canvas& canvas, SIZE size, const std::u16string& text) {
  draw_frame(canvas, size);
  draw_text(canvas, size, margin, text);
}

// The sheet of paper has some lines of text on it, and is left out where there is no room.
void draw_document(IKX_Canvas& canvas, SIZE size, const std::u16string& name) {
  constexpr uint32_t light = 0xC0C0C0;
  if (size.width <= 40 || size.height < 24) return draw_labelled(canvas, size, name);
  draw_frame(canvas, size);
  const int32_t x = margin;
  const int32_t y = (size.height - 20) / 2;
  canvas.FillRectangle(x, y, 15, 20, grey);
  canvas.FillRectangle(x + 1, y + 1, 13, 18, white);
  for (int32_t line = 4; line < 17; line += 3) canvas.DrawLine(x + 3, y + line, x + 12, y + line, light, 1);
  draw_text(canvas, size, x + 22, name);
}

std::u16string name_of_class(const CLSID& id) {
  const std::optional<std::u16string> name = class_value(class_key(id));  // from the registry
  if (!name || name->empty()) return u"Unknown Type";
  return *name;
}

namespace {

// Shows the name of the class, and saves the storage from which it was made, unchanged.
class KeptObject final : public BuiltIn {
 public:
  KeptObject(std::shared_ptr<Element> storage, const CLSID& id) : storage_(std::move(storage)), id_(id) {}

  HRESULT GetClassID(CLSID* out) override {
    *out = id_;
    return S_OK;
  }
  HRESULT GetUserType(uint32_t, BSTR* out) override {
    *out = new_text(name_of_class(id_));
    return S_OK;
  }
  HRESULT Draw(IKX_Canvas* canvas, SIZE size) override {
    draw_labelled(*canvas, size, name_of_class(id_));
    return S_OK;
  }
  HRESULT Load(IStorage*) override { return E_UNEXPECTED; }  // it was made with its storage
  HRESULT Save(IStorage* to, int32_t) override { return storage_on(storage_)->CopyTo(to); }

 private:
  const std::shared_ptr<Element> storage_;
  const CLSID id_;
};

}  // namespace

Ref<IOleObject> new_kept_object(std::shared_ptr<Element> storage, const CLSID& id) {
  return static_cast<IOleObject*>(new KeptObject(storage->copy(), id));
}

}  // namespace kx::com
