// The class `pipeline` of scripts. A run copies rows from one database to another; a repair then tries those again that
// were refused, as the user has corrected them. A Pipe (pipe.h) does the work; its host here finds the connections for
// it and turns its progress into events.
#include <algorithm>
#include <cstring>

#include "features/pipeline/error_grid.h"
#include "features/pipeline/source.h"
#include "features/ravelin/views/arguments_dialog.h"
#include "runtime/events/desktop_services.h"
#include "runtime/events/dispatch.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/queue.h"
#include "runtime/sql/transactions.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/pipeline.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

using namespace pipeline;
namespace fields = ids::pipeline;

// The connection that a transaction object lends to one side of a pipe. Null once the object is disconnected.
struct Borrowed final : ConnectionUser {
  Borrowed(Pipe& pipe, Side side) : pipe(pipe), side(side) {}
  void connection_ends() override {
    pipe.connection_ends(side);
    connection = nullptr;
  }
  Pipe& pipe;
  const Side side;
  db::Connection* connection = nullptr;
};

struct Record {
  Pipe pipe;
  std::shared_ptr<Borrowed> source;  // kept after a run, since a repair reads blobs from there
  std::shared_ptr<Borrowed> destination;

  // Borrows the object's connection for that side. False when the object isn't connected.
  bool borrow(ObThis* s, OB_OBJECT_BASE* transaction, Side side) {
    const auto borrowed = std::make_shared<Borrowed>(pipe, side);
    if (side == Side::source) source = borrowed;
    else destination = borrowed;
    borrowed->connection = lend_connection(s, transaction, borrowed);
    return borrowed->connection;
  }
};

// The pipelines of a session. An object knows its record by a number in the field `anchor`.
struct Pipelines : FeatureState {
  void run_ends(ObThis*) override { by_anchor.clear(); }
  std::map<int32_t, std::shared_ptr<Record>> by_anchor;
  int32_t last_anchor = 0;
};

std::shared_ptr<Record> record_of(ObThis* s, OB_OBJECT_BASE* object) {
  const auto& all = state_of<Pipelines>(s).by_anchor;
  const auto found = all.find(ob_get_long_field(object, fields::anchor));
  return found == all.end() ? nullptr : found->second;
}

void show_counts(OB_OBJECT_BASE* object, const Progress& progress) {
  for (const auto& [field, count] : {std::pair{fields::rowsread, progress.read},
                                     {fields::rowswritten, progress.written},
                                     {fields::rowsinerror, progress.in_error}}) {
    ob_set_long_field(object, field, int32_t(std::min<int64_t>(count, INT32_MAX)));
  }
}

// The host of a script's pipeline. Events may destroy any of the objects, which then are null here.
class ScriptHost final : public Host {
 public:
  ScriptHost(ObThis* s, Record& record, OB_OBJECT_BASE* pipeline, OB_OBJECT_BASE* source, OB_OBJECT_BASE* destination,
             OB_OBJECT_BASE* errors)
      : s_(s), record_(record), repairs_(!source), pipeline_(s, pipeline), source_(s, source),
        destination_(s, destination), errors_(s, errors), autocommit_(commits_by_itself(s, destination)) {}

  db::Connection* connection(Side side) override {
    if (side == Side::destination) {
      if (!destination_.value.object) return nullptr;
      return record_.destination->connection;
    }
    const bool has_object = repairs_ || source_.value.object;  // a repair gets no object for the source
    if (!has_object || !record_.source) return nullptr;
    return record_.source->connection;
  }

  // Once the connection has ended, the last answer still tells whether each row was committed by itself.
  bool autocommit() override {
    if (connection(Side::destination)) autocommit_ = commits_by_itself(s_, destination_.value.object);
    return autocommit_;
  }

  void notify(Notice notice, const Progress& progress) override {
    if (notice == Notice::database_error) return tell_transaction(progress.failure);
    OB_OBJECT_BASE* const object = pipeline_.value.object;
    if (!object || notice == Notice::error_rows) return;  // scripts have no event for error rows

    show_counts(object, progress);  // before the event runs
    SystemEvent event = kxm_pipemeter;
    if (notice == Notice::start) event = kxm_pipestart;
    if (notice == Notice::end) event = kxm_pipeend;
    FN_TriggerTokenEvent(s_, object, event, std::vector<OBDATA>());
  }

  bool let_others_run() override { return run_waiting_work(s_) && pipeline_.value.object; }

