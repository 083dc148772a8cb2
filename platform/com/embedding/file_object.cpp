// An object that holds any file: its name and its bytes. To open the object, the desktop's program for such files is
// started with a copy, which only the user can read and nobody can run. What the program saves in the copy becomes the
// object's contents.
//
// An object that was made from a path, and not from a storage, is the source of a link. The program then gets the file
// itself, and no copy.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

#include "platform/com/embedding/embedding.h"
#include "platform/com/processes.h"
#include "platform/file/paths.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

constexpr const OLECHAR* name_stream = u"Name";
constexpr const OLECHAR* contents_stream = u"Contents";

// A name for the copy. It comes from a document or another program, which mustn't choose the folder or make a hidden
// file.
std::string safe_name(std::string name) {
  name = name.substr(name.find_last_of("/\\") + 1);
  std::erase_if(name, [](unsigned char c) { return c < ' ' || c == 127; });
  constexpr size_t longest = 200;                                   // bytes
  if (name.size() > longest) name.erase(0, name.size() - longest);  // the end stays, since it tells the kind of file
  const auto is_rest = [](char c) { return (c & 0xC0) == 0x80; };   // of a character of UTF-8 that was cut apart
  while (!name.empty() && (name[0] == '.' || is_rest(name[0]))) name.erase(0, 1);
  if (name.empty() || !is_utf8(name)) return "file";
  return name;
}

class FileObject final : public BuiltIn, public IPersistFile {
 public:
  ~FileObject() override {
    std::error_code gone;
    if (!folder_.empty()) std::filesystem::remove_all(folder_, gone);
  }

  HRESULT QueryInterface(const IID* id, void** out) override {
    if (id && out && *id == IID_IPersistFile) {
      *out = static_cast<IPersistFile*>(this);
      AddRef();
      return S_OK;
    }
    if (id && out && *id == CLSID_EmbeddedFile) {  // `file_of` asks for this, to recognise our own objects
      *out = this;
      AddRef();
      return S_OK;
    }
    return BuiltIn::QueryInterface(id, out);
  }
  uint32_t AddRef() override { return BuiltIn::AddRef(); }
  uint32_t Release() override { return BuiltIn::Release(); }

  HRESULT GetClassID(CLSID* out) override {
    *out = CLSID_EmbeddedFile;
    return S_OK;
  }
  HRESULT GetUserType(uint32_t form, BSTR* out) override {
    *out = new_text(form == USERCLASSTYPE_SHORT ? u"File" : u"Embedded File");
    return S_OK;
  }
  HRESULT Draw(IKX_Canvas* canvas, SIZE size) override {
    draw_document(*canvas, size, to_utf16(name_));
    return S_OK;
  }

  HRESULT Load(const OLECHAR* path, uint32_t) override {
    path_ = native_path(path ? path : u"");
    std::error_code error;
    if (!std::filesystem::is_regular_file(path_, error)) return MK_E_CANTOPENFILE;
    std::optional<std::string> bytes = read_whole_file(path_);
    if (!bytes) return MK_E_CANTOPENFILE;
    if (bytes->size() > StreamData::longest) return STG_E_MEDIUMFULL;
    name_ = safe_name(path_);
    bytes_ = std::move(*bytes);
    dirty_ = true;  // the object wasn't saved into a storage yet
    return S_OK;
  }
  HRESULT Save(const OLECHAR*) override { return E_NOTIMPL; }

  HRESULT Load(IStorage* from) override {
    const std::shared_ptr<Element> element = element_of(from);
    if (!element || !element->find(contents_stream)) return STG_E_DOCFILECORRUPT;
    name_ = safe_name(read_stream(*element, name_stream));
    bytes_ = read_stream(*element, contents_stream);
    return S_OK;
  }
  HRESULT Save(IStorage* to, int32_t clear_dirty) override {
    const std::shared_ptr<Element> element = element_of(to);
    if (!element) return E_INVALIDARG;
    take_changes();
    write_stream(*element, name_stream, name_);
    write_stream(*element, contents_stream, bytes_);
    if (clear_dirty) dirty_ = false;
    return S_OK;
  }
  HRESULT IsDirty() override {
    take_changes();
    return BuiltIn::IsDirty();
  }

