// What a component sees of the window around its control while it is active in place. The window shows the component's
// menus among its own, and knows the component as its Guest (features/windows/window.h).
#include "features/ole/containers/sites.h"
#include "features/windows/menus/menus.h"
#include "features/windows/sheets.h"
#include "platform/toolkit/menus/menu.h"
#include "runtime/typedef/ids/window.h"

namespace kx::ole {
namespace {

constexpr int deepest = 8;           // how deep menus can lie within menus
constexpr size_t most_items = 1000;  // in one menu, and also of items that can be chosen in all menus together

// Makes the frame's menus of those that a component gives. Choosing an item calls the component with the number that
// the component has given to the item. The toolkit knows the item by another number, its command.
class Menus {
 public:
  explicit Menus(std::span<const OLEMENUITEM> given) {
    for (const OLEMENUITEM& title : given) {
      auto item = std::make_shared<ui::MenuItem>();
      fill(*item, title, /*depth=*/0);
      const auto group = int32_t(title.id);  // a title's number says where in the bar it belongs (OLEMENU_...)
      guest_->titles.emplace_back(group, std::move(item));
    }
  }

  // Menus that outlive the component do nothing.
  ui::Ref<const Guest> ready(const std::shared_ptr<Component>& component) {
    guest_->chosen = [ids = std::move(ids_), weak = std::weak_ptr(component)](uint16_t command) {
      const auto component = weak.lock();
      const size_t index = size_t(command - Guest::first_command);
      if (!component || index >= ids.size()) return;
      component->ask(component->ui_object, [&](auto& object) { return object.OnCommand(ids[index]); });
    };
    guest_->activated = [weak = std::weak_ptr(component)](bool frame, bool active) {
      const auto component = weak.lock();
      if (!component) return;
      component->ask(component->ui_object, [&](auto& object) {
        if (frame) return object.OnFrameWindowActivate(active);
        return object.OnDocWindowActivate(active);
      });
    };
    guest_->resized = [weak = std::weak_ptr(component)] {
      const auto component = weak.lock();
      if (component) component->ResizeBorder();
    };
    guest_->displaced = [weak = std::weak_ptr(component)] {
      const auto component = weak.lock();
      if (component) component->UIDeactivate();
    };
    return guest_;
  }

 private:
  // An item without a text is a line between others.
  void fill(ui::MenuItem& item, const OLEMENUITEM& from, int depth) {
    item.text = from.text ? from.text : u"-";  // by which the toolkit knows such a line
    item.enabled = !(from.flags & MF_GRAYED);
    item.checked = from.flags & MF_CHECKED;
    const bool can_be_chosen = from.count == 0 && from.text;
    if (can_be_chosen && ids_.size() < most_items) {
      item.command = uint16_t(Guest::first_command + ids_.size());
      ids_.push_back(from.id);
    }
    if (depth >= deepest) return;
    for (const OLEMENUITEM& below : std::span(from.items, from.count)) {
      if (item.items.size() >= most_items) return;
      item.items.push_back(std::make_shared<ui::MenuItem>());
      fill(*item.items.back(), below, depth + 1);
    }
  }

  const std::shared_ptr<Guest> guest_ = std::make_shared<Guest>();
  std::vector<uint32_t> ids_;  // the component's numbers of the items, by command
};

// The window stays disabled if its script wants that.
void enable_window_again(Component& component) {
  const ui::Ref<ui::Widget> window = std::exchange(component.disabled_window, {}).lock();
  const ui::Ref<CtlData> record = FN_GetWindowRecord(window.get());
  if (record) window->set_enabled(record->flag(ids::window::enabled));
}

// What an active component knows of the window around its control.
class Frame final : public com::Object<IOleInPlaceFrame> {
 public:
  explicit Frame(const std::shared_ptr<Component>& component) : link_(component) {}

