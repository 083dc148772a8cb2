// Property pages are components: they tell what fields they have, and we show them, all in one sheet.
#include "features/ole/containers/dialogs/dialogs.h"
#include "platform/text/text.h"
#include "platform/toolkit/controls/choice.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "platform/toolkit/lists/drop_down.h"

namespace kx::ole {
namespace {

// A page of the component's, and the fields in which its properties are shown.
struct Page {
  Ref<IPropertyPage> page;
  struct Field {
    uint32_t number;  // the page's number for the field, from 0
    VARTYPE type;
    std::shared_ptr<ui::Widget> widget;
    std::u16string before;  // the value that the page has; only changed values are given to the page
  };
  std::vector<Field> fields;
};

// What a field shows, as a text that can be changed into the property's type: "1" or "0" for a box, the number of the
// choice for a list.
std::u16string shown(const Page::Field& field) {
  const auto* const box = dynamic_cast<const ui::CheckBox*>(field.widget.get());
  if (box) return box->state() == ui::Choice::State::on ? u"1" : u"0";
  const auto* const drop = dynamic_cast<const ui::DropDown*>(field.widget.get());
  if (drop) return format_text(u"%i", drop->chosen());
  return field.widget->text();
}

std::shared_ptr<ui::Widget> widget_for(const PROPPAGEFIELD& field, const Variant& value) {
  const std::optional<Variant> text = com::converted(value, VT_BSTR);
  const std::optional<Variant> number = com::converted(value, VT_I4);
  if (field.vt == VT_BOOL) {
    const auto box = std::make_shared<ui::CheckBox>();
    box->set_text(field.label);
    const bool is_on = number && number->lVal;
    box->set_state(is_on ? ui::Choice::State::on : ui::Choice::State::off);
    return box;
  }
  if (field.choices) {
    const auto drop = std::make_shared<ui::DropDown>();
    drop->set_border(ui::Border::lowered);
    std::u16string_view lines = field.choices;
    while (!lines.empty()) {
      const std::u16string_view line = lines.substr(0, lines.find(u'\n'));
      drop->list().add(line);
      lines.remove_prefix(std::min(line.size() + 1, lines.size()));
    }
    constexpr int32_t no_choice = -1;
    drop->choose(number ? number->lVal : no_choice);
    return drop;
  }
  const auto edit = std::make_shared<ui::Edit>();
  edit->set_border(ui::Border::lowered);
  edit->set_text(text ? com::text_of(text->bstrVal) : u"");
  return edit;
}

// A page that fails is left out.
void add_page(ui::Dialog& dialog, const CLSID& id, IUnknown* object, std::vector<Page>& pages) {
  Page made;
  PROPPAGEINFO info{};
  if (FAILED(CoCreateInstance(&id, CLSCTX_INPROC_SERVER, &IPropertyPage::iid, made.page.out_any()))) return;
  if (FAILED(made.page->SetObjects(1, &object))) return;
  if (FAILED(made.page->GetPageInfo(&info))) return;
  dialog.add_page(info.pszTitle ? info.pszTitle : u"");
  for (uint32_t i = 0; i < info.cFields; ++i) {
    const PROPPAGEFIELD& described = info.rgFields[i];
    Variant value;
    const HRESULT read = made.page->GetField(i, &value);
    const std::shared_ptr<ui::Widget> widget = widget_for(described, value);
    widget->set_enabled(SUCCEEDED(read));
    if (described.vt == VT_BOOL)
      dialog.add_row(u"", widget, {300, ui::Dialog::field_height});  // the box has its label itself
    else dialog.add_row(described.label, widget);
    Page::Field& field =
        made.fields.emplace_back(Page::Field{.number = i, .type = described.vt, .widget = widget, .before = {}});
    field.before = shown(field);
  }
  pages.push_back(std::move(made));
}

}  // namespace

// Pages are foreign code, so each call of one is guarded.
bool KXPropertySheet(ObThis* s, std::u16string_view title, IUnknown* object, std::span<const CLSID> ids) {
  if (!ui::desktop().has_user()) return false;
  const Ref<IUnknown> held(object);
  const auto dialog = std::make_shared<ui::Dialog>(title);
  std::vector<Page> pages;
  for (const CLSID& id : ids) guarded(s, [&] { add_page(*dialog, id, held.get(), pages); });
  if (pages.empty()) return false;

  // When a page refuses a value, its field gets the focus, and the sheet stays open.
  const auto apply = [&] {
    for (size_t i = 0; i < pages.size(); ++i) {
      for (Page::Field& field : pages[i].fields) {
        const std::u16string now = shown(field);
        if (now == field.before) continue;
        std::optional<Variant> value = com::converted(Variant(std::u16string_view(now)), field.type);
        HRESULT set = E_UNEXPECTED;  // the result when the text can't become a value of the type, or the page faults
        if (value) guarded(s, [&] { set = pages[i].page->SetField(field.number, &*value); });
        if (FAILED(set)) {
          dialog->show_page(int32_t(i));
          field.widget->focus();
          return false;
        }
        field.before = now;
      }
      HRESULT done = E_UNEXPECTED;
      guarded(s, [&] {
        done = S_OK;
        if (pages[i].page->IsPageDirty() == S_OK) done = pages[i].page->Apply();
      });
      if (FAILED(done)) {
        dialog->show_page(int32_t(i));
        return false;
      }
    }
    return true;
  };
  dialog->may_finish = [&](int32_t) { return apply(); };  // isn't called for "Cancel"
  dialog->add_button(u"&Apply", apply);
  dialog->run({u"OK", u"Cancel"});
  // The last reference runs the page's destructor, so this is guarded, too.
  for (Page& shown_page : pages) {
    guarded(s, [&] {
      shown_page.page->SetObjects(0, nullptr);
      shown_page.page = {};
    });
  }
  return true;
}

}  // namespace kx::ole
