// Storages and streams for components. They work on the elements of a compound file.
#include <bit>
#include <new>
#include <system_error>

#include "platform/com/embedding/embedding.h"

namespace kx::com {
namespace {

// The id of an interface that only our own storages have. Asked for it, a storage answers with itself, so that
// `element_of` can get its element.
constexpr IID own_storage = KX_GUID(0x2F);

// Turns an exception into a result for components.
template <class Work>
HRESULT attempt(Work&& work) {
  // The order of the handlers matters: bad_alloc and system_error both derive from std::exception,
  // so the last handler would take them too if it stood first. Whatever else the work throws from
  // that family counts as damaged data.
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (const std::system_error& error) {
    return error.code() == std::errc::file_too_large ? STG_E_MEDIUMFULL : E_FAIL;
  } catch (const std::exception&) {
    return STG_E_DOCFILECORRUPT;
  }
}

// Shares ownership of the element, so a stream stays usable after its storage is released or the
// member is removed or replaced. Two streams on one element see the same bytes, but each has its
// own position.
class Stream final : public Object<IStream> {
 public:
  explicit Stream(std::shared_ptr<Element> element) : element_(std::move(element)) {}

  HRESULT Read(void* into, uint32_t size, uint32_t* count) override {
    if (!into && size) return E_POINTER;
    return attempt([&] {
      const size_t done = element_->data.read(position_, {static_cast<std::byte*>(into), size});
      // Moves by what was really read. A short read also answers S_OK, so callers have to look at
      // `count`.
      position_ += done;
      if (count) *count = uint32_t(done);
      return S_OK;
    });
  }
  HRESULT Write(const void* from, uint32_t size) override {
    if (!from && size) return E_POINTER;
    return attempt([&] {
      element_->data.write(position_, {static_cast<const std::byte*>(from), size});
      // Reached only if the write didn't throw, so a failed write leaves the position where it
      // was.
      position_ += size;
      return S_OK;
    });
  }
  HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
    // `origin` is 0 for the beginning, 1 for the current position and 2 for the end.
    const int64_t from[] = {0, int64_t(position_), int64_t(element_->data.size())};
    if (origin > 2) return E_INVALIDARG;
    int64_t target;
    // With 10 bytes, offset -4 from origin 2 leads to 6, while -11 gives -1 and is refused with
    // the position unchanged. A target beyond the end is accepted.
    if (__builtin_add_overflow(from[origin], offset, &target) || target < 0) return E_INVALIDARG;
    position_ = uint64_t(target);
    if (position) *position = position_;
    return S_OK;
  }
  HRESULT SetSize(uint64_t size) override {
    return attempt([&] {
      // The position isn't adjusted, so after shrinking it may lie beyond the end.
      element_->data.resize(size);
      return S_OK;
    });
  }

 private:
  const std::shared_ptr<Element> element_;
  uint64_t position_ = 0;
};

// Holds nothing but a share in the element. Several of these objects can stand for one element,
// and a change through one shows in the others.
class Storage final : public Object<IStorage> {
 public:
  explicit Storage(std::shared_ptr<Element> element) : element(std::move(element)) {}
  const std::shared_ptr<Element> element;

  HRESULT QueryInterface(const IID* id, void** out) override {
    // The pointer goes out as a Storage*, and `element_of` reads it back as exactly that type.
    // Handing out a base class pointer here would break it.
    if (id && out && *id == own_storage) {
      *out = this;
      AddRef();
      return S_OK;
    }
    return Object::QueryInterface(id, out);
  }
  HRESULT CreateStream(const OLECHAR* name, IStream** out) override {
    return create(name, /*is_storage=*/false,
                  [&](auto made) { *out = Ref<IStream>(new Stream(std::move(made))).take(); });
  }
  HRESULT CreateStorage(const OLECHAR* name, IStorage** out) override {
    return create(name, /*is_storage=*/true, [&](auto made) { *out = storage_on(std::move(made)).take(); });
  }
  HRESULT OpenStream(const OLECHAR* name, IStream** out) override {
    *out = nullptr;
    const auto found = find(name, /*is_storage=*/false);
    if (!found) return STG_E_FILENOTFOUND;
    *out = Ref<IStream>(new Stream(found)).take();
    return S_OK;
  }
  HRESULT OpenStorage(const OLECHAR* name, IStorage** out) override {
    *out = nullptr;
    const auto found = find(name, /*is_storage=*/true);
    if (!found) return STG_E_FILENOTFOUND;
    *out = storage_on(found).take();
    return S_OK;
  }
  HRESULT GetMember(uint32_t index, BSTR* name, uint32_t* type) override {
    // Callers count up from 0 until S_FALSE: with three members, 0 to 2 succeed and 3 ends the
    // loop. An index is only a place in the present list, so removing a member can shift the later
    // ones.
    if (index >= element->members.size()) return S_FALSE;
    const auto& [found, member] = *std::next(element->members.begin(), index);
    if (name) *name = new_text(found);
    if (type) *type = member->is_storage ? STGTY_STORAGE : STGTY_STREAM;
    return S_OK;
  }
  HRESULT DestroyElement(const OLECHAR* name) override {
    return element->remove(name ? name : u"") ? S_OK : STG_E_FILENOTFOUND;
  }
  HRESULT SetClass(const CLSID* id) override {
    element->class_id = std::bit_cast<std::array<uint8_t, 16>>(*id);
    return S_OK;
  }
  HRESULT GetClass(CLSID* out) override {
    *out = std::bit_cast<CLSID>(element->class_id);
    return S_OK;
  }
  // A storage can't be copied into itself, or into a storage within it.
  HRESULT CopyTo(IStorage* to) override {
    const std::shared_ptr<Element> target = element_of(to);
    // Without this test, the loop below could change the very members it is walking through.
    if (!target || element->contains(*target)) return E_INVALIDARG;
    return attempt([&] {
      target->class_id = element->class_id;
      for (const auto& [name, member] : element->members) {
        // Members of the target with other names stay: copying A and B into a storage with B and C
        // gives A, B and C, with B from here. A failure midway leaves the members copied so far.
        target->remove(name);
        // Adding `member` itself would make both storages share one element, and a write in one
        // would show in the other.
        if (!target->add(name, member->copy())) return STG_E_INVALIDNAME;
      }
      return S_OK;
    });
  }

