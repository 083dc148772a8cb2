// Asks the component in bank.kxs for an account, with omniORB; docs/components.md has the commands
#include <iostream>
#include "components.hh"
#include "bank.hh"

int main(int count, char** words) {                                       // ADDRESS USER PASSWORD
  const char* options[][2] = {{"nativeCharCodeSet", "UTF-8"}, {0, 0}};    // what the texts of this program are
  CORBA::ORB_var orb = CORBA::ORB_init(count, words, "omniORB4", options);
  CORBA::Object_var found = orb->string_to_object(words[1]);
  SessionManager::Manager_var manager = SessionManager::Manager::_narrow(found);
  SessionManager::Session_var session = manager->createSession(words[2], words[3]);
  found = session->lookup("bank/n_accounts");
  SessionManager::Factory_var factory = SessionManager::Factory::_narrow(found);
  found = factory->create();
  bank::n_accounts_var accounts = bank::n_accounts::_narrow(found);
  std::cout << accounts->balance("Bjørn") << std::endl;
  orb->destroy();
}
