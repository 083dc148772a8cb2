// Components that are shown in a window of an application: controls, and documents that are embedded or linked. They
// are based on com.h, whose rules about owners and threads apply here, too; the functions are in libkxcom.
//
// The container owns the window. It lets the object paint, and passes it input while the object is active in place.
// Lengths are pixels of 1/96 inch; an object's own coordinates begin at its upper left corner. A method that an object
// doesn't need returns E_NOTIMPL.
//
// What an object needs: IOleObject, IViewObject2 and IPersistStorage (or IPersistStreamInit). IDataObject lets scripts
// read and write its contents. IOleInPlaceObject and IOleInPlaceActiveObject let people work in it. A control adds
// IOleControl, IDispatch, IProvideClassInfo and IConnectionPointContainer.
#ifndef KX_CONTROLS_H
#define KX_CONTROLS_H
#include "canvas.h"
#include "com.h"

// clang-format off

struct POINT { int32_t x, y; };
struct SIZE { int32_t width, height; };
struct RECT { int32_t x, y, width, height; };

#define KX_INTERFACE(name, number) KX_CONSTANT IID IID_##name = KX_GUID(number); \
  struct name : IUnknown { static constexpr const IID& iid = IID_##name;

// ---- Storage: a tree of streams, as in a compound file

KX_INTERFACE(IStream, 0x20)
  virtual HRESULT Read(void* into, uint32_t size, uint32_t* read) = 0;  // fewer only at the end
  virtual HRESULT Write(const void* from, uint32_t size) = 0;           // all or nothing
  virtual HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) = 0;  // from 0 start, 1 here, 2 end
  virtual HRESULT SetSize(uint64_t) = 0;
};
enum { STGTY_STORAGE = 1, STGTY_STREAM };
KX_INTERFACE(IStorage, 0x21)
  virtual HRESULT CreateStream(const OLECHAR* name, IStream** out) = 0;  // both replace what has that name
  virtual HRESULT CreateStorage(const OLECHAR* name, IStorage** out) = 0;
  virtual HRESULT OpenStream(const OLECHAR* name, IStream** out) = 0;
  virtual HRESULT OpenStorage(const OLECHAR* name, IStorage** out) = 0;
  virtual HRESULT GetMember(uint32_t index, BSTR* name, uint32_t* type) = 0;  // from 0; S_FALSE: there are no more
  virtual HRESULT DestroyElement(const OLECHAR* name) = 0;
  virtual HRESULT SetClass(const CLSID*) = 0;
  virtual HRESULT GetClass(CLSID* out) = 0;
  virtual HRESULT CopyTo(IStorage*) = 0;  // everything; what is there stays
};

// An object keeps neither storage nor stream beyond the call.
KX_INTERFACE(IPersistStorage, 0x22)
  virtual HRESULT GetClassID(CLSID* out) = 0;
  virtual HRESULT IsDirty() = 0;  // S_OK, or S_FALSE when nothing has changed since it was loaded or saved
  virtual HRESULT InitNew() = 0;
  virtual HRESULT Load(IStorage*) = 0;
  virtual HRESULT Save(IStorage*, int32_t clear_dirty) = 0;
};
KX_INTERFACE(IPersistStreamInit, 0x23)
  virtual HRESULT GetClassID(CLSID* out) = 0;
  virtual HRESULT IsDirty() = 0;
  virtual HRESULT InitNew() = 0;
  virtual HRESULT Load(IStream*) = 0;
  virtual HRESULT Save(IStream*, int32_t clear_dirty) = 0;
};

// ---- Data under MIME types: what copying, dragging and a script's `getdata` pass on. Texts are
// "text/plain;charset=utf-8", pictures "image/png".

KX_INTERFACE(IDataObject, 0x24)
  virtual HRESULT GetFormat(uint32_t index, BSTR* type) = 0;  // the best first; S_FALSE: there are no more
  virtual HRESULT GetData(const OLECHAR* type, SAFEARRAY** bytes) = 0;  // of VT_UI1
  virtual HRESULT SetData(const OLECHAR* type, const SAFEARRAY* bytes) = 0;
};

// ---- Objects

