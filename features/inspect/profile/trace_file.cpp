#include "features/inspect/profile/trace_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

namespace kx::inspect {

size_t word_count(Activity kind) {
  constexpr uint8_t counts[] = {0, 3, 1, 2, 1, 2, 2, 1, 1, 0, 0};  // in the order of Activity, which begins at 1
  return counts[size_t(kind)];
}

bool has_text(const TraceActivity& a) {
  if (a.kind == Activity::user || a.kind == Activity::error) return true;
  return a.kind == Activity::begin && a.category == TraceCategory::entry;  // tracebegin has a text, traceend none
}

std::u16string_view header_text(const char16_t (&field)[32]) { return {field, std::ranges::find(field, u'\0')}; }

// ---- Bytes

void TraceFile::limit_to(uint64_t from, uint64_t to) {
  end_ = std::min(to, size_);
  filled_to_ = std::min(from, end_);
  used_ = 0;
  filled_ = 0;
}

// Makes sure that the buffer has at least so many unread bytes.
bool TraceFile::fill(size_t least) {
  std::memmove(buffer_.data(), buffer_.data() + used_, filled_ - used_);
  filled_ -= used_;
  used_ = 0;
  while (filled_ < least) {
    const size_t wanted = size_t(std::min<uint64_t>(buffer_.size() - filled_, end_ - filled_to_));
    const ssize_t count = pread(file_, buffer_.data() + filled_, wanted, off_t(filled_to_));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;  // an error, or the end of the part
    filled_ += size_t(count);
    filled_to_ += uint64_t(count);
  }
  return true;
}

// `size` must not be larger than the buffer.
inline bool TraceFile::read(void* to, size_t size) {
  if (filled_ - used_ < size && !fill(size)) return false;
  std::memcpy(to, buffer_.data() + used_, size);
  used_ += size;
  return true;
}

// A text begins with its length in characters, and then the characters follow. The length is compared with the rest of
// the file before memory is taken for the text.
bool TraceFile::read_text(std::u16string& text) {
  uint32_t length = 0;
  if (!read(&length, sizeof length) || length > left() / sizeof(char16_t)) return false;
  text.resize(length);
  size_t done = 0;
  while (done < length) {
    const size_t piece = std::min(length - done, buffer_.size() / sizeof(char16_t));
    if (!read(text.data() + done, piece * sizeof(char16_t))) return false;
    done += piece;
  }
  return true;
}

// ---- The file

// The groups come first, the names of the libraries after them. If the answer is false, everything that could be read
// until then stays.
bool TraceFile::read_tables() {
  if (header_.group_table < sizeof header_ || header_.library_list < header_.group_table) return false;
  limit_to(header_.group_table, header_.library_list);
  while (groups_.size() < header_.groups) {
    TraceGroup one;
    if (!read(&one.id, sizeof one.id) || !read(&one.edit_time, sizeof one.edit_time)) return false;
    if (!read_text(one.name)) return false;
    groups_.push_back(std::move(one));
  }
  limit_to(header_.library_list, size_);
  while (libraries_.size() < header_.libraries) {
    std::u16string name;
    if (!read_text(name)) return false;
    libraries_.push_back(std::move(name));
  }
  return header_.library_list <= size_;
}

// Only an ordinary file is opened. O_NONBLOCK lets the opening of a pipe return at once, without a writer.
TraceResult TraceFile::open_unchecked(const std::string& path) {
  if (is_open()) return TraceResult::already_open;
  struct stat status {};
  file_ = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  const bool has_status = file_ >= 0 && fstat(file_, &status) == 0;
  if (!has_status || !S_ISREG(status.st_mode)) {
    close();
    return TraceResult::open_error;
  }
  size_ = uint64_t(status.st_size);
  buffer_.resize(64 << 10);
  groups_.clear();
  libraries_.clear();
  limit_to(0, sizeof header_);
  if (!read(&header_, sizeof header_)) {
    close();
    return TraceResult::invalid_format;
  }
  whole_tables_ = read_tables();
  rewind();
  return TraceResult::success;
}

TraceResult TraceFile::open(const std::string& path) {
  const TraceResult result = open_unchecked(path);
  if (result != TraceResult::success) return result;
  const TraceHeader ours;
  const bool is_trace = header_text(header_.magic) == header_text(ours.magic);
  const bool same_version = header_text(header_.version) == header_text(ours.version);
  const bool has_groups = header_.groups && whole_tables_;
  if (is_trace && same_version && has_groups) return TraceResult::success;
  close();
  header_ = {};  // scripts can ask for the header, and must find nothing of a refused file there
  return TraceResult::invalid_format;
}

void TraceFile::close() {
  if (is_open()) ::close(file_);
  file_ = -1;
  limit_to(0, 0);
}

// The activities lie between the header and the table of groups.
void TraceFile::rewind() {
  limit_to(sizeof header_, is_open() ? header_.group_table : 0);
  damaged_ = false;
}

// A record has its kind, its category, the time unless the trace has none, its words, and for some kinds a text.
bool TraceFile::next(TraceActivity& a) {
  if (damaged_ || !left()) return false;
  damaged_ = true;  // stays true until the record has been read
  uint8_t head[2];
  if (!read(head, sizeof head)) return false;
  const auto [kind, category] = head;
  constexpr Activity last_kind = Activity::collect;
  constexpr TraceCategory last_category = TraceCategory::atomic;
  const bool has_kind = kind != 0 && kind <= uint8_t(last_kind);
  const bool has_category = category != 0 && category <= uint8_t(last_category);
  if (!has_kind || !has_category) return false;
  a.kind = Activity(kind);
  a.category = TraceCategory(category);
  a.time = 0;
  if (header_.timer != OB_TIMER_NONE && !read(&a.time, sizeof a.time)) return false;
  const size_t words = word_count(a.kind);
  std::ranges::fill(a.words, 0);
  for (size_t i = 0; i < words; ++i)
    if (!read(&a.words[i], sizeof a.words[i])) return false;
  a.text.clear();
  damaged_ = has_text(a) && !read_text(a.text);
  return !damaged_;
}

}  // namespace kx::inspect
