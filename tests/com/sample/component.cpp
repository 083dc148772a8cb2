// A component as others would write one, with nothing of ours but the public header.
#include <dlfcn.h>
#include <kx/com.h>

#include <fstream>
#include <stdexcept>
#include <string>

namespace {

constexpr CLSID sample_id = {0x5A3D1E00, 1, 2, {0, 1, 2, 3, 4, 5, 6, 7}};
// Counts the Sample objects made and not yet destroyed, separately for each thread; `living`
// reports it.
thread_local int32_t alive = 0;

// clang-format off
enum Member { value, echo, kind, describe, twice, swap, grid, child, living, raise, crash, flaky, described, calls, ask,
              shy };
// The position in this list is the DISPID, so it must keep the order of Member. The same order
// runs through `counts` in call().
constexpr std::u16string_view names[] = {u"value", u"echo", u"kind", u"describe", u"twice", u"swap", u"grid", u"child",
                                         u"living", u"raise", u"crash", u"flaky", u"described", u"calls", u"ask",
                                         u"shy"};
// Describes the arguments of `described` as the caller writes them: a byte going in and a pointer
// to a double coming out.
constexpr ELEMDESC parameters[] = {{u"letter", {VT_UI1}, PARAMFLAG_FIN}, {u"count", {VT_PTR, VT_R8}, PARAMFLAG_FOUT}};
constexpr FUNCDESC functions[] = {{u"described", described, INVOKE_FUNC, 2, parameters, {u"", {VT_VOID}}}};
constexpr TYPEATTR types[] = {{u"ISample", u"", {}, TKIND_DISPATCH, 0, 1, functions}};
constexpr TLIBATTR tables{u"Sample", u"", {}, 1, 0, 0, 1, types};
// clang-format on

VARIANT number(int32_t n) { return {.vt = VT_I4, .lVal = n}; }
VARIANT text(const std::u16string& t) { return {.vt = VT_BSTR, .bstrVal = SysAllocString(t.c_str())}; }

// "8", "[2x3: 1 2 3 4 5 6]"
std::u16string shown(const VARIANT& given) {
  // Copying through the reference gives a value of our own, whether the caller passed one directly
  // or by reference, so it can be converted in place and must be cleared at the end.
  VARIANT v{};
  VariantCopyInd(&v, &given);
  std::u16string all;
  if (v.vt & VT_ARRAY) {
    const SAFEARRAY& a = *v.parray;
    for (int d = 0; d < a.cDims; ++d) all += (d ? u"x" : u"[") + shown(number(int32_t(a.rgsabound[d].cElements)));
    // Each element is wrapped as a reference of the array's own type and shown by the same
    // function, whose VariantCopyInd reads it. No code per element type is needed.
    for (uint32_t i = 0; i < a.cElements; ++i)
      all += (i ? u" " : u": ") + shown({.vt = VARTYPE(a.vt | VT_BYREF), .byref = (char*)a.pvData + i * a.cbElements});
    all += u"]";
  } else {
    // A date is stored as a double, so changing the tag alone makes it appear as a plain number
    // instead of formatted text.
    if (v.vt == VT_DATE) v.vt = VT_R8;
    all = SUCCEEDED(VariantChangeType(&v, &v, VT_BSTR)) ? v.bstrVal : u"?";
  }
  VariantClear(&v);
  return all;
}

class Sample final : public IDispatch, public IPersistFile {
 public:
  Sample() { ++alive; }
  ~Sample() {
    --alive;
    VariantClear(&value_);
  }
  // Both bases contain an IUnknown, so a request for IUnknown is answered with the IDispatch one
  // each time; callers compare that pointer to tell objects apart. The AddRef here takes the first
  // reference, as the count starts at 0.
  HRESULT QueryInterface(const IID* id, void** out) override {
    *out = *id == IID_IPersistFile                       ? static_cast<void*>(static_cast<IPersistFile*>(this))
           : *id == IID_IUnknown || *id == IID_IDispatch ? static_cast<IDispatch*>(this)
                                                         : nullptr;
    return *out ? (AddRef(), S_OK) : E_NOINTERFACE;
  }
  uint32_t AddRef() override { return ++references_; }
  uint32_t Release() override { return --references_ ? references_ : (delete this, 0); }

