// What a host that distrusts its scripts keeps a data store from.
#include <gtest/gtest.h>

#include "tests/functions/script.h"

namespace kx {
namespace {

using SecuredStore = Script;

TEST_F(SecuredStore, IsRefusedFilesByAnyRestrictionAndDatabasesAndPrintersByOne) {
  save("d.vqr", "ravelin() SOURCE(COLUMN(name=a))");
  std::string lines = "datastore d\n d = create datastore\n host()\n d.dataobject = 'd.vqr'\n say(d.insertrow(0))\n";
  for (const char* call : {"saveas('a', textfile, true)", "saveasascii('a')", "saveasformattedtext('a')",
                           "importfile('a')", "retrieve()", "update()", "settrans(sqlca)", "settransobject(sqlca)",
                           "resettransobject()", "print()", "printcancel()", "importstring('a')"})
    lines += to_utf8(format_text(u"try\n d.%s\n say('ran')\n catch (runtimeerror e%d)\n say(e%d.number)\n end try\n",
                                 call, lines.size(), lines.size()));
  EXPECT_EQ(run(lines, [](ObThis* s) { s->restrictions = 2; }), "-1 69 69 69 69 ran ran ran ran ran ran ran ran");
  EXPECT_EQ(run(lines, [](ObThis* s) { s->restrictions = 4; }), "-1 69 69 69 69 69 69 69 69 69 69 69 ran");
}

}  // namespace
}  // namespace kx
