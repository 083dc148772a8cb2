// Letters as they come from anywhere.
#include "platform/mail/mail.h"

using namespace kx::mail;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const Letter letter = read_letter({reinterpret_cast<const char*>(data), size});
  for (const Attachment& file : letter.attachments)
    if (file.name.empty() || file.name == "." || file.name == ".." || file.name.find('/') != std::string::npos)
      __builtin_trap();  // it would be written elsewhere than into its folder
  const Letter again = read_letter(write_letter(letter, true));
  if (again.attachments.size() != letter.attachments.size()) __builtin_trap();
  return 0;
}
