// What gauge.cpp and note.cpp have in common: counted references, a class factory, and the half of an object that every
// visible component would write alike. It needs nothing but the public headers.
#pragma once
#include <dlfcn.h>
#include <kx/controls.h>

#include <map>
#include <string>
#include <utility>

// The calling thread's objects of this library: a component belongs to its thread. `inline` would share the number with
// all other libraries.
static thread_local uint32_t living = 0;

// An object with these interfaces. Its last client's Release() deletes it.
template <class First, class... Others>
class Component : public First, public Others... {
 public:
  Component() { ++living; }
  Component(const Component&) = delete;
  virtual ~Component() { --living; }

  HRESULT QueryInterface(const IID* id, void** out) override {
    *out = nullptr;
    if (*id == IID_IUnknown || *id == First::iid) *out = static_cast<First*>(this);
    (answer_as<Others>(*id, out), ...);  // for each of the others
    if (!*out) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  uint32_t AddRef() override { return ++references_; }
  uint32_t Release() override {
    const uint32_t left = --references_;
    if (!left) delete this;
    return left;
  }

 private:
  template <class Interface>
  void answer_as(const IID& id, void** out) {
    if (id == Interface::iid) *out = static_cast<Interface*>(this);
  }

  uint32_t references_ = 0;
};

// A pointer to an object that keeps it alive.
template <class T>
class Held {
 public:
  Held() = default;
  Held(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  Held(const Held& other) : Held(other.object_) {}
  Held& operator=(Held other) {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Held() {
    if (object_) object_->Release();
  }
  // The object's interface T; null if it has none.
  static Held asked_of(IUnknown* object) {
    Held found;
    if (object) object->QueryInterface(&T::iid, reinterpret_cast<void**>(&found.object_));
    return found;
  }
  // Where a function can put an object with a reference for us.
  T** out() {
    *this = Held();
    return &object_;
  }
  T* operator->() const { return object_; }
  T* get() const { return object_; }
  explicit operator bool() const { return object_; }

 private:
  T* object_ = nullptr;
};

inline void draw_outline(IKX_Canvas& canvas, int32_t x, int32_t y, int32_t width, int32_t height, uint32_t color) {
  for (const int32_t row : {y, y + height - 1}) canvas.DrawLine(x, row, x + width, row, color, 1);
  for (const int32_t column : {x, x + width - 1}) canvas.DrawLine(column, y, column, y + height, color, 1);
}

inline HRESULT give_text(const char16_t* text, BSTR* out) {
  *out = SysAllocString(text);
  return S_OK;
}

// The container paints it, and sends it keys and mouse while it is active in place.
template <class... Others>
class Visible : public Component<IOleObject, IViewObject2, IOleInPlaceObject, Others...> {
 public:
  HRESULT SetClientSite(IOleClientSite* site) override {
    site_ = site;
    place_ = Held<IOleInPlaceSite>::asked_of(site);
    return S_OK;
  }
  HRESULT SetHostNames(const OLECHAR*, const OLECHAR*) override { return S_OK; }
  HRESULT Close(uint32_t save) override {
    if (save == OLECLOSE_SAVEIFDIRTY && site_) site_->SaveObject();
    return InPlaceDeactivate();
  }
  HRESULT SetExtent(SIZE size) override {
    size_ = size;
    return S_OK;
  }
  HRESULT GetExtent(SIZE* out) override {
    *out = size_;
    return S_OK;
  }
  HRESULT Advise(IAdviseSink* sink, uint32_t* cookie) override {
    ++last_cookie_;
    sinks_.emplace(last_cookie_, sink);
    *cookie = last_cookie_;
    return S_OK;
  }
  HRESULT Unadvise(uint32_t cookie) override { return sinks_.erase(cookie) ? S_OK : CONNECT_E_NOCONNECTION; }

  HRESULT SetObjectRects(const RECT*, const RECT*) override { return S_OK; }
  HRESULT UIDeactivate() override { return S_OK; }
  HRESULT InPlaceDeactivate() override {
    if (!active_) return S_OK;
    active_ = false;
    UIDeactivate();
    return place_ ? place_->OnInPlaceDeactivate() : S_OK;
  }

 protected:
  // False when the container doesn't want that.
  bool activate_in_place() {
    if (active_) return true;
    if (!place_ || place_->CanInPlaceActivate() != S_OK) return false;
    active_ = SUCCEEDED(place_->OnInPlaceActivate());
    return active_;
  }
  void repaint() {
    if (place_) place_->Invalidate(nullptr);
  }
  // A property of the surroundings, or an empty value.
  VARIANT ambient(DISPID id) const {
    VARIANT value{};
    DISPPARAMS none{};
    if (const auto surroundings = Held<IDispatch>::asked_of(site_.get()))
      surroundings->Invoke(id, &IID_NULL, 0, DISPATCH_PROPERTYGET, &none, &value, nullptr, nullptr);
    return value;
  }
  // Any sink, and the site with it, may end during this call.
  void tell(void (IAdviseSink::*what)()) {
    const Held<IUnknown> keep(static_cast<IOleObject*>(this));
    for (const auto& [cookie, sink] : std::map(sinks_)) (sink.get()->*what)();
  }

  Held<IOleClientSite> site_;
  Held<IOleInPlaceSite> place_;
  SIZE size_{240, 80};
  bool active_ = false;

 private:
  std::map<uint32_t, Held<IAdviseSink>> sinks_;
  uint32_t last_cookie_ = 0;
};

// Makes the objects of one class. There is one factory, as long as the library is loaded.
template <class Made>
struct Factory final : IClassFactory {
  HRESULT QueryInterface(const IID*, void** out) override {
    *out = this;
    return S_OK;
  }
  uint32_t AddRef() override { return 1; }
  uint32_t Release() override { return 1; }
  HRESULT CreateInstance(IUnknown*, const IID* id, void** out) override {
    const Held<IUnknown> made(static_cast<IOleObject*>(new Made));
    return made->QueryInterface(id, out);
  }
  HRESULT LockServer(int32_t) override { return S_OK; }
};

// The file that contains the given function or variable.
inline std::u16string own_library(const void* something) {
  Dl_info self;
  dladdr(something, &self);
  const std::string path = self.dli_fname;
  return {path.begin(), path.end()};  // a path with other letters needs a conversion from UTF-8
}

// The thread has no object of this library any more.
inline HRESULT nothing_lives() { return living ? S_FALSE : S_OK; }
