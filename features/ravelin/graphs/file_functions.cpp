// Natives that save and import graphs, as lines of series, category and value, or as a picture.
#include "features/ravelin/files/files.h"
#include "features/ravelin/graphs/call.h"
#include "platform/file/paths.h"
#include "runtime/events/desktop_services.h"

namespace kx {

using namespace ravelin;

namespace {

const std::u16string field_names[] = {u"series", u"category", u"value"};

class Lines final : public Table {
 public:
  explicit Lines(const GraphModel& model) : model_(model) {
    uint16_t types[] = {type_string, type_void, type_void};
    const auto note = [](uint16_t& type, const Datum& d) {
      if (d.null()) return;
      const bool fits = !type || type == d.type;
      type = fits ? d.type : uint16_t(type_string);
    };
    for (size_t series = 0; series < model.series().size(); ++series)
      for (size_t point = 0; point < model.point_count(series); ++point) {
        places_.emplace_back(series, point);
        note(types[1], model.x(series, point));
        note(types[2], model.value(series, point));
      }
    for (size_t i = 0; i < 3; ++i) headings.push_back({field_names[i], {types[i] ? types[i] : uint16_t(type_string)}});
    rows = int32_t(places_.size());
  }

  Value at(int32_t row, size_t column) override {
    const auto [series, point] = places_[size_t(row)];
    if (column == 0) return Text(model_.series()[series].name);
    const Datum& datum = column == 1 ? model_.x(series, point) : model_.value(series, point);
    last_ = datum.as(headings[column].type.type).value_or(Datum());
    return last_.value();  // a text in it is only lent
  }

 private:
  const GraphModel& model_;
  std::vector<std::pair<size_t, size_t>> places_;
  Datum last_;
};

// Empty when nobody chooses one.
std::u16string ask_for_file(ObThis* s, FileQuestion::Kind kind) {
  FileQuestion question{kind, kind == FileQuestion::save ? u"Save Graph As" : u"Import Graph Data"};
  question.flags = kind == FileQuestion::save ? ask_overwrite : file_must_exist;
  question.extension = u"txt";
  question.filters = {{u"Text (*.txt)", u"*.txt"},
                      {u"CSV (*.csv)", u"*.csv"},
                      {u"XML (*.xml)", u"*.xml"},
                      {u"dBASE (*.dbf)", u"*.dbf"}};
  const FileAnswer answer = FN_AskForFiles(s, question);
  return answer && !answer->empty() ? answer->front() : u"";
}

// Files know only texts. One that is written just as we write a number or a moment is taken for it, so "007" stays.
Datum read_datum(const Cell& cell) {
  if (!cell) return {};
  const Datum text(*cell);
  for (const uint16_t type : {type_double, type_date, type_time, type_datetime})
    if (const std::optional<Datum> typed = text.as(type); typed && typed->name() == *cell) return *typed;
  return text;
}

// ([type,] [text,] first line, last line, first field), all of the range optional.
struct ImportCall : GraphCall {
  ImportCall(ObThis* s, uint32_t count, bool with_text) : GraphCall(s, count) {
    if (const OBDATA* first = count ? s->call.arguments.nodes : nullptr; first && first->is_class())
      type = FileType(choice());
    if (with_text) source = text();
    for (int32_t* bound : {&first_line, &last_line, &first_field})
      if (more()) *bound = whole();
  }

  bool add(GraphModel& to, std::span<const Cell> cells) const {
    if (cells.size() < size_t(first_field) + 1) return false;
    cells = cells.subspan(size_t(first_field - 1));
    const Place series = to.add_series(Datum(cells[0].value_or(Text())));
    const bool texts = to.settings().value_type == AxisType::text;
    Datum value;
    if (cells.size() > 2 && cells[2] && !cells[2]->empty()) value = texts ? Datum(*cells[2]) : read_datum(cells[2]);
    return series && to.add_value(*series, value, read_datum(cells[1].value_or(Text())));
  }

  // All lines or none; gives their number.
  int32_t run(const std::function<void(const RecordSink&)>& read) {
    if (!ready() || first_line < 1 || first_field < 1) return answer(node_long(-1));
    if (last_line >= 0 && last_line < first_line) return answer(node_long(-1));
    GraphModel draft = *model;
    int32_t line = 0;
    int32_t added = 0;
    try {
      read([&](std::span<const Cell> cells) {
        ++line;
        if (line >= first_line) added = add(draft, cells) ? added + 1 : -1;
        return added >= 0 && line != last_line;
      });
    } catch (const FileProblem&) {
      added = -1;
    }
    if (added > 0) {
      *model = std::move(draft);
      changed(true);
    }
    return answer(node_long(added));
  }

  int32_t run_text(Text text) {
    return run(
        [&](const RecordSink& sink) { read_table_text(text, type.value_or(FileType::text), field_names, sink); });
  }

  std::optional<FileType> type;
  Text source;
  int32_t first_line = 1;
  int32_t last_line = -1;
  int32_t first_field = 1;
};

bool save(GraphCall& call, const std::string& path, FileType type, bool headings, Encoding encoding) {
  if (type == FileType::pdf) {
    const std::shared_ptr<GraphPicture> picture = call.picture();
    const std::u16string problem = picture ? picture->save_pdf(path) : u"there is no picture";
    return problem.empty() || call.fail(problem);
  }
  try {
    Lines lines(*call.model);
    save_table(path, lines, type, headings, encoding);
    return true;
  } catch (const FileProblem& problem) {
    return call.fail(problem.reason);
  }
}

}  // namespace

int32_t fngrSaveAs(ObThis* s, uint32_t count) {
  GraphCall call(s, count);
  const bool told = call.more();
  std::u16string name(told ? call.text() : Text());
  const FileType type = told ? FileType(call.choice()) : FileType::text;
  const bool headings = !told || call.boolean();
  const uint16_t encoding = call.more() ? call.choice() : 0;
  if (call.ready() && name.empty()) name = ask_for_file(s, FileQuestion::save);
  if (!call.ready() || name.empty() || encoding > uint16_t(Encoding::utf16be)) return call.status(false);
  return call.status(
      save(call, native_path(name), told ? type : type_by_extension(name), headings, Encoding(encoding)));
}

int32_t fngrClipboard(ObThis* s, uint32_t count) {
  GraphCall call(s, count);
  const std::shared_ptr<GraphPicture> picture = call.picture();
  const std::vector<uint8_t> png = picture ? picture->png() : std::vector<uint8_t>();
  if (!png.empty()) set_clipboard(s, {{"image/png", std::string(png.begin(), png.end())}});
  return call.status(!png.empty());
}

int32_t fngrImportFile(ObThis* s, uint32_t count) {
  ImportCall call(s, count, true);
  std::u16string name(call.source);
  if (call.ready() && name.empty()) name = ask_for_file(s, FileQuestion::open);
  return call.run([&](const RecordSink& sink) {
    read_table_file(native_path(name), call.type.value_or(type_by_extension(name)), field_names, sink);
  });
}

int32_t fngrImportString(ObThis* s, uint32_t count) {
  ImportCall call(s, count, true);
  return call.run_text(call.source);
}

int32_t fngrImportClipboard(ObThis* s, uint32_t count) {
  ImportCall call(s, count, false);
  const std::optional<std::string> bytes = clipboard_bytes(s, plain_text_clip);
  return bytes ? call.run_text(to_utf16(*bytes)) : call.answer(node_long(-1));
}

}  // namespace kx
