// Property pages are components: they tell what fields they have, and we show them, all in one sheet.
#include "features/ole/containers/dialogs/dialogs.h"
#include "platform/text/text.h"
#include "platform/toolkit/controls/choice.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "platform/toolkit/lists/drop_down.h"

namespace kx::ole {
namespace {

struct Page {
  Ref<IPropertyPage> page;
  struct Field {
    uint32_t number;
    VARTYPE type;
    std::shared_ptr<ui::Widget> widget;
    std::u16string before;
  };
  std::vector<Field> fields;
};

// What a field shows, as the text that the page gave or will get.
std::u16string shown(const Page::Field& field) {
  if (const auto* box = dynamic_cast<const ui::CheckBox*>(field.widget.get()))
    return box->state() == ui::Choice::State::on ? u"1" : u"0";
  if (const auto* drop = dynamic_cast<const ui::DropDown*>(field.widget.get()))
    return format_text(u"%i", drop->chosen());
  return field.widget->text();
}

std::shared_ptr<ui::Widget> widget_for(const PROPPAGEFIELD& field, const Variant& value) {
  const std::optional<Variant> text = com::changed(value, VT_BSTR);
  const std::optional<Variant> number = com::changed(value, VT_I4);
  if (field.vt == VT_BOOL) {
    const auto box = std::make_shared<ui::CheckBox>();
    box->set_text(field.label);
    box->set_state(number && number->lVal ? ui::Choice::State::on : ui::Choice::State::off);
    return box;
  }
  if (field.choices) {
    const auto drop = std::make_shared<ui::DropDown>();
    drop->set_border(ui::Border::lowered);
    const std::u16string lines = field.choices;
    for (size_t begin = 0, end; begin < lines.size(); begin = end + 1) {
      end = std::min(lines.find(u'\n', begin), lines.size());
      drop->list().add(std::u16string_view(lines).substr(begin, end - begin));
    }
    drop->choose(number ? number->lVal : -1);
    return drop;
  }
  const auto edit = std::make_shared<ui::Edit>();
  edit->set_border(ui::Border::lowered);
  edit->set_text(text ? com::text_of(text->bstrVal) : u"");
  return edit;
}

}  // namespace

bool KXPropertySheet(ObThis* s, std::u16string_view title, IUnknown* object, std::span<const CLSID> ids) {
  if (!ui::desktop().has_user()) return false;
  const Ref<IUnknown> held(object);
  const auto dialog = std::make_shared<ui::Dialog>(title);
  std::vector<Page> pages;
  for (const CLSID& id : ids)
    guarded(s, [&] {
      Page one;
      PROPPAGEINFO info{};
      IUnknown* const objects[] = {held.get()};
      if (FAILED(CoCreateInstance(&id, CLSCTX_INPROC_SERVER, &IPropertyPage::iid, one.page.out_any())) ||
          FAILED(one.page->SetObjects(1, objects)) || FAILED(one.page->GetPageInfo(&info)))
        return;
      dialog->add_page(info.pszTitle ? info.pszTitle : u"");
      for (uint32_t i = 0; i < info.cFields; ++i) {
        const PROPPAGEFIELD& field = info.rgFields[i];
        Variant value;
        const bool there = SUCCEEDED(one.page->GetField(i, &value));
        const std::shared_ptr<ui::Widget> widget = widget_for(field, value);
        widget->set_enabled(there);
        dialog->add_row(field.vt == VT_BOOL ? u"" : field.label, widget, {field.vt == VT_BOOL ? 300 : 0, 22});
        one.fields.push_back({i, field.vt, widget, {}});
        one.fields.back().before = shown(one.fields.back());
      }
      pages.push_back(std::move(one));
    });
  if (pages.empty()) return false;

  // A value that a page refuses gets the focus, and the sheet stays.
  const auto apply = [&] {
    for (size_t i = 0; i < pages.size(); ++i) {
      for (Page::Field& field : pages[i].fields) {
        const std::u16string now = shown(field);
        if (now == field.before) continue;
        std::optional<Variant> value = com::changed(Variant(std::u16string_view(now)), field.type);
        HRESULT set = E_UNEXPECTED;
        if (value) guarded(s, [&] { set = pages[i].page->SetField(field.number, &*value); });
        if (FAILED(set)) {
          dialog->show_page(int32_t(i));
          field.widget->focus();
          return false;
        }
        field.before = now;
      }
      HRESULT done = E_UNEXPECTED;
      guarded(s, [&] { done = pages[i].page->IsPageDirty() == S_OK ? pages[i].page->Apply() : S_OK; });
      if (FAILED(done)) {
        dialog->show_page(int32_t(i));
        return false;
      }
    }
    return true;
  };
  dialog->may_finish = [&](int32_t) { return apply(); };
  dialog->add_button(u"&Apply", apply);
  dialog->run({u"OK", u"Cancel"});
  for (Page& one : pages)
    guarded(s, [&] {
      one.page->SetObjects(0, nullptr);
      one.page = {};
    });
  return true;
}

}  // namespace kx::ole
