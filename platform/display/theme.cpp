// What the desktop says of colours, of the size of texts, of double clicks and of the caret, also when the user changes
// it.
#include <algorithm>
#include <fstream>

#include "platform/display/inside.h"

namespace kx::display {
namespace {

constexpr const char* dark_setting = "gtk-application-prefer-dark-theme";

// GNOME's own settings. Among them is the switch between light and dark, which GTK 3 doesn't know. Null on other
// desktops.
GSettings* desktop_interface() {
  static GSettings* const settings = []() -> GSettings* {
    constexpr const char* name = "org.gnome.desktop.interface";
    GSettingsSchemaSource* const source = g_settings_schema_source_get_default();
    if (!source) return nullptr;
    g_autoptr(GSettingsSchema) schema = g_settings_schema_source_lookup(source, name, true);
    if (!schema || !g_settings_schema_has_key(schema, "color-scheme")) return nullptr;
    return g_settings_new(name);
  }();
  return settings;
}

// Lets GTK be dark when GNOME is.
void follow_color_scheme() {
  GSettings* const interface = desktop_interface();
  if (!interface) return;
  g_autofree char* scheme = g_settings_get_string(interface, "color-scheme");
  if (g_str_equal(scheme, "default")) return gtk_settings_reset_property(gtk_settings_get_default(), dark_setting);
  g_object_set(gtk_settings_get_default(), dark_setting, g_str_equal(scheme, "prefer-dark"), nullptr);
}

// KDE tells GTK neither how long a double click may take nor that the caret is to stand still.
void follow_kde(GFile* file) {
  std::ifstream lines(g_file_peek_path(file));
  int double_click_time = 0;
  bool caret_blinks = true;
  std::string group;
  for (std::string line; std::getline(lines, line);) {
    if (line.starts_with('[')) group = line;
    if (group != "[KDE]") continue;
    const size_t equals = line.find('=');
    const std::string name = line.substr(0, std::min(equals, line.find('[')));  // as in NAME[$i]=VALUE
    const int value = equals == std::string::npos ? 0 : std::atoi(line.c_str() + equals + 1);
    if (name == "DoubleClickInterval") double_click_time = value;
    if (name == "CursorBlinkRate") caret_blinks = value > 0;
  }
  GtkSettings* const settings = gtk_settings_get_default();
  if (double_click_time > 0) g_object_set(settings, "gtk-double-click-time", double_click_time, nullptr);
  else gtk_settings_reset_property(settings, "gtk-double-click-time");
  if (!caret_blinks) g_object_set(settings, "gtk-cursor-blink", false, nullptr);
  else gtk_settings_reset_property(settings, "gtk-cursor-blink");
}

void listen_to_kde() {
  const char* const desktop = g_getenv("XDG_CURRENT_DESKTOP");
  if (!desktop || !g_strrstr(desktop, "KDE")) return;
  GFile* const file = g_file_new_build_filename(g_get_user_config_dir(), "kdeglobals", nullptr);
  follow_kde(file);
  GFileMonitor* const monitor = g_file_monitor_file(file, G_FILE_MONITOR_NONE, nullptr, nullptr);
  const auto changed = [](GFileMonitor*, GFile* changed_file, GFile*, GFileMonitorEvent, void*) {
    follow_kde(changed_file);
  };
  if (monitor) g_signal_connect(monitor, "changed", G_CALLBACK(+changed), nullptr);
}

}  // namespace

// Asks GTK's theme for the colours that a window would have.
Theme read_theme() {
  g_autofree char* name = g_strdup(g_getenv("GTK_THEME"));  // goes before the settings
  if (!name) g_object_get(gtk_settings_get_default(), "gtk-theme-name", &name, nullptr);
  GtkWidgetPath* const path = gtk_widget_path_new();
  gtk_widget_path_append_type(path, GTK_TYPE_WINDOW);
  g_autoptr(GtkStyleContext) style = gtk_style_context_new();
  gtk_style_context_set_path(style, path);
  gtk_widget_path_free(path);

  // Themes give their colours these names, for their own use. `usual` is for a theme without such names.
  const auto color = [&](const char* color_name, Color usual) {
    GdkRGBA found;
    if (!gtk_style_context_lookup_color(style, color_name, &found)) return usual;
    const auto part = [](double value) { return uint8_t(std::lround(std::clamp(value, 0., 1.) * 255)); };
    return Color{part(found.red), part(found.green), part(found.blue)};
  };
  const Theme usual{.ink = Color::hex(0x1F242B)};
  return {.window = color("theme_base_color", usual.window),
          .ink = color("theme_text_color", usual.ink),
          .face = color("theme_bg_color", usual.face),
          .accent = color("theme_selected_bg_color", usual.accent),
          .selected_text = color("theme_selected_fg_color", usual.selected_text),
          .high_contrast = name && g_strrstr(name, "ontrast")};  // as in "HighContrast"
}

// How much larger than usual the user wants texts. A screen with finer pixels is something else: there everything is
// drawn at a whole multiple of its size.
double read_text_size() {
  int dpi = 0;  // in 1024ths; 96 whole ones are usual
  g_object_get(gtk_settings_get_default(), "gtk-xft-dpi", &dpi, nullptr);
  const double size = dpi / 1024. / 96;
  if (size < 1.04) return 1;  // smaller texts, and those that are hardly larger, change nothing
  return std::min(size, 3.);
}

void listen_to_settings(void (*changed)()) {
  GtkSettings* const settings = gtk_settings_get_default();
  for (const char* signal : {"notify::gtk-theme-name", "notify::gtk-application-prefer-dark-theme",
                             "notify::gtk-xft-dpi", "notify::gtk-double-click-time", "notify::gtk-cursor-blink"})
    g_signal_connect(settings, signal, G_CALLBACK(changed), nullptr);
  follow_color_scheme();
  listen_to_kde();
  if (desktop_interface())
    g_signal_connect(desktop_interface(), "changed::color-scheme", G_CALLBACK(follow_color_scheme), nullptr);
}

}  // namespace kx::display
