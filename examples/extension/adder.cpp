// The smallest extension: c++ -shared -fPIC $(pkg-config --cflags kx) -o libadder.so adder.cpp
#include <kx/extension.h>

class Adder final : public IKX_Object {
  int32_t Invoke(KXSession*, KXObject*, uint16_t, KXCallInfo* call) override {  // the number of the method: only 0 here
    return call->result->SetLong(call->args->GetAt(0)->GetLong() + call->args->GetAt(1)->GetLong());
  }
  void Destroy() override { delete this; }
};

uint32_t KXX_GetVersion() { return KX_VERSION; }

const KXChar* KXX_GetDescription() {
  return u"class n_adder from nonvisualobject\n"
         u"function long add(long a, long b)\n"
         u"end class\n";
}

int32_t KXX_CreateNonVisualObject(KXSession*, KXObject*, const KXChar*, IKX_Object** made) {
  *made = new Adder;
  return KXR_OK;
}
