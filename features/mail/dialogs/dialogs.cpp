// The dialogs of mail: they ask a person for a password, for recipients, or which of several people a name means.
#include "features/mail/mail.h"
#include "platform/text/text.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "platform/toolkit/lists/list_box.h"

namespace kx {
namespace {

using mail::Recipient;
using ui::Dialog, ui::Ref;

// Dialog::run() answers the number of the button that was pressed, from 0. Any other number than `ok` means that the
// dialog was cancelled.
const std::vector<std::u16string> ok_cancel = {u"OK", u"Cancel"};
constexpr int32_t ok = 0;

// The text for a recipient in a list or field. resolve_name() finds the recipient again by this text.
std::u16string line_of(const Recipient& who) {
  if (who.name.empty()) return to_utf16(who.address);
  if (who.address.empty() || who.name == who.address) return to_utf16(who.name);
  return to_utf16(who.name + " <" + who.address + ">");
}

Ref<ui::ListBox> add_list(Dialog& dialog, const std::vector<Recipient>& people) {
  const auto list = std::make_shared<ui::ListBox>();
  list->set_border(ui::Border::lowered);
  list->set_vscrollbar(true);
  list->set_accessible(u"Address book", {});
  for (const Recipient& who : people) list->add(line_of(who));
  list->set_current(0);
  dialog.add_row(/*label=*/{}, list, {.width = 420, .height = 160});
  return list;
}

// An edit in which the person writes recipients of one kind, separated by semicolons.
struct Field {
  Recipient::Kind kind;
  Ref<ui::Edit> edit;

  void add(const Recipient& who) const {
    std::u16string line = edit->text();
    if (!line.empty()) line += u"; ";
    edit->set_text(line + line_of(who));
  }

  // Adds the recipients to `people`. False when a name means nobody or several people. The name is selected then, so
  // that the person can correct it.
  bool read(std::vector<Recipient>& people) const {
    const std::u16string text = edit->text();
    size_t end = 0;
    for (size_t begin = 0; begin < text.size(); begin = end + 1) {
      end = std::min(text.find(u';', begin), text.size());
      const bool is_blank = text.find_first_not_of(u' ', begin) >= end;
      if (is_blank) continue;
      const std::vector<Recipient> meant = resolve_name(to_utf8(text.substr(begin, end - begin)));
      if (meant.size() != 1) {
        edit->focus();
        edit->select(begin, end);
        return false;
      }
      people.push_back({kind, meant[0].name, meant[0].address});
    }
    return true;
  }
};

class Dialogs final : public MailDialogs {
  std::optional<std::string> ask_password(const std::string& user) override {
    const auto dialog = std::make_shared<Dialog>(u"Mail");
    if (user.empty()) dialog->add_text(u"The mail server asks for a password.");
    else dialog->add_text(u"The mail server asks for the password of " + to_utf16(user) + u".");
    const Ref<ui::Edit> password = dialog->add_edit(u"&Password");
    password->set_password(true);
    if (dialog->run(ok_cancel) != ok) return {};
    return to_utf8(password->text());
  }

  std::optional<std::vector<Recipient>> choose_recipients(const std::vector<Recipient>& book,
                                                          const std::vector<Recipient>* chosen) override {
    const auto dialog = std::make_shared<Dialog>(u"Address book");
    const Ref<ui::ListBox> list = add_list(*dialog, book);
    std::vector<Recipient> result;
    if (!chosen) {
      dialog->run({u"Close"});
      return result;
    }
    const Field to{Recipient::to, dialog->add_edit(u"&To")};
    const Field cc{Recipient::cc, dialog->add_edit(u"&Cc")};
    for (const Recipient& who : *chosen) {
      if (who.kind == Recipient::to) to.add(who);
      if (who.kind == Recipient::cc) cc.add(who);
    }
    const auto add_current = [&](const Field& field) {
      if (list->has(list->current())) field.add(book[size_t(list->current())]);
    };
    dialog->add_button(u"&Add to To", [&] { add_current(to); });
    dialog->add_button(u"A&dd to Cc", [&] { add_current(cc); });
    dialog->on_command = [&](ui::Widget& field, int32_t code) {
      if (&field == list.get() && code == ui::ListBox::double_clicked) add_current(to);
    };
    dialog->may_finish = [&](int32_t) {  // only called for "OK"; the dialog stays open until all names are known
      result.clear();
      return to.read(result) && cc.read(result);
    };
    if (dialog->run(ok_cancel) != ok) return {};
    // The dialog has no field for recipients of blind copies, so these are kept as they were.
    for (const Recipient& who : *chosen) {
      if (who.kind == Recipient::bcc) result.push_back(who);
    }
    return result;
  }

  std::optional<Recipient> choose_one(const std::string& name, const std::vector<Recipient>& people) override {
    const auto dialog = std::make_shared<Dialog>(u"Address book");
    dialog->add_text(u"Who is meant by \"" + to_utf16(name) + u"\"?");
    const Ref<ui::ListBox> list = add_list(*dialog, people);
    dialog->on_command = [&](ui::Widget&, int32_t code) {
      if (code == ui::ListBox::double_clicked) dialog->finish(ok);
    };
    if (dialog->run(ok_cancel) != ok || !list->has(list->current())) return {};
    return people[size_t(list->current())];
  }

  std::optional<Recipient> show_details(const Recipient& who, bool may_change) override {
    const auto dialog = std::make_shared<Dialog>(to_utf16(who.name));
    const Ref<ui::Edit> address = dialog->add_edit(u"&Address", to_utf16(who.address));
    address->set_read_only(!may_change);
    dialog->may_finish = [&](int32_t) { return !may_change || mail::is_address(to_utf8(address->text())); };
    if (dialog->run(ok_cancel) != ok) return {};
    return Recipient{who.kind, who.name, to_utf8(address->text())};
  }
};

}  // namespace

// mail_dialogs() finds this function by its name, since it loads this library only when a dialog is needed.
extern "C" MailDialogs* kx_mail_dialogs() {
  static Dialogs dialogs;
  return &dialogs;
}

}  // namespace kx
