// Writes a trace file as text.
#include <cinttypes>
#include <span>

#include "features/inspect/profile/trace_file.h"
#include "platform/text/text.h"

namespace kx::inspect {
namespace {

bool has_magic(const TraceHeader& h) { return header_text(h.magic) == header_text(TraceHeader().magic); }

// The name that belongs to a number. A damaged file can have a number without a name.
const char* name_in(std::span<const char* const> names, uint32_t number) {
  return number < names.size() ? names[number] : "INVALID";
}

void print_header(const TraceHeader& h, std::FILE* to) {
  constexpr const char* timers[] = {"INVALID", "OB_TIMER_NONE", "OB_TIMER_CLOCK", "OB_TIMER_PROCESS",
                                    "OB_TIMER_THREAD"};
  std::fprintf(to, "Magic:           %s\n", to_utf8(header_text(h.magic)).c_str());
  std::fprintf(to, "Version:         %s\n", to_utf8(header_text(h.version)).c_str());
  std::fprintf(to, "Application Name:%s\n", to_utf8(header_text(h.application)).c_str());
  std::fprintf(to, "Time stamp:      %s\n", name_in(timers, h.timer));
  std::fprintf(to, "Platform:        %s\n", h.platform ? "INVALID" : "WINTEL32");
  std::fprintf(to, "Group count:     %u\n", h.groups);
  std::fprintf(to, "Group max:\t\t%u\n", h.group_slots);
  std::fprintf(to, "Group table:     %u\n", h.group_table);
  std::fprintf(to, "Total Time Skew: %" PRId64 "\n", h.skew);
  std::fprintf(to, "Ticks Per Sec:   %" PRIu64 "\n", h.ticks_per_second);
  std::fprintf(to, "Num Activities:  %u\n\n", h.activities);
}

void print_tables(const TraceFile& file, std::FILE* to) {
  std::fputs("\nGroup Table:\n\n", to);
  for (const TraceGroup& group : file.groups())
    std::fprintf(to, "Group ID:%4d   Mod Time: %08X   Name: %s\n", group.id, group.edit_time,
                 to_utf8(group.name).c_str());
  std::fputs("\n\n", to);
  for (const std::u16string& name : file.libraries()) std::fprintf(to, "Library Name: %s\n", to_utf8(name).c_str());
  std::fputs("\n\n", to);
}

// The title of an activity, such as "Routine Entry". The texts below stand in the order of the activities and
// categories.
std::string title_of(const TraceActivity& a) {
  constexpr const char* kinds[] = {"INVALID",        "Routine", "Line",  "Pcode", "ESQL",           "Object Create",
                                   "Object Destroy", "User",    "Error", "Begin", "Garbage Collect"};
  constexpr const char* categories[] = {"INVALID", "Entry", "Exit", ""};
  return std::string(name_in(kinds, uint32_t(a.kind))) + " " + name_in(categories, uint32_t(a.category));
}

// A trace's title has its length in front of it.
void print_activity(const TraceActivity& a, bool timed, std::FILE* to) {
  std::fprintf(to, "%-14s ", title_of(a).c_str());
  if (timed) std::fprintf(to, "%016" PRIX64, uint64_t(a.time));
  std::fputs("   ", to);
  for (size_t i = 0; i < word_count(a.kind); ++i) std::fprintf(to, "%08X ", a.words[i]);
  const bool has_title = a.kind == Activity::begin && has_text(a);
  if (has_title) std::fprintf(to, "%08X ", uint32_t(a.text.size()));
  std::fprintf(to, "%s\n", to_utf8(a.text).c_str());
}

// The words of an activity in readable form. Group and type tell a class.
std::u16string details_of(const TraceActivity& a) {
  const auto [first, second, third] = a.words;
  const uint32_t group = first & 0xFFFF;
  const uint32_t type = first >> 16;
  switch (a.kind) {
    case Activity::routine: return format_text(u" %d %04X %d %08X", group, type, second & 0xFFFF, third);
    case Activity::line:
    case Activity::esql: return format_text(u" %d", int32_t(first));
    case Activity::create: return format_text(u" %d %04X %08X Create", group, type, second);
    case Activity::destroy: return format_text(u" %d %04X %08X Destroy", group, type, second);
    case Activity::user:
    case Activity::error: return format_text(u" %d ", int32_t(first)) + a.text;
    default: return has_text(a) ? u" " + a.text : u"";
  }
}

}  // namespace

std::u16string activity_text(const TraceActivity& a) {
  char time[24];
  std::snprintf(time, sizeof time, " %016" PRIX64, uint64_t(a.time));
  return to_utf16(title_of(a) + time) + details_of(a);
}

// What can be read is printed even when the tables or a record are damaged, but then the result is an error.
TraceResult dump_trace(TraceFile& file, std::FILE* to) {
  const TraceHeader& header = file.header();
  print_header(header, to);
  print_tables(file, to);
  const bool timed = header.timer != OB_TIMER_NONE;
  for (TraceActivity a; !std::ferror(to) && file.next(a);) print_activity(a, timed, to);
  const bool lacks_tables = header.group_table && !file.has_whole_tables();  // a trace that wasn't closed has no tables
  if (!has_magic(header) || lacks_tables || file.damaged()) return TraceResult::read_error;
  return std::fflush(to) == 0 && !std::ferror(to) ? TraceResult::success : TraceResult::write_error;
}

// For `kx dump`, which loads this library by its name.
extern "C" TraceResult kx_dump_trace(const char* path, std::FILE* to) {
  TraceFile file;
  const TraceResult opened = file.open_unchecked(path);
  if (opened != TraceResult::success) return opened;
  if (!has_magic(file.header())) return TraceResult::invalid_format;  // dump_trace() would print it all the same
  return dump_trace(file, to);
}

}  // namespace kx::inspect
