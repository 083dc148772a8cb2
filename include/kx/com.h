/* Components: objects with counted references that are found by class, asked for interfaces and called by name.
 * For C and C++; the functions are in libkxcom. docs/automation.md is the guide.
 *
 * If you get an interface, a BSTR, a SAFEARRAY or a VARIANT through an `out` pointer, you own it. Arguments still
 * belong to the caller. Functions refuse pointers that are null, unless stated otherwise, and so do the methods of the
 * objects that they return. An object belongs to the thread that made it; others can only hold and release a script's.
 *
 * An interface is an identifier and a table of functions that begins with the three of IUnknown. New ones are added
 * beside these, here or in a header of their own (controls.h); one that has been published never changes. */
#ifndef KX_COM_H
#define KX_COM_H
#include <stdint.h>
#ifdef __cplusplus
#if __cplusplus >= 201703L
#define KX_CONSTANT inline constexpr
#else
#define KX_CONSTANT static constexpr __attribute__((unused))
#endif
extern "C" {
#else
#include <uchar.h>
#define KX_CONSTANT static const __attribute__((unused))
#endif

/* clang-format off */

/* ---- Results: negative ones are failures */

typedef int32_t HRESULT;
#define SUCCEEDED(result) ((result) >= 0)
#define FAILED(result) ((result) < 0)

enum {
  S_OK = 0, S_FALSE = 1,
  E_NOTIMPL = (HRESULT)0x80004001, E_NOINTERFACE, E_POINTER, E_FAIL = (HRESULT)0x80004005,
  E_UNEXPECTED = (HRESULT)0x8000FFFF, E_ACCESSDENIED = (HRESULT)0x80070005, E_OUTOFMEMORY = (HRESULT)0x8007000E,
  E_INVALIDARG = (HRESULT)0x80070057,
  DISP_E_UNKNOWNINTERFACE = (HRESULT)0x80020001, DISP_E_PARAMNOTFOUND = (HRESULT)0x80020004, DISP_E_TYPEMISMATCH,
  DISP_E_EXCEPTION = (HRESULT)0x80020009,
  DISP_E_MEMBERNOTFOUND = (HRESULT)0x80020100, DISP_E_UNKNOWNNAME, DISP_E_BADVARTYPE, DISP_E_OVERFLOW, DISP_E_BADINDEX,
  DISP_E_BADPARAMCOUNT, DISP_E_PARAMNOTOPTIONAL,
  TYPE_E_LIBNOTREGISTERED = (HRESULT)0x80028100, TYPE_E_CANTLOADLIBRARY, TYPE_E_INVDATAREAD, TYPE_E_IOERROR,
  TYPE_E_ELEMENTNOTFOUND,
  CLASS_E_NOAGGREGATION = (HRESULT)0x80040110,
  REGDB_E_CLASSNOTREG = (HRESULT)0x80040180, CO_E_CLASSSTRING, CO_E_DLLNOTFOUND, CO_E_SERVER_EXEC_FAILURE,
  MK_E_UNAVAILABLE, MK_E_CANTOPENFILE, MK_E_INVALIDEXTENSION,
  /* Of objects in a window (controls.h) and their storages */
  OLEOBJ_S_CANNOT_DOVERB_NOW = 0x00040181, OLEOBJ_E_NOVERBS = (HRESULT)0x800401A0,
  OLE_E_CANT_BINDTOSOURCE, /* a link's source is missing */
  DV_E_FORMATETC, /* there is no data of that type */
  CONNECT_E_NOCONNECTION, STG_E_FILENOTFOUND, STG_E_DOCFILECORRUPT, STG_E_MEDIUMFULL,
  STG_E_INVALIDNAME, /* 1 to 31 characters, and none of / \ : ! */
  INPLACE_E_NOTOOLSPACE, /* the frame has no room for such bars */
  KX_E_SCRIPT_ERROR = (HRESULT)0x80040200, /* plus the number of a script's runtime error */
  RPC_E_WRONG_THREAD = (HRESULT)0x8001010E, RPC_E_DISCONNECTED = (HRESULT)0x80010200, RPC_E_CALL_CANCELED,
  /* Returned by a busy object, which has done nothing. The caller tries again until its time-out has passed. */
  RPC_E_CALL_REJECTED
};

/* ---- Identifiers */

typedef struct GUID { uint32_t Data1; uint16_t Data2, Data3; uint8_t Data4[8]; } GUID, IID, CLSID;
typedef uint32_t LCID;

#define KX_GUID(number) {number, 0x6B78, 0x4A10, {0x9D, 0x51, 0x3E, 0xC7, 0x20, 0x8B, 0x64, 0xF2}}
KX_CONSTANT IID IID_NULL = {0, 0, 0, {0}};
KX_CONSTANT IID IID_IUnknown = KX_GUID(1), IID_IClassFactory = KX_GUID(2), IID_IDispatch = KX_GUID(3),
    IID_ITypeInfo = KX_GUID(4), IID_ITypeLib = KX_GUID(5), IID_IErrorInfo = KX_GUID(6),
    IID_ISupportErrorInfo = KX_GUID(7), IID_IPersistFile = KX_GUID(8), IID_IObjectControl = KX_GUID(9),
    IID_ITransactionContextEx = KX_GUID(10), IID_IMessageFilter = KX_GUID(11);
KX_CONSTANT CLSID CLSID_QuarvelstoneApplication = KX_GUID(0x100), CLSID_TransactionContextEx = KX_GUID(0x101);

typedef struct IUnknown IUnknown;
typedef struct IClassFactory IClassFactory;
typedef struct IDispatch IDispatch;
typedef struct ITypeInfo ITypeInfo;
typedef struct ITypeLib ITypeLib;
typedef struct IErrorInfo IErrorInfo;
typedef struct IMessageFilter IMessageFilter;

/* ---- Texts: UTF-16, with the number of bytes before it and a character 0 after it. Null is the empty text. */

typedef char16_t OLECHAR;
typedef OLECHAR* BSTR;
BSTR SysAllocString(const OLECHAR* text);
BSTR SysAllocStringLen(const OLECHAR* text, uint32_t length); /* without a text: zeros */
uint32_t SysStringLen(const OLECHAR* text);
void SysFreeString(BSTR text);

/* ---- Values */

typedef uint16_t VARTYPE;
enum {
  VT_EMPTY, VT_NULL, VT_I2, VT_I4, VT_R4, VT_R8, VT_CY, VT_DATE, VT_BSTR, VT_DISPATCH, VT_ERROR, VT_BOOL, VT_VARIANT,
  VT_UNKNOWN, VT_I1 = 16, VT_UI1, VT_UI2, VT_UI4, VT_I8, VT_UI8, VT_INT, VT_UINT,
  /* only in type information */
  VT_VOID, VT_HRESULT, VT_PTR, VT_SAFEARRAY, VT_CARRAY, VT_USERDEFINED, VT_LPSTR, VT_LPWSTR,
  VT_TYPEMASK = 0x0FFF, VT_ARRAY = 0x2000, VT_BYREF = 0x4000
};
enum { VARIANT_TRUE = -1, VARIANT_FALSE = 0 };

typedef struct SAFEARRAYBOUND { uint32_t cElements; int32_t lLbound; } SAFEARRAYBOUND;
/* Read-only. In pvData the first subscript varies fastest. */
typedef struct SAFEARRAY {
  uint16_t cDims;
  VARTYPE vt;
  uint32_t cbElements, cElements; /* bytes of one; the number of all */
  void* pvData;
  const SAFEARRAYBOUND* rgsabound;
} SAFEARRAY;

typedef struct VARIANT {
  VARTYPE vt;
  uint16_t reserved[3];
  union {
    uint64_t words[2];
    int8_t cVal; uint8_t bVal; int16_t iVal, boolVal; uint16_t uiVal; int32_t lVal, scode; uint32_t ulVal;
    int64_t llVal, cyVal; /* money counts ten-thousandths */
    uint64_t ullVal;
    float fltVal;
    double dblVal, date; /* days since 1899-12-30; the fraction is the time of day, whatever the sign */
    BSTR bstrVal; IUnknown* punkVal; IDispatch* pdispVal; SAFEARRAY* parray;
    /* with VT_BYREF: the place of a value, which the VARIANT doesn't own */
    void* byref; struct VARIANT* pvarVal; int32_t* plVal; double* pdblVal; BSTR* pbstrVal; SAFEARRAY** pparray;
  };
} VARIANT;

void VariantInit(VARIANT*);
HRESULT VariantClear(VARIANT*);
/* Both follow references and clear the target first, which may be the source. After a failure it is unchanged. */
HRESULT VariantCopyInd(VARIANT* to, const VARIANT* from);
HRESULT VariantChangeType(VARIANT* to, const VARIANT* from, VARTYPE type);

SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds); /* zeroed; null: refused */
void SafeArrayDestroy(SAFEARRAY*);
/* Both copy. The value is changed to the type of the elements. */
HRESULT SafeArrayGetElement(const SAFEARRAY*, const int32_t* subscripts, VARIANT* out);
HRESULT SafeArrayPutElement(SAFEARRAY*, const int32_t* subscripts, const VARIANT* value);

