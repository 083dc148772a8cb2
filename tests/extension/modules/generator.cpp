// A library of component generators, which has one for each class id below 100.
#include <kx/object_model.h>

namespace {

template <class Face>
struct Lasting : Face {
  // Answers to any interface id with the object itself. Nothing is counted, as the objects are
  // static and last as long as the module.
  KXRESULT QueryInterface(const KXIID&, void** out) override {
    *out = this;
    return 0;
  }
  uint32_t AddRef() override { return 1; }
  uint32_t Release() override { return 1; }
};

struct : Lasting<KXIGenerator> {
  KXRESULT Reserved3() override { return 0; }
  KXRESULT GetDisplayName(KXIString** out) override { return CreateKXIString(u"Sample", out); }
} generator;

struct : Lasting<KXIGeneratorFactory> {
  KXRESULT CreateGenerator(const KXCLSID& id, KXIUnknown** out) override {
    // The comma stores the one shared generator and then yields 0. Id 99 still gets it; 100 fails
    // and leaves `out` untouched.
    return id.Data1 < 100 ? (*out = &generator, 0) : KXRESULT_FAIL;
  }
} factory;

}  // namespace

KXRESULT CreateKXIGeneratorFactory(KXIGeneratorFactory** out) {
  *out = &factory;
  return 0;
}