  HRESULT GetVerb(uint32_t index, OLEVERB* out) override {
    if (index != 0) return S_FALSE;
    *out = {OLEIVERB_PRIMARY, u"&Open"};
    return S_OK;
  }
  HRESULT DoVerb(int32_t verb, const RECT*) override {
    const bool opens = verb == OLEIVERB_PRIMARY || verb == OLEIVERB_OPEN || verb == OLEIVERB_SHOW;
    const bool has_desktop = std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY");
    if (!opens || !has_desktop) return OLEOBJ_S_CANNOT_DOVERB_NOW;
    const std::string path = path_for_others();
    if (path.empty()) return E_ACCESSDENIED;
    const bool is_missing = *start_program({"xdg-open", path});
    return is_missing ? E_FAIL : S_OK;
  }
  HRESULT Close(uint32_t) override {
    take_changes();
    return S_OK;
  }

  // A short text is offered as a text first. Every file is offered as "application/octet-stream".
  HRESULT GetFormat(uint32_t index, BSTR* out) override {
    constexpr size_t longest_text = 1 << 20;  // bytes
    const bool is_text = bytes_.size() < longest_text && is_utf8(bytes_) && bytes_.find('\0') == bytes_.npos;
    const uint32_t last = is_text ? 1 : 0;
    if (index > last) return S_FALSE;
    *out = new_text(index < last ? text_type : u"application/octet-stream");
    return S_OK;
  }
  HRESULT GetData(const OLECHAR* type, SAFEARRAY** out) override {
    take_changes();
    BSTR offered;
    for (uint32_t i = 0; GetFormat(i, &offered) == S_OK; ++i) {
      if (take_text(offered) != type) continue;
      *out = byte_array(bytes_);
      return *out ? S_OK : E_OUTOFMEMORY;
    }
    return DV_E_FORMATETC;
  }
  HRESULT SetData(const OLECHAR* type, const SAFEARRAY* bytes) override {
    const std::u16string_view wanted = type;
    if (wanted != text_type && wanted != u"application/octet-stream") return DV_E_FORMATETC;
    bytes_ = bytes_of(bytes);
    dirty_ = true;
    if (!copy_.empty()) write_copy();
    tell(&IAdviseSink::OnDataChange);
    return S_OK;
  }

  // The path of a file for other programs: the linked file, or else a copy. The copy is written anew if somebody has
  // moved it away. Empty when it can't be written.
  std::string path_for_others() {
    if (!path_.empty()) return path_;
    if (copy_.empty() || access(copy_.c_str(), F_OK) != 0) write_copy();
    return copy_;
  }

 private:
  // If that fails, `copy_` is empty.
  void write_copy() try {
    if (folder_.empty()) {
      std::string folder = std::filesystem::temp_directory_path() / "kx-XXXXXX";
      if (!mkdtemp(folder.data())) return;
      folder_ = folder;
    }
    copy_ = folder_ + "/" + name_;
    std::filesystem::remove(copy_);  // removes an older copy, since FileReplacement wants no file of that name
    FileReplacement file(copy_, /*old=*/-1, /*permissions=*/0600);
    file.commit(bytes_);
    written_ = stamp();
  } catch (const std::system_error&) {
    copy_.clear();
  }
  std::filesystem::file_time_type stamp() const {
    std::error_code missing;
    return std::filesystem::last_write_time(copy_, missing);
  }
  void take_changes() {
    if (copy_.empty() || stamp() == written_) return;
    std::optional<std::string> bytes = read_whole_file(copy_);
    if (!bytes || bytes->size() > StreamData::longest) return;
    written_ = stamp();
    bytes_ = std::move(*bytes);
    dirty_ = true;
  }

  std::string path_;  // of a linked file
  std::string name_ = "file";
  std::string bytes_;
  std::string folder_;  // the folder of the copy for other programs
  std::string copy_;
  std::filesystem::file_time_type written_;  // the copy's time when this object wrote it
};

}  // namespace

Ref<IOleObject> new_file_object() { return static_cast<IOleObject*>(new FileObject); }

std::string file_of(IOleObject* object) {
  void* found = nullptr;
  if (FAILED(object->QueryInterface(&CLSID_EmbeddedFile, &found))) return {};
  const std::string path = static_cast<FileObject*>(found)->path_for_others();
  object->Release();
  return path;
}

}  // namespace kx::com
