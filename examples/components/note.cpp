// A document that can be embedded: a note, which is written in its place and brings menus of its own.
//
//   c++ -std=c++20 -shared -fPIC -o libnote.so note.cpp $(pkg-config --cflags --libs kx) -lkxcom
//   kx register ./libnote.so
//
// Then `ole_1.insertclass("Sample.Note")` puts a new one into an olecontrol, and `activate(inplace)` or a double click
// begins the writing.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "visible.h"

namespace {

constexpr CLSID note_id = {0x7C1E4A20, 0x22B3, 0x4D5E, {0x91, 1, 2, 3, 4, 5, 6, 7}};
constexpr const char16_t* text_stream = u"Text";  // in the storage in which a note is kept
constexpr const char16_t* text_type = u"text/plain;charset=utf-8";

// Messages
constexpr uint32_t key_down = 0x100;
constexpr uint32_t character = 0x102;
constexpr uint32_t left_down = 0x201;

// Sizes in pixels
constexpr int32_t margin = 6;
constexpr int32_t line_height = 18;
constexpr int32_t bar_height = 24;
constexpr int32_t button_width = 80;

// A path converts between the two, and throws for anything else.
std::string to_utf8(const std::u16string& text) { return std::filesystem::path(text).string(); }
std::u16string to_utf16(const std::string& text) { return std::filesystem::path(text).u16string(); }

// The menus that a note adds. A line without a text separates.
// clang-format off
enum Command : uint32_t { empty_command = 1, capitals_command, framed_command };
constexpr OLEMENUITEM edit_items[] = {{u"&Empty", empty_command, 0, 0, nullptr}};
constexpr OLEMENUITEM note_items[] = {{u"&Capitals", capitals_command, 0, 0, nullptr}, {nullptr, 0, 0, 0, nullptr},
                                      {u"Not &yet", framed_command, MF_GRAYED, 0, nullptr}};
constexpr OLEMENUITEM menus[] = {{u"&Edit", OLEMENU_EDIT, 0, 1, edit_items}, {u"&Note", OLEMENU_OBJECT, 0, 3, note_items}};
// clang-format on

class Note final
    : public Visible<IPersistStorage, IPersistFile, IDataObject, IOleInPlaceActiveObject, IOleInPlaceBars> {
 public:
  // ---- What the container does with it

  HRESULT GetUserClassID(CLSID* out) override {
    *out = note_id;
    return S_OK;
  }
  HRESULT GetUserType(uint32_t form, BSTR* out) override {
    return give_text(form == USERCLASSTYPE_SHORT ? u"Note" : u"Sample Note", out);
  }
  HRESULT GetMiscStatus(uint32_t* out) override {
    *out = 0;
    return S_OK;
  }
  HRESULT GetVerb(uint32_t index, OLEVERB* out) override {
    if (index != 0) return S_FALSE;
    *out = {OLEIVERB_PRIMARY, u"&Write"};
    return S_OK;
  }
  HRESULT DoVerb(int32_t verb, const RECT*) override {
    if (verb == OLEIVERB_HIDE) return InPlaceDeactivate();
    if (verb > OLEIVERB_PRIMARY) return E_INVALIDARG;
    if (verb < OLEIVERB_INPLACEACTIVATE || verb == OLEIVERB_OPEN) return E_NOTIMPL;  // such as a window of its own
    if (!activate_in_place()) return OLEOBJ_S_CANNOT_DOVERB_NOW;
    if (verb == OLEIVERB_INPLACEACTIVATE) return S_OK;
    return begin_writing();
  }

  HRESULT Draw(IKX_Canvas* canvas, SIZE size) override {
    canvas->FillRectangle(0, 0, size.width, size.height, active_ ? 0xE0FFFF : 0xF0FFFF);
    int32_t y = margin;
    size_t begin = 0;
    while (begin <= text_.size() && y < size.height) {
      const size_t end = std::min(text_.find(u'\n', begin), text_.size());
      const std::u16string line = text_.substr(begin, end - begin);
      canvas->DrawText(margin, y, size.width - 2 * margin, line_height, line.c_str(), 0);
      begin = end + 1;
      y += line_height;
    }
    return S_OK;
  }

  // ---- Writing

  HRESULT OnMessage(uint32_t message, uint32_t wparam, int32_t) override {
    constexpr char16_t backspace = 8;
    constexpr char16_t enter = 13;
    constexpr char16_t escape = 27;
    if (!writing_) return S_FALSE;
    if (message == key_down) return wparam == escape ? InPlaceDeactivate() : S_OK;
    if (message != character) return S_FALSE;
    const auto typed = char16_t(wparam);
    if (typed == backspace && !text_.empty()) text_.pop_back();
    else if (typed == enter) text_ += u'\n';
    else if (typed >= u' ') text_ += typed;
    changed();
    return S_OK;
  }
  HRESULT OnCommand(uint32_t id) override {
    if (id == empty_command) text_.clear();
    if (id == capitals_command) {
      for (char16_t& letter : text_) {
        const bool is_small = letter >= u'a' && letter <= u'z';
        if (is_small) letter = char16_t(letter - u'a' + u'A');
      }
    }
    changed();
    return S_OK;
  }
  HRESULT TranslateAccelerator(uint32_t, uint32_t, int32_t) override { return S_FALSE; }
  HRESULT OnFrameWindowActivate(int32_t) override { return S_OK; }
  HRESULT OnDocWindowActivate(int32_t) override { return S_OK; }

  // ---- A bar at the foot of the frame, with a button and the number of letters

  HRESULT DrawBar(uint32_t, IKX_Canvas* canvas, SIZE size) override {
    constexpr uint32_t grey = 0xC0C0C0;
    constexpr uint32_t light_grey = 0xF0F0F0;
    constexpr uint32_t white = 0xFFFFFF;
    constexpr int32_t top = 4;
    const int32_t height = size.height - 7;
    canvas->FillRectangle(0, 0, size.width, size.height, light_grey);
    canvas->DrawLine(0, 0, size.width, 0, grey, 1);

    // The button
    canvas->FillRectangle(margin, top, button_width, height, white);
    draw_outline(*canvas, margin, top, button_width, height, grey);
    canvas->DrawText(2 * margin, top, button_width - 2 * margin, height, u"Capitals", 0);

    // The number
    const std::string letters = std::to_string(text_.size()) + " letters";
    const std::u16string label(letters.begin(), letters.end());
    canvas->DrawText(button_width + 3 * margin, top, size.width, height, label.c_str(), 0);
    return S_OK;
  }
  HRESULT OnBarMessage(uint32_t, uint32_t message, uint32_t, int32_t lparam) override {
    const int32_t x = int16_t(lparam);
    const bool pressed = message == left_down && x >= margin && x < margin + button_width;
    return pressed ? OnCommand(capitals_command) : S_OK;
  }
  HRESULT ResizeBorder(SIZE) override { return S_OK; }  // the bar follows by itself

  HRESULT UIDeactivate() override {
    if (!writing_) return S_OK;
    writing_ = false;  // before the container is told
    frame_->SetMenu(nullptr, 0);
    frame_->SetActiveObject(nullptr, nullptr);
    frame_ = {};
    return place_->OnUIDeactivate();
  }

  // ---- Saving, and its text for others

  HRESULT GetClassID(CLSID* out) override { return GetUserClassID(out); }
  HRESULT IsDirty() override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT InitNew() override { return S_OK; }
  HRESULT Load(IStorage* from) override {
    Held<IStream> stream;
    const HRESULT opened = from->OpenStream(text_stream, stream.out());
    if (FAILED(opened)) return opened;

    // The end gives the size. A note of more than a megabyte isn't one that this has written.
    constexpr uint32_t from_begin = 0;
    constexpr uint32_t from_end = 2;
    constexpr uint64_t most = 1 << 20;
    uint64_t size = 0;
    stream->Seek(0, from_end, &size);
    stream->Seek(0, from_begin, nullptr);
    if (size % sizeof(char16_t) || size > most) return STG_E_DOCFILECORRUPT;

    std::u16string text(size / sizeof(char16_t), u' ');
    const HRESULT read = stream->Read(text.data(), uint32_t(size), nullptr);
    if (FAILED(read)) return read;
    text_ = text;
    return S_OK;
  }
  HRESULT Save(IStorage* to, int32_t clear_dirty) override {
    Held<IStream> stream;
    const HRESULT made = to->CreateStream(text_stream, stream.out());
    if (FAILED(made)) return made;
    const HRESULT written = stream->Write(text_.data(), uint32_t(text_.size() * sizeof(char16_t)));
    if (SUCCEEDED(written) && clear_dirty) dirty_ = false;
    return written;
  }
  // Files of its own are plain text.
  HRESULT Load(const OLECHAR* path, uint32_t) override {
    std::ifstream file{std::filesystem::path(path)};
    if (!file) return MK_E_CANTOPENFILE;
    return take_text({std::istreambuf_iterator<char>(file), {}});
  }
  HRESULT Save(const OLECHAR*) override { return E_NOTIMPL; }

  HRESULT GetFormat(uint32_t index, BSTR* type) override { return index ? S_FALSE : give_text(text_type, type); }
  HRESULT GetData(const OLECHAR* type, SAFEARRAY** out) override try {
    if (type != std::u16string_view(text_type)) return DV_E_FORMATETC;
    const std::string text = to_utf8(text_);
    const SAFEARRAYBOUND size{uint32_t(text.size()), 0};
    *out = SafeArrayCreate(VT_UI1, 1, &size);
    if (!*out) return E_OUTOFMEMORY;
    std::ranges::copy(text, static_cast<char*>((*out)->pvData));
    return S_OK;
  } catch (const std::filesystem::filesystem_error&) {
    return E_FAIL;
  }
  HRESULT SetData(const OLECHAR* type, const SAFEARRAY* bytes) override {
    if (type != std::u16string_view(text_type)) return DV_E_FORMATETC;
    const HRESULT taken = take_text({static_cast<const char*>(bytes->pvData), bytes->cElements});
    if (SUCCEEDED(taken)) changed();
    return taken;
  }

 private:
  HRESULT take_text(const std::string& utf8) try {
    text_ = to_utf16(utf8);
    return S_OK;
  } catch (const std::filesystem::filesystem_error&) {
    return E_INVALIDARG;
  }
  // Takes the keys, and shows the menus and the bar in the frame.
  HRESULT begin_writing() {
    if (writing_) return S_OK;
    if (FAILED(place_->OnUIActivate())) return E_FAIL;
    RECT position;
    RECT clip;
    if (FAILED(place_->GetWindowContext(frame_.out(), &position, &clip))) return E_FAIL;
    writing_ = true;
    frame_->SetActiveObject(this, u"Note");
    frame_->SetMenu(menus, std::size(menus));
    constexpr BORDERWIDTHS bar{0, 0, 0, bar_height};
    frame_->SetBorderSpace(&bar);  // without room there is none: the menus have the same
    place_->SetFocus(1);
    repaint();
    return S_OK;
  }
  // The container saves and paints what has changed.
  void changed() {
    dirty_ = true;
    tell(&IAdviseSink::OnDataChange);
    tell(&IAdviseSink::OnViewChange);
  }

  Held<IOleInPlaceFrame> frame_;
  std::u16string text_;
  bool writing_ = false;
  bool dirty_ = false;  // has changed since it was saved
};

Factory<Note> factory;

}  // namespace

HRESULT DllGetClassObject(const CLSID*, const IID* id, void** out) { return factory.QueryInterface(id, out); }
HRESULT DllCanUnloadNow() { return nothing_lives(); }
HRESULT DllRegisterServer() {
  return RegisterObjectClass(&note_id, u"Sample.Note", own_library(&factory).c_str(), u"Sample Note",
                             CLASSKIND_INSERTABLE);
}
