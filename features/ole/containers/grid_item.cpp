// A grid can have components in a blob column. A person works with such a component in a dialog, and OK stores it.
// Changes that another program makes in the meantime, for example to an embedded file, are stored as well.
#include "features/ole/containers/component.h"
#include "features/ole/containers/record.h"
#include "features/windows/painter.h"
#include "platform/com/embedding/embedding.h"
#include "platform/text/messages.h"
#include "platform/text/text.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "runtime/model/ravelin.h"

namespace kx::ole {
namespace {

// The message that the view posts to itself once it is shown, to run the verb.
constexpr uint32_t begin_work = WM_USER + 1;

// Shows the component in the dialog. It has no script object, so no events run.
class ItemView final : public ui::Widget, public ControlSite {
 public:
  ItemView(ObThis* s, int16_t verb) : s_(s), verb_(verb) { takes_focus = true; }
  const std::shared_ptr<KXOLEIP> control = std::make_shared<KXOLEIP>(*this);

  ObThis* session() const override { return s_; }
  ui::Widget& shown_on() const override { return const_cast<ItemView&>(*this); }
  OB_OBJECT_BASE* script() const override { return nullptr; }
  int32_t notify(SystemEvent) override { return 0; }
  void replaced() override { invalidate(); }
  void place_changed(ui::Rect) override {}  // the component wants another size, but the dialog keeps its own
  // The component only learns that it runs in an application, not in a tool for designing windows.
  com::Variant ambient(DISPID id) const override {
    if (id != DISPID_AMBIENT_USERMODE) return Variant();
    return Variant::boolean(true);
  }
  std::u16string application_name() const override { return std::u16string(message_text(says_own_name)); }

 private:
  // Gets the view's messages before the widget does. A component takes input as messages, not as the calls into which
  // the widget unpacks them.
  struct Input final : ui::Filter {
    explicit Input(ItemView& view) : view(view) {}
    int32_t procedure(const Message& m) override {
      const auto keep = view.ref();
      const auto component = view.control->component();
      if (m.message == begin_work) {
        view.control->Activate(view.verb_);
        return 0;
      }
      const bool is_key = m.message >= WM_KEYDOWN && m.message <= WM_SYSCHAR;
      const bool is_focus = m.message == WM_SETFOCUS || m.message == WM_KILLFOCUS;
      const bool is_input = is_key || is_focus || is_mouse(m.message);
      if (is_input && component && component->OnMessage(m.message, m.wparam, m.lparam)) return 1;  // used up
      if (view.ended()) return 0;
      return view.behave(m);
    }
    ItemView& view;
  };

  void on_begin() override { set_filter(std::make_shared<Input>(*this)); }
  void on_show(bool shown) override {
    if (shown) post(begin_work);
  }
  void on_end() override { control->site_ends(); }
  void paint(ui::Canvas& canvas) override { control->Show(canvas, {client().width, client().height}, font()); }
  void restyled() override { control->SizeChanged(); }
  void on_timer(uint32_t id) override {
    const auto component = control->component();
    if (id == OleRecord::component_timer && component) component->OnMessage(WM_TIMER, 0, 0);
  }

  ObThis* const s_;
  const int16_t verb_;
};

// A stored component is a compound file with its size in front, in four bytes, as the field `objectdata` gives it.
constexpr size_t size_length = 4;

// Some applications have stored the compound file without its size.
std::vector<uint8_t> stored_form(db::Bytes bytes) {
  std::vector<uint8_t> stored;
  const std::span<const std::byte> all = std::as_bytes(bytes);
  const bool is_file = com::has_signature(com::Source(std::vector(all.begin(), all.end())));
  if (is_file) {
    const auto size = std::bit_cast<std::array<uint8_t, size_length>>(uint32_t(bytes.size()));
    stored.assign(size.begin(), size.end());
  }
  stored.insert(stored.end(), bytes.begin(), bytes.end());
  return stored;
}

// The members of the compound file; null when it is damaged.
std::shared_ptr<com::Element> tree_in(db::Bytes bytes) {
  const std::vector<uint8_t> stored = stored_form(bytes);
  const std::string_view all(reinterpret_cast<const char*>(stored.data()), stored.size());
  const std::string_view file = all.substr(std::min(all.size(), size_length));
  const Variant array(com::byte_array(file));
  Ref<IStorage> storage;
  if (FAILED(StgOpenBytes(array.parray, storage.out()))) return nullptr;
  return com::element_of(storage.get());
}

// Draws the icon that a person has chosen, else how the component looked, else its name. No code of the component runs,
// since the rows may come from anywhere.
void draw_stored(const com::Element& tree, ui::Canvas& canvas, ui::Size size, const ui::Font& font) {
  const std::optional<Icon> icon = load_icon(tree);
  if (icon) return draw_icon(canvas, size, *icon, font, ui::look::ink);
  const draw::ImageRef look = load_look(tree);
  if (look) {
    const auto [width, height] = look->size();
    return canvas.image(*look, {0, 0, width / look_scale, height / look_scale});
  }
  Painter painter(canvas, font);
  com::draw_name(painter, {size.width, size.height}, tree);
}

// Leaves out the picture of how they looked, which depends on the size in which they were shown.
bool same_component(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b) {
  const auto contents = [](db::Bytes bytes) -> std::vector<std::byte> {
    const std::shared_ptr<com::Element> tree = tree_in(bytes);
    if (!tree) return {};
    forget_look(*tree);
    return com::compound_bytes(*tree);
  };
  return a == b || contents(a) == contents(b);
}

}  // namespace
}  // namespace kx::ole

