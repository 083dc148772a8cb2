// Natives that save and import graphs, as lines of series, category and value, or as a picture.
#include "features/ravelin/files/files.h"
#include "features/ravelin/graphs/call.h"
#include "platform/file/paths.h"
#include "runtime/events/desktop_services.h"

namespace kx {

using namespace ravelin;

namespace {

// The headings of a saved table. In XML that is imported, elements with these names have the fields.
const std::u16string field_names[] = {u"series", u"category", u"value"};

// A graph as the table that is saved, with a line for each value.
class Lines final : public Table {
 public:
  explicit Lines(const GraphModel& model) : model_(model) {
    uint16_t category_type = type_void;
    uint16_t value_type = type_void;
    for (size_t series = 0; series < model.series().size(); ++series) {
      for (size_t point = 0; point < model.point_count(series); ++point) {
        places_.emplace_back(series, point);
        admit(category_type, model.x(series, point));
        admit(value_type, model.value(series, point));
      }
    }
    add_heading(field_names[0], type_string);
    add_heading(field_names[1], category_type);
    add_heading(field_names[2], value_type);
    rows = int32_t(places_.size());
  }

  Value at(int32_t row, size_t column) override {
    const auto [series, point] = places_[size_t(row)];
    if (column == 0) return Text(model_.series()[series].name);
    const Datum& datum = column == 1 ? model_.x(series, point) : model_.value(series, point);
    last_ = datum.as(headings[column].type.type).value_or(Datum());
    return last_.value();  // the text of this value stays in `last_`
  }

 private:
  // Works out the type of a column: the type of its data, or text if the data have several types.
  static void admit(uint16_t& type, const Datum& datum) {
    if (datum.null()) return;
    if (type == type_void) type = datum.type;
    else if (type != datum.type) type = type_string;
  }
  void add_heading(const std::u16string& name, uint16_t type) {
    if (type == type_void) type = type_string;  // no data
    headings.push_back({.name = name, .type = {.type = type}});
  }

  const GraphModel& model_;
  std::vector<std::pair<size_t, size_t>> places_;  // of series and point, for each line
  Datum last_;                                     // the last answer of at()
};

// Files have only texts. A text becomes a number, a date or a time if we would write that value in the same way: "7"
// becomes a number, while "007" stays a text.
Datum read_datum(const Cell& cell) {
  if (!cell) return {};
  const Datum text(*cell);
  for (const uint16_t type : {type_double, type_date, type_time, type_datetime}) {
    const std::optional<Datum> typed = text.as(type);
    if (typed && typed->name() == *cell) return *typed;
  }
  return text;
}

// A call of an import function. The arguments are ([type,] [text,] [first line, last line, first field]), where `text`
// is the name of a file or the data themselves. A record has a series, a category and a value from the first field on.
struct ImportCall : GraphCall {
  ImportCall(ObThis* s, uint32_t count, bool with_text) : GraphCall(s, count) {
    // Of all arguments only `type` has a class: it is an enumerated value.
    const bool has_type = count && s->call.arguments.nodes->is_class();
    if (has_type) type = FileType(choice());
    if (with_text) source = text();
    for (int32_t* bound : {&first_line, &last_line, &first_field})
      if (more()) *bound = whole();
  }

  bool add(GraphModel& to, std::span<const Cell> cells) const {
    if (cells.size() < size_t(first_field) + 1) return false;  // only the value may be missing
    cells = cells.subspan(size_t(first_field - 1));
    const std::optional<size_t> series = to.add_series(Datum(cells[0].value_or(Text())));
    if (!series) return false;
    const bool takes_texts = to.settings().value_type == AxisType::text;
    const bool has_value = cells.size() > 2 && cells[2] && !cells[2]->empty();
    Datum value;
    if (has_value && takes_texts) value = Datum(*cells[2]);
    else if (has_value) value = read_datum(cells[2]);
    return to.add_value(*series, value, read_datum(cells[1].value_or(Text()))).has_value();
  }

  // Imports all lines or none, and gives their number to the script; -1 when one can't be added. Empty lines don't
  // count as such.
  int32_t run(const std::function<void(const RecordSink&)>& read) {
    if (!ready() || first_line < 1 || first_field < 1) return answer(node_long(-1));
    if (last_line >= 0 && last_line < first_line) return answer(node_long(-1));
    GraphModel draft = *model;
    int32_t line = 0;
    int32_t added = 0;
    try {
      read([&](std::span<const Cell> cells) {  // false ends the reading
        ++line;
        const bool is_wanted = line >= first_line && !is_empty_line(cells);
        if (is_wanted && !add(draft, cells)) {
          added = -1;
          return false;
        }
        if (is_wanted) ++added;
        return line != last_line;
      });
    } catch (const FileProblem&) {
      added = -1;
    }
    if (added > 0) {
      *model = std::move(draft);
      repaint();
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

// A PDF gets the picture, a file of any other type the data.
bool save(GraphCall& call, const std::string& path, FileType type, bool headings, Encoding encoding) {
  if (type == FileType::pdf) {
    const std::shared_ptr<GraphPicture> picture = call.picture();
    const std::u16string problem = picture ? picture->save_pdf(path) : u"there is no picture";
    if (problem.empty()) return true;
    return call.fail(problem);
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

// The arguments are (name, type, headings [, encoding]). Without arguments, a person chooses the name, and its
// extension tells the type.
int32_t fngrSaveAs(ObThis* s, uint32_t count) {
  GraphCall call(s, count);
  std::u16string name;
  std::optional<FileType> type;
  bool headings = true;
  auto encoding = uint16_t(Encoding::ansi);
  if (call.more()) {
    name = call.text();
    type = FileType(call.choice());
    headings = call.boolean();
    if (call.more()) encoding = call.choice();
  }
  if (!call.ready()) return call.status(false);
  if (name.empty()) name = ask_for_table(s, FileQuestion::save, u"Save Graph As");
  if (name.empty() || encoding > uint16_t(Encoding::utf16be)) return call.status(false);
  if (!type) type = type_by_extension(name);
  return call.status(save(call, native_path(name), *type, headings, Encoding(encoding)));
}

int32_t fngrClipboard(ObThis* s, uint32_t count) {
  GraphCall call(s, count);
  const std::shared_ptr<GraphPicture> picture = call.picture();
  if (!picture) return call.status(false);
  const std::vector<uint8_t> png = picture->png();
  if (png.empty()) return call.status(false);
  set_clipboard(s, {{"image/png", std::string(png.begin(), png.end())}});
  return call.status(true);
}

int32_t fngrImportFile(ObThis* s, uint32_t count) {
  ImportCall call(s, count, /*with_text=*/true);
  std::u16string name(call.source);
  if (call.ready() && name.empty()) name = ask_for_table(s, FileQuestion::open, u"Import Graph Data");
  return call.run([&](const RecordSink& sink) {
    read_table_file(native_path(name), call.type.value_or(type_by_extension(name)), field_names, sink);
  });
}

int32_t fngrImportString(ObThis* s, uint32_t count) {
  ImportCall call(s, count, /*with_text=*/true);
  return call.run_text(call.source);
}

int32_t fngrImportClipboard(ObThis* s, uint32_t count) {
  ImportCall call(s, count, /*with_text=*/false);
  const std::optional<std::string> bytes = clipboard_bytes(s, plain_text_clip);
  if (!bytes) return call.answer(node_long(-1));
  return call.run_text(to_utf16(*bytes));
}

}  // namespace kx
