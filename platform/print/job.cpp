// A print job: its pages are written into a file without a name, and are delivered when the job is closed.
#include <cairo-pdf.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <system_error>

#include "platform/file/safe_update.h"
#include "platform/print/cups.h"
#include "platform/text/text.h"

namespace kx::print {
namespace {

constexpr double points_per_pixel = 72 / 96.;

std::string folder_in(const char* variable, const char* usual) {
  const char* const folder = std::getenv(variable);
  if (folder && *folder) return folder;
  return usual;
}

// A temporary file for the pages. It has no name by which others could open it, and is gone once it is closed.
std::FILE* nameless_file() {
  std::string path = folder_in("TMPDIR", "/tmp") + "/kx-print-XXXXXX";
  const int fd = ::mkostemp(path.data(), O_CLOEXEC);
  if (fd < 0) return nullptr;
  ::unlink(path.c_str());
  std::FILE* file = ::fdopen(fd, "w+b");
  if (!file) ::close(fd);
  return file;
}

// Makes a file's name, without its ending, from a job's name, which may hold any characters: the file must not land in
// another folder, be hidden, or have too long a name.
std::string file_stem(std::u16string_view name) {
  constexpr size_t longest = 70;  // characters. Each takes up to three bytes, and a file's name has 255 at most
  constexpr std::u16string_view with_meaning = u"/\\:*?\"<>|";  // in paths, here or on other systems
  std::u16string stem;
  for (const char16_t c : name) {
    const bool is_plain = c >= u' ' && with_meaning.find(c) == with_meaning.npos;
    if (!is_plain || stem.size() >= longest) continue;
    const bool is_bad_start = c == u'.' || c == u' ' || c == u'-';
    if (stem.empty() && is_bad_start) continue;
    stem += c;
  }
  if (stem.empty()) return "document";
  return to_utf8(stem);
}

// The path for a job's files without their endings: the first of NAME, NAME-2, NAME-3 ... that no earlier job has used.
std::string free_stem(std::u16string_view name) {
  const std::string first = folder_in("KX_PRINT_FOLDER", ".") + '/' + file_stem(name);
  const auto taken = [](const std::string& path) {
    std::error_code ignored;
    return std::filesystem::exists(std::filesystem::symlink_status(path, ignored));  // true for a broken link, too
  };
  std::string stem = first;
  for (int number = 2; taken(stem + ".pdf") || taken(stem + ".prn"); ++number)
    stem = first + '-' + std::to_string(number);
  return stem;
}

void copy_into(FileReplacement& file, int from) { copy_start(from, file.fd(), file_size(from)); }

// Prints as the printer `PDF` does: the pages, in the open file `pdf`, become a .pdf, and the raw bytes a .prn. Without
// pages, `pdf` is -1. Answers the path of the .pdf, or "".
//
// Another process may take a name after this one has found it free. Then the next name is tried, for the file that
// isn't written yet.
std::string write_to_folder(std::u16string_view name, std::string_view raw, int pdf) {
  std::string written;
  for (int attempt = 1;; ++attempt) {
    try {
      const std::string stem = free_stem(name);
      if (pdf >= 0 && written.empty()) {
        FileReplacement file(stem + ".pdf");
        copy_into(file, pdf);
        file.commit();
        written = stem + ".pdf";
      }
      if (raw.empty()) return written;
      FileReplacement file(stem + ".prn");
      file.commit(raw);
      return written;
    } catch (const std::system_error& error) {
      if (error.code() != std::errc::file_exists || attempt == 100) throw;
    }
  }
}

}  // namespace

struct Job::Inside {
  std::u16string name, error;
  std::optional<std::string> path;  // none: the job goes to the printer
  std::string written;              // the .pdf that the printer `PDF` has made
  Settings settings;
  std::FILE* file = nameless_file();
  cairo_surface_t* surface = nullptr;
  std::optional<draw::Canvas> canvas;  // of the page at hand
  std::string raw;                     // bytes that the printer gets as they are
  Paper first_paper;                   // of the first page
  int32_t pages = 0;
  int32_t empty_backs = 0;
  bool both_sides = false;  // the printer prints on both sides of a sheet
  bool open = true;         // neither closed nor cancelled
  bool has_page = false;    // one was begun and hasn't ended

  // Since `open` is false by then, nothing is kept of what cairo still writes.
  ~Inside() {
    open = false;
    canvas.reset();
    if (surface) {
      cairo_surface_finish(surface);
      cairo_surface_destroy(surface);
    }
    if (file) std::fclose(file);
  }

  // Cairo calls this with each piece of the PDF.
  static cairo_status_t write(void* self, const unsigned char* bytes, unsigned count) {
    const Inside& job = *static_cast<Inside*>(self);
    const bool is_written = job.open && std::fwrite(bytes, 1, count, job.file) == count;
    return is_written ? CAIRO_STATUS_SUCCESS : CAIRO_STATUS_WRITE_ERROR;
  }