enum {
  OLEIVERB_PRIMARY = 0, OLEIVERB_SHOW = -1, OLEIVERB_OPEN = -2, OLEIVERB_HIDE = -3, OLEIVERB_UIACTIVATE = -4,
  OLEIVERB_INPLACEACTIVATE = -5, OLEIVERB_DISCARDUNDOSTATE = -6, OLEIVERB_PROPERTIES = -7
};
enum {
  OLEMISC_ISLINKOBJECT = 0x40, OLEMISC_ACTIVATEWHENVISIBLE = 0x100, OLEMISC_INVISIBLEATRUNTIME = 0x400,
  OLEMISC_ACTSLIKEBUTTON = 0x1000, OLEMISC_ACTSLIKELABEL = 0x2000, OLEMISC_NOUIACTIVATE = 0x4000,
  OLEMISC_SETCLIENTSITEFIRST = 0x20000 // the site is there before the object is loaded
};
enum { USERCLASSTYPE_FULL = 1, USERCLASSTYPE_SHORT };
enum { OLECLOSE_SAVEIFDIRTY, OLECLOSE_NOSAVE };

struct OLEVERB { int32_t lVerb; const OLECHAR* lpszVerbName; };  // the object's; "&" marks a letter

// Tells the container what has happened to an object.
KX_INTERFACE(IAdviseSink, 0x30)
  virtual void OnDataChange() = 0;
  virtual void OnViewChange() = 0;  // paint it again
  virtual void OnRename() = 0;      // a link has another source
  virtual void OnSave() = 0;
  virtual void OnClose() = 0;
};
KX_INTERFACE(IOleContainer, 0x31)
  virtual HRESULT GetObject(uint32_t index, IUnknown** out) = 0;  // its neighbours and itself; S_FALSE: no more
};
// Its IDispatch has the ambient properties.
KX_INTERFACE(IOleClientSite, 0x32)
  virtual HRESULT SaveObject() = 0;
  virtual HRESULT GetContainer(IOleContainer** out) = 0;
  virtual HRESULT ShowObject() = 0;
  virtual HRESULT OnShowWindow(int32_t show) = 0;  // the object is open in a window of its own, or no longer
  virtual HRESULT RequestNewObjectLayout() = 0;    // it wants the size of its GetExtent
};
KX_INTERFACE(IOleObject, 0x33)
  virtual HRESULT SetClientSite(IOleClientSite*) = 0;  // null: the container leaves it
  virtual HRESULT SetHostNames(const OLECHAR* application, const OLECHAR* object) = 0;
  virtual HRESULT Close(uint32_t save) = 0;  // an OLECLOSE_
  virtual HRESULT DoVerb(int32_t verb, const RECT* position) = 0;  // in the window; OLEOBJ_E_NOVERBS
  virtual HRESULT GetVerb(uint32_t index, OLEVERB* out) = 0;  // for a menu; S_FALSE: there are no more
  virtual HRESULT GetUserClassID(CLSID* out) = 0;
  virtual HRESULT GetUserType(uint32_t form, BSTR* out) = 0;  // a USERCLASSTYPE_
  virtual HRESULT SetExtent(SIZE) = 0;
  virtual HRESULT GetExtent(SIZE* out) = 0;
  virtual HRESULT Advise(IAdviseSink*, uint32_t* cookie) = 0;
  virtual HRESULT Unadvise(uint32_t cookie) = 0;
  virtual HRESULT GetMiscStatus(uint32_t* out) = 0;  // OLEMISC_ bits
};
KX_INTERFACE(IViewObject2, 0x34)
  virtual HRESULT Draw(IKX_Canvas*, SIZE) = 0;  // may only call the canvas
};

// ---- Links

enum { OLEUPDATE_ALWAYS = 1, OLEUPDATE_ONCALL = 3 };

// Names a file, or an item in one: "/home/ann/plan.txt!Summary".
KX_INTERFACE(IMoniker, 0x40)
  virtual HRESULT GetDisplayName(BSTR* out) = 0;
  virtual HRESULT GetFile(BSTR* out) = 0;
  virtual HRESULT GetItem(BSTR* out) = 0;  // S_FALSE: the whole file
  // The object that has the file open in this thread, otherwise a new one of the file's class.
  virtual HRESULT BindToObject(const IID*, void** out) = 0;
};
// For a document that has items to link to, in addition to its IPersistFile.
KX_INTERFACE(IOleItemContainer, 0x41)
  virtual HRESULT GetItem(const OLECHAR* item, const IID*, void** out) = 0;
};
KX_INTERFACE(IOleLink, 0x42)
  virtual HRESULT SetUpdateOptions(uint32_t) = 0;  // an OLEUPDATE_
  virtual HRESULT GetUpdateOptions(uint32_t*) = 0;
  virtual HRESULT SetSourceMoniker(IMoniker*) = 0;  // null cuts the link: the last picture stays
  virtual HRESULT GetSourceMoniker(IMoniker** out) = 0;
  virtual HRESULT GetBoundSource(IUnknown** out) = 0;
  virtual HRESULT IsUpToDate() = 0;  // S_OK or S_FALSE, or OLE_E_CANT_BINDTOSOURCE
  virtual HRESULT Update() = 0;      // reads the source again
};

