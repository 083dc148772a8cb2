// Stored components, as `objectdata` has them in a database: links, embedded files and classes that aren't there. What
// could be loaded can be drawn and saved, and reads the same again.
#include <bit>

#include "platform/com/embedding/embedding.h"

using namespace kx::com;

namespace {

struct Nowhere final : IKX_Canvas {
  void FillRectangle(int32_t, int32_t, int32_t, int32_t, uint32_t) override {}
  void DrawLine(int32_t, int32_t, int32_t, int32_t, uint32_t, int32_t) override {}
  void DrawText(int32_t, int32_t, int32_t, int32_t, const char16_t*, uint32_t) override {}
  void DrawPixels(int32_t, int32_t, int32_t, int32_t, const uint32_t*) override {}
};

std::vector<std::byte> passed_on(std::vector<std::byte> bytes) {
  Ref<IOleObject> object;
  Nowhere canvas;
  const auto tree = read_compound(std::make_shared<Source>(std::move(bytes)));
  draw_name(canvas, {100, 50}, *tree);
  const Ref storage = storage_on(tree);
  if (FAILED(OleLoad(storage.get(), nullptr, object.out()))) return {};
  if (const Ref view = query<IViewObject2>(object.get())) view->Draw(&canvas, {100, 50});
  BSTR type;
  if (SUCCEEDED(object->GetUserType(USERCLASSTYPE_FULL, &type))) take_text(type);
  const auto saved = std::make_shared<Element>();
  if (FAILED(OleSave(object.get(), storage_on(saved).get(), 1))) __builtin_trap();
  return compound_bytes(*saved);
}

}  // namespace

// The input: the class of an object, and its streams with a name, a size and their bytes. What a link has copied is an
// object in turn.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const std::u16string names[] = {u"Name", u"Contents", u"Link", u"ByHand", u"KXOCXSTREAM"};
  const auto next = [&]() -> uint8_t {
    if (size) {
      --size;
      return *data++;
    }
    return 0;
  };
  const auto choose_class = [&](Element& object) {
    const CLSID classes[] = {CLSID_EmbeddedFile, CLSID_Link, {7, 7, 7, {}}};
    object.class_id = std::bit_cast<std::array<uint8_t, 16>>(classes[next() % std::size(classes)]);
  };
  const auto root = std::make_shared<Element>();
  choose_class(*root);
  for (std::shared_ptr<Element> object = root; size;) {
    const size_t what = next() % (std::size(names) + 1);
    if (what == std::size(names)) {
      const auto copy = std::make_shared<Element>();
      choose_class(*copy);
      object->remove(u"Copy");
      object->add(u"Copy", copy);
      object = copy;
      continue;
    }
    const size_t length = std::min<size_t>(next(), size);
    write_stream(*object, names[what], {reinterpret_cast<const char*>(data), length});
    data += length;
    size -= length;
  }
  try {
    const std::vector<std::byte> once = passed_on(compound_bytes(*root));
    if (!once.empty() && passed_on(once) != once) __builtin_trap();
  } catch (const DamagedFile&) {}
  return 0;
}
