// What clients of a component send: the first byte of the input chooses an operation, the rest are its arguments.
#include <omniORB4/CORBA.h>
#include <omniORB4/codeSets.h>

#include "features/components/host/component.h"
#include "features/components/orb/internal.h"
#include "hosts/application/application.h"
#include "tests/places.h"

using namespace kx;

namespace {

// Sends arbitrary bytes as the arguments of one call to a component compiled from calc.kxs. The
// first byte, taken modulo the ten names here, picks the operation: 12 gives index 2, of_kinds.
// The remainder becomes a CDR stream that the object reads its arguments from. Library, component
// and object are made once and serve all inputs, so what a call leaves in the object can carry
// over to the next.
constexpr std::string_view operations[] = {"of_add",     "of_twice__N", "of_kinds",   "of_kinds__N", "of_part",
                                           "of_part__N", "of_rows",     "_set_total", "_get_total",  "KXEVT_ue_done"};

struct World {
  // The library has to be compiled before the component that names it is made. A failure throws,
  // since without an object there is nothing to call.
  World() {
    const std::u16string library = folder.file("calc.kxl");
    SourceFiles files;
    files.add(KX_SOURCE "/tests/component_host/calc.kxs", library);
    if (!files.compile({library})) throw CommandError(files.errors().at(0).message());
    orb::start();
    component = std::make_shared<components::Component>(components::ComponentSettings{.full_name = u"demo/n_calc",
                                                                                      .package = u"demo",
                                                                                      .name = u"n_calc",
                                                                                      .application = u"calc",
                                                                                      .class_name = u"n_calc",
                                                                                      .libraries = {library}});
    object = component->take(client);
    if (!object) throw CommandError("no object");
  }
  TemporaryFolder folder;
  components::Client client;
  std::shared_ptr<components::Component> component;
  std::shared_ptr<components::Instance> object;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Never deleted, so nothing is torn down at exit.
  static World* const world = new World;
  if (!size) return 0;
  // The stream needs a converter before strings can be read from it; this one is UTF-8 for GIOP
  // 1.2.
  static omni::omniCodeSet::TCS_C* const utf8 = omni::omniCodeSet::getTCS_C(omni::omniCodeSet::ID_UTF_8, {1, 2});
  cdrMemoryStream bytes;
  bytes.TCS_C(utf8);
  bytes.put_octet_array(data + 1, int(size - 1));
  // Reading must start at the first byte that was just put in.
  bytes.rewindInputPtr();
  orb::Stream stream;
  orb::StreamAccess::take(stream, bytes);
  world->object->invoke(stream, operations[data[0] % std::size(operations)], world->client);
  return 0;
}
