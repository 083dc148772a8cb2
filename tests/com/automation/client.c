/* Calls the registered script class from C. */
#include <kx/com.h>
#include <pthread.h>
#include <stdio.h>

static HRESULT call(IDispatch* object, const OLECHAR* name, VARIANT* arguments, uint32_t count, VARIANT* result) {
  DISPID id;
  DISPPARAMS given = {arguments, NULL, count, 0};
  const HRESULT found = object->lpVtbl->GetIDsOfNames(object, &IID_NULL, &name, 1, 0, &id);
  if (FAILED(found)) return found;
  return object->lpVtbl->Invoke(object, id, &IID_NULL, 0, DISPATCH_METHOD | DISPATCH_PROPERTYGET, &given, result, NULL,
                                NULL);
}

static void* let_go(void* object) {
  ((IDispatch*)object)->lpVtbl->Release(object);
  return NULL;
}

/* An object of which another thread lets go last ends in its own one, with the next call there. */
static void release_elsewhere(const char* library) {
  OLECHAR path[256] = {0};
  for (int i = 0; library[i] && i < 255; ++i) path[i] = (OLECHAR)library[i];
  VARIANT list = {.vt = VT_BSTR, .bstrVal = SysAllocString(path)}, result;
  VARIANT name = {.vt = VT_BSTR, .bstrVal = SysAllocString(u"n_counter")}, first = {0}, second = {0};
  int32_t before = 0;
  VARIANT to_tell[] = {{.vt = VT_BYREF | VT_I4, .plVal = &before}, {.vt = VT_I4, .lVal = 77}}; /* its end */
  IDispatch* session;
  pthread_t thread;
  CoCreateInstance(&CLSID_QuarvelstoneApplication, CLSCTX_INPROC_SERVER, &IID_IDispatch, (void**)&session);
  call(session, u"SetLibraryList", &list, 1, &result);
  call(session, u"CreateObject", &name, 1, &first);
  call(first.pdispVal, u"Add", to_tell, 2, &result);
  pthread_create(&thread, NULL, let_go, first.pdispVal);
  pthread_join(thread, NULL);
  puts("released");
  fflush(stdout);
  call(session, u"CreateObject", &name, 1, &second);
  VariantClear(&second);
  VariantClear(&list);
  VariantClear(&name);
  session->lpVtbl->Release(session);
}

int main(int count, char** words) {
  if (count != 2) return 3;
  CLSID id;
  IDispatch* counter;
  if (FAILED(CLSIDFromProgID(u"Shop.Counter", &id)) ||
      FAILED(CoCreateInstance(&id, CLSCTX_INPROC_SERVER, &IID_IDispatch, (void**)&counter)))
    return 1;
  int32_t before = -1;
  VARIANT arguments[] = {{.vt = VT_BYREF | VT_I4, .plVal = &before}, {.vt = VT_I2, .iVal = 5}}, result;
  call(counter, u"Add", arguments, 2, &result);
  call(counter, u"Add", arguments, 2, &result);
  printf("%d %d\n", result.lVal, before);

  IErrorInfo* error;
  BSTR source;
  printf("%08X ", (unsigned)call(counter, u"fail", NULL, 0, &result));
  if (GetErrorInfo(&error) != S_OK) return 2;
  error->lpVtbl->GetSource(error, &source);
  for (uint32_t i = 0; i < SysStringLen(source); ++i) putchar(source[i]);
  SysFreeString(source);
  error->lpVtbl->Release(error);

  DISPPARAMS none = {0};
  call(counter, u"failures", NULL, 0, &result);
  printf(" %d %d\n", result.lVal,
         counter->lpVtbl->Invoke(counter, 9999, &IID_NULL, 0, DISPATCH_METHOD, &none, NULL, NULL, NULL) ==
             DISP_E_MEMBERNOTFOUND);
  fflush(stdout);
  release_elsewhere(words[1]);
  return (int)counter->lpVtbl->Release(counter);
}
