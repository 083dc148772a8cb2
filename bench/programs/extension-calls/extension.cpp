/*
 * Offers scripts the class n_adder: the description declares its one function,
 * KXX_CreateNonVisualObject makes an Adder for each object, and Invoke adds the two arguments
 * without looking at the method's number.
 */
#include <kx/extension.h>

struct Adder final : IKX_Object {
  int32_t Invoke(KXSession*, KXObject*, uint16_t, KXCallInfo* call) override {
    return call->result->SetLong(call->args->GetAt(0)->GetLong() + call->args->GetAt(1)->GetLong());
  }
  // Matches the new in KXX_CreateNonVisualObject.
  void Destroy() override { delete this; }
};

uint32_t KXX_GetVersion() { return KX_VERSION; }
const KXChar* KXX_GetDescription() { return u"class n_adder from nonvisualobject\nfunction long add(long a, long b)"; }
int32_t KXX_CreateNonVisualObject(KXSession*, KXObject*, const KXChar*, IKX_Object** made) {
  *made = new Adder;
  return KXR_OK;
}
