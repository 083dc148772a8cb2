// The global functions that print, and `print` of windows and controls.
#include <cmath>
#include <filesystem>

#include "features/printing/dialogs.h"
#include "features/printing/printing.h"
#include "features/printing/script_job.h"
#include "features/windows/control.h"
#include "features/windows/resources.h"
#include "features/windows/sheets.h"
#include "platform/text/text.h"
#include "platform/toolkit/services.h"
#include "runtime/events/app_info.h"
#include "runtime/events/window_layer.h"
#include "runtime/model/feature.h"
#include "runtime/model/ravelin.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace printing {
namespace {

struct Printing : FeatureState {
  print::Settings settings;
  std::map<int32_t, std::shared_ptr<ScriptJob>> jobs;  // by number: a print::Job each, with its fonts and cursor
  int32_t last_number = 0;  // no number is given twice, so an old number can't reach a later job

  void run_ends(ObThis*) override { jobs.clear(); }
};

// Null for a number that no open job has.
std::shared_ptr<ScriptJob> find_job(ObThis* s, int32_t number) {
  const auto& jobs = state_of<Printing>(s).jobs;
  const auto found = jobs.find(number);
  if (found == jobs.end() || !found->second->job->is_open()) return nullptr;
  return found->second;
}

// The call of a function whose first argument is a job's number: that job, the other arguments, and the answer.
struct JobCall : Arguments {
  JobCall(ObThis* s, uint32_t count) : Arguments(s, count), id(whole()), job(find_job(s, id)) {}
  const int32_t id;
  const std::shared_ptr<ScriptJob> job;