  // Where nobody can answer, the question counts as cancelled.
  std::optional<std::vector<std::u16string>> ask(std::span<const pipeline::Parameter> parameters) override {
    if (s_->server_component) return {};
    DesktopServices* const desktop = desktop_in_use(s_);
    if (!desktop || !desktop->has_display()) return {};
    std::vector<AskedArgument> arguments;
    for (const pipeline::Parameter& parameter : parameters) {
      std::u16string type(parameter_words[parameter.kind - 1]);  // kinds count from 1
      if (parameter.array) type += u" array";
      const auto valid = [&parameter](const std::u16string& text) {
        try {
          pipeline::parse_argument(text, parameter);
          return true;
        } catch (const Failure&) {
          return false;
        }
      };
      const bool is_number = parameter.kind == pipeline::Parameter::number && !parameter.array;
      arguments.push_back({.name = parameter.name, .type = type, .is_number = is_number, .text = {}, .valid = valid});
    }
    // The dialog is in another library, which is loaded now.
    auto* const dialog =
        reinterpret_cast<AskForArguments*>(feature_symbol(s_, arguments_dialog_library, arguments_dialog_function));
    if (!dialog || !dialog(s_, arguments)) return {};
    std::vector<std::u16string> texts;
    for (AskedArgument& argument : arguments) texts.push_back(std::move(argument.text));
    return texts;
  }

  std::unique_ptr<ErrorRows> make_error_rows(const std::vector<std::u16string>& headings) override {
    return make_error_grid(s_, errors_.value.object, headings);
  }

 private:
  // Puts a failure of the database into the status fields of that side's transaction object.
  void tell_transaction(const Failure& failure) {
    const KeptValue& side = failure.result == source_failed ? source_ : destination_;
    OB_OBJECT_BASE* const transaction = side.value.object;
    if (transaction) rtdb_set_status(transaction, /*code=*/-1, failure.database_code, /*rows=*/0, failure.message);
  }

  ObThis* const s_;
  Record& record_;
  const bool repairs_;  // else it is a run
  const KeptValue pipeline_;
  const KeptValue source_;
  const KeptValue destination_;
  const KeptValue errors_;
  bool autocommit_;
};

// Adds a single value. False for an object, a blob or an array, unless it is null.
bool add_value(const OBDATA& value, Argument& argument) {
  const bool is_object = value.is_class() && !value.is_enumerated();
  const bool is_unfit = value.is_array() || is_object || value.type == type_blob;
  if (is_unfit && !value.is_null()) return false;
  std::forward_list<std::u16string> texts;  // hold what the value refers to, until the argument has a copy
  argument.emplace_back(database_value(value, texts));
  return true;
}

// False for what no statement can take: objects, blobs, arrays of arrays.
bool add_argument(const OBDATA& value, std::vector<Argument>& arguments) {
  Argument& argument = arguments.emplace_back();
  if (!value.is_array()) return add_value(value, argument);
  for (uint32_t i = 0; value.array && i < value.array->count; i++) {
    if (!add_value(*value.array->at(i), argument)) return false;
  }
  return true;
}

// Puts the text of the pipeline that `dataobject` names into the field `syntax`.
void load_named_definition(ObThis* s, OB_OBJECT_BASE* object) {
  const std::u16string name(string_field(object, fields::dataobject));
  if (name.empty()) return;
  const auto bytes = read_entry_along_list(s, name + u".srp");
  if (!bytes) return;
  std::u16string text(bytes->size() / 2, u'\0');  // two bytes for each character, and perhaps a zero at the end
  std::memcpy(text.data(), bytes->data(), text.size() * 2);
  set_string_field(object, fields::syntax, text.substr(0, text.find(u'\0')));
}

void pipeline_field_assigned(ObThis* s, OB_OBJECT_BASE* object, uint32_t field) {
  if (field == fields::dataobject) load_named_definition(s, object);
}

// Runs when the library is loaded.
[[maybe_unused]] const bool listening = [] {
  listen_to_fields(ids::type::pipeline, pipeline_field_assigned);
  return true;
}();

// Scripts get 1 for success, else the code of the failure.
int32_t answer(ObThis* s, Result result) {
  ot_set_return_val(s, node_integer(result == done ? 1 : result));
  return 1;
}
int32_t answer_null(ObThis* s) {
  ot_set_null_return_val(s, type_integer);
  return 1;
}
constexpr auto something_missing = Result(-1);  // scripts get the code of an unreadable definition

}  // namespace