  HRESULT GetClassID(CLSID* out) override {
    *out = sample_id;
    return S_OK;
  }
  HRESULT Save(const OLECHAR*) override { return E_NOTIMPL; }
  // Reads one integer from the start of a text file as the new value; a missing file or one that
  // doesn't start with a number gives E_FAIL.
  HRESULT Load(const OLECHAR* path, uint32_t) override {
    value_ = number(0);
    return std::ifstream(std::string(path, path + std::u16string_view(path).size())) >> value_.lVal ? S_OK : E_FAIL;
  }

  HRESULT GetTypeInfoCount(uint32_t* count) override {
    *count = 1;
    return S_OK;
  }
  // The library is only needed to reach its first type, so our reference to it is dropped once
  // `out` has been asked for.
  HRESULT GetTypeInfo(uint32_t, LCID, ITypeInfo** out) override {
    ITypeLib* library;
    CreateTypeLib(&tables, &library);
    library->GetTypeInfo(0, out);
    library->Release();
    return S_OK;
  }
  // It speaks English only.
  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const* wanted, uint32_t, LCID locale, DISPID* id) override {
    // 9 is the code for English without a region. With another locale the loop doesn't start and
    // every name is unknown. `*id` itself is the counter, so at a match it already holds the
    // answer; only the first of the wanted names is looked up.
    for (*id = 0; locale == 9 && *id < DISPID(std::size(names)); ++*id)
      if (names[*id] == *wanted) return S_OK;
    return DISP_E_UNKNOWNNAME;
  }

  HRESULT Invoke(DISPID id, const IID*, LCID, uint16_t flags, DISPPARAMS* given, VARIANT* out, EXCEPINFO* exception,
                 uint32_t*) override {
    // `shy` fails only when the caller wants a result; called without one, it goes on to call()
    // and succeeds.
    if (id == shy && out) {
      *exception = {5007, SysAllocString(u"MICROSOFT word")};
      return DISP_E_EXCEPTION;
    }
    // The result is collected here first because callers may pass no place for it; it is then
    // cleared so that strings, arrays and objects in it are freed.
    VARIANT result{};
    const HRESULT outcome = call(Member(id), flags, given->rgvarg, given->cArgs, result, *exception);
    if (out) *out = result;
    else VariantClear(&result);
    return outcome;
  }