 private:
  std::shared_ptr<Element> find(const OLECHAR* name, bool is_storage) const {
    const auto found = element->find(name ? name : u"");
    // A member of the other kind counts as missing, so opening a stream as a storage gives
    // STG_E_FILENOTFOUND.
    if (!found || found->is_storage != is_storage) return nullptr;
    return found;
  }
  // Makes a member, which replaces an older one with this name, and hands it to `take`.
  template <class Take>
  HRESULT create(const OLECHAR* name, bool is_storage, Take&& take) {
    // A null name is tested as an empty one. It has to be refused here, because the lines below
    // use `name` without a null test.
    if (!is_member_name(name ? name : u"")) return STG_E_INVALIDNAME;
    return attempt([&] {
      // Made before the old member is removed, so that running out of memory here loses nothing.
      // Streams already open on the old member keep working on the old element.
      const auto made = std::make_shared<Element>(Element{.is_storage = is_storage});
      element->remove(name);
      if (!element->add(name, made)) return STG_E_INVALIDNAME;
      take(made);
      return S_OK;
    });
  }
};

}  // namespace

Ref<IStorage> storage_on(std::shared_ptr<Element> element) { return new Storage(std::move(element)); }

std::shared_ptr<Element> element_of(IStorage* storage) {
  Storage* own = nullptr;
  if (!storage) return nullptr;
  // Storages of other components don't know this id and fail here. The second test covers one that
  // reports success without giving a pointer.
  if (FAILED(storage->QueryInterface(&own_storage, reinterpret_cast<void**>(&own))) || !own) return nullptr;
  auto element = own->element;
  own->Release();
  return element;
}

// A missing member, a storage of that name and an empty stream all give an empty string. Callers
// that must tell them apart ask `find` first, as FileObject::Load does.
std::string read_stream(const Element& storage, std::u16string_view name) {
  const auto member = storage.find(name);
  if (!member || member->is_storage) return {};
  std::string bytes(member->data.size(), '\0');
  member->data.read(0, std::as_writable_bytes(std::span(bytes)));
  return bytes;
}

// The new stream replaces a member with this name, if there is one.
void write_stream(Element& storage, std::u16string_view name, std::string_view bytes) {
  // Filled completely before the old member goes, so an exception while writing leaves the old one
  // in place. Empty bytes still make a member, which Link::Save uses as a mark.
  const auto member = std::make_shared<Element>(Element{.is_storage = false});
  member->data.write(0, std::as_bytes(std::span(bytes)));
  storage.remove(name);
  storage.add(name, member);
}

SAFEARRAY* byte_array(std::string_view bytes) {
  // `take` detaches the array from the temporary Variant, so it belongs to the caller.
  return Variant::bytes({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}).take().parray;
}

std::string_view bytes_of(const SAFEARRAY* array) {
  // `cElements` counts elements, which equals the number of bytes only for VT_UI1. The result
  // points into the array and is valid only as long as the array is.
  if (!array || array->vt != VT_UI1) return {};
  return {static_cast<const char*>(array->pvData), array->cElements};
}

}  // namespace kx::com

using namespace kx::com;

HRESULT StgCreateStorage(IStorage** out) {
  if (!out) return E_POINTER;
  *out = storage_on(std::make_shared<Element>(Element{.is_storage = true})).take();
  return S_OK;
}

HRESULT StgOpenBytes(const SAFEARRAY* file, IStorage** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return attempt([&] {
    const auto bytes = std::as_bytes(std::span(bytes_of(file)));
    // The source gets its own copy of the bytes, so the caller may free `file` while the storage
    // is still in use.
    const auto source = std::make_shared<Source>(std::vector(bytes.begin(), bytes.end()));
    if (!has_signature(*source)) return STG_E_DOCFILECORRUPT;
    *out = storage_on(read_compound(source)).take();
    return S_OK;
  });
}

HRESULT StgGetBytes(IStorage* storage, SAFEARRAY** file) {
  if (!file) return E_POINTER;
  *file = nullptr;
  return attempt([&] {
    const std::shared_ptr<Element> element = element_of(storage);
    // Also the answer for a null storage, since `element_of` gives null for it as for a foreign
    // one.
    if (!element) return E_INVALIDARG;
    const std::vector<std::byte> bytes = compound_bytes(*element);
    *file = byte_array({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    return *file ? S_OK : E_OUTOFMEMORY;
  });
}
