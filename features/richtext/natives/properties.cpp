// The properties of a richtextedit. Each has a field init_... with the value that the control is made with; while the
// control isn't shown, the property is that field.
#include "features/richtext/natives/control.h"
#include "features/windows/resources.h"
#include "platform/draw/stock.h"
#include "platform/toolkit/look.h"
#include "runtime/typedef/ids/richtextedit.h"

namespace kx::richtext {
namespace {

namespace f = ids::richtextedit;  // the numbers of the class's fields
using Options = View::Options;

struct Property {
  uint16_t first_value;  // the number of its field init_...
  OBDATA (*get)(RichRecord&);
  void (*set)(RichRecord&, const OBDATA&);
};

bool flag_of(const OBDATA& value) { return uint16_t(value.u) != 0; }  // a boolean has 16 bits

template <bool Options::*option>
constexpr Property switch_of_view(uint16_t first_value) {
  return {first_value, [](RichRecord& c) { return node_boolean(c.view().options().*option); },
          [](RichRecord& c, const OBDATA& value) {
            Options options = c.view().options();
            options.*option = flag_of(value);
            c.view().set_options(options);
          }};
}

// A margin, which scripts give in thousandths of an inch.
template <int32_t PageSetup::*side>
constexpr Property margin(uint16_t first_value) {
  return {first_value, [](RichRecord& c) { return node_long(mils_of_twips(c.content().document().page.*side)); },
          [](RichRecord& c, const OBDATA& value) {
            PageSetup page = c.content().document().page;
            page.*side = twips_of_mils(std::clamp(int32_t(value.u), 0, mils_of_twips(longest_length)));
            c.content().set_page(page);
          }};
}

void set_pointer(RichRecord& c, const OBDATA& value) {
  c.pointer = text_of(value);
  ui::Cursor cursor;
  if (!c.pointer.empty()) cursor = FN_ResCacheCursor(c.runtime, c.pointer);
  c.widget->set_cursor(cursor);
}

// Texts lie on light paper even on a dark desktop (see View::on_palette). So a system colour means what it is on paper.
void set_back_color(RichRecord& c, const OBDATA& value) {
  std::optional<ui::look::OnPaper> light;  // while this exists, system colours are those of a light desktop
  if (draw::on_dark_ground()) light.emplace();
  c.back_color = int32_t(value.u);
  ui::Color color = FN_ResolveColor(c.back_color);
  color.alpha = 255;  // also for the colour that stands for "transparent"
  c.widget->set_back_color(color);
}

void set_field_color(RichRecord& c, const OBDATA& value) {
  Options options = c.view().options();
  c.field_color = int32_t(value.u);
  options.field_color = FN_ResolveColor(c.field_color);
  c.view().set_options(options);
}

void set_modified(RichRecord& c, const OBDATA& value) {
  c.content().modified = flag_of(value);
  if (!c.content().modified) c.forget_edits();  // the event `modified` waits for the next edit
}

void set_has_bands(RichRecord& c, const OBDATA& value) {
  c.content().has_bands = flag_of(value);
  if (!c.content().has_bands) c.content().enter(Band::detail);  // the caret can't stay in the header or footer
}

constexpr Property properties[] = {
    {f::init_pointer, [](RichRecord& c) { return node_string(c.runtime, c.pointer); }, set_pointer},
    {f::init_backcolor, [](RichRecord& c) { return node_long(c.back_color); }, set_back_color},
    {f::init_inputfieldbackcolor, [](RichRecord& c) { return node_long(c.field_color); }, set_field_color},
    {f::init_modified, [](RichRecord& c) { return node_boolean(c.content().modified); }, set_modified},
    {f::init_headerfooter, [](RichRecord& c) { return node_boolean(c.content().has_bands); }, set_has_bands},
    {f::init_undodepth, [](RichRecord& c) { return node_integer(int16_t(c.content().undo_depth())); },
     [](RichRecord& c, const OBDATA& value) { c.content().set_undo_depth(int16_t(value.u)); }},
    {f::init_documentname, [](RichRecord& c) { return node_string(c.runtime, c.content().name); },
     [](RichRecord& c, const OBDATA& value) { c.content().name = text_of(value); }},
    switch_of_view<&Options::hscroll>(f::init_hscrollbar),
    switch_of_view<&Options::vscroll>(f::init_vscrollbar),
    switch_of_view<&Options::word_wrap>(f::init_wordwrap),
    switch_of_view<&Options::picture_frames>(f::init_pictureframe),
    switch_of_view<&Options::returns>(f::init_returnsvisible),
    switch_of_view<&Options::spaces>(f::init_spacesvisible),
    switch_of_view<&Options::tabs>(f::init_tabsvisible),
    switch_of_view<&Options::fields>(f::init_inputfieldsvisible),
    switch_of_view<&Options::field_names>(f::init_inputfieldnamesvisible),
    switch_of_view<&Options::ruler>(f::init_rulerbar),
    switch_of_view<&Options::tab_bar>(f::init_tabbar),
    switch_of_view<&Options::tool_bar>(f::init_toolbar),
    switch_of_view<&Options::pop_menu>(f::init_popmenu),
    switch_of_view<&Options::display_only>(f::init_displayonly),
    margin<&PageSetup::left>(f::init_leftmargin),
    margin<&PageSetup::top>(f::init_topmargin),
    margin<&PageSetup::right>(f::init_rightmargin),
    margin<&PageSetup::bottom>(f::init_bottommargin),
};

// Only for fields of the table.
const Property& property(uint16_t field) { return *std::ranges::find(properties, field, &Property::first_value); }

int32_t get_property(ObThis* s, uint16_t field) {
  if (const Ref<RichRecord> c = called_record(s)) return Arguments(s).answer(property(field).get(*c));
  const OBDATA value = ob_get_field(ot_get_curr_obinst_expr(s), field);
  if (value.type == type_string) return Arguments(s).answer_text(text_of(value));  // a null becomes an empty text
  return Arguments(s).answer(value);
}

// A null changes nothing.
int32_t set_property(ObThis* s, uint16_t field) {
  Arguments arguments(s, 1);
  const OBDATA value = arguments.any();
  OB_OBJECT_BASE* const object = ot_get_curr_obinst_expr(s);
  if (arguments.null) return 1;
  if (const Ref<RichRecord> c = called_record(s)) {
    property(field).set(*c, value);
    c->content().show_changes();
    c->widget->update();
  } else if (value.type == type_string) {
    set_string_field(object, field, text_of(value));  // a copy: a field takes over what it is given
  } else {
    ob_set_field(object, field, value);
  }
  return 1;
}

}  // namespace

void RichRecord::palette_changed() {
  CtlData::palette_changed();
  set_back_color(*this, node_long(back_color));
}

void apply_first_values(RichRecord& c) {
  for (const Property& one : properties)
    if (c.obj())
      one.set(c, ob_get_field(c.obj(), one.first_value));  // obj() is null once a script has ended the object
}

}  // namespace kx::richtext