/* ---- Calls by name */

typedef int32_t DISPID;
enum { DISPID_VALUE = 0, DISPID_UNKNOWN = -1, DISPID_PROPERTYPUT = -3 };
enum { DISPATCH_METHOD = 1, DISPATCH_PROPERTYGET = 2, DISPATCH_PROPERTYPUT = 4, DISPATCH_PROPERTYPUTREF = 8 };

/* The last argument comes first; so does the new value of a property, which is named DISPID_PROPERTYPUT. */
typedef struct DISPPARAMS { VARIANT* rgvarg; DISPID* rgdispidNamedArgs; uint32_t cArgs, cNamedArgs; } DISPPARAMS;
/* Filled with DISP_E_EXCEPTION; the texts are then the caller's. */
typedef struct EXCEPINFO {
  uint16_t wCode;
  BSTR bstrSource, bstrDescription, bstrHelpFile;
  uint32_t dwHelpContext;
  HRESULT scode;
} EXCEPINFO;

/* More about the thread's last failure. Getting it removes it: S_FALSE if there is none. */
HRESULT CreateErrorInfo(const IID* of_interface, const OLECHAR* source, const OLECHAR* description, IErrorInfo** out);
void SetErrorInfo(IErrorInfo*);
HRESULT GetErrorInfo(IErrorInfo** out);

