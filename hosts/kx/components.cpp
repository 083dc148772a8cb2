// kx register makes components known, kx members shows the members of one, and kx serve offers one to other processes.
// Components are objects that programs in any language share (include/kx/com.h). The libraries for them are opened only
// here, so that the other commands don't pay for them.
#include <dlfcn.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "hosts/kx/commands.h"
#include "include/kx/automation.h"
#include "include/kx/com.h"
#include "platform/file/whole_file.h"
#include "platform/message/queue.h"
#include "platform/settings/settings.h"
#include "platform/thread/end_signals.h"
#include "platform/thread/thread.h"
#include "runtime/model/servers.h"
#include "runtime/objmgr/sessions/process.h"

// A function that libkxole exports, with the type that its header declares.
#define AUTOMATION(function) reinterpret_cast<decltype(&function)>(needed_function(u"libkxole.so", #function))

namespace kx {
namespace {

void check(HRESULT result, const std::string& failure) {
  if (FAILED(result)) throw CommandError(failure + to_utf8(format_text(u" (0x%08X)", result)));
}

// A library that has components knows itself what the registry needs.
void register_library(const std::string& path) {
  void* const library = dlopen(std::filesystem::absolute(path).c_str(), RTLD_NOW);
  if (!library) throw CommandError(dlerror());
  const auto register_itself = reinterpret_cast<decltype(&DllRegisterServer)>(dlsym(library, "DllRegisterServer"));
  if (!register_itself) throw CommandError(path + ": has no function DllRegisterServer");
  check(register_itself(), path + ": couldn't register itself");
}

// Registers a library, or what stands in a text that a registry editor has exported.
void register_file(const std::string& path) {
  const std::optional<std::string> bytes = read_whole_file(path);
  if (!bytes) throw CommandError(path + ": can't be read");
  if (bytes->starts_with("\177ELF")) return register_library(path);
  const std::u16string text = settings_text(*bytes);
  if (!text.starts_with(u"REGEDIT4")) throw CommandError(path + ": isn't a library, and doesn't begin with REGEDIT4");
  if (!registry().import(text)) throw CommandError(path + ": has a wrong line, or the registry can't be written");
}

// A registered class is given by its name, or by its number in curly brackets.
CLSID class_named(const char* given) {
  const std::u16string name = to_utf16(given);
  CLSID id;
  if (SUCCEEDED(AUTOMATION(CLSIDFromProgID)(name.c_str(), &id))) return id;
  if (SUCCEEDED(AUTOMATION(CLSIDFromString)(name.c_str(), &id))) return id;
  throw CommandError(std::string(given) + ": no such class is registered");
}

}  // namespace

// Without a file, the system's own components are registered.
int register_command(Words words) {
  if (words.empty()) check(AUTOMATION(DllRegisterServer)(), "the registry can't be written");
  for (const char* path : words) register_file(path);
  return 0;
}

int members_command(Words words) {
  if (words.size() != 1) throw CommandError("kx members: the name of a registered class is needed");
  const CLSID id = class_named(words[0]);
  const auto print = [](const OLECHAR* line, void*) { std::printf("%s\n", to_utf8(line).c_str()); };
  for (const int32_t kind : {KXOLE_PROPERTIES, KXOLE_FUNCTIONS, KXOLE_EVENT_DECLARATIONS}) {
    const int32_t code = AUTOMATION(KXOLE_EnumTypeInfoOfCLSID)(&id, kind, print, /*context=*/nullptr);
    if (code) throw CommandError(std::string(words[0]) + ": " + to_utf8(AUTOMATION(KXROI_ErrorText)(code)));
  }
  return 0;
}

namespace {

// Waits up to so long for calls from other processes, and runs them. False when nobody holds an object of ours.
bool serve_calls(uint32_t milliseconds) {
  constexpr int most_messages = 1000;  // after so many, calls have their turn, even if more messages come
  static const auto serve = AUTOMATION(CoServeCalls);
  MessageQueue& queue = *MessageQueue::of_thread();
  Message message;  // from an object to itself, or from its timer
  for (int turn = 0; turn < most_messages && queue.take(message); ++turn) dispatch_message(message);
  return serve(milliseconds);
}

// Makes the class known to other processes. They get either a factory, which makes a new object for each of them, or
// one running object that they share. The answer is the cookie with which the offer can be revoked.
uint32_t offer(const char* class_name, bool running) {
  const CLSID id = class_named(class_name);
  const std::string failure = std::string(class_name) + ": can't be made in this process";
  void* offered = nullptr;  // the offer has a reference of its own
  uint32_t cookie = 0;
  HRESULT result;
  if (running) {
    check(AUTOMATION(CoCreateInstance)(&id, CLSCTX_INPROC_SERVER, &IID_IUnknown, &offered), failure);
    result = AUTOMATION(RegisterActiveObject)(&id, static_cast<IUnknown*>(offered), CLSCTX_SERVER, &cookie);
  } else {
    check(AUTOMATION(CoGetClassObject)(&id, &IID_IClassFactory, &offered), failure);
    result = AUTOMATION(CoRegisterClassObject)(&id, static_cast<IClassFactory*>(offered), CLSCTX_SERVER, &cookie);
  }
  static_cast<IUnknown*>(offered)->Release();
  if (result != S_OK) throw CommandError("kx serve: there is no session bus");
  return cookie;
}

// SIGTERM and SIGINT let the call that runs just now finish, and the one who waits for it gets the answer. A call that
// takes too long is halted, and one that hangs outside of scripts ends with the process.
std::atomic<bool> asked_to_end = false;
void await_end() {
  static EndSignals& signals = *new EndSignals({SIGTERM, SIGINT});  // they may come until the process has ended
  start_loose_thread("stop", [] {
    signals.wait();
    asked_to_end = true;
    object_sessions().hurry();
    // Components without scripts can't be halted, and have the same time.
    if (object_sessions().awaitEnd()) std::this_thread::sleep_for(2 * time_to_finish);
    end_process_with_hanging_call();
  });
}

}  // namespace

// A factory is served until nobody has held an object for some seconds. A running object is served until the program is
// ended.
int serve_command(Words words) {
  constexpr uint32_t patience = 5000;  // milliseconds without anybody who holds an object
  constexpr uint32_t step = 100;       // how many milliseconds each wait for calls lasts
  const bool running = words.size() == 2 && !std::strcmp(words[0], "--running");
  // A single word is a class. If it looks like an address (HOST:PORT or PORT), the words after the address were
  // forgotten.
  const bool is_address = words.size() == 1 && (std::strchr(words[0], ':') || std::isdigit(uint8_t(*words[0])));
  if (is_address || (words.size() > 1 && !running)) return serve_application(words);
  if (words.empty())
    throw CommandError("kx serve: a registered class is needed, or an address, libraries and an application");

  await_end();
  const uint32_t cookie = offer(words.back(), running);
  std::puts("ready");
  std::fflush(stdout);
  uint32_t last_use = tick_count();
  while (!asked_to_end && (running || tick_count() - last_use < patience)) {
    if (serve_calls(step)) last_use = tick_count();
  }
  if (running) AUTOMATION(RevokeActiveObject)(cookie);
  else AUTOMATION(CoRevokeClassObject)(cookie);
  while (serve_calls(step) && !asked_to_end) {}  // somebody may have called at the last moment
  AUTOMATION(CoTakeBackObjects)();
  return 0;
}

}  // namespace kx