  bool ready() const { return job && !null; }  // the job is open, and no argument was null
  ScriptJob* operator->() const { return job.get(); }
  draw::Point point() { return {integer(), integer()}; }
  draw::Size size() { return {integer(), integer()}; }
  // Answers the number as an integer of the script language, or -1 if it is negative or too large.
  int32_t value(int32_t number) {
    const bool fits = number >= 0 && number <= INT16_MAX;
    return answer(node_integer(fits ? int16_t(number) : int16_t(-1)));
  }
  int32_t status(bool done) { return value(done ? 1 : -1); }  // for functions that only tell whether they have worked
  // Draws on the open page, and ends the call.
  int32_t mark(const std::function<void(draw::Canvas&)>& marks) {
    if (!ready()) return status(false);
    job->draw(marks);
    return status(true);
  }
};

// A thickness of 0 is the thinnest line that paper shows well: 4 thousandths of an inch.
draw::Pen pen_of(int32_t thickness) { return {draw::Color{}, thickness ? thickness : 4}; }

// (job, x, y, width, height [, width and height of the corners], thickness)
int32_t print_shape(ObThis* s, uint32_t count, bool oval) {
  JobCall call(s, count);
  const draw::Point at = call.point();
  const draw::Size size = call.size();
  draw::Size radii;
  if (count > 6) radii = call.size();
  const int32_t thickness = call.integer();
  if (size.width < 0 || size.height < 0 || thickness < 0) return call.status(false);
  // The size of the ellipse that rounds each corner. An ellipse as large as the shape makes the shape an oval.
  const draw::Size corners = oval ? size : draw::Size{2 * radii.width, 2 * radii.height};
  return call.mark([&](draw::Canvas& canvas) {
    canvas.rectangle({at.x, at.y, size.width, size.height}, pen_of(thickness), {}, corners);
  });
}

// Prints a picture. If only the width or only the height is 0, it follows from the other one. If both are 0, each pixel
// of the picture becomes 1/96 inch wide and high.
int32_t print_picture(JobCall& call, const draw::ImageRef& picture, draw::Point at, draw::Size size) {
  if (!picture || size.width < 0 || size.height < 0) return call.status(false);
  const draw::Size own = picture->size();
  if (size == draw::Size()) size = {mils(own.width), mils(own.height)};
  else if (!size.width) size.width = int32_t(int64_t(size.height) * own.width / own.height);
  else if (!size.height) size.height = int32_t(int64_t(size.width) * own.height / own.width);
  return call.mark([&](draw::Canvas& canvas) { canvas.image(*picture, {at.x, at.y, size.width, size.height}); });
}

// A picture of what the widgets show in this area of the screen. The list begins with the topmost widget. The picture
// is twice as fine as the screen, since paper shows every pixel.
draw::ImageRef picture_of_area(draw::Rect area, std::span<const Ref<ui::Widget>> from_the_top) {
  if (area.empty()) return nullptr;
  draw::Surface surface(area.size(), /*scale=*/2);
  draw::Canvas canvas = surface.canvas();
  canvas.fill(canvas.clip(), draw::Color::hex(0xFFFFFF));
  ui::paint_for_paper([&] {
    for (auto widget = from_the_top.rbegin(); widget != from_the_top.rend(); ++widget) {
      const draw::Canvas::Within place(canvas, (*widget)->screen_bounds().moved(-area.x, -area.y));
      (*widget)->render(canvas);
    }
  });
  return surface.image();
}

// A picture of a window without its frame, or of a whole control; null if the object isn't shown.
draw::ImageRef picture_of_object(OB_OBJECT_BASE* object) {
  const Ref<CtlData> record = FN_GetObjectWindowRecord(object);
  if (!record) return nullptr;
  const ui::Widget& widget = *record->widget;
  const bool is_window = record->classId == ids::type::window;
  const draw::Rect area = is_window ? widget.client().moved(widget.to_screen({})) : widget.screen_bounds();
  return picture_of_area(area, {&record->widget, 1});
}

// A picture of the screen with this application's windows alone: what other programs show is not ours to read.
draw::ImageRef picture_of_screen() {
  std::vector<Ref<ui::Widget>> windows = ui::desktop().windows();
  std::erase_if(windows, [](const Ref<ui::Widget>& window) { return !window->visible(); });
  return picture_of_area(ui::desktop().screen(), windows);
}

// (job, x, y [, width, height]). The picture is made only if the job is open.
int32_t print_pixels(ObThis* s, uint32_t count, const std::function<draw::ImageRef()>& take_picture) {
  JobCall call(s, count);
  const draw::Point at = call.point();
  draw::Size size;
  if (call.more()) size = call.size();
  if (!call.ready()) return call.status(false);
  return print_picture(call, take_picture(), at, size);
}

// The face to print with. If the font's own face isn't installed, `family` decides.
std::u16string face_for(const draw::Font& font, uint16_t family) {
  using namespace ids::fontfamily;
  if (family == anyfont || family == swiss) {
    const bool is_any_sans = font.face.empty() && !font.fixed_pitch;
    return is_any_sans ? u"Sans" : font.face;  // for a face that isn't installed, the drawing library finds another
  }
  if (std::ranges::binary_search(draw::installed_faces(), font.face, NameLess())) return font.face;
  const bool is_typewriter = font.fixed_pitch || family == modern;
  return is_typewriter ? u"Monospace" : u"Serif";
}

// Some functions take either a text or a number as the same argument, and only its type tells which it is.
bool is_text_argument(ObThis* s, uint32_t index) {
  const OBDATA* node = &s->call.arguments[index];
  if (node->is_reference()) node = referred_place(s, *node->ref);
  if (!node) return false;
  return node->type == type_string || node->type == type_character;
}

// (job [, tab before], text [, tab after])
int32_t print_text(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  const bool begins_with_text = count == 2 || (count == 3 && is_text_argument(s, 1));
  int32_t before = -1;
  if (!begins_with_text) before = call.integer();
  const Text text = call.text();
  int32_t after = -1;
  if (call.more()) after = call.integer();
  if (call.ready()) call->write(before, text, after);
  return call.status(call.ready());
}

void stop_reports(ObThis* s) {
  if (!s->app_info || !s->app_info->windows) return;
  for (const WindowLayer::Shown& shown : s->app_info->windows->shown()) {
    if (shown.system_class != ids::type::ravelin) continue;
    if (const Ref<ui::Widget> widget = ui::Widget::find(shown.handle)) widget->send(cancel_printing_message);
  }
}

// Lets the user change the settings. Answers 1 if the user accepts them, 0 if the user cancels, and -1 if there is
// nobody to ask.
int32_t set_up(ObThis* s, bool (*dialog)(print::Settings&)) {
  Arguments call(s);
  if (!main_window(s) || !ui::desktop().has_user()) return call.answer(node_integer(-1));
  print::Settings chosen = settings(s);
  const bool accepted = dialog(chosen);
  if (accepted) settings(s) = chosen;
  return call.answer(node_integer(accepted));
}

}  // namespace

