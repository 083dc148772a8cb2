// Copying and pasting. The clipboard gets the component in several forms: its whole storage, from which another program
// of this system makes the component anew; its own forms and its picture, which any program can use.
#include "features/ole/containers/component.h"
#include "features/ole/containers/dialogs/dialogs.h"
#include "features/ole/containers/transfer.h"
#include "features/windows/method.h"
#include "platform/text/messages.h"
#include "platform/text/text.h"
#include "platform/toolkit/services.h"
#include "runtime/typedef/ids/enums.h"

namespace kx::ole {
namespace {

class Offered final : public com::Object<IDataObject> {
 public:
  Offered(std::vector<std::string> types, Reader read) : types_(std::move(types)), read_(std::move(read)) {}

  HRESULT GetFormat(uint32_t index, BSTR* type) override {
    if (index >= types_.size()) return S_FALSE;
    *type = com::new_text(to_utf16(types_[index]));
    return S_OK;
  }
  HRESULT GetData(const OLECHAR* type, SAFEARRAY** out) override {
    const std::optional<std::string> bytes = read_(to_utf8(type));
    if (!bytes) return DV_E_FORMATETC;
    *out = com::byte_array(*bytes);
    return *out ? S_OK : E_OUTOFMEMORY;
  }
  HRESULT SetData(const OLECHAR*, const SAFEARRAY*) override { return E_ACCESSDENIED; }

 private:
  const std::vector<std::string> types_;
  const Reader read_;
};

// The codes that scripts get when they copy
constexpr int16_t empty = -1;
constexpr int16_t not_copied = -2;
// The codes that scripts get when they paste
constexpr int16_t nothing_there = -1;
constexpr int16_t not_done = -9;
constexpr int16_t was_cancelled = 1;

}  // namespace

int16_t ClipboardCopy(OleRecord& record) {
  if (!record.control->object()) return empty;
  const Ref<IDataObject> data = data_of_component(*record.control);
  if (!data) return not_copied;
  ui::set_clipboard(clips_of(record, data.get()));
  return 0;
}

int16_t paste(OleRecord& record, bool link) {
  const Ref<IDataObject> data = clipboard_data();
  if (OleQueryCreateFromData(data.get(), link) != S_OK) return nothing_there;
  if (FAILED(put_in(*record.control, data.get(), link))) return not_done;
  return 0;
}

namespace {

int16_t ClipboardPasteSpecial(OleRecord& record) {
  const Ref<IDataObject> data = clipboard_data();
  const std::shared_ptr<KXOLEIP> control = record.control;
  const bool whole = accepts(*control, data.get(), /*link=*/false);
  const bool link = accepts(*control, data.get(), /*link=*/true);
  if (!whole && !link) return nothing_there;
  const std::optional<PasteChoice> choice = ask_how_to_paste(data.get(), whole, link);
  if (!choice) return was_cancelled;
  if (FAILED(put_in(*control, data.get(), choice->link))) return not_done;
  if (choice->as_icon) control->SetDisplayType(ids::omdisplaytype::displayasicon);
  return 0;
}

}  // namespace

Ref<IDataObject> offered_data(std::vector<std::string> types, Reader read) {
  return new Offered(std::move(types), std::move(read));
}

Ref<IDataObject> clipboard_data() { return offered_data(ui::clipboard_types(), ui::clipboard); }

bool accepts(const KXOLEIP& control, IDataObject* data, bool link) {
  using namespace ids::omcontentsallowed;
  // The setting of a control that refuses this kind.
  const uint16_t only_the_other = link ? containsembeddedonly : containslinkedonly;
  if (control.contents_allowed == only_the_other) return false;
  return OleQueryCreateFromData(data, link) == S_OK;
}

HRESULT put_in(KXOLEIP& control, IDataObject* data, bool link) {
  const Ref held(data);  // until Replace() is done, which may run scripts
  return control.Replace(
      [&](IOleClientSite* site, IOleObject** out) { return OleCreateFromData(held.get(), link, site, out); });
}

Ref<IDataObject> data_of_component(KXOLEIP& control) {
  const std::shared_ptr<Component> component = control.component();
  Ref<IDataObject> data;
  if (!component) return {};
  const HRESULT made = component->ask(
      [&] { return OleGetData(component->object.get(), message_text(says_own_name).data(), data.out()); });
  if (FAILED(made)) return {};
  return data;
}

std::vector<display::Clip> clips_of(const OleRecord& record, IDataObject* data) {
  std::vector<display::Clip> clips;
  BSTR type;
  for (uint32_t i = 0; data->GetFormat(i, &type) == S_OK; ++i) {
    const std::u16string name = com::take_text(type);
    std::optional<std::string> bytes = com::data_of(data, name.c_str());
    if (bytes) clips.push_back({to_utf8(name), std::move(*bytes)});
  }
  const draw::ImageRef picture = record.widget->ended() ? nullptr : ui::picture_of(*record.widget);
  if (picture && !std::ranges::count(clips, "image/png", &display::Clip::type)) {
    const std::vector<uint8_t> png = picture->png();
    clips.push_back({"image/png", std::string(png.begin(), png.end())});
  }
  return clips;
}

}  // namespace kx::ole

namespace kx {

using ole::OleRecord, ole::not_shown;

int32_t fnOLECopy(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](OleRecord& record) { return ole::ClipboardCopy(record); }, not_shown);
}
int32_t fnOLECut(ObThis* s, uint32_t) {
  return method<int16_t>(
      s,
      [](OleRecord& record) {
        const int16_t failure = ole::ClipboardCopy(record);
        if (failure == 0) record.control->Clear();
        return failure;
      },
      not_shown);
}
// In scripts, paste() is declared with a long as its result, and the other functions with an integer.
int32_t fnOLEPaste(ObThis* s, uint32_t) {
  return method<int32_t>(
      s, [](OleRecord& record) { return int32_t(ole::paste(record, /*link=*/false)); }, not_shown);
}
int32_t fnPasteLink(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](OleRecord& record) { return ole::paste(record, /*link=*/true); }, not_shown);
}
int32_t fnPasteSpecial(ObThis* s, uint32_t) {
  return method<int16_t>(
      s, [](OleRecord& record) { return ole::ClipboardPasteSpecial(record); }, not_shown);
}

}  // namespace kx