// ---- Working in place

// A menu, an entry, or with a null text a line between two.
struct OLEMENUITEM {
  const OLECHAR* text;
  uint32_t id;     // of an entry, for OnCommand; of a menu on the bar, an OLEMENU_
  uint32_t flags;  // MF_
  uint32_t count;
  const OLEMENUITEM* items;
};
enum { OLEMENU_EDIT = 1, OLEMENU_OBJECT = 3, OLEMENU_HELP = 5 };  // 0, 2 and 4 are the container's: file, its own, window
enum { MF_GRAYED = 1, MF_CHECKED = 8 };

KX_INTERFACE(IOleInPlaceObject, 0x50)
  virtual HRESULT InPlaceDeactivate() = 0;
  virtual HRESULT UIDeactivate() = 0;
  virtual HRESULT SetObjectRects(const RECT* position, const RECT* clip) = 0;
  // Keys, mouse, focus and timer, with the numbers that scripts see in the event `other`. S_OK: it has been handled.
  // What scripts and controls send to the object's window as if that were a parent's, comes with OCM__BASE added.
  virtual HRESULT OnMessage(uint32_t message, uint32_t wparam, int32_t lparam) = 0;
};
enum { OCM__BASE = 0x2000, OCM_NOTIFY = 0x204E, OCM_COMMAND = 0x2111, OCM_HSCROLL = 0x2114, OCM_VSCROLL };

// Of an object that has the frame's menus.
KX_INTERFACE(IOleInPlaceActiveObject, 0x51)
  virtual HRESULT OnCommand(uint32_t id) = 0;
  virtual HRESULT TranslateAccelerator(uint32_t message, uint32_t wparam, int32_t lparam) = 0;  // S_OK: handled
  virtual HRESULT OnFrameWindowActivate(int32_t active) = 0;
  virtual HRESULT OnDocWindowActivate(int32_t active) = 0;
};
// Of an active object that has bars at the edges of the frame. They are there until it is no longer active.
enum { BORDER_LEFT, BORDER_TOP, BORDER_RIGHT, BORDER_BOTTOM };
struct BORDERWIDTHS { int32_t left, top, right, bottom; };
KX_INTERFACE(IOleInPlaceBars, 0x57)
  virtual HRESULT DrawBar(uint32_t border, IKX_Canvas*, SIZE) = 0;  // may only call the canvas
  virtual HRESULT OnBarMessage(uint32_t border, uint32_t message, uint32_t wparam, int32_t lparam) = 0;  // of the mouse
  virtual HRESULT ResizeBorder(SIZE frame) = 0;  // the frame's size has changed: now you can ask for more or less
};
KX_INTERFACE(IOleInPlaceFrame, 0x52)
  virtual HRESULT GetWindow(uint32_t* handle) = 0;
  virtual HRESULT SetActiveObject(IOleInPlaceActiveObject*, const OLECHAR* name) = 0;
  virtual HRESULT SetMenu(const OLEMENUITEM* menus, uint32_t count) = 0;  // copied; none restores the frame's own
  virtual HRESULT SetStatusText(const OLECHAR*) = 0;
  virtual HRESULT EnableModeless(int32_t enable) = 0;  // while the object shows a dialog
  virtual HRESULT GetBorder(SIZE* frame) = 0;          // the area at whose edges there can be bars
  virtual HRESULT RequestBorderSpace(const BORDERWIDTHS*) = 0;  // S_OK, or INPLACE_E_NOTOOLSPACE
  virtual HRESULT SetBorderSpace(const BORDERWIDTHS*) = 0;      // takes it, after SetActiveObject; zeros give it back
};
// An object goes through OnInPlaceActivate, and OnUIActivate when it also wants focus and menus; then back.
KX_INTERFACE(IOleInPlaceSite, 0x53)
  virtual HRESULT GetWindow(uint32_t* handle) = 0;
  virtual HRESULT CanInPlaceActivate() = 0;  // S_FALSE: open a window instead
  virtual HRESULT OnInPlaceActivate() = 0;
  virtual HRESULT OnUIActivate() = 0;
  virtual HRESULT GetWindowContext(IOleInPlaceFrame** frame, RECT* position, RECT* clip) = 0;
  virtual HRESULT OnUIDeactivate() = 0;
  virtual HRESULT OnInPlaceDeactivate() = 0;
  virtual HRESULT OnPosRectChange(const RECT*) = 0;
  virtual HRESULT Scroll(int32_t dx, int32_t dy) = 0;
  virtual HRESULT DeactivateAndUndo() = 0;
  virtual HRESULT DiscardUndoState() = 0;
  virtual HRESULT Invalidate(const RECT* part) = 0;  // null: all, with its bars
  virtual HRESULT SetFocus(int32_t focus) = 0;
  virtual HRESULT SetCapture(int32_t capture) = 0;  // all input of the mouse
  virtual HRESULT SetCaret(const RECT*) = 0;        // null: none
  virtual HRESULT SetTimer(uint32_t milliseconds) = 0;  // sends message 0x113 each time; 0 ends it
};

