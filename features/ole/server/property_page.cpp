// A property page that painters, the tools in which people design windows, show for a component: the attributes by
// which the painter knows it, and whether it may be changed. The page edits the members `attributes` and `readonly` of
// the objects that it is given, as far as they have them.
#include "features/ole/server/server.h"
#include "include/kx/controls.h"
#include "platform/text/messages.h"

namespace kx::ole {
namespace {

constexpr PROPPAGEFIELD fields[] = {{.label = u"KX Attributes:", .vt = VT_BSTR, .choices = nullptr},
                                    {.label = u"&Read Only", .vt = VT_BOOL, .choices = nullptr}};
constexpr const OLECHAR* members[] = {u"attributes", u"readonly"};

// Shows the values of the first object, and changes those of all.
class PainterPropertyPage final : public com::Object<IPropertyPage> {
 public:
  HRESULT SetObjects(uint32_t count, IUnknown* const* objects) override {
    objects_.clear();
    for (uint32_t i = 0; i < count; ++i) {
      Ref<IDispatch> object = com::query<IDispatch>(objects[i]);
      if (object) objects_.push_back(std::move(object));
    }
    for (Variant& value : changed_) value = Variant();  // what was entered for other objects is forgotten
    return S_OK;
  }
  HRESULT GetPageInfo(PROPPAGEINFO* out) override {
    *out = {.pszTitle = message_text(says_own_name).data(), .cFields = std::size(fields), .rgFields = fields};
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