/* ---- Type information: plain tables, which a component can write as constants. Those that a library returns last as
 * long as it does. A type refers to another by its position in the library. */

enum { HREF_IUNKNOWN = 0xFFFE, HREF_IDISPATCH = 0xFFFF };
enum { TKIND_ENUM, TKIND_RECORD, TKIND_INTERFACE, TKIND_DISPATCH, TKIND_COCLASS, TKIND_ALIAS };
enum { INVOKE_FUNC = 1, INVOKE_PROPERTYGET = 2, INVOKE_PROPERTYPUT = 4, INVOKE_PROPERTYPUTREF = 8 };
enum { PARAMFLAG_FIN = 1, PARAMFLAG_FOUT = 2, PARAMFLAG_FRETVAL = 8 };
enum { TYPEFLAG_FHIDDEN = 1, FUNCFLAG_FHIDDEN = 1, VARFLAG_FHIDDEN = 1 };
enum { IMPLTYPEFLAG_FDEFAULT = 1, IMPLTYPEFLAG_FSOURCE = 2 };

typedef struct TYPEDESC {
  VARTYPE vt, inner;  /* inner: what a VT_PTR points to, or the elements of a VT_SAFEARRAY or VT_CARRAY */
  uint16_t hreftype;  /* where one of the two is VT_USERDEFINED */
  uint32_t cDims;     /* of a VT_CARRAY */
  const SAFEARRAYBOUND* rgbounds;
} TYPEDESC;
typedef struct ELEMDESC { const OLECHAR* name; TYPEDESC tdesc; uint16_t wParamFlags; } ELEMDESC;
typedef struct FUNCDESC {
  const OLECHAR* name; DISPID memid; uint16_t invkind;
  uint32_t cParams; const ELEMDESC* rgParams;
  ELEMDESC result; uint16_t wFuncFlags;
} FUNCDESC;
typedef struct VARDESC { const OLECHAR* name; DISPID memid; TYPEDESC tdesc; uint16_t wVarFlags; int32_t value; } VARDESC;
typedef struct IMPLDESC { uint16_t hreftype, flags; } IMPLDESC;
typedef struct TYPEATTR {
  const OLECHAR *name, *documentation; GUID guid; uint16_t typekind, wTypeFlags;
  uint32_t cFuncs; const FUNCDESC* rgFuncs;
  uint32_t cVars; const VARDESC* rgVars;
  uint32_t cImplTypes; const IMPLDESC* rgImplTypes;
  TYPEDESC tdescAlias;
} TYPEATTR;
typedef struct TLIBATTR {
  const OLECHAR *name, *documentation; GUID guid; uint16_t wMajorVerNum, wMinorVerNum; LCID lcid;
  uint32_t cTypes; const TYPEATTR* rgTypes;
  const OLECHAR* helpfile; uint32_t helpcontext;
} TLIBATTR;

