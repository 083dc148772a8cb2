// A linked object has the name of its source, which is a file or an item in a file. It shows the source, and follows
// the changes of the file. Its storage also has a copy of the source, which is shown while the file is missing. The
// name is a moniker, an object that can find what it names.
#include <sys/stat.h>

#include "platform/com/embedding/embedding.h"
#include "platform/message/endpoint.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

// The members of a link's storage.
constexpr const OLECHAR* link_stream = u"Link";       // the source's name
constexpr const OLECHAR* by_hand_stream = u"ByHand";  // exists if the link doesn't follow its source by itself
constexpr const OLECHAR* copy_storage = u"Copy";      // the source as it was when the link was saved
constexpr uint32_t check_every = 1000;                // milliseconds

// Empty without a moniker.
std::u16string text_from(IMoniker* moniker, HRESULT (IMoniker::*get)(BSTR*)) {
  BSTR text = nullptr;
  if (moniker) (moniker->*get)(&text);
  return take_text(text);
}

class Link;
// The thread's links that follow their files by themselves. One timer checks all of them. It doesn't keep an
// application alive.
thread_local std::vector<Link*> following;
thread_local std::unique_ptr<Endpoint> clock;

// Hears of the source's changes, and passes them on to the link. The source holds this sink. If the link itself were
// the sink, the link and its source would hold each other, and neither would ever end.
struct SourceSink final : Object<IAdviseSink> {
  explicit SourceSink(Link* link) : link(link) {}
  void OnDataChange() override { pass_on(&IAdviseSink::OnDataChange); }
  void OnViewChange() override { pass_on(&IAdviseSink::OnViewChange); }
  void OnRename() override {}
  void OnSave() override {}
  void OnClose() override {}
  void pass_on(void (IAdviseSink::*)());
  Link* link;  // null once the link has gone
};

class Link final : public BuiltIn, public IOleLink {
 public:
  explicit Link(IMoniker* moniker) : moniker_(moniker) { follow(); }
  ~Link() override {
    sink_->link = nullptr;
    leave_source();
    stop_following();
  }

  HRESULT QueryInterface(const IID* id, void** out) override {
    if (id && out && *id == IOleLink::iid) {
      *out = static_cast<IOleLink*>(this);
      AddRef();
      return S_OK;
    }
    return BuiltIn::QueryInterface(id, out);
  }
  uint32_t AddRef() override { return BuiltIn::AddRef(); }
  uint32_t Release() override { return BuiltIn::Release(); }

  // ---- The link

  HRESULT SetUpdateOptions(uint32_t option) override {
    if (option != OLEUPDATE_ALWAYS && option != OLEUPDATE_ONCALL) return E_INVALIDARG;
    dirty_ |= option != option_;
    option_ = option;
    follow();
    return S_OK;
  }
  HRESULT GetUpdateOptions(uint32_t* out) override {
    *out = option_;
    return S_OK;
  }
  HRESULT SetSourceMoniker(IMoniker* moniker) override {
    moniker_ = moniker;
    dirty_ = true;
    stamp_ = {};  // the old stamp belongs to the file of the old source
    if (moniker) Update();
    tell(&IAdviseSink::OnRename);
    return S_OK;
  }
  HRESULT GetSourceMoniker(IMoniker** out) override {
    *out = Ref(moniker_).take();
    return *out ? S_OK : S_FALSE;
  }
  HRESULT GetBoundSource(IUnknown** out) override {
    if (!source_ && moniker_) Update();
    *out = Ref<IUnknown>(source_.get()).take();
    return *out ? S_OK : OLE_E_CANT_BINDTOSOURCE;
  }
  HRESULT IsUpToDate() override {
    if (!moniker_) return S_OK;
    const Stamp now = stamp();
    if (!now.inode) return OLE_E_CANT_BINDTOSOURCE;
    return now == stamp_ ? S_OK : S_FALSE;
  }
  HRESULT Update() override {
    if (!moniker_) return OLE_E_CANT_BINDTOSOURCE;
    const Ref keep(static_cast<IOleObject*>(this));  // the components that are called here may release the link
    const Stamp now = stamp();  // before the file is read, so that a change during the reading is noticed later
    Ref<IOleObject> found;
    const HRESULT bound = moniker_->BindToObject(&IOleObject::iid, found.out_any());
    if (FAILED(bound)) return bound;
    if (!found) return OLE_E_CANT_BINDTOSOURCE;
    leave_source();
    source_ = found;
    stamp_ = now;
    dirty_ = true;
    source_->Advise(sink_.get(), &advised_);
    tell(&IAdviseSink::OnDataChange);
    tell(&IAdviseSink::OnViewChange);
    return S_OK;
  }

  // ---- Functions that mostly ask the source

