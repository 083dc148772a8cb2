// The record of a richtextedit, and the frame of the natives.
#pragma once
#include "features/richtext/view/view.h"
#include "features/windows/method.h"

namespace kx::richtext {

class RichRecord : public CtlData {
 public:
  // Told by the record; the other codes are the view's.
  enum Code {
    file_exists = 4,
    print_header,
    print_footer,
    was_modified,
    got_focus = 16,
    lost_focus,
    drop = 90,
    enter,
    leave,
    within
  };

  View& view() const { return as<View>(); }
  RichText& content() const { return view().content(); }
  void forget_edits() { told_edits_ = content().edits(); }  // they won't raise `modified`

  // The values that properties were last given, where the view keeps something else.
  std::u16string pointer;
  int32_t back_color = 0, field_color = 0;

  bool begin() override;
  int32_t procedure(const Message&) override;

 private:
  uint64_t told_edits_ = 0;
};

Ref<RichRecord> called_record(ObThis*);  // null unless the call is one of a richtextedit that is shown
void apply_first_values(RichRecord&);

struct Enumerated {
  uint16_t value = 0, type = 0;
};

// As `method`, but the body gets the text, with the values of its row; it may also be that of a data store or grid.
// A body that takes a RichRecord is for the richtextedit alone. Afterwards the view shows what has changed.
template <class Result, class Body, class Returned, class Target, class... Parameters>
int32_t call_with_text(ObThis* s, const Body& body, Result absent, Returned (Body::*)(Target&, Parameters...) const) {
  Arguments arguments(s, s->call.arguments.count);
  OB_OBJECT_BASE* const object = ot_get_curr_obinst_expr(s);
  const Ref<RichRecord> record = called_record(s);
  const std::tuple<std::remove_cvref_t<Parameters>...> values{
      methods::read<std::remove_cvref_t<Parameters>>(arguments)...};
  const std::shared_ptr<RichText> text = record ? record->view().hold_content() : text_of_store(s, object);
  Target* target = nullptr;
  if constexpr (std::is_same_v<Target, RichRecord>) target = record.get();
  else target = text.get();

  const auto answer = [&](Result result) {
    if constexpr (!std::is_same_v<Result, Enumerated>) return methods::answer(arguments, result);
    else return arguments.answer(node_enumerated(result.value, result.type, s->typedef_group_id));
  };
  if (!target || arguments.null) return answer(absent);
  text->fetch();
  const Returned returned = std::apply([&](const auto&... p) -> Returned { return body(*target, p...); }, values);
  text->fetch();
  text->settle();
  if constexpr (std::is_same_v<Result, int16_t>)
    return answer(int16_t(std::min<int64_t>(int64_t(returned), INT16_MAX)));
  else return answer(Result(returned));
}

template <class Result, class Body>
int32_t text_method(ObThis* s, const Body& body, Result absent = methods::failure<Result>()) {
  return call_with_text<Result>(s, body, absent, &Body::operator());
}

constexpr int32_t status(bool done) { return done ? 1 : -1; }

}  // namespace kx::richtext