print::Settings& settings(ObThis* s) {
  print::Settings& of_session = state_of<Printing>(s).settings;
  of_session.may_write_files = !s->restrictions;
  return of_session;
}

std::shared_ptr<print::Job> job_numbered(ObThis* s, uint32_t number) {
  const std::shared_ptr<ScriptJob> found = find_job(s, int32_t(number));
  return found ? found->job : nullptr;
}

bool close(ObThis* s, print::Job& job) {
  if (!job.close()) return false;
  if (job.written().empty() || !any_window_open(s)) return true;
  const std::u16string path = to_utf16(std::filesystem::absolute(job.written()).lexically_normal().string());
  for (const Ref<WindowRecord>& window : Windows::of(s).all()) {
    if (window->kind == WindowKind::frame) FN_SetMicroHelp(*window, path);  // in its status line
  }
  return true;
}

}  // namespace printing

using namespace printing;

// ---- Jobs

// ([name [, ask]]): answers the number of the new job, or -1.
int32_t fnPrintOpen(ObThis* s, uint32_t count) {
  Arguments call(s, count);
  Text name;
  if (call.more()) name = call.text();
  const bool ask = call.more() && call.boolean();
  print::Settings chosen = settings(s);
  if (call.null) return call.answer(node_long(-1));
  if (ask && !ask_before_printing(s, chosen)) return call.answer(node_long(-1));
  const std::shared_ptr<print::Job> job = print::Job::to_printer(name, chosen);
  if (!job) return call.answer(node_long(-1));
  Printing& state = state_of<Printing>(s);
  ++state.last_number;
  state.jobs[state.last_number] = std::make_shared<ScriptJob>(job);
  return call.answer(node_long(state.last_number));
}

int32_t fnPrintClose(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  state_of<Printing>(s).jobs.erase(call.id);
  return call.status(call.ready() && close(s, *call->job));
}

int32_t fnPrintCancel(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  if (!call.null) stop_reports(s);
  if (call.ready()) call->job->cancel();
  state_of<Printing>(s).jobs.erase(call.id);
  return call.status(call.ready());
}

int32_t fnPrintPage(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  if (!call.ready()) return call.status(false);
  call->turn_page();
  return call.status(true);
}

// (job, text [, the character that stands for 0]): sends bytes to the printer as they are.
int32_t fnPrintSend(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  std::u16string text(call.text());
  int16_t zero = 0;
  if (call.more()) zero = call.integer();
  if (zero > 0) std::ranges::replace(text, char16_t(zero), u'\0');
  if (!call.ready()) return call.status(false);
  const std::optional<std::string> bytes = to_ansi(text);
  if (bytes) call->job->send(*bytes);
  return call.status(bytes.has_value());
}

// ---- Text

// Called with a text, this prints the text. Called with (job, x, y [, width, height]), it prints the object whose
// function was called.
int32_t fnPrint(ObThis* s, uint32_t count) {
  const bool has_only_numbers = count == 3 && !is_text_argument(s, 1) && !is_text_argument(s, 2);
  const bool is_object = count == 5 || has_only_numbers;
  if (!is_object) return print_text(s, count);
  return print_pixels(s, count, [s] { return picture_of_object(ot_get_curr_obinst_expr(s)); });
}

int32_t fnPrintText(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  const Text text = call.text();
  const draw::Point at = call.point();
  int number = -1;
  if (call.more()) number = call.integer();
  std::optional<int> font;  // empty: the font that printsetfont has set
  if (number != -1) font = number;
  if (!call.ready()) return call.value(-1);
  if (font && !call->has_font(*font)) return call.value(-1);
  return call.value(call->write_at(text, at, font));
}

// (job, number, face, height, weight, pitch, family, italic, underline)
int32_t fnPrintDefineFont(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  const int number = call.integer();
  draw::Font font{std::u16string(call.text())};
  const int height = std::abs(call.integer());
  const int weight = call.integer();
  font.height = float(height ? height : usual_font_height);
  font.weight = int16_t(weight > 0 ? std::clamp(weight, 100, 1000) : 400);
  font.fixed_pitch = call.choice() == ids::fontpitch::fixed;
  const uint16_t family = call.choice();
  font.italic = call.boolean();
  font.underline = call.boolean();
  if (!call.ready() || number < 1 || number > 255) return call.status(false);
  font.face = face_for(font, family);
  call->define_font(number, std::move(font));
  return call.status(true);
}

