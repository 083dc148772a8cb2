// Natives for the styles of series and points. Scripts give a series by its name, and a point by the numbers of its
// series and its own.
#include "features/ravelin/graphs/call.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

using namespace ravelin;

namespace {

enum Of : bool { of_series, of_point };  // what a style belongs to

// A call with the series or point that it is about. (Its `place()` is the next argument: a variable to be set.)
struct StyleCall : GraphCall {
  Place series;  // counted from 0; empty if the graph has none of this name
  Place point;   // in the series; empty if the call is about the whole series

  StyleCall(ObThis* s, uint32_t count, Of of) : GraphCall(s, count) {
    if (of == of_series) {
      series = series_by_name();
    } else {
      series = index();
      point = index();
    }
  }
  bool found() const {
    if (!ready() || !series) return false;
    return !point || model->has_point(*series, *point);
  }
  int32_t get(Style::Key key) const { return model->style(*series, point, key); }
  void set(Style::Key key, int32_t value) { model->own_style(*series, point).chosen[key] = value; }
  void give_choice(RefPackage* variable, Style::Key key, uint16_t type) {
    ot_assign_ref_any(session, variable, node_enumerated(uint16_t(get(key)), type, session->typedef_group_id));
  }
};

// For a line there can be a second variable, which gets the width.
int32_t get_choice(ObThis* s, uint32_t count, Of of, Style::Key key, uint16_t type) {
  StyleCall call(s, count, of);
  RefPackage* const variable = call.place();
  RefPackage* width = nullptr;
  if (call.more()) width = call.place();
  if (!call.found()) return call.status(false);
  call.give_choice(variable, key, type);
  if (width) ot_assign_ref_int(s, width, int16_t(call.get(Style::width)));
  return call.status(true);
}

int32_t get_color(ObThis* s, uint32_t count, Of of) {
  StyleCall call(s, count, of);
  const uint16_t which = call.choice();  // grcolortype: foreground, background or shade, the first of Style::Key
  RefPackage* const variable = call.place();
  if (!call.found() || which > Style::shade) return call.status(false);
  ot_assign_ref_long(s, variable, call.get(Style::Key(which)));
  return call.status(true);
}

// The type of the next argument tells which style is set. A number after it is the colour, or the width of a line.
int32_t set_style(ObThis* s, uint32_t count, Of of) {
  StyleCall call(s, count, of);
  const OBDATA what = call.any();
  const bool has_number = call.more();
  const int32_t number = has_number ? call.whole() : 0;
  if (!call.found()) return call.status(false);
  const uint16_t choice = uint16_t(what.u);
  if (what.type == type_boolean) {
    call.set(Style::overlay, choice != 0);
  } else if (what.type == ids::type::fillpattern) {
    call.set(Style::fill, choice);
  } else if (what.type == ids::type::grsymboltype) {
    call.set(Style::symbol, choice);
  } else if (what.type == ids::type::grcolortype && choice <= Style::shade && has_number) {
    call.set(Style::Key(choice), number);
  } else if (what.type == ids::type::linestyle && number >= 0) {
    call.set(Style::line, choice);
    if (has_number) call.set(Style::width, number);
  } else {
    return call.status(false);
  }
  call.repaint();
  return call.status(true);
}

}  // namespace

int32_t fngrSetSeriesStyle(ObThis* s, uint32_t count) { return set_style(s, count, of_series); }
int32_t fngrSetDataStyle(ObThis* s, uint32_t count) { return set_style(s, count, of_point); }
int32_t fngrSeriesStyleColor(ObThis* s, uint32_t count) { return get_color(s, count, of_series); }
int32_t fngrDataStyleColor(ObThis* s, uint32_t count) { return get_color(s, count, of_point); }

int32_t fngrSeriesStyleFillPat(ObThis* s, uint32_t count) {
  return get_choice(s, count, of_series, Style::fill, ids::type::fillpattern);
}
int32_t fngrDataStyleFillPat(ObThis* s, uint32_t count) {
  return get_choice(s, count, of_point, Style::fill, ids::type::fillpattern);
}
int32_t fngrSeriesStyleSymType(ObThis* s, uint32_t count) {
  return get_choice(s, count, of_series, Style::symbol, ids::type::grsymboltype);
}
int32_t fngrDataStyleSymType(ObThis* s, uint32_t count) {
  return get_choice(s, count, of_point, Style::symbol, ids::type::grsymboltype);
}
int32_t fngrSeriesStyleLine(ObThis* s, uint32_t count) {
  return get_choice(s, count, of_series, Style::line, ids::type::linestyle);
}
int32_t fngrDataStyleLine(ObThis* s, uint32_t count) {
  return get_choice(s, count, of_point, Style::line, ids::type::linestyle);
}

int32_t fngrSeriesStyleBool(ObThis* s, uint32_t count) {
  StyleCall call(s, count, of_series);
  RefPackage* const variable = call.place();
  if (!call.found()) return call.status(false);
  ot_assign_ref_bool(s, variable, call.get(Style::overlay));
  return call.status(true);
}

int32_t fngrGetDataPieExplode(ObThis* s, uint32_t count) {
  StyleCall call(s, count, of_point);
  RefPackage* const variable = call.place();
  if (!call.found()) return call.status(false);
  ot_assign_ref_int(s, variable, int16_t(call.get(Style::explode)));
  return call.status(true);
}

int32_t fngrSetDataPieExplode(ObThis* s, uint32_t count) {
  StyleCall call(s, count, of_point);
  const int percent = call.integer();
  if (!call.found() || percent < 0 || percent > 100) return call.status(false);
  call.set(Style::explode, percent);
  call.repaint();
  return call.status(true);
}

int32_t fngrResetDataColors(ObThis* s, uint32_t count) {
  StyleCall call(s, count, of_point);
  if (!call.found()) return call.status(false);
  for (const Style::Key key : {Style::foreground, Style::background, Style::shade})
    call->own_style(*call.series, call.point).chosen[key].reset();
  call.repaint();
  return call.status(true);
}

}  // namespace kx
