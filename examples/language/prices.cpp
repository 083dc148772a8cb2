// Two functions for the scripts of external.kxs
#include <string>

extern "C" double gross(double net, int percent) { return net * (100 + percent) / 100; }

extern "C" const char* greeting(const char* name) {
  static thread_local std::string
      text;  // the script copies it when the call returns; in a server others call meanwhile
  text = std::string("Hello ") + name;
  return text.c_str();
}