  // Throws the reason if this fails, or if one of the pages has failed.
  void finish_pages() {
    cairo_surface_finish(surface);
    // Cairo may forget that it couldn't write a font, but the file doesn't.
    const cairo_status_t status = std::ferror(file) ? CAIRO_STATUS_WRITE_ERROR : cairo_surface_status(surface);
    if (status != CAIRO_STATUS_SUCCESS) throw std::runtime_error(cairo_status_to_string(status));
    if (std::fflush(file)) throw std::system_error(errno, std::generic_category());
    if (!error.empty()) throw std::runtime_error(to_utf8(error));
  }

  // Throws the reason of a failure.
  void deliver() {
    const int pdf = pages > 0 ? ::fileno(file) : -1;
    if (path) return replace_or_make(*path, [&](FileReplacement& file) { copy_into(file, pdf); });
    if (!pages && raw.empty()) return;
    if (same_name(settings.printer, pdf_printer)) written = write_to_folder(name, raw, pdf);
    else spool(name.empty() ? u"Document" : name, settings, first_paper, raw, pdf);
  }
};

Job::Job(std::unique_ptr<Inside> inside) : inside_(std::move(inside)) {
  Inside& job = *inside_;
  // Each page sets its own size.
  job.surface = cairo_pdf_surface_create_for_stream(Inside::write, &job, /*width=*/1, /*height=*/1);
  if (!job.name.empty())
    cairo_pdf_surface_set_metadata(job.surface, CAIRO_PDF_METADATA_TITLE, to_utf8(job.name).c_str());
}

Job::~Job() = default;

// The printer's name and paper are settled now, so that pages can be laid out for them.
std::shared_ptr<Job> Job::to_printer(std::u16string_view job_name, const Settings& settings) {
  auto job = std::make_unique<Inside>();
  if (!job->file) return nullptr;
  job->name = job_name;
  job->settings = settings;
  if (settings.printer.empty()) job->settings.printer = default_printer();
  if (!settings.may_write_files && same_name(job->settings.printer, pdf_printer)) return nullptr;
  if (!settings.paper) job->settings.paper = paper_of(job->settings.printer);
  job->both_sides = prints_both_sides(job->settings.printer);
  return std::make_shared<Job>(std::move(job));
}

std::shared_ptr<Job> Job::to_file(const std::string& path, std::u16string_view title) {
  auto job = std::make_unique<Inside>();
  if (!job->file) return nullptr;
  job->name = title;
  job->path = path;
  return std::make_shared<Job>(std::move(job));
}

Paper Job::paper() const { return inside_->settings.paper.value_or(usual_paper()).turned(inside_->settings.landscape); }

bool Job::both_sides() const { return inside_->both_sides; }

draw::Canvas& Job::begin_page(Paper paper) {
  end_page();
  Inside& job = *inside_;
  // Programs that show PDF files accept pages from 3 points to 200 inches.
  const auto points = [](double pixels) {
    if (pixels > 4) return std::min(pixels * points_per_pixel, 200 * 72.);
    return 3.;  // 3 points are 4 pixels
  };
  if (job.open) cairo_pdf_surface_set_size(job.surface, points(paper.width), points(paper.height));
  if (job.pages == 0) job.first_paper = paper;
  ++job.pages;
  job.has_page = true;
  job.canvas.emplace(job.surface);
  job.canvas->scale(points_per_pixel);
  return *job.canvas;
}

draw::Canvas& Job::canvas() {
  if (inside_->has_page) return *inside_->canvas;
  return begin_page(paper());
}

void Job::end_page() {
  Inside& job = *inside_;
  if (!job.has_page) return;
  job.has_page = false;
  if (!job.open) return;
  // Once drawing has failed, cairo draws nothing more on this page, and only its status tells of the failure.
  const cairo_status_t status = cairo_status(job.canvas->cairo());
  if (status != CAIRO_STATUS_SUCCESS) job.error = to_utf16(cairo_status_to_string(status));
  cairo_surface_show_page(job.surface);
}

void Job::begin_sheet() {
  end_page();
  Inside& job = *inside_;
  const bool is_back_next = (job.pages + job.empty_backs) % 2 != 0;
  if (!job.both_sides || !is_back_next || !job.open) return;
  cairo_surface_show_page(job.surface);
  ++job.empty_backs;
}

bool Job::has_page() const { return inside_->has_page; }
int32_t Job::pages() const { return inside_->pages; }
void Job::send(std::string_view bytes) { inside_->raw += bytes; }
bool Job::is_open() const { return inside_->open; }
const std::u16string& Job::error() const { return inside_->error; }
const std::string& Job::written() const { return inside_->written; }

void Job::cancel() {
  if (!inside_->open) return;
  inside_->open = false;
  cairo_surface_finish(inside_->surface);
  inside_->error = u"printing was cancelled";
}

bool Job::close() {
  Inside& job = *inside_;
  if (!job.open) return false;
  if (job.path && !job.pages) begin_page(paper());  // a PDF needs at least one page
  end_page();
  try {
    job.finish_pages();
    job.deliver();
  } catch (const std::system_error& problem) {
    job.error = to_utf16(job.path ? *job.path + " can't be written: " + problem.code().message() : problem.what());
  } catch (const std::runtime_error& problem) {
    job.error = to_utf16(problem.what());
  }
  job.open = false;
  return job.error.empty();
}

}  // namespace kx::print
