// A property page for components that a painter handles: the attributes by which it knows them, and whether they may be
// changed. It edits the members `attributes` and `readonly` of the objects that it is given, as far as they have them.
#include "features/ole/server/server.h"
#include "include/kx/controls.h"

namespace kx::ole {
namespace {

constexpr const OLECHAR* members[] = {u"attributes", u"readonly"};
constexpr PROPPAGEFIELD fields[] = {{u"KX Attributes:", VT_BSTR, nullptr}, {u"&Read Only", VT_BOOL, nullptr}};

// Shows the values of the first object, and changes those of all.
class PainterPropertyPage final : public com::Object<IPropertyPage> {
 public:
  HRESULT SetObjects(uint32_t count, IUnknown* const* objects) override {
    objects_.clear();
    for (uint32_t i = 0; i < count; ++i) {
      Ref<IDispatch> object = com::query<IDispatch>(objects[i]);
      if (object) objects_.push_back(std::move(object));
    }
    for (Variant& value : changed_) value = Variant();
    return S_OK;
  }
  HRESULT GetPageInfo(PROPPAGEINFO* out) override {
    *out = {message_text(8009).data(), std::size(fields), fields};
    return S_OK;
  }
  HRESULT GetField(uint32_t field, VARIANT* out) override {
    Variant value;
    if (field >= std::size(fields)) return DISP_E_BADINDEX;
    if (objects_.empty()) return E_UNEXPECTED;
    const HRESULT read = com::invoke(objects_[0].get(), members[field], DISPATCH_PROPERTYGET, {}, value);
    if (FAILED(read)) return read;
    *out = value.take();
    return S_OK;
  }
  HRESULT SetField(uint32_t field, const VARIANT* value) override {
    if (field >= std::size(fields)) return DISP_E_BADINDEX;
    return VariantChangeType(&changed_[field], value, fields[field].vt);
  }
  HRESULT IsPageDirty() override {
    for (const Variant& value : changed_)
      if (value.vt != VT_EMPTY) return S_OK;
    return S_FALSE;
  }
  HRESULT Apply() override {
    for (size_t field = 0; field < std::size(fields); ++field) {
      if (changed_[field].vt == VT_EMPTY) continue;
      for (const Ref<IDispatch>& object : objects_) {
        Variant value = Variant::copy(changed_[field]);
        Variant unused;
        const HRESULT set = com::invoke(object.get(), members[field], DISPATCH_PROPERTYPUT, {&value, 1}, unused);
        if (FAILED(set)) return set;
      }
      changed_[field] = Variant();
    }
    return S_OK;
  }

 private:
  std::vector<Ref<IDispatch>> objects_;
  Variant changed_[std::size(fields)];  // what the user has entered; empty: nothing yet
};

}  // namespace

Ref<IUnknown> new_property_page() { return static_cast<IPropertyPage*>(new PainterPropertyPage); }

}  // namespace kx::ole