  HRESULT GetClassID(CLSID* out) override {
    *out = CLSID_Link;
    return S_OK;
  }
  HRESULT GetUserClassID(CLSID* out) override {
    if (source_) return source_->GetUserClassID(out);
    return GetClassID(out);
  }
  HRESULT GetUserType(uint32_t form, BSTR* out) override {
    if (source_) return source_->GetUserType(form, out);
    *out = new_text(u"Link");
    return S_OK;
  }
  HRESULT GetMiscStatus(uint32_t* out) override {
    *out = OLEMISC_ISLINKOBJECT;
    return S_OK;
  }
  HRESULT GetExtent(SIZE* out) override {
    if (source_) return source_->GetExtent(out);
    return BuiltIn::GetExtent(out);
  }
  HRESULT GetVerb(uint32_t index, OLEVERB* out) override {
    if (!source_) return S_FALSE;
    return source_->GetVerb(index, out);
  }
  HRESULT DoVerb(int32_t verb, const RECT* position) override {
    if (!source_) Update();
    const Ref source = source_;
    if (!source) return OLE_E_CANT_BINDTOSOURCE;
    return source->DoVerb(verb, position);
  }
  HRESULT Draw(IKX_Canvas* canvas, SIZE size) override {
    const Ref view = query<IViewObject2>(source_.get());
    if (view) return view->Draw(canvas, size);
    draw_document(*canvas, size, text_from(moniker_.get(), &IMoniker::GetDisplayName));
    return S_OK;
  }
  HRESULT GetFormat(uint32_t index, BSTR* type) override {
    const Ref data = query<IDataObject>(source_.get());
    if (!data) return S_FALSE;
    return data->GetFormat(index, type);
  }
  HRESULT GetData(const OLECHAR* type, SAFEARRAY** out) override {
    const Ref data = query<IDataObject>(source_.get());
    if (!data) return DV_E_FORMATETC;
    return data->GetData(type, out);
  }

  HRESULT Load(IStorage* from) override {
    const std::shared_ptr<Element> element = element_of(from);
    if (!element || !element->find(link_stream)) return STG_E_DOCFILECORRUPT;
    option_ = element->find(by_hand_stream) ? OLEUPDATE_ONCALL : OLEUPDATE_ALWAYS;
    const std::u16string name = to_utf16(read_stream(*element, link_stream));
    moniker_ = {};
    if (!name.empty()) MkParseDisplayName(name.c_str(), moniker_.out());
    leave_source();
    const bool shows_copy = option_ == OLEUPDATE_ONCALL || FAILED(Update());
    const std::shared_ptr<Element> copy = element->find(copy_storage);
    if (shows_copy && copy && copy->is_storage) OleLoad(storage_on(copy).get(), nullptr, source_.out());
    dirty_ = false;
    follow();
    return S_OK;
  }
  HRESULT Save(IStorage* to, int32_t clear_dirty) override {
    const std::shared_ptr<Element> element = element_of(to);
    if (!element) return E_INVALIDARG;
    write_stream(*element, link_stream, to_utf8(text_from(moniker_.get(), &IMoniker::GetDisplayName)));
    element->remove(by_hand_stream);
    element->remove(copy_storage);
    if (option_ == OLEUPDATE_ONCALL) write_stream(*element, by_hand_stream, {});
    if (source_) {
      const auto copy = std::make_shared<Element>();
      const HRESULT saved = OleSave(source_.get(), storage_on(copy).get(), 0);
      if (SUCCEEDED(saved)) element->add(copy_storage, copy);
    }
    if (clear_dirty) dirty_ = false;
    return S_OK;
  }

 private:
  // What is noted of the source's file. If any of this differs, the file has changed. Without a file, the inode is 0.
  struct Stamp {
    uint64_t inode = 0;
    int64_t size = 0;
    int64_t seconds = 0;  // when it was changed last
    int64_t nanoseconds = 0;
    bool operator==(const Stamp&) const = default;
  };
  Stamp stamp() const {
    struct stat found;
    if (stat(to_utf8(text_from(moniker_.get(), &IMoniker::GetFile)).c_str(), &found)) return {};
    return {found.st_ino, found.st_size, found.st_mtim.tv_sec, found.st_mtim.tv_nsec};
  }

  void leave_source() {
    const uint32_t cookie = std::exchange(advised_, 0);
    if (source_ && cookie) source_->Unadvise(cookie);  // a copy shown in place of the source has no cookie
    source_ = {};
  }

  // From now on the timer checks the source, if the link follows it by itself.
  void follow() {
    stop_following();
    if (option_ != OLEUPDATE_ALWAYS || !moniker_) return;
    following.push_back(this);
    if (clock) return;
    clock = std::make_unique<Endpoint>(look_after_all, /*gets_broadcasts=*/false);
    // The timer's id is one that no timer of the application has. Its messages go to the clock's look_after_all.
    MessageQueue::of_thread()->set_timer(clock->handle(), /*id=*/MessageQueue::private_timer, check_every,
                                         /*call=*/nullptr);
  }
  void stop_following() {
    if (std::erase(following, this) && following.empty()) clock = nullptr;
  }
  // Updates the links whose file has changed. An update runs code of components, which may end other links.
  // `run_component` can survive the faults of this code.
  static int32_t look_after_all(const Message&) {
    for (Link* link : std::vector(following)) {
      const bool still_there = std::ranges::count(following, link);
      if (!still_there || link->IsUpToDate() != S_FALSE) continue;  // S_FALSE: the file is there, and has changed
      run_component([keep = Ref(static_cast<IOleLink*>(link))] { keep->Update(); });
    }
    return 0;
  }

  friend SourceSink;
  const Ref<SourceSink> sink_ = new SourceSink(this);
  Ref<IMoniker> moniker_;
  Ref<IOleObject> source_;
  Stamp stamp_;
  uint32_t option_ = OLEUPDATE_ALWAYS;
  uint32_t advised_ = 0;  // the cookie that the source has given for our sink
};

void SourceSink::pass_on(void (IAdviseSink::*what)()) {
  if (link) link->tell(what);
}

}  // namespace

Ref<IOleObject> new_link(IMoniker* moniker) { return static_cast<IOleObject*>(new Link(moniker)); }

Ref<IMoniker> moniker_of(IUnknown* object) {
  Ref<IMoniker> moniker;
  const Ref link = query<IOleLink>(object);
  if (link) link->GetSourceMoniker(moniker.out());
  return moniker;
}

}  // namespace kx::com