HRESULT CreateTypeLib(const TLIBATTR*, ITypeLib** out); /* checks and copies the tables */
HRESULT SaveTypeLib(ITypeLib*, const OLECHAR* path);
HRESULT LoadTypeLib(const OLECHAR* path, ITypeLib** out);
HRESULT LoadRegTypeLib(const GUID*, uint16_t major, uint16_t minor, LCID, ITypeLib** out);

/* ---- Finding and creating objects */

enum { CLSCTX_INPROC_SERVER = 1, CLSCTX_LOCAL_SERVER = 4, CLSCTX_SERVER = 5 }; /* this process; another; either */

HRESULT CLSIDFromString(const OLECHAR* text, CLSID* out);
HRESULT CLSIDFromProgID(const OLECHAR* name, CLSID* out);
HRESULT StringFromCLSID(const CLSID*, BSTR* out);
HRESULT GetClassFile(const OLECHAR* path, CLSID* out); /* by a compound file's class, otherwise by the extension */
HRESULT CoGetClassObject(const CLSID*, const IID*, void** out); /* in this process */
HRESULT CoCreateInstance(const CLSID*, uint32_t context, const IID*, void** out);
HRESULT GetActiveObject(const CLSID*, IUnknown** out);

/* These offer a class or an object to the calling thread, and with CLSCTX_LOCAL_SERVER to the user's other processes,
 * until the cookie is revoked. Their calls run while the thread dispatches its messages, or in CoServeCalls. */
HRESULT CoRegisterClassObject(const CLSID*, IClassFactory*, uint32_t context, uint32_t* cookie);
HRESULT RegisterActiveObject(const CLSID*, IUnknown*, uint32_t context, uint32_t* cookie);
HRESULT CoRevokeClassObject(uint32_t cookie);
HRESULT RevokeActiveObject(uint32_t cookie);
/* Waits for calls, at most this long, and runs them. Returns how many of this thread's objects others still hold. */
uint32_t CoServeCalls(uint32_t milliseconds);
/* Releases this thread's objects that others hold. Calls to them fail from now on. */
void CoTakeBackObjects(void);
void CoSetCallTimeout(int32_t milliseconds); /* of the thread's calls to other processes; 0 or less: five minutes */
/* Called while this thread waits for another process. Null removes the filter; `previous` may be null. */
enum { PENDINGTYPE_TOPLEVEL = 1, PENDINGTYPE_NESTED }; /* nested: an earlier call of the thread is waiting, too */
enum { PENDINGMSG_CANCELCALL, PENDINGMSG_WAITNOPROCESS, PENDINGMSG_WAITDEFPROCESS }; /* the last one paints windows */
HRESULT CoRegisterMessageFilter(IMessageFilter*, IMessageFilter** previous);

