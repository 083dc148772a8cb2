// The clipboard, the beep and the desktop's own dialogs.
#include "platform/toolkit/services.h"

#include <libintl.h>
#include <locale.h>

#include "platform/draw/stock.h"
#include "platform/message/clipboard.h"
#include "platform/text/text.h"
#include "platform/toolkit/core/inside.h"

namespace kx::ui {

std::optional<std::string> clipboard(const std::string& type) {
  if (display::Display* display = desktop().display()) return display->clipboard(type);
  Clips clips = process_clipboard();
  if (clips.contains(type)) return std::optional(std::move(clips[type]));
  return std::nullopt;
}

std::vector<std::string> clipboard_types() {
  if (display::Display* display = desktop().display()) return display->clipboard_types();
  std::vector<std::string> types;
  for (const auto& [type, bytes] : process_clipboard()) types.push_back(type);
  return types;
}

void set_clipboard(std::vector<display::Clip> forms) {
  if (display::Display* display = desktop().display()) return display->set_clipboard(std::move(forms));
  Clips clips;
  for (display::Clip& form : forms) clips[form.type] = std::move(form.bytes);
  set_process_clipboard(std::move(clips));
}

std::optional<std::u16string> clipboard_text() {
  const std::optional<std::string> bytes = clipboard(display::plain_text);
  if (bytes) return std::optional(to_utf16(*bytes));
  return std::nullopt;
}

void set_clipboard_text(std::u16string_view text) { set_clipboard({{display::plain_text, to_utf8(text)}}); }

void beep() {
  if (display::Display* display = desktop().display()) display->beep();
}

// Marks the first letter, so that it works with Alt. A text in an East Asian script gets the marked letter of the
// original label in brackets after it.
static std::u16string with_letter(const std::u16string& text, char16_t original) {
  constexpr char16_t first_of_east_asia = 0x2E80;
  if (text[0] < first_of_east_asia) return u'&' + text;
  return text + u"(&" + original + u')';
}

// GTK's own labels have "_" before the marked letter. A label may have a context ("Stock label") or a colon, or no
// marked letter.
std::u16string translated(std::u16string_view label) {
  // This locale is used only in this thread and only for messages. It is null if the user's language isn't installed.
  static const locale_t language = ::newlocale(LC_MESSAGES_MASK, "", nullptr);
  constexpr const char* catalog = "gtk30";
  [[maybe_unused]] static const char* const encoding = ::bind_textdomain_codeset(catalog, "UTF-8");
  if (!language) return std::u16string(label);
  std::string name = to_utf8(label);
  std::string plain = name;
  std::ranges::replace(name, '&', '_');
  std::erase(plain, '&');
  const bool has_letter = name != plain;
  if (!has_letter) name = "_" + name;

  // Takes the first of these forms that GTK has translated. In a catalog, the character 4 stands between a context and
  // its label.
  const locale_t before = ::uselocale(language);
  std::u16string text;
  for (const std::string& key : {"Stock label\4" + name, name, name + ":", "Stock label\4" + plain, plain}) {
    const char* found = ::dgettext(catalog, key.c_str());  // dgettext answers the key itself if there is no translation
    if (text.empty() && found != key) text = to_utf16(found);
  }
  ::uselocale(before);
  if (text.empty()) return std::u16string(label);
  if (text.ends_with(u':')) text.pop_back();

  if (!has_letter) {
    const size_t bracket = text.find(u"(_");  // such as "(_C)" after a Chinese text
    if (bracket != text.npos) text.erase(bracket, std::size("(_C)") - 1);
    std::erase(text, u'_');
  } else if (text.find(u'_') == text.npos) {
    text = with_letter(text, label[label.find(u'&') + 1]);
  } else {
    std::ranges::replace(text, u'_', u'&');
  }
  return text;
}

Ref<Widget> owner_of_boxes() {
  if (const Ref<Widget> active = desktop().active()) return active;
  const std::vector<Ref<Widget>> windows = desktop().windows();  // from the top
  const auto last = std::ranges::find_if(windows, can_be_active);
  if (last == windows.end()) return nullptr;
  return *last;
}

// The dialog belongs to the desktop, so this function only waits for the event with the answer.
std::optional<display::Event::Choice> ask_desktop(const DialogStart& start) {
  static thread_local int32_t last_request = 0;
  Desktop::State& s = Desktop::State::of_thread();
  desktop().cancel_modes();
  desktop().paint_now();
  if (!desktop().display()) return {};
  const Ref<Widget> owner = owner_of_boxes();
  const int32_t request = ++last_request;
  const bool has_owner = owner && owner->visible();
  // Our windows wait for the desktop's dialog as for one of our own, in whose place this one stands. Nobody sees it.
  const auto stand_in = std::make_shared<Widget>();
  stand_in->outlives_owner = true;
  stand_in->begin_top_level(Role::dialog, has_owner ? owner.get() : nullptr);
  desktop().opened(*stand_in);
  s.dialogs[request].start = [&] { start(*s.display, request, has_owner ? owner->handle() : 0); };
  s.dialogs[request].start();
  const auto run_until = desktop().run_until;  // a copy, since the runtime may replace this function meanwhile
  run_until([&] { return s.dialogs[request].answer.has_value(); });
  const std::optional<display::Event::Choice> choice = s.dialogs.extract(request).mapped().answer;
  if (!choice && s.display) s.display->cancel(request);
  stand_in->end();
  if (owner) desktop().activate(*owner);
  return choice;
}

// The ground of windows is white, as a grey one costs toner and makes texts hard to read. Widgets store colours that
// they have mixed, so they must be told of each change of the palette, even if painting has failed.
void paint_for_paper(const std::function<void()>& paint) {
  const auto renew_colors = [] {
    for (const Ref<Widget>& window : desktop().windows()) Inside::repaint_with_palette(*window);
  };
  try {
    const look::OnPaper colors;
    look::use_palette({.face = look::window});
    renew_colors();
    paint();
  } catch (...) {
    renew_colors();
    throw;
  }
  renew_colors();
}

// In this picture, only a colour lies behind a see-through widget.
draw::ImageRef picture_of(Widget& widget, int32_t scale) {
  draw::Surface surface(widget.bounds().size(), scale);
  {
    Canvas canvas = surface.canvas();
    const Color ground = widget.parent() ? widget.parent()->back_color() : Color(look::window);
    canvas.fill(canvas.clip(), ground);
    widget.render(canvas);
  }
  return surface.image();
}

}  // namespace kx::ui
