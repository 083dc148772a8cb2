// The printers of CUPS. Its library loads a dozen others, so it is opened only when a printer is asked for. Without the
// library, the only printer is the one for PDF files.
#include "platform/print/cups.h"

#include <cups/cups.h>
#include <dlfcn.h>

#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "platform/file/descriptor.h"
#include "platform/text/text.h"

namespace kx::print {
namespace {

void* cups_library() {
  static void* const library = [] {
    void* const opened = ::dlopen("libcups.so.2", RTLD_NOW | RTLD_LOCAL);
    if (!opened) std::fprintf(stderr, "The only printer is PDF: %s\n", ::dlerror());
    return opened;
  }();
  return library;
}

// A function of the library, which must be open.
#define CUPS(function) reinterpret_cast<decltype(&::function)>(::dlsym(cups_library(), #function))

// A printer, or "printer/instance": a printer with options that the user has saved under the name of the instance.
class Destination {
 public:
  explicit Destination(std::u16string_view name) {  // empty: the default printer
    if (!cups_library()) return;
    // By itself the library would ask for a password at the terminal, where nobody may be.
    const auto no_password = [](const char*, http_t*, const char*, const char*, void*) -> const char* {
      return nullptr;
    };
    CUPS(cupsSetPasswordCB2)(no_password, nullptr);
    const std::string whole = to_utf8(name);
    const size_t slash = whole.find('/');
    const std::string printer = whole.substr(0, slash);
    const char* const instance = slash == whole.npos ? nullptr : whole.c_str() + slash + 1;
    found_ = CUPS(cupsGetNamedDest)(CUPS_HTTP_DEFAULT, whole.empty() ? nullptr : printer.c_str(), instance);
  }
  Destination(const Destination&) = delete;
  ~Destination() {
    if (found_) CUPS(cupsFreeDests)(1, found_);
  }
  cups_dest_t* get() const { return found_; }
  void set(const char* option, const std::string& value) {
    found_->num_options = CUPS(cupsAddOption)(option, value.c_str(), found_->num_options, &found_->options);
  }

 private:
  cups_dest_t* found_ = nullptr;
};

std::u16string name_of(const cups_dest_t& printer) {
  if (!printer.instance) return to_utf16(printer.name);
  return format_text(u"%s/%s", printer.name, printer.instance);
}

constexpr double hundredths_of_mm = 2540 / 96.;  // in a pixel, of which an inch has 96

// The standard name of a size of paper. It is found by the size of the upright sheet.
std::string media_name(Paper paper) {
  paper = paper.turned(/*landscape=*/false);
  const auto length = [](double pixels) { return int(std::lround(pixels * hundredths_of_mm)); };
  const pwg_media_t* const media = CUPS(pwgMediaForSize)(length(paper.width), length(paper.height));
  if (!media) return "iso_a4_210x297mm";
  return media->pwg;
}

// A job on its way to the server. If its last document hasn't arrived at the end, the server is told to drop the job.
class Transfer {
 public:
  Transfer(const cups_dest_t& printer, std::string title) : printer_(printer.name), title_(std::move(title)) {
    id_ = CUPS(cupsCreateJob)(CUPS_HTTP_DEFAULT, printer_, title_.c_str(), printer.num_options, printer.options);
    require(id_ > 0);
  }
  Transfer(const Transfer&) = delete;
  ~Transfer() {
    if (!complete_) CUPS(cupsCancelJob2)(CUPS_HTTP_DEFAULT, printer_, id_, /*purge=*/0);
  }

  // Sends a document in pieces. An empty piece ends it. Throws when the server refuses it.
  void document(const char* format, bool last, const std::function<std::string_view()>& next_piece) {
    http_status_t status = CUPS(cupsStartDocument)(CUPS_HTTP_DEFAULT, printer_, id_, title_.c_str(), format, last);
    while (status == HTTP_STATUS_CONTINUE) {
      const std::string_view piece = next_piece();
      if (piece.empty()) break;
      status = CUPS(cupsWriteRequestData)(CUPS_HTTP_DEFAULT, piece.data(), piece.size());
    }
    const ipp_status_t end = CUPS(cupsFinishDocument)(CUPS_HTTP_DEFAULT, printer_);
    const bool is_accepted = end <= IPP_STATUS_OK_CONFLICTING;  // the last success that a job can have
    require(is_accepted && status == HTTP_STATUS_CONTINUE);
    complete_ = last;
  }

 private:
  static void require(bool done) {
    if (done) return;
    const char* reason = CUPS(cupsLastErrorString)();
    throw std::runtime_error(reason ? reason : "the printer refuses the job");
  }

