// An extension that breaks every rule, one for each number.
#include <kx/extension.h>

#include <stdexcept>
#include <string>
#include <thread>

namespace {

#define T KX_TEXT

// The pointer itself is volatile, so each use reads it anew and the compiler can't take its null
// for granted and drop the access through it.
int* volatile nowhere = nullptr;
// Called with 0, it would need about 2^31 levels before n turns negative, and at 256 bytes or more
// each that is over 512 GiB. The volatile room and the addition after the inner call keep each
// level on the stack.
int deeper(int n) {
  volatile char room[256] = {};
  return n < 0 ? 0 : deeper(n + 1) + room[n & 255];
}

template <class Handle>
Handle* forged(uintptr_t number) {
  // Only makes a pointer out of the number and reads nothing through it, so what happens is up to
  // the session call that gets it.
  return reinterpret_cast<Handle*>(number);
}

// Rows that can't be counted.
struct Countless final : IKX_ResultSetAccessor {
  void AddRef() override {}
  void Release() override {}
  // The exception leaves through whoever asks for the count, which puts it on the far side of the
  // interface from this module.
  uint32_t GetRowCount() override { throw std::runtime_error("the connection is gone"); }
  uint32_t GetColumnCount() override { return 1; }
  void GetColumnMetaData(uint32_t, char16_t* name, uint32_t* type, uint32_t*) override {
    name[0] = 'a';
    name[1] = 0;
    *type = KXT_LONG;
  }
  bool GetItemData(uint32_t, uint32_t, IKX_ItemDataReceiver*) override { return false; }
} countless;

class Faulty final : public IKX_Object {
 public:
  explicit Faulty(bool faults_at_end) : faults_at_end_(faults_at_end) {}

