// A class in C++ that counts words, and tells a script of each new one.
//
//   c++ -shared -fPIC $(pkg-config --cflags kx) -o libwordcount.so wordcount.cpp
//   kx import -o words.kxl libwordcount.so
//   kx compile -o words.kxl words.kxs
//   kx run words.kxl words
#include <kx/extension.h>

#include <map>
#include <string>

namespace {

class WordCount final : public IKX_Object {
 public:
  int32_t Invoke(KXSession* session, KXObject* self, uint16_t method, KXCallInfo* call) override {
    enum { add, count, found };          // in the order of the description
    if (method == found) return KXR_OK;  // unless a descendant has a script for it
    const char16_t* const word = session->GetString(call->args->GetAt(0)->GetString());
    if (!word) return call->result->SetToNull();
    if (method == add) {
      ++counts_[word];
      if (counts_[word] == 1) tell(session, self, word);
    }
    const auto known = counts_.find(word);
    return call->result->SetLong(known == counts_.end() ? 0 : known->second);
  }
  void Destroy() override { delete this; }

 private:
  // Runs the event `found`.
  static void tell(KXSession* session, KXObject* self, const char16_t* word) {
    KXClass* const type = session->GetClass(self);
    const KXId event = session->GetMethodID(type, u"found", true, u"", false);
    KXCallInfo call;
    session->InitCallInfo(type, event, &call);
    call.args->GetAt(0)->SetStringText(word);
    session->TriggerEvent(self, event, &call);
    session->FreeCallInfo(&call);
  }

  std::map<std::u16string, int32_t> counts_;
};

}  // namespace

uint32_t KXX_GetVersion() { return KX_VERSION; }

const KXChar* KXX_GetDescription() {
  return u"class n_wordcount from nonvisualobject\n"
         u"function long add(string word)\n"
         u"function long count(string word)\n"
         u"event void found(string word)\n"
         u"end class\n";
}

int32_t KXX_CreateNonVisualObject(KXSession*, KXObject*, const KXChar*, IKX_Object** made) {
  *made = new WordCount;
  return KXR_OK;
}