/* What a component's library exports; the second one is for `kx register`, the last two are optional. */
HRESULT DllGetClassObject(const CLSID*, const IID*, void** out);
HRESULT DllRegisterServer(void);
HRESULT DllCanUnloadNow(void);
HRESULT DllUnregisterServer(void);
HRESULT RegisterClass(const CLSID*, const OLECHAR* progid, const OLECHAR* library); /* writes the registry's keys */
HRESULT UnregisterClass(const CLSID*);                                              /* removes them all */

/* ---- Interfaces */

#ifdef __cplusplus
}

constexpr bool operator==(const GUID& a, const GUID& b) {
  for (int i = 0; i < 8; ++i)
    if (a.Data4[i] != b.Data4[i]) return false;
  return a.Data1 == b.Data1 && a.Data2 == b.Data2 && a.Data3 == b.Data3;
}
constexpr bool operator!=(const GUID& a, const GUID& b) { return !(a == b); }

struct IUnknown {
  static constexpr const IID& iid = IID_IUnknown;
  virtual HRESULT QueryInterface(const IID*, void** out) = 0;
  virtual uint32_t AddRef() = 0;
  virtual uint32_t Release() = 0;
};
struct IClassFactory : IUnknown {
  static constexpr const IID& iid = IID_IClassFactory;
  virtual HRESULT CreateInstance(IUnknown* outer, const IID*, void** out) = 0;
  virtual HRESULT LockServer(int32_t lock) = 0;
};
struct IDispatch : IUnknown {
  static constexpr const IID& iid = IID_IDispatch;
  virtual HRESULT GetTypeInfoCount(uint32_t* count) = 0;
  virtual HRESULT GetTypeInfo(uint32_t index, LCID, ITypeInfo** out) = 0;
  virtual HRESULT GetIDsOfNames(const IID* null, const OLECHAR* const* names, uint32_t count, LCID, DISPID* ids) = 0;
  /* The last three may be null. */
  virtual HRESULT Invoke(DISPID, const IID* null, LCID, uint16_t flags, DISPPARAMS*, VARIANT* result, EXCEPINFO*,
                         uint32_t* wrong_argument) = 0;
};
struct ITypeInfo : IUnknown {
  static constexpr const IID& iid = IID_ITypeInfo;
  virtual const TYPEATTR* GetTypeAttr() = 0;
  /* These two also search the interfaces that the type implements. Null: there is none. */
  virtual const FUNCDESC* GetFuncDesc(DISPID, uint16_t invkind) = 0;
  virtual HRESULT GetIDsOfNames(const OLECHAR* const* names, uint32_t count, DISPID* ids) = 0;
  virtual HRESULT GetRefTypeInfo(uint16_t hreftype, ITypeInfo** out) = 0;
  virtual HRESULT GetContainingTypeLib(ITypeLib** out) = 0;
};
struct ITypeLib : IUnknown {
  static constexpr const IID& iid = IID_ITypeLib;
  virtual const TLIBATTR* GetLibAttr() = 0;
  virtual HRESULT GetTypeInfo(uint32_t index, ITypeInfo** out) = 0;
  virtual HRESULT GetTypeInfoOfGuid(const GUID*, ITypeInfo** out) = 0;
};
struct IErrorInfo : IUnknown {
  static constexpr const IID& iid = IID_IErrorInfo;
  virtual HRESULT GetGUID(GUID* out) = 0;
  virtual HRESULT GetSource(BSTR* out) = 0;
  virtual HRESULT GetDescription(BSTR* out) = 0;
};
struct ISupportErrorInfo : IUnknown {
  static constexpr const IID& iid = IID_ISupportErrorInfo;
  virtual HRESULT InterfaceSupportsErrorInfo(const IID*) = 0;
};
struct IPersistFile : IUnknown {
  static constexpr const IID& iid = IID_IPersistFile;
  virtual HRESULT GetClassID(CLSID* out) = 0;
  virtual HRESULT Load(const OLECHAR* path, uint32_t mode) = 0;
  virtual HRESULT Save(const OLECHAR* path) = 0;
};
/* For hosts that keep objects in a pool. */
struct IObjectControl : IUnknown {
  static constexpr const IID& iid = IID_IObjectControl;
  virtual HRESULT Activate() = 0;
  virtual void Deactivate() = 0;
  virtual int32_t CanBePooled() = 0;
};
/* For a host that decides itself how long to wait. It is called about twenty times a second, and replaces the
 * time-out. */