 private:
  // Arguments arrive last first, as usual for IDispatch: with two of them, a[1] is the first one
  // written.
  HRESULT call(Member member, uint16_t flags, VARIANT* a, uint32_t count, VARIANT& result, EXCEPINFO& exception) {
    const bool put = flags & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF);
    // `value` can be read and assigned, but not called purely as a method or set by reference. The
    // other members refuse each kind of assignment.
    if (member == value ? flags == DISPATCH_METHOD || flags == DISPATCH_PROPERTYPUTREF : put)
      return DISP_E_MEMBERNOTFOUND;
    constexpr uint32_t counts[] = {0, 1, 1, 1, 1, 2, 0, 0, 0, 0, 1, 0, 2, 0, 1, 0};
    // An assignment brings the new value as one more argument: reading `value` takes 0, setting it
    // takes 0 + 1.
    if (count != counts[member] + put) return DISP_E_BADPARAMCOUNT;
    switch (member) {
      case value: return put ? VariantCopyInd(&value_, a) : VariantCopyInd(&result, &value_);
      case echo: return VariantCopyInd(&result, a);
      case kind: result = number(a->vt); return S_OK;
      case describe: result = text(shown(*a)); return S_OK;
      case twice: return a->vt == (VT_BYREF | VT_I4) ? (*a->plVal *= 2, S_OK) : DISP_E_TYPEMISMATCH;
      case swap:
        if (a[0].vt != a[1].vt || !(a->vt & VT_BYREF)) return DISP_E_TYPEMISMATCH;
        if (a->vt == (VT_BYREF | VT_VARIANT)) {
          std::swap(*a[0].pvarVal, *a[1].pvarVal);
          return S_OK;
        }
        std::swap(*a[0].pbstrVal, *a[1].pbstrVal);
        return S_OK;  // whatever has eight bytes
      case grid: {
        // Each bound is a length and a lowest index, so the first index runs from 5 to 6 and the
        // second from 0 to 2.
        const SAFEARRAYBOUND bounds[] = {{2, 5}, {3, 0}};
        result = {.vt = VT_ARRAY | VT_I4, .parray = SafeArrayCreate(VT_I4, 2, bounds)};
        for (int32_t i = 0; i < 6; ++i) {
          // For i = 4 this gives {6, 1}, stored as 61; the whole grid holds 50, 51, 52, 60, 61 and
          // 62.
          const int32_t at[] = {5 + i / 3, i % 3};
          const VARIANT item = number(at[0] * 10 + at[1]);
          SafeArrayPutElement(result.parray, at, &item);
        }
        return S_OK;
      }
      // QueryInterface writes the pointer straight into the variant's union and takes the
      // reference that the caller then owns.
      case child: result.vt = VT_DISPATCH; return (new Sample)->QueryInterface(&IID_IDispatch, &result.byref);
      case living: result = number(alive); return S_OK;
      case flaky:
        // Two calls out of three fail: calls 1 and 2 fall through to `raise`, and call 3 returns
        // 3.
        if (++calls_ % 3 == 0) {
          result = number(calls_);
          return S_OK;
        }
        [[fallthrough]];
      case raise:
        exception = {7, SysAllocString(u"Sample"), SysAllocString(u"out of ink"), nullptr, 42, E_FAIL};
        return DISP_E_EXCEPTION;
      case crash:
        // True throws a C++ exception, false reads through a null pointer. The volatile keeps the
        // compiler from dropping that read.
        if (a->boolVal) throw std::runtime_error("thrown");
        return *static_cast<volatile int*>(nowhere_);
      case described:
        // With the order reversed, a[1] is the letter and a[0] the place for the count: the letter
        // 65 stores 65.0.
        return a[1].vt == VT_UI1 && a[0].vt == (VT_BYREF | VT_R8) ? (*a->pdblVal = a[1].bVal, S_OK) : E_FAIL;
      case shy: return S_OK;
      case calls: result = number(calls_); return S_OK;
      case ask: {
        DISPPARAMS none{};
        // Calls back into the object it was given and reads its default member, so a failure there
        // comes out as this call's own result.
        return a->pdispVal->Invoke(value, &IID_NULL, 9, DISPATCH_PROPERTYGET, &none, &result, &exception, nullptr);
      }
    }
    return DISP_E_MEMBERNOTFOUND;
  }

  uint32_t references_ = 0;
  int32_t calls_ = 0;
  VARIANT value_{};
  void* nowhere_ = nullptr;
};

struct Factory final : IClassFactory {
  // The factory is a static object that is never freed, so it hands itself out for any interface
  // id and its counts are constant.
  HRESULT QueryInterface(const IID*, void** out) override {
    *out = this;
    return S_OK;
  }
  uint32_t AddRef() override { return 1; }
  uint32_t Release() override { return 1; }
  HRESULT CreateInstance(IUnknown*, const IID* id, void** out) override {
    return (new Sample)->QueryInterface(id, out);
  }
  HRESULT LockServer(int32_t) override { return S_OK; }
} factory;

}  // namespace

HRESULT DllGetClassObject(const CLSID*, const IID* id, void** out) { return factory.QueryInterface(id, out); }

HRESULT DllRegisterServer() {
  Dl_info self;
  // Looks up which loaded library contains the factory's address, so the class is registered with
  // the path it was really loaded from.
  dladdr(&factory, &self);
  const std::string path = self.dli_fname;
  return RegisterClass(&sample_id, u"Sample.Thing", std::u16string(path.begin(), path.end()).c_str());
}
