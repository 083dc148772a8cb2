#include "runtime/events/desktop_services.h"

#include <atomic>
#include <cstdlib>

#include "platform/library/modules.h"
#include "runtime/events/app_info.h"
#include "runtime/model/error.h"

namespace kx {
namespace {

constexpr std::u16string_view windows_library = u"libkxwindows.so";

// Null while the library of windows can't be loaded. Every call tries again.
DesktopServices* load_services() {
  static std::atomic<DesktopServices*> loaded;
  if (loaded) return loaded;
  void* const entry = lasting_function(windows_library, "kx_desktop_services");
  if (!entry) return nullptr;
  const auto get_services = reinterpret_cast<DesktopServices* (*)()>(entry);
  loaded = get_services();
  return loaded;
}

bool is_set(const char* variable) {  // of the environment
  const char* const value = std::getenv(variable);
  return value && *value;
}

}  // namespace

void* feature_symbol(ObThis* s, std::u16string_view library, std::string_view name) {
  void* const address = lasting_function(library, name);
  if (!address) rt_error(s, err_external_library, missing_library(library));
  return address;
}

DesktopServices* desktop_services(ObThis* s) {
  DesktopServices* const services = load_services();
  if (!services && s) rt_error(s, err_external_library, missing_library(windows_library));
  return services;
}

DesktopServices* desktop_in_use(ObThis* s) {
  const bool has_windows = s && s->app_info && s->app_info->windows;
  const bool has_display = is_set("DISPLAY") || is_set("WAYLAND_DISPLAY");
  if (!has_windows && !has_display) return nullptr;
  return load_services();
}

std::vector<std::string> clipboard_types(ObThis* s) {
  if (DesktopServices* desktop = desktop_in_use(s)) return desktop->clipboard_types();
  std::vector<std::string> types;
  for (const auto& clip : process_clipboard()) types.push_back(clip.first);
  return types;
}

std::optional<std::string> clipboard_bytes(ObThis* s, const std::string& type) {
  if (DesktopServices* desktop = desktop_in_use(s)) return desktop->clipboard(type);
  Clips clips = process_clipboard();
  const auto found = clips.find(type);
  if (found == clips.end()) return {};
  return std::optional(std::move(found->second));
}

void set_clipboard(ObThis* s, const Clips& clips) {
  if (DesktopServices* desktop = desktop_in_use(s)) desktop->set_clipboard(clips);
  else set_process_clipboard(clips);
}

}  // namespace kx