int32_t fnPrintSetFont(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  const int number = call.integer();
  if (!call.ready() || !call->has_font(number)) return call.value(-1);
  return call.value(call->set_font(number));
}

int32_t fnPrintSetSpacing(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  const double factor = call.number();
  const bool valid = call.ready() && factor > 0 && factor <= 1000;
  if (valid) call->set_spacing(factor);
  return call.status(valid);
}

int32_t fnPrintWidth(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  const Text text = call.text();
  return call.value(call.ready() ? call->width_of(text) : -1);
}

int32_t fnPrintX(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  return call.value(call.ready() ? call->cursor().x : -1);
}

int32_t fnPrintY(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  return call.value(call.ready() ? call->cursor().y : -1);
}

// ---- Shapes, pictures and reports

int32_t fnPrintLine(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  const draw::Point from = call.point();
  const draw::Point to = call.point();
  const int32_t thickness = call.integer();
  if (thickness < 0) return call.status(false);
  return call.mark([&](draw::Canvas& canvas) { canvas.line(from, to, pen_of(thickness)); });
}

int32_t fnPrintRect(ObThis* s, uint32_t count) { return print_shape(s, count, /*oval=*/false); }
int32_t fnPrintOval(ObThis* s, uint32_t count) { return print_shape(s, count, /*oval=*/true); }
int32_t fnPrintRoundRect(ObThis* s, uint32_t count) { return print_shape(s, count, /*oval=*/false); }

int32_t fnPrintBitmap(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  const Text name = call.text();
  const draw::Point at = call.point();
  const draw::Size size = call.size();
  if (!call.ready()) return call.status(false);
  return print_picture(call, FN_ResCreateBitmap(s, name), at, size);
}

int32_t fnPrintScreen(ObThis* s, uint32_t count) { return print_pixels(s, count, picture_of_screen); }

int32_t fnPrintRavelin(ObThis* s, uint32_t count) {
  JobCall call(s, count);
  OB_OBJECT_BASE* const object = call.object();
  if (!call.ready() || !object) return call.status(false);
  RavelinEngine* const engine = FN_ZQBindEngine();
  if (!engine) return call.status(false);
  const std::shared_ptr<RavelinObject> report = engine->object_of(s, object);
  if (!report) return call.status(false);
  call->leave_page();  // the report makes pages of its own
  const bool printed = report->print_into(uint32_t(call.id));
  call->leave_page();  // what the script prints next begins on a new page
  return call.status(printed);
}

// ---- Printers

int32_t fnPrintSetup(ObThis* s, uint32_t) { return set_up(s, choose_paper); }
int32_t fnSetupPrinter(ObThis* s, uint32_t) { return set_up(s, choose_printer); }

int32_t fnSetPrinter(ObThis* s, uint32_t) {
  Arguments call(s);
  const Text name = call.text();
  if (call.null) {
    call.null = false;  // or the answer would be null, not -1
    return call.answer(node_integer(-1));
  }
  const std::vector<std::u16string> known = print::printers(settings(s).may_write_files);
  const auto found = std::ranges::find_if(known, [name](Text each) { return same_name(each, name); });
  if (found == known.end()) return call.answer(node_integer(-1));
  settings(s).printer = *found;
  return call.answer(node_integer(1));
}

int32_t fnGetPrinter(ObThis* s, uint32_t) {
  const print::Settings& now = settings(s);
  std::u16string name = now.printer.empty() ? print::default_printer() : now.printer;
  if (!now.may_write_files && same_name(name, print::pdf_printer)) name.clear();
  return Arguments(s).answer_text(name);
}

int32_t fnGetPrinters(ObThis* s, uint32_t) {
  std::u16string lines;
  for (const std::u16string& name : print::printers(settings(s).may_write_files)) {
    if (!lines.empty()) lines += u'\n';
    lines += name;
  }
  return Arguments(s).answer_text(lines);
}

}  // namespace kx
