// Where a linked component comes from: shown, updated, changed, or forgotten.
#include "features/ole/containers/component.h"
#include "features/ole/containers/dialogs/dialogs.h"
#include "platform/text/text.h"
#include "platform/toolkit/controls/choice.h"
#include "platform/toolkit/controls/label.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "runtime/events/dialogs.h"

namespace kx::ole {
namespace {

// The name of what the component is linked to; empty when the link has been cut.
std::u16string source_of(Component& component) {
  BSTR name = nullptr;
  component.ask([&]() -> HRESULT {
    const Ref<IMoniker> source = com::moniker_of(component.object.get());
    if (!source) return S_FALSE;
    return source->GetDisplayName(&name);
  });
  return com::take_text(name);
}

// A new source is set at once. Whether the component follows its source is set only with OK.
void edit_link(const std::shared_ptr<Component>& component) {
  const auto dialog = std::make_shared<ui::Dialog>(u"Links");
  const std::shared_ptr<ui::Edit> source = dialog->add_edit(u"&Source", source_of(*component));
  const auto automatic = std::make_shared<ui::CheckBox>();
  const auto state = std::make_shared<ui::Label>();
  automatic->set_text(u"Follow the source &automatically");
  uint32_t option = OLEUPDATE_ALWAYS;
  component->ask([&] { return component->link->GetUpdateOptions(&option); });
  automatic->set_state(option == OLEUPDATE_ALWAYS ? ui::Choice::State::on : ui::Choice::State::off);
  state->takes_focus = false;
  constexpr ui::Size line{380, 20};  // pixels
  dialog->add_row(/*label=*/{}, automatic, line);
  dialog->add_row(/*label=*/{}, state, line);

  const auto show_state = [&] {
    const HRESULT now = component->ask([&] { return component->link->IsUpToDate(); });
    if (source_of(*component).empty()) return state->set_text(u"The link has been cut.");
    switch (now) {
      case S_OK: return state->set_text(u"The link is up to date.");
      case S_FALSE: return state->set_text(u"The source has changed.");
      default: return state->set_text(u"The source isn't available.");
    }
  };
  // The link gets the source that the person has entered. False: there is no such source.
  const auto take_source = [&] {
    if (source->text() == source_of(*component)) return true;
    const HRESULT set = component->ask([&]() -> HRESULT {
      if (source->text().empty()) return component->link->SetSourceMoniker(nullptr);  // cuts the link
      Ref<IMoniker> moniker;
      const HRESULT named = MkParseDisplayName(source->text().c_str(), moniker.out());
      if (FAILED(named)) return named;
      return component->link->SetSourceMoniker(moniker.get());
    });
    show_state();
    return SUCCEEDED(set);
  };
  dialog->add_button(u"&Update Now", [&] {
    take_source();
    component->ask([&] { return component->link->Update(); });
    show_state();
  });
  dialog->add_button(u"&Change Source...", [&] {
    const FileAnswer answer =
        ask_for_files(component->session(), {.title = u"Change Source", .flags = file_must_exist});
    if (!answer || answer->empty()) return;
    source->set_text(answer->front());
    take_source();
  });
  dialog->add_button(u"&Break Link", [&] {
    source->set_text({});
    take_source();
  });
  dialog->may_finish = [&](int32_t) { return take_source(); };  // with a wrong source, OK doesn't close the dialog
  show_state();
  constexpr int32_t ok = 0;
  if (dialog->run({u"OK", u"Cancel"}) != ok) return;
  const bool follows = automatic->state() == ui::Choice::State::on;
  component->ask([&] { return component->link->SetUpdateOptions(follows ? OLEUPDATE_ALWAYS : OLEUPDATE_ONCALL); });
}

}  // namespace

// Updates the link. If that fails, the person may look at the link and change it.
void UpdateLinksDialog(KXOLEIP& control) {
  const std::shared_ptr<Component> component = control.component();
  if (!component || !component->link) return;
  const HRESULT updated = component->ask([&] { return component->link->Update(); });
  if (SUCCEEDED(updated) || !ui::desktop().has_user()) return;
  const auto dialog = std::make_shared<ui::Dialog>(u"Link Connection Invalid");
  dialog->add_text(u"Some links could not be updated because their sources are presently unavailable.");
  constexpr int32_t ok = 0;
  constexpr int32_t links = 1;
  if (dialog->run({u"OK", u"&Links..."}, /*preferred=*/ok, /*cancel=*/ok) == links) edit_link(component);
}

}  // namespace kx::ole