  HRESULT GetWindow(uint32_t* handle) override {
    const auto component = link_.lock();
    if (!component) return E_FAIL;
    *handle = component->site()->shown_on().top_level()->handle();
    return S_OK;
  }
  HRESULT SetActiveObject(IOleInPlaceActiveObject* object, const OLECHAR*) override {
    const auto component = link_.lock();
    if (!component) return E_FAIL;
    component->ui_object = object;
    return S_OK;
  }
  HRESULT SetMenu(const OLEMENUITEM* menus, uint32_t count) override {
    const auto component = link_.lock();
    if (!component || component->drawing) return E_FAIL;  // new menus can run scripts, but painting must not
    if (!menus) count = 0;
    if (count == 0 && !component->guest) return S_OK;  // the frame shows no menus of the component, and gets none
    return enter_frame(component, {menus, count}) ? S_OK : E_FAIL;
  }
  HRESULT SetStatusText(const OLECHAR* text) override {
    const auto component = link_.lock();
    if (!component) return E_FAIL;
    const ui::Ref<WindowRecord> window = menu_window(component->site());
    if (!window) return E_FAIL;
    return FN_SetMicroHelp(*window, text ? text : u"") == 1 ? S_OK : E_FAIL;
  }
  HRESULT EnableModeless(int32_t enable) override {
    const auto component = link_.lock();
    if (!component) return E_FAIL;
    if (enable) {
      enable_window_again(*component);
      return S_OK;
    }
    const ui::Ref<ui::Widget> window = component->site()->shown_on().top_level();
    component->disabled_window = window;
    window->set_enabled(false);
    return S_OK;
  }
  HRESULT GetBorder(SIZE* frame) override {
    const auto component = link_.lock();
    if (!component) return E_FAIL;
    const ui::Size area = component->BorderArea();
    *frame = {area.width, area.height};
    return S_OK;
  }
  HRESULT RequestBorderSpace(const BORDERWIDTHS* wanted) override {
    const auto component = link_.lock();
    if (!component) return E_FAIL;
    if (!wanted) return E_POINTER;
    const bool granted = component->RequestBorderSpace({wanted->left, wanted->top, wanted->right, wanted->bottom});
    return granted ? S_OK : INPLACE_E_NOTOOLSPACE;
  }
  HRESULT SetBorderSpace(const BORDERWIDTHS* wanted) override {
    const auto component = link_.lock();
    if (!component) return E_FAIL;
    if (!wanted) return E_POINTER;
    if (component->drawing) return E_FAIL;
    return component->SetBorderSpace({wanted->left, wanted->top, wanted->right, wanted->bottom});
  }

 private:
  const ComponentLink link_;
};

}  // namespace

ui::Ref<WindowRecord> menu_window(ControlSite* site) {
  if (!site) return nullptr;
  const ui::Ref<CtlData> record = FN_FindRecordOfWindowOrParent(&site->shown_on());
  const ui::Ref<WindowRecord> window = record ? record->window() : nullptr;
  if (!window || window->kind != WindowKind::child) return window;
  // A child window lies within another one. The menu bar is that of the top-level window.
  return std::dynamic_pointer_cast<WindowRecord>(FN_GetWindowRecord(window->widget->top_level().get()));
}

Ref<IOleInPlaceFrame> in_place_frame(const std::shared_ptr<Component>& component) { return new Frame(component); }

bool enter_frame(const std::shared_ptr<Component>& component, std::span<const OLEMENUITEM> menus) {
  const ui::Ref<WindowRecord> window = menu_window(component->site());
  if (!window) return false;
  const ui::Ref<const Guest> last = guest_within(*frame_of(*window));
  if (last && last != component->guest) last->displaced();
  if (!component->site()) return false;  // that has closed the window
  component->guest = Menus(menus).ready(component);
  set_menu_guest(*window, component->guest);
  return true;
}

void leave_frame(Component& component) {
  enable_window_again(component);  // the component may have forgotten to
  component.SetBorderSpace({});
  const ui::Ref<const Guest> guest = std::exchange(component.guest, nullptr);
  if (!guest) return;
  const ui::Ref<WindowRecord> window = menu_window(component.site());
  if (window && window->guest == guest) set_menu_guest(*window, nullptr);
}

}  // namespace kx::ole