// Makes the record of a new object, and answers its number for the field `anchor`.
int32_t fnpipeCreate(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* object = ot_get_curr_obinst_expr(s);  // whose function was called
  if (!object) {
    ot_set_null_return_val(s, type_long);
    return 1;
  }
  Pipelines& all = state_of<Pipelines>(s);
  all.last_anchor = all.last_anchor % INT32_MAX + 1;  // after the largest number comes 1
  all.by_anchor.emplace(all.last_anchor, std::make_shared<Record>());
  load_named_definition(s, object);  // `dataobject` may have an initial value
  ot_set_return_val(s, node_long(all.last_anchor));
  return 1;
}

// Forgets the object's record, unless the pipeline is at work. A pipeline at work stops at its next pause, since its
// object has gone, and then AtWork forgets the record.
int32_t fnpipeDestroy(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* object = ot_get_curr_obinst_expr(s);
  if (!object) return answer_null(s);
  const std::shared_ptr<Record> record = record_of(s, object);
  if (!record) return answer(s, something_missing);
  if (record->pipe.busy()) return answer(s, still_running);
  state_of<Pipelines>(s).by_anchor.erase(ob_get_long_field(object, fields::anchor));
  return answer(s, done);
}

namespace {

// Afterwards the pipeline may have ended transactions in which something else has failed. If its object was destroyed
// while it worked, its record is forgotten.
class AtWork {
 public:
  AtWork(ObThis* s, OB_OBJECT_BASE* object)
      : s_(s), object_(s, object), anchor_(ob_get_long_field(object, fields::anchor)) {}
  ~AtWork() {
    tell_what_waited(s_);
    if (!object_.value.object) state_of<Pipelines>(s_).by_anchor.erase(anchor_);
  }

 private:
  ObThis* const s_;
  const KeptValue object_;
  const int32_t anchor_;
};

}  // namespace

// (source, destination, error rows [, arguments for the statement]). When several things are wrong, the first check
// here decides which code the script gets.
int32_t fnStart(ObThis* s, uint32_t count) {
  Arguments given(s, count);
  OB_OBJECT_BASE* source = given.object();
  OB_OBJECT_BASE* destination = given.object();
  OB_OBJECT_BASE* errors = given.object();
  OB_OBJECT_BASE* object = ot_get_curr_obinst_expr(s);
  const bool has_null_argument = given.null;
  if (!object || has_null_argument) return answer_null(s);
  const std::shared_ptr<Record> record = record_of(s, object);
  if (record && record->pipe.busy()) return answer(s, already_running);
  show_counts(object, /*progress=*/{});            // a run that fails early doesn't leave those of the last one
  std::optional<std::vector<Argument>> arguments;  // nothing: the user is asked for them
  if (given.more()) arguments.emplace();
  while (given.more()) {
    if (!add_argument(given.any(), *arguments)) return answer(s, bad_arguments);
  }
  const std::u16string syntax(string_field(object, fields::syntax));
  if (!record || !source || !destination || !errors) return answer(s, something_missing);
  // Both are borrowed before either is looked at, so that each object's status fields tell if it isn't connected.
  const bool has_source = record->borrow(s, source, Side::source);
  const bool has_destination = record->borrow(s, destination, Side::destination);
  if (!has_source || !has_destination || syntax.empty()) return answer(s, something_missing);
  const AtWork at_work(s, object);
  ScriptHost host(s, *record, object, source, destination, errors);
  return answer(s, record->pipe.run(host, syntax, std::move(arguments)));
}

int32_t fnRepair(ObThis* s, uint32_t) {
  Arguments given(s);
  OB_OBJECT_BASE* destination = given.object();
  OB_OBJECT_BASE* object = ot_get_curr_obinst_expr(s);
  if (!object || given.null) return answer_null(s);
  const std::shared_ptr<Record> record = record_of(s, object);
  if (record && record->pipe.busy()) return answer(s, already_running);
  if (!record || !destination) return answer(s, something_missing);
  if (!record->borrow(s, destination, Side::destination)) return answer(s, something_missing);
  const AtWork at_work(s, object);
  ScriptHost host(s, *record, object, /*source=*/nullptr, destination, /*errors=*/nullptr);
  return answer(s, record->pipe.repair(host));
}

int32_t fnCancel(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* object = ot_get_curr_obinst_expr(s);
  if (!object) return answer_null(s);
  const std::shared_ptr<Record> record = record_of(s, object);
  if (!record) return answer(s, something_missing);
  record->pipe.cancel();
  return answer(s, done);
}

}  // namespace kx