// A document that fills its container, page by page.
KX_INTERFACE(IOleDocumentView, 0x54)
  virtual HRESULT SetInPlaceSite(IOleInPlaceSite*) = 0;
  virtual HRESULT SetRect(const RECT*) = 0;
  virtual HRESULT Show(int32_t show) = 0;
  virtual HRESULT UIActivate(int32_t active) = 0;
  virtual HRESULT SaveViewState(IStream*) = 0;
  virtual HRESULT ApplyViewState(IStream*) = 0;
};
KX_INTERFACE(IOleDocument, 0x55)
  virtual HRESULT CreateView(IOleInPlaceSite*, IStream* state, IOleDocumentView** out) = 0;  // state may be null
};
KX_INTERFACE(IOleDocumentSite, 0x56)
  virtual HRESULT ActivateMe(IOleDocumentView*) = 0;  // null: the container makes one
};

// ---- Controls

enum {  // the ambient properties
  DISPID_AMBIENT_BACKCOLOR = -701, DISPID_AMBIENT_DISPLAYNAME = -702, DISPID_AMBIENT_FONT = -703,
  DISPID_AMBIENT_FORECOLOR = -704, DISPID_AMBIENT_LOCALEID = -705, DISPID_AMBIENT_TEXTALIGN = -708,
  DISPID_AMBIENT_USERMODE = -709, DISPID_AMBIENT_UIDEAD = -710, DISPID_AMBIENT_DISPLAYASDEFAULT = -713,
  // FONT is the name of the font in which DrawText writes; empty: the desktop's. These are the rest of it: size in
  // pixels, weight (400 is normal, 700 bold), and two booleans. After a change of FONT, get them again.
  DISPID_AMBIENT_FONTSIZE = -750, DISPID_AMBIENT_FONTWEIGHT = -751, DISPID_AMBIENT_FONTITALIC = -752,
  DISPID_AMBIENT_FONTUNDERLINE = -753
};
// An event with which a control reports a failure: number, description, result, source, help file, help context, and
// a boolean by reference that stops it from being shown.
enum { DISPID_ERROREVENT = -608 };

enum { CTRLINFO_EATS_RETURN = 1, CTRLINFO_EATS_ESCAPE };
struct CONTROLINFO { uint32_t dwFlags; const OLECHAR* mnemonics; };  // letters that work with Alt