struct IMessageFilter : IUnknown {
  static constexpr const IID& iid = IID_IMessageFilter;
  virtual uint32_t MessagePending(uint32_t milliseconds_waited, uint32_t pending_type) = 0;
};
struct ITransactionContextEx : IUnknown {
  static constexpr const IID& iid = IID_ITransactionContextEx;
  virtual HRESULT CreateInstance(const CLSID*, const IID*, void** out) = 0;
  virtual HRESULT Commit() = 0;
  virtual HRESULT Abort() = 0;
};

#else

#define KX_IUNKNOWN_FUNCTIONS(Self) \
  HRESULT (*QueryInterface)(Self*, const IID*, void** out); \
  uint32_t (*AddRef)(Self*); \
  uint32_t (*Release)(Self*);

typedef struct IUnknownVtbl { KX_IUNKNOWN_FUNCTIONS(IUnknown) } IUnknownVtbl;
typedef struct IClassFactoryVtbl {
  KX_IUNKNOWN_FUNCTIONS(IClassFactory)
  HRESULT (*CreateInstance)(IClassFactory*, IUnknown* outer, const IID*, void** out);
  HRESULT (*LockServer)(IClassFactory*, int32_t lock);
} IClassFactoryVtbl;
typedef struct IDispatchVtbl {
  KX_IUNKNOWN_FUNCTIONS(IDispatch)
  HRESULT (*GetTypeInfoCount)(IDispatch*, uint32_t* count);
  HRESULT (*GetTypeInfo)(IDispatch*, uint32_t index, LCID, ITypeInfo** out);
  HRESULT (*GetIDsOfNames)(IDispatch*, const IID* null, const OLECHAR* const* names, uint32_t count, LCID, DISPID* ids);
  HRESULT (*Invoke)(IDispatch*, DISPID, const IID* null, LCID, uint16_t flags, DISPPARAMS*, VARIANT* result, EXCEPINFO*,
                    uint32_t* wrong_argument);
} IDispatchVtbl;
typedef struct IErrorInfoVtbl {
  KX_IUNKNOWN_FUNCTIONS(IErrorInfo)
  HRESULT (*GetGUID)(IErrorInfo*, GUID* out);
  HRESULT (*GetSource)(IErrorInfo*, BSTR* out);
  HRESULT (*GetDescription)(IErrorInfo*, BSTR* out);
} IErrorInfoVtbl;
typedef struct IMessageFilterVtbl {
  KX_IUNKNOWN_FUNCTIONS(IMessageFilter)
  uint32_t (*MessagePending)(IMessageFilter*, uint32_t milliseconds_waited, uint32_t pending_type);
} IMessageFilterVtbl;
struct IUnknown { const IUnknownVtbl* lpVtbl; };
struct IClassFactory { const IClassFactoryVtbl* lpVtbl; };
struct IDispatch { const IDispatchVtbl* lpVtbl; };
struct IErrorInfo { const IErrorInfoVtbl* lpVtbl; };
struct IMessageFilter { const IMessageFilterVtbl* lpVtbl; };

#endif
/* clang-format on */
#endif
