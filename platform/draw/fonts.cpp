// Which installed family stands in for a face, and how fonts are measured.
#include "platform/draw/fonts.h"

#include <cairo-ft.h>
#include <pango/pangofc-fontmap.h>

#include <cmath>
#include <csetjmp>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "platform/draw/font_names.h"
#include "platform/text/text.h"

namespace kx::draw {
namespace {

// Roboto has the measures that forms are laid out for. The Liberation fonts are as wide as the faces that they stand in
// for, letter by letter.
constexpr const char* screen = "Roboto,Liberation Sans,sans-serif";
constexpr const char* sans = "Liberation Sans,sans-serif";
constexpr const char* serif = "Liberation Serif,serif";
constexpr const char* mono = "Liberation Mono,monospace";
constexpr std::pair<std::u16string_view, const char*> stand_ins[] = {
    {u"Tahoma", screen},         {u"MS Sans Serif", screen},
    {u"Small Fonts", screen},    {u"Arial", sans},
    {u"Helvetica", sans},        {u"Sans", sans},
    {u"Times New Roman", serif}, {u"Times", serif},
    {u"Serif", serif},           {u"Courier New", mono},
    {u"Courier", mono},          {u"Monospace", mono}};

// Old documents name the alphabet after the face; one font has them all now.
std::u16string_view without_alphabet(std::u16string_view face) {
  for (const std::u16string_view alphabet : {u" CE", u" CYR", u" Greek", u" TUR"}) {
    if (face.size() <= alphabet.size()) continue;
    const size_t length = face.size() - alphabet.size();
    if (same_name(face.substr(length), alphabet)) return face.substr(0, length);
  }
  return face;
}

std::vector<std::u16string> list_families() {
  std::vector<std::u16string> names;
  PangoFontFamily** families = nullptr;
  int count = 0;
  pango_font_map_list_families(pango_cairo_font_map_get_default(), &families, &count);
  for (PangoFontFamily* family : std::span(families, size_t(count)))
    names.push_back(to_utf16(pango_font_family_get_name(family)));
  g_free(families);
  std::ranges::sort(names, NameLess());
  return names;
}

const std::vector<std::u16string>& families() {
  static const auto* names = new std::vector(list_families());  // threads may still draw while the process ends
  return *names;
}

// Stand-ins go first, so that forms look the same whichever fonts are installed.
std::string family_for(const Font& font) {
  std::u16string_view face = without_alphabet(font.face);
  for (const auto& [name, family] : stand_ins) {
    if (same_name(name, face)) return family;
  }
  const bool is_installed = !face.empty() && std::ranges::binary_search(families(), face, NameLess());
  if (is_installed) return to_utf8(face);
  return font.fixed_pitch ? mono : screen;
}

// ---- Fonts of many threads
// Cairo shares them between all threads, and not safely. The next three functions prevent what would go wrong; whatever
// they make is kept until the process ends.

// The face in a size of its own, which no text uses.
cairo_scaled_font_t* scale(cairo_font_face_t* face) {
  cairo_matrix_t identity;  // a size of one pixel
  cairo_matrix_init_identity(&identity);
  cairo_font_options_t* const options = cairo_font_options_create();
  cairo_scaled_font_t* const font = cairo_scaled_font_create(face, &identity, &identity, options);
  cairo_font_options_destroy(options);
  return font;
}

// Cairo keeps drawn glyphs in pages. Beyond 512 pages it drops some, which may leave two threads waiting for each
// other. It drops none while a glyph is being drawn, so here the drawing of one is begun and never finished. Glyphs
// still go with their fonts.
void keep_glyphs() {
  static std::jmp_buf outside;
  [[maybe_unused]] static cairo_t* volatile unfinished;  // kept, so that it counts as no leak
  const auto leave = [](cairo_scaled_font_t*, unsigned long, cairo_t* cairo, cairo_text_extents_t*) -> cairo_status_t {
    unfinished = cairo;
    std::longjmp(outside, 1);
  };
  cairo_font_face_t* const face = cairo_user_font_face_create();
  cairo_user_font_face_set_render_glyph_func(face, leave);
  cairo_scaled_font_t* const font = scale(face);
  const cairo_glyph_t glyph{};
  cairo_text_extents_t extents;
  // The second time, setjmp isn't 0: `leave` has come back to here.
  if (!setjmp(outside)) cairo_scaled_font_glyph_extents(font, &glyph, /*count=*/1, &extents);
}

// Cairo keeps ten font files open, and may close one that another thread draws with; and it makes and drops the faces
// of a file without a lock. So each face is made here before its first use, and stays, with its file open.
PangoFcDecoder* keep_face(FcPattern* pattern, void*) {
  static std::mutex mutex;
  static auto* const kept = new std::unordered_set<cairo_font_face_t*>;  // threads may draw while the process ends
  const std::lock_guard lock(mutex);
  // A later Cairo might hold a lock while it draws a glyph, and keep it for ever.
  const bool may_leave_drawing = cairo_version() < CAIRO_VERSION_ENCODE(1, 17, 0);
  if (kept->empty() && may_leave_drawing) keep_glyphs();  // once, before the first face
  cairo_font_face_t* const face = cairo_ft_font_face_create_for_pattern(pattern);
  const bool is_new = cairo_font_face_status(face) == CAIRO_STATUS_SUCCESS && kept->insert(face).second;
  if (is_new) cairo_ft_scaled_font_lock_face(scale(face));  // opens the file, and is never unlocked
  else cairo_font_face_destroy(face);
  return nullptr;  // Pango reads the font as usual
}

// The fonts as this thread sees them. Each font that it reads goes through keep_face first.
PangoFontMap* font_map() {
  thread_local PangoFontMap* const map = [] {
    PangoFontMap* const own = pango_cairo_font_map_get_default();
    pango_fc_font_map_add_decoder_find_func(PANGO_FC_FONT_MAP(own), keep_face, /*data=*/nullptr, /*free_data=*/nullptr);
    return own;
  }();
  return map;
}

// Measures come without hinting, or a text would be wider on one screen than on another.
Owned<PangoContext> make_context(bool for_paper, bool right_to_left) {
  Owned<PangoContext> context(pango_font_map_create_context(font_map()));
  cairo_font_options_t* options = cairo_font_options_create();
  cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
  cairo_font_options_set_hint_style(options, for_paper ? CAIRO_HINT_STYLE_NONE : CAIRO_HINT_STYLE_SLIGHT);
  cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
  pango_cairo_context_set_font_options(context.get(), options);
  cairo_font_options_destroy(options);
  pango_context_set_round_glyph_positions(context.get(), !for_paper);
  pango_context_set_base_dir(context.get(), right_to_left ? PANGO_DIRECTION_RTL : PANGO_DIRECTION_LTR);
  return context;
}

}  // namespace

// Sizes and weights that no font has are brought into their range. Print jobs of scripts count thousandths of an inch,
// so their letters can be ten inches high. On a screen, so many pixels would only take memory.
Description describe(const Font& font, bool for_paper) {
  const float largest = for_paper ? 10'000 : 2000;
  Description description(pango_font_description_new());
  pango_font_description_set_family(description.get(), family_for(font).c_str());
  double height = font.height > 0 ? std::clamp(font.height, 1.f, largest) : 12;  // pixels
  pango_font_description_set_absolute_size(description.get(), height * PANGO_SCALE);
  int weight = font.weight > 0 ? std::clamp<int>(font.weight, 100, 1000) : 400;
  pango_font_description_set_weight(description.get(), PangoWeight(weight));
  pango_font_description_set_style(description.get(), font.italic ? PANGO_STYLE_ITALIC : PANGO_STYLE_NORMAL);
  return description;
}

PangoContext* text_context(bool for_paper, bool right_to_left) {
  thread_local Owned<PangoContext> contexts[2][2];
  Owned<PangoContext>& context = contexts[for_paper][right_to_left];
  if (!context) context = make_context(for_paper, right_to_left);
  return context.get();
}

size_t hash_of(const Font& font) {
  return std::hash<std::u16string>()(font.face) * 31 + std::hash<float>()(font.height) * 7 + size_t(font.weight) +
         font.italic;
}

// Measures are kept, since forms ask for the same few fonts again and again.
FontMetrics metrics(const Font& font) {
  thread_local std::unordered_map<Font, FontMetrics, decltype(&hash_of)> known(/*buckets=*/16, hash_of);
  const auto found = known.find(font);
  if (found != known.end()) return found->second;
  if (known.size() >= 256) known.clear();
  constexpr std::u16string_view letters = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  TextLayout layout(letters, font);
  const TextLine& line = layout.lines()[0];
  const int32_t mean = int32_t(std::lround(double(line.bounds.width) / letters.size()));
  const FontMetrics measured{line.baseline, line.bounds.height - line.baseline, line.bounds.height, std::max(1, mean)};
  known[font] = measured;
  return measured;
}

Font read_font(std::u16string_view description, Font font) {
  PangoFontDescription* const read = pango_font_description_from_string(to_utf8(description).c_str());
  if (const char* const families = pango_font_description_get_family(read)) {
    font.face = to_utf16(families);
    font.face.resize(std::min(font.face.find(u','), font.face.size()));  // the first of them
    if (same_name(font.face, u"Times New")) font.face += u" Roman";      // Pango takes that word for a style
  }
  const float size = float(pango_font_description_get_size(read)) / PANGO_SCALE;
  if (size > 0) {
    const bool is_in_pixels = pango_font_description_get_size_is_absolute(read);
    const float pixels = is_in_pixels ? size : size * 96 / 72;  // 72 points are an inch, which has 96 pixels
    font.height = std::min(pixels, 1000.f);
  }
  font.weight = int16_t(pango_font_description_get_weight(read));
  font.italic = pango_font_description_get_style(read) != PANGO_STYLE_NORMAL;
  pango_font_description_free(read);
  return font;
}

std::vector<std::u16string> installed_faces() { return families(); }

}  // namespace kx::draw