KX_INTERFACE(IOleControl, 0x60)
  virtual HRESULT GetControlInfo(CONTROLINFO*) = 0;
  virtual HRESULT OnMnemonic(OLECHAR) = 0;
  virtual HRESULT OnAmbientPropertyChange(DISPID) = 0;
};
enum { XFORMCOORDS_PIXELS, XFORMCOORDS_UNITS };  // pixels, and the units of scripts in which `x` and `width` count
KX_INTERFACE(IOleControlSite, 0x61)
  virtual HRESULT OnControlInfoChanged() = 0;
  virtual HRESULT LockInPlaceActive(int32_t lock) = 0;
  virtual HRESULT GetExtendedControl(IDispatch** out) = 0;  // name, place and size, as the container keeps them
  virtual HRESULT TransformCoords(POINT*, uint32_t to) = 0;  // an XFORMCOORDS_
  virtual HRESULT OnFocus(int32_t focus) = 0;
  virtual HRESULT ShowPropertyFrame() = 0;
};
KX_INTERFACE(IProvideClassInfo, 0x62)
  virtual HRESULT GetClassInfo(ITypeInfo** out) = 0;  // a coclass; its default source are the events
};
KX_INTERFACE(IConnectionPoint, 0x63)
  virtual HRESULT Advise(IUnknown*, uint32_t* cookie) = 0;
  virtual HRESULT Unadvise(uint32_t cookie) = 0;
};
KX_INTERFACE(IConnectionPointContainer, 0x64)
  virtual HRESULT FindConnectionPoint(const IID*, IConnectionPoint** out) = 0;
};
KX_INTERFACE(IPropertyNotifySink, 0x65)
  virtual HRESULT OnChanged(DISPID) = 0;
  virtual HRESULT OnRequestEdit(DISPID) = 0;  // S_FALSE refuses
};

// ---- Property pages: forms that the container shows in one sheet. A page is a component of its own.

struct PROPPAGEFIELD {
  const OLECHAR* label;    // "&" marks a letter
  VARTYPE vt;              // VT_BOOL: a check box; otherwise a line for a text or number
  const OLECHAR* choices;  // lines of a drop-down list, whose value is their number from 0; or null
};
struct PROPPAGEINFO { const OLECHAR* pszTitle; uint32_t cFields; const PROPPAGEFIELD* rgFields; };  // the page's

KX_INTERFACE(ISpecifyPropertyPages, 0x70)
  virtual HRESULT GetPage(uint32_t index, CLSID* out) = 0;  // S_FALSE: there are no more
};
KX_INTERFACE(IPropertyPage, 0x71)
  virtual HRESULT SetObjects(uint32_t count, IUnknown* const*) = 0;  // none: the sheet closes
  virtual HRESULT GetPageInfo(PROPPAGEINFO* out) = 0;
  virtual HRESULT GetField(uint32_t field, VARIANT* out) = 0;
  virtual HRESULT SetField(uint32_t field, const VARIANT*) = 0;  // a failure leaves it as it was
  virtual HRESULT IsPageDirty() = 0;  // S_OK or S_FALSE
  virtual HRESULT Apply() = 0;        // passes the fields' values to the objects
};

#undef KX_INTERFACE

extern "C" {

// Like RegisterClass, for a class that users can choose in dialogs, by this name.
enum { CLASSKIND_CONTROL = 1, CLASSKIND_INSERTABLE };
HRESULT RegisterObjectClass(const CLSID*, const OLECHAR* progid, const OLECHAR* library, const OLECHAR* name,
                            uint32_t kind);

HRESULT StgCreateStorage(IStorage** out);  // in memory
HRESULT StgOpenBytes(const SAFEARRAY* file, IStorage** out);  // a whole compound file; STG_E_DOCFILECORRUPT
HRESULT StgGetBytes(IStorage*, SAFEARRAY** file);

HRESULT CreateFileMoniker(const OLECHAR* path, const OLECHAR* item, IMoniker** out);  // no item: null
HRESULT MkParseDisplayName(const OLECHAR* name, IMoniker** out);
// Links to the moniker's file find this object while it is registered, in the calling thread.
HRESULT CoRegisterRunning(IMoniker*, IUnknown*, uint32_t* cookie);
HRESULT CoRevokeRunning(uint32_t cookie);

// An object whose class is missing keeps all its bytes, shows a frame with the name of its class, and has no verbs.
HRESULT OleCreate(const CLSID*, IOleClientSite*, IOleObject** out);
HRESULT OleCreateFromFile(const OLECHAR* path, IOleClientSite*, IOleObject** out);  // of no class: the file itself
HRESULT OleCreateLink(IMoniker*, IOleClientSite*, IOleObject** out);
HRESULT OleLoad(IStorage*, IOleClientSite*, IOleObject** out);
HRESULT OleSave(IOleObject*, IStorage*, int32_t clear_dirty);
HRESULT OleGetData(IOleObject*, const OLECHAR* application, IDataObject** out);  // a copy, to be copied or dragged
HRESULT OleQueryCreateFromData(IDataObject*, int32_t link);  // S_OK or S_FALSE
HRESULT OleCreateFromData(IDataObject*, int32_t link, IOleClientSite*, IOleObject** out);

}

// clang-format on
#endif