// Shows the item's component in a dialog, where it does what the verb says (an OLEIVERB_), and stores it afterwards.
// The grid finds this function by its name. False: the item has no component, or the person has cancelled.
extern "C" bool kx_ole_activate_item(kx::RavelinObject& rows, kx::ObThis* s, int32_t row, int column, int verb) {
  using namespace kx;
  using namespace kx::ole;
  const db::Value value = rows.item(row, column);
  const auto* const bytes = std::get_if<db::Bytes>(&value);
  if (!bytes || s->restrictions || !ui::desktop().has_user()) return false;
  const std::vector<uint8_t> before = stored_form(*bytes);
  const Bookmark bookmark = rows.bookmark(row);  // other people may change the rows while the dialog is open
  const auto view = std::make_shared<ItemView>(s, int16_t(verb));
  if (!view->control->SetBinary(before) || !view->control->component()) return false;

  const auto dialog = std::make_shared<ui::Dialog>(view->control->UserClassName(USERCLASSTYPE_FULL));
  SIZE size{};  // in pixels
  view->control->component()->ask([&] { return view->control->object()->GetExtent(&size); });
  view->set_border(ui::Border::lowered);
  dialog->add_row(/*label=*/{}, view, {std::clamp(size.width, 320, 900), std::clamp(size.height, 60, 600)});
  std::vector<uint8_t> after;
  dialog->may_finish = [&](int32_t) {
    after = view->control->GetBinary();
    return !after.empty();
  };
  constexpr int32_t ok = 0;
  const int32_t button = dialog->run({u"OK", u"Cancel"}, /*preferred=*/ui::Dialog::none);  // the component gets Enter
  if (button != ok || !rows.attached()) return false;  // cancelled, or a script has taken the rows away
  const int32_t row_now = rows.row_of(bookmark);
  if (row_now == 0) return false;
  if (same_component(after, before)) return true;
  return rows.set_item(row_now, column, db::Bytes(after));
}

// Draws a stored component into a cell of a grid, which finds this function by its name. A grid paints often, so the
// pictures are kept, as many as fill a large screen. Each is found by a hash of the bytes, their number, and the size
// of the cell. False: the bytes are damaged.
extern "C" bool kx_ole_draw_item(const kx::db::Bytes& bytes, kx::ui::Canvas& canvas, kx::ui::Rect box) {
  using namespace kx;
  using namespace kx::ole;
  constexpr int64_t most_pixels = 40'000'000;  // of all pictures together
  using Key = std::tuple<size_t, size_t, int32_t, int32_t>;
  thread_local std::map<Key, draw::ImageRef> pictures;
  thread_local int64_t kept_pixels = 0;
  if (box.width < 1 || box.height < 1) return false;
  const std::string_view all(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  const Key key{std::hash<std::string_view>()(all), all.size(), box.width, box.height};
  auto found = pictures.find(key);
  if (found == pictures.end()) {
    draw::Surface surface(box.size(), look_scale);
    const std::shared_ptr<com::Element> tree = tree_in(bytes);
    if (tree) {
      ui::Canvas own = surface.canvas();
      draw_stored(*tree, own, box.size(), ui::look::font());
    }
    const int64_t pixels = int64_t(surface.device_size().width) * surface.device_size().height;
    if (kept_pixels + pixels > most_pixels) {
      pictures.clear();
      kept_pixels = 0;
    }
    kept_pixels += pixels;
    const draw::ImageRef picture = tree ? surface.image() : nullptr;  // null: damaged
    found = pictures.emplace(key, picture).first;
  }
  if (!found->second) return false;
  canvas.image(*found->second, box);
  return true;
}
