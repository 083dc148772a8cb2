// A client made of omniidl's stubs, which knows nothing of ours:
//
//   peer check MANAGER USER PASSWORD COMPONENT       calls everything once
//   peer time MANAGER USER PASSWORD COMPONENT N      calls a second of N threads, each with an object of its own
//   peer skeleton ADDRESS                            serves the same interface in C++, to compare with
//   peer compare REFERENCE N                         calls a second to that
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "calc.hh"

using Calc = demo::n_calc_var;
bool failed = false;

void same(const char* what, const std::string& seen, const std::string& wanted) {
  if (seen == wanted) return;
  std::printf("%s: %s instead of %s\n", what, seen.c_str(), wanted.c_str());
  failed = true;
}
void same(const char* what, long seen, long wanted) { same(what, std::to_string(seen), std::to_string(wanted)); }

template <class Exception, class Work>
std::string thrown(Work&& work, std::string (*tell)(const Exception&)) {
  try {
    work();
  } catch (const Exception& e) {
    return tell(e);
  } catch (const CORBA::Exception& e) {
    return e._name();
  }
  return "nothing";
}
std::string name_of(const CORBA::SystemException& e) { return e._name(); }

Calc make(CORBA::ORB_ptr orb, char** words) {
  const auto manager = SessionManager::Manager::_narrow(CORBA::Object_var(orb->string_to_object(words[0])));
  const SessionManager::Session_var session = SessionManager::Manager_var(manager)->createSession(words[1], words[2]);
  const CORBA::Object_var found = session->lookup(words[3]);
  const SessionManager::Factory_var factory = SessionManager::Factory::_narrow(found);
  return demo::n_calc::_narrow(CORBA::Object_var(factory->create()));
}

void check(const Calc& calc) {
  same("add", calc->of_add(2, 3), 5);
  CORBA::Long n = 21;
  calc->of_twice(n);
  same("by reference", n, 42);
  calc->total(7);
  same("a field", calc->total(), 7);
  same("a field to be read", calc->calls(), 1);
  same("roles", CORBA::String_var(calc->of_who()).in(), "KXTamrix1truefalse");
  same("a runtime error",
       thrown<NYX::KXUserException>([&] { calc->of_divide__LLL(1, 0); },
                                    [](const NYX::KXUserException& e) {
                                      const std::string text =
                                          e.message.in();  // the text; 1; line; object; class; function
                                      return text.substr(text.find(";1;") + 1);
                                    }),
       "1;2;n_calc;n_calc;of_divide;");
  same("an exception",
       thrown<demo::n_overflow>([&] { calc->of_overflow(9); },
                                [](const demo::n_overflow& e) { return e.text.in() + std::to_string(e.limit); }),
       "too much9");
  same("a private function", thrown<CORBA::SystemException>([&] { calc->of_hidden(); }, name_of), "BAD_OPERATION");

  demo::s_part part;
  part.name = "bølt €";
  part.sizes.length(1);
  part.sizes[0] = 1;
  part.price.length(4);
  std::copy_n("1.25", 4, part.price.get_buffer());
  demo::Longs more;
  more.length(2);
  more[0] = 2;
  more[1] = 3;
  const demo::s_part_var back = calc->of_part(part, more);
  same("a structure",
       std::string(back->name) + std::to_string(back->sizes.length()) + std::to_string(back->sizes[2]) +
           std::string(reinterpret_cast<char*>(back->price.get_buffer()), back->price.length()),
       "BØLT €331.25");
}

struct Skeleton : POA_demo::n_calc {
  CORBA::Long total() override { return 0; }
  void total(CORBA::Long) override {}
  CORBA::Long calls() override { return 0; }
  CORBA::Long of_add(CORBA::Long a, CORBA::Long b) override { return a + b; }
  void of_twice(CORBA::Long&) override {}
  CORBA::Long of_divide__LLL(CORBA::Long, CORBA::Long) override { return 0; }
  void of_overflow(CORBA::Long) override {}
  demo::s_part* of_part(const demo::s_part&, const demo::Longs&) override { return new demo::s_part; }
  char* of_who() override { return CORBA::string_dup(""); }
  CORBA::Long of_hidden() override { return 0; }
};

void measure(const std::vector<Calc>& objects) {
  std::atomic<bool> stop = false;
  std::atomic<int64_t> calls = 0;
  std::vector<std::jthread> clients;
  for (const Calc& calc : objects)
    clients.emplace_back([&] {
      int64_t own = 0;
      for (; !stop; ++own) calc->of_add(2, 3);
      calls += own;
    });
  sleep(2);
  stop = true;
  clients.clear();
  std::printf("%jd\n", intmax_t(calls / 2));
}

int main(int count, char** words) try {
  const std::string what = words[1];
  const char* options[][2] = {{"nativeCharCodeSet", "UTF-8"},
                              {"giopMaxMsgSize", "8000000"},
                              {"maxGIOPConnectionPerServer", "64"},
                              {"endPoint", what == "skeleton" ? words[2] : "giop:tcp:127.0.0.1:"},
                              {nullptr, nullptr}};
  const CORBA::ORB_var orb = CORBA::ORB_init(count, words, "omniORB4", options);
  if (what == "skeleton") {
    const CORBA::Object_var found = orb->resolve_initial_references("RootPOA");
    const PortableServer::POA_var root = PortableServer::POA::_narrow(found);
    PortableServer::POAManager_var(root->the_POAManager())->activate();
    std::puts(CORBA::String_var(orb->object_to_string(demo::n_calc_var((new Skeleton)->_this()))));
    std::fflush(stdout);
    pause();
  } else if (what == "check") {
    check(make(orb, words + 2));
  } else if (what == "compare") {
    measure(std::vector<Calc>(std::stoul(words[3]),
                              demo::n_calc::_narrow(CORBA::Object_var(orb->string_to_object(words[2])))));
  } else {
    std::vector<Calc> objects;
    for (int i = std::stoi(words[6]); i > 0; --i) objects.push_back(make(orb, words + 2));
    measure(objects);
  }
  return failed;
} catch (const CORBA::Exception& e) {
  std::printf("%s\n", e._name());
  return 1;
}