namespace kx {

// clang-format off
#define ACCESSORS(stem, field) \
  int32_t rtc_attr##stem##Get(ObThis* s, uint32_t) { return richtext::get_property(s, ids::richtextedit::field); } \
  int32_t rtc_attr##stem##Set(ObThis* s, uint32_t) { return richtext::set_property(s, ids::richtextedit::field); }
ACCESSORS(Pointer, init_pointer)
ACCESSORS(HScrollBar, init_hscrollbar)
ACCESSORS(VScrollBar, init_vscrollbar)
ACCESSORS(BackColor, init_backcolor)
ACCESSORS(Modified, init_modified)
ACCESSORS(WordWrap, init_wordwrap)
ACCESSORS(PictureFrame, init_pictureframe)
ACCESSORS(ReturnsVisible, init_returnsvisible)
ACCESSORS(SpacesVisible, init_spacesvisible)
ACCESSORS(TabsVisible, init_tabsvisible)
ACCESSORS(InputFieldBackColor, init_inputfieldbackcolor)
ACCESSORS(InputFieldsVisible, init_inputfieldsvisible)
ACCESSORS(InputFieldNamesVisible, init_inputfieldnamesvisible)
ACCESSORS(RulerBar, init_rulerbar)
ACCESSORS(TabBar, init_tabbar)
ACCESSORS(ToolBar, init_toolbar)
ACCESSORS(HeaderFooter, init_headerfooter)
ACCESSORS(PopMenu, init_popmenu)
ACCESSORS(UndoDepth, init_undodepth)
ACCESSORS(MarginLeft, init_leftmargin)
ACCESSORS(MarginTop, init_topmargin)
ACCESSORS(MarginRight, init_rightmargin)
ACCESSORS(MarginBottom, init_bottommargin)
ACCESSORS(DocumentName, init_documentname)
ACCESSORS(DisplayOnly, init_displayonly)
#undef ACCESSORS
// clang-format on

}  // namespace kx
