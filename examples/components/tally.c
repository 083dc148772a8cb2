/* A component in C that counts, for scripts and other programs: Sample.Tally.
 *
 *   cc -shared -fPIC -o libtally.so tally.c $(pkg-config --cflags --libs kx) -lkxcom
 *   kx register ./libtally.so
 *
 * In a script, after o.connecttonewobject("Sample.Tally"): o.total = 5; n = o.add(3); o.refuse() */
#define _GNU_SOURCE /* dladdr */
#include <dlfcn.h>
#include <kx/com.h>
#include <stdlib.h>
#include <string.h>

static const CLSID tally_id = {0x2F6A9C10, 0x41D7, 0x4E02, {0xA3, 1, 2, 3, 4, 5, 6, 7}};

/* Clients hold the face, which the functions get as `self`. */
typedef struct Tally {
  IDispatch face; /* first, so that the address of one is that of the other */
  uint32_t references;
  int32_t total;
} Tally;

static int same(const IID* a, const IID* b) { return !memcmp(a, b, sizeof *a); }

/* ---- The object */

static HRESULT query(IDispatch* self, const IID* id, void** out) {
  *out = NULL;
  if (!same(id, &IID_IUnknown) && !same(id, &IID_IDispatch)) return E_NOINTERFACE;
  ++((Tally*)self)->references;
  *out = self;
  return S_OK;
}
static uint32_t hold(IDispatch* self) { return ++((Tally*)self)->references; }
static uint32_t let_go(IDispatch* self) {
  const uint32_t left = --((Tally*)self)->references;
  if (!left) free(self);
  return left;
}

/* It has no type information. */
static HRESULT count_types(IDispatch* self, uint32_t* count) {
  (void)self;
  *count = 0;
  return S_OK;
}
static HRESULT get_type(IDispatch* self, uint32_t index, LCID locale, ITypeInfo** out) {
  (void)self, (void)index, (void)locale;
  *out = NULL;
  return E_NOTIMPL;
}

/* Its members: a property and two functions. */
enum { total, add, refuse };
static const OLECHAR* const names[] = {u"total", u"add", u"refuse"};

static int same_name(const OLECHAR* a, const OLECHAR* b) {
  while (*a && *a == *b) {
    ++a;
    ++b;
  }
  return *a == *b;
}

/* Scripts ask in lower case, and for one name at a time; the names of parameters could follow. */
static HRESULT find(IDispatch* self, const IID* null, const OLECHAR* const* wanted, uint32_t count, LCID locale,
                    DISPID* ids) {
  (void)self, (void)null, (void)locale;
  if (count == 0) return DISP_E_UNKNOWNNAME;
  for (uint32_t i = 0; i < count; ++i) ids[i] = DISPID_UNKNOWN;
  for (DISPID id = total; id <= refuse; ++id) {
    if (same_name(names[id], wanted[0])) ids[0] = id;
  }
  const int found_all = count == 1 && ids[0] != DISPID_UNKNOWN;
  return found_all ? S_OK : DISP_E_UNKNOWNNAME;
}

/* Gets or sets the property, or calls a function. */
static HRESULT invoke(IDispatch* self, DISPID id, const IID* null, LCID locale, uint16_t flags, DISPPARAMS* given,
                      VARIANT* result, EXCEPINFO* exception, uint32_t* wrong) {
  (void)null, (void)locale;
  int32_t* const sum = &((Tally*)self)->total;
  const int called = flags & DISPATCH_METHOD;
  const int put = id == total && flags & DISPATCH_PROPERTYPUT;
  const int get = id == total && flags & DISPATCH_PROPERTYGET;
  const int adds = id == add && called;
  if (id == refuse && called) {
    if (exception) *exception = (EXCEPINFO){.wCode = 1, .bstrDescription = SysAllocString(u"The tally refuses.")};
    return DISP_E_EXCEPTION;
  }
  if (!put && !get && !adds) return DISP_E_MEMBERNOTFOUND;
  const uint32_t wanted = put || adds ? 1 : 0;
  if (given->cArgs != wanted) return DISP_E_BADPARAMCOUNT;
  if (wanted) {
    VARIANT number = {.vt = VT_EMPTY};
    const HRESULT changed = VariantChangeType(&number, &given->rgvarg[0], VT_I4);
    if (FAILED(changed)) {
      if (wrong) *wrong = 0;
      return changed;
    }
    if (put) *sum = number.lVal;
    else *sum = (int32_t)((uint32_t)*sum + (uint32_t)number.lVal); /* without signs, as a sum may be too large */
  }
  if (result) *result = (VARIANT){.vt = VT_I4, .lVal = *sum};
  return S_OK;
}

static const IDispatchVtbl object_functions = {query, hold, let_go, count_types, get_type, find, invoke};

/* ---- Its class */

static HRESULT query_factory(IClassFactory* self, const IID* id, void** out) {
  const int known = same(id, &IID_IUnknown) || same(id, &IID_IClassFactory);
  *out = known ? self : NULL;
  return known ? S_OK : E_NOINTERFACE;
}
/* Its references aren't counted, since it lasts as long as the library. */
static uint32_t count_nothing(IClassFactory* self) {
  (void)self;
  return 1;
}
static HRESULT create(IClassFactory* self, IUnknown* outer, const IID* id, void** out) {
  (void)self;
  *out = NULL;
  if (outer) return CLASS_E_NOAGGREGATION;
  Tally* const made = calloc(1, sizeof *made);
  if (!made) return E_OUTOFMEMORY;
  made->face.lpVtbl = &object_functions;
  hold(&made->face);
  const HRESULT found = query(&made->face, id, out);
  let_go(&made->face);
  return found;
}
static HRESULT lock(IClassFactory* self, int32_t on) {
  (void)self, (void)on;
  return S_OK;
}

static const IClassFactoryVtbl factory_functions = {query_factory, count_nothing, count_nothing, create, lock};
static IClassFactory factory = {&factory_functions};

/* ---- What the library exports */

HRESULT DllGetClassObject(const CLSID* wanted, const IID* id, void** out) {
  *out = NULL;
  if (!same(wanted, &tally_id)) return REGDB_E_CLASSNOTREG;
  return query_factory(&factory, id, out);
}

/* `kx register` calls this. The class is found in the file that contains the factory. */
HRESULT DllRegisterServer(void) {
  Dl_info self;
  OLECHAR path[4096] = {0};
  const size_t room = sizeof path / sizeof *path;
  if (!dladdr(&factory, &self) || strlen(self.dli_fname) >= room) return E_FAIL;
  for (size_t i = 0; self.dli_fname[i]; ++i) path[i] = (unsigned char)self.dli_fname[i]; /* a path in plain letters */
  return RegisterClass(&tally_id, u"Sample.Tally", path);
}