  const char* const printer_;
  const std::string title_;
  int id_ = 0;
  bool complete_ = false;
};

}  // namespace

// A printer of CUPS with the same name as ours for PDF files could never be chosen, and is left out.
std::vector<std::u16string> printers(bool with_pdf) {
  std::vector<std::u16string> names;
  if (cups_library()) {
    cups_dest_t* list = nullptr;
    const int count = CUPS(cupsGetDests2)(CUPS_HTTP_DEFAULT, &list);
    for (int i = 0; i < count; ++i) {
      const std::u16string name = name_of(list[i]);
      if (!same_name(name, pdf_printer)) names.push_back(name);
    }
    CUPS(cupsFreeDests)(count, list);
  }
  if (with_pdf) names.emplace_back(pdf_printer);
  return names;
}

std::u16string default_printer() {
  const Destination printer(/*name=*/{});
  if (!printer.get()) return std::u16string(pdf_printer);
  return name_of(*printer.get());
}

Paper paper_of(std::u16string_view name) {
  if (same_name(name, pdf_printer)) return usual_paper();
  const Destination printer(name);
  cups_dinfo_t* about = printer.get() ? CUPS(cupsCopyDestInfo)(CUPS_HTTP_DEFAULT, printer.get()) : nullptr;
  if (!about) return usual_paper();
  cups_size_t size{};
  const bool known =
      CUPS(cupsGetDestMediaDefault)(CUPS_HTTP_DEFAULT, printer.get(), about, CUPS_MEDIA_FLAGS_DEFAULT, &size);
  CUPS(cupsFreeDestInfo)(about);
  if (!known || size.width <= 0 || size.length <= 0) return usual_paper();
  return {size.width / hundredths_of_mm, size.length / hundredths_of_mm};
}

// The user's own choice for the printer counts before that of the printer.
bool prints_both_sides(std::u16string_view name) {
  if (same_name(name, pdf_printer)) return false;
  const Destination printer(name);
  if (!printer.get()) return false;
  const auto option = [&](const char* key) {
    const char* const value = CUPS(cupsGetOption)(key, printer.get()->num_options, printer.get()->options);
    return std::string_view(value ? value : "");
  };
  if (const auto own = option("Duplex"); !own.empty()) return own != "None";  // as printers' own descriptions call it
  if (const auto sides = option(CUPS_SIDES); !sides.empty()) return sides != CUPS_SIDES_ONE_SIDED;
  cups_dinfo_t* const about = CUPS(cupsCopyDestInfo)(CUPS_HTTP_DEFAULT, printer.get());
  if (!about) return false;
  ipp_attribute_t* const usual = CUPS(cupsFindDestDefault)(CUPS_HTTP_DEFAULT, printer.get(), about, CUPS_SIDES);
  const char* const sides = usual ? CUPS(ippGetString)(usual, 0, nullptr) : nullptr;
  const bool both = sides && std::string_view(sides) != CUPS_SIDES_ONE_SIDED;
  CUPS(cupsFreeDestInfo)(about);
  return both;
}

void spool(std::u16string_view title, const Settings& settings, Paper paper, std::string_view raw, int pdf) {
  Destination printer(settings.printer);
  if (!printer.get()) throw std::runtime_error("there is no printer " + to_utf8(settings.printer));
  printer.set(CUPS_COPIES, std::to_string(std::max(1, settings.copies)));
  const char* const copies = settings.collate ? "separate-documents-collated-copies"  // 1 2 3, 1 2 3
                                              : "separate-documents-uncollated-copies";
  printer.set("multiple-document-handling", copies);
  const bool has_pdf = pdf >= 0;
  if (has_pdf) printer.set(CUPS_MEDIA, media_name(paper));

  Transfer transfer(*printer.get(), to_utf8(title));
  const auto next_raw = [&] {  // gives all bytes at once, and then nothing
    const std::string_view piece = raw;
    raw = {};
    return piece;
  };
  if (!raw.empty()) transfer.document(CUPS_FORMAT_RAW, /*last=*/!has_pdf, next_raw);
  if (!has_pdf) return;
  std::string buffer(64 * 1024, 0);  // for one piece
  uint64_t offset = 0;
  transfer.document(CUPS_FORMAT_PDF, /*last=*/true, [&] {
    const size_t count = read_at(pdf, std::as_writable_bytes(std::span(buffer)), offset);
    offset += count;
    return std::string_view(buffer).substr(0, count);
  });
}

}  // namespace kx::print