  // The method numbers follow the order in KXX_GetDescription: misbehave is 0, keep 1, call_back 2
  // and rows 3. The last three leave at once, so the switch sees only misbehave, whose argument
  // picks the case.
  int32_t Invoke(KXSession* s, KXObject* self, uint16_t method, KXCallInfo* call) override {
    if (method == 1) return keep(s, call);
    if (method == 2) return destroy_meanwhile(s, self, call);
    if (method == 3) return call->result->SetObject(s->CreateResultSet(&countless));
    KXClass* const type = s->GetClass(self);
    const int32_t first = 1;
    // clang-format off
    switch (call->args->GetAt(0)->GetLong()) {
      case 1: return -1;
      case 2: return *nowhere;
      case 3: throw std::runtime_error("thrown");
      case 4: return deeper(0);
      // Leaves two frames open, with a string in the outer one, at the moment of the fault.
      case 5: s->PushLocalFrame();
s->NewString(T("left"));
s->PushLocalFrame(); return *nowhere;
      case 6: s->NewString(forged<KXChar>(8)); break;
      // Cases 7 to 11 use what an earlier call of keep has stored in this same object. Without
      // that call the members still have their initial values.
      case 7: s->GetString(string_); break;
      case 8: s->GetClass(object_); break;
      case 9: value_->GetLong(); break;
      case 10: s->SetLongArrayItem(array_, &first, 1); break;
      case 11: s->InvokeObjectFunction(self, 0, &freed_); break;
      case 12: s->GetLongField(self, 999); break;
      case 13: s->SetLongField(self, s->GetFieldID(type, T("missing")), 1); break;
      case 14: s->GetLongGlobalVar(999); break;
      case 15: s->NewObject(forged<KXClass>(0x8123'0040'0000'0003)); break;
      case 16: s->FindClass(forged<KXGroup>(0x4321'0000'0002), T("x")); break;
      case 17: s->GetArrayLength(reinterpret_cast<KXArray*>(s->NewString(T("no array")))); break;
      case 18: s->ReleaseValue(call->result); break;
      case 19: s->ReleaseDecimalString(T("1")); break;
      case 20: s->FreeCallInfo(call); break;
      case 21: s->ThrowException(self); break;
      case 22: s->AcquireValue(forged<IKX_Value>(64)); break;
      case 23: {  // what does no harm
        KXString* const text = s->NewString(T("twice"));
        s->ReleaseString(text);
s->ReleaseString(text);
// This case has pushed no frame, so both pops go beyond what the call itself has opened.
s->PopLocalFrame();
s->PopLocalFrame();
s->Release();
        s->RemoveGlobalRef(self); s->GetClass(nullptr);
        break;
      }
      case 24: return use_elsewhere(s, self, call);
      case 25: {
        // Unbounded arrays count from 1, so index 0 lies just before the first item.
        const int32_t before_first = 0;
        s->SetArrayItemValue(s->NewUnboundedSimpleArray(KXT_LONG), &before_first, call->args->GetAt(0));
        break;
      }
    }
    // clang-format on
    return KXR_OK;
  }

  void Destroy() override {
    // Copied into a local because the member is gone once the object has deleted itself.
    const bool faults = faults_at_end_;
    delete this;
    if (faults) *nowhere = 1;
  }

 private:
  // All of these have ended when the next call comes.
  int32_t keep(KXSession* s, KXCallInfo* call) {
    KXClass* const type = s->FindClass(s->GetSystemGroup(), T("nonvisualobject"));
    string_ = call->args->GetAt(0)->GetString();
    object_ = s->NewObject(type);
    array_ = s->NewUnboundedSimpleArray(KXT_LONG);
    s->InitCallInfo(type, 0, &freed_);
    // Freeing through a copy leaves freed_ just as InitCallInfo filled it, even if FreeCallInfo
    // clears the structure it is given.
    KXCallInfo copy = freed_;
    s->FreeCallInfo(&copy);
    // The assignment sits inside the release, so value_ keeps the pointer although the reference
    // is given back at once.
    s->ReleaseValue(value_ = s->AcquireValue(call->result));
    return KXR_OK;
  }

  // Another thread is refused as long as this one is at work, and spoils nothing.
  static int32_t use_elsewhere(KXSession* s, KXObject* self, KXCallInfo* call) {
    bool refused = false;
    // The join comes before refused is read, so the two threads don't race for it, and this thread
    // stays inside Invoke the whole time.
    std::thread([&] {
      // The chain stops at the first success, so made is false only if all three calls have
      // refused.
      const bool made = s->NewString(T("elsewhere")) || s->GetClass(self) || s->PushLocalFrame();
      const bool used = call->args->GetCount() || call->args->GetAt(0) || call->result->SetLong(1) == KXR_OK;
      refused = !made && !used && s->SetLongField(self, 0, 1) < 0;
    }).join();
    return refused && s->GetClass(self) ? KXR_OK : KXR_INVOKE_FAILED;
  }

  int32_t destroy_meanwhile(KXSession* s, KXObject* self, KXCallInfo* call) {
    KXClass* const type = s->GetClass(self);
    const KXId event = s->GetMethodID(type, T("leave"), true, T(""), false);
    KXCallInfo inner;
    s->InitCallInfo(type, event, &inner);
    // The event's script may destroy the object while this call is still on the stack. The text
    // returned below is a member, so it can be read only if the native object outlives the event.
    s->TriggerEvent(self, event, &inner);
    s->FreeCallInfo(&inner);
    return call->result->SetStringText(name_.c_str());
  }

  const bool faults_at_end_;
  const std::basic_string<KXChar> name_ = T("the native object is still there");
  KXString* string_ = nullptr;
  KXObject* object_ = nullptr;
  KXArray* array_ = nullptr;
  IKX_Value* value_ = nullptr;
  KXCallInfo freed_;
};

}  // namespace

uint32_t KXX_GetVersion() { return KX_VERSION; }

const KXChar* KXX_GetDescription() {
  return T("class n_faulty from nonvisualobject\n"
           "subroutine misbehave(long how)\n"
           "subroutine keep(string text)\n"
           "function string call_back()\n"
           "function resultset rows()\n"
           "event void leave()\n"
           "end class\n"
           "class n_unmade from nonvisualobject\nend class\n"
           "class n_refused from nonvisualobject\nend class\n"
           "class n_undying from nonvisualobject\nend class\n"
           "globalfunctions\nfunction long f_absent()\nend globalfunctions\n");
}

// The class name picks the ending: a fault, an error code that leaves `made` untouched, or an
// object. Only n_undying gets one whose Destroy faults after the delete.
int32_t KXX_CreateNonVisualObject(KXSession*, KXObject*, const KXChar* name, IKX_Object** made) {
  // A view makes the comparisons below go by content; comparing the bare pointers would not.
  const std::basic_string_view<KXChar> type = name;
  if (type == T("n_unmade")) return *nowhere;
  if (type == T("n_refused")) return KXR_NO_MEMORY;
  *made = new Faulty(type == T("n_undying"));
  return KXR_OK;
}
