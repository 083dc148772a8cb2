/* A program that is a server itself: it lets clients in, and hosts a component. */
#include <kx/server.h>
#include <kx/values.h>
#include <pthread.h>
#include <stdio.h>
#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include "check.h"

static const OBSource sources[] = {
    {"app.kxl", "shop.sra", "global type shop from application\nend type\n"},
    {"app.kxl", "n_stock.sru",
     "global type n_stock from nonvisualobject\n long left = 10\nend type\n"
     "function long take (long n)\n left -= n\n return left\nend function\n"
     "subroutine count ()\n while true\n  left++\n end while\nend subroutine\n"},
    {"app.kxl", "f_buy.srf",
     "global function string f_buy (string driver, string location, string name)\n connection c\n n_stock stock\n"
     " string answer\n c = create connection\n c.driver = driver\n c.location = location\n c.application = name\n"
     " c.userid = 'ann'\n c.password = 'word'\n if c.connecttoserver() <> 0 then return c.errtext\n"
     " c.createinstance(stock)\n answer = string(stock.take(3))\n c.disconnectserver()\n return answer\nend function\n"},
    {"app.kxl", "f_count_there.srf",
     "global function string f_count_there (string port)\n connection c\n n_stock stock\n c = create connection\n"
     " c.driver = 'Winsock'\n c.application = port\n c.connecttoserver()\n c.createinstance(stock)\n"
     " try\n  stock.count()\n catch (runtimeerror e)\n  return e.text\n end try\n return ''\nend function\n"},
    {"app.kxl", "f_count_here.srf",
     "global subroutine f_count_here ()\n n_stock stock\n sharedobjectregister('n_stock', 'stock')\n"
     " sharedobjectget('stock', stock)\n stock.post count()\nend subroutine\n"}};

static const char* const library = "app.kxl";

static const char* buy(const char* driver, const char* location, const char* name) {
  FNRuntime* rt = FN_RuntimeCreate(&(FNOptions){&library, 1, NULL, 0});
  OBValue* words[] = {rt_value_of_string(rt, driver), rt_value_of_string(rt, location), rt_value_of_string(rt, name)};
  OBValue* answer = rtRoutineExecByName(rt, NULL, "f_buy", words, COUNT(words), 0);
  const char* text = answer ? kept(rt_value_text(rt, answer)) : NULL;
  CHECK(FN_RuntimeDestroy(rt));
  return text;
}

static void lets_clients_in(void) {
  FNRuntime* rt = FN_RuntimeCreate(&(FNOptions){&library, 1, "shop", 0});
  FAILS(KX_Listen(rt, "0", "MaxClients=3"), "MaxClients");
  KXServer* server = KX_Listen(rt, "0", "");
  CHECK(server);
  const char* address = kept(KX_GetServerAddress(server));
  SAME(buy("Winsock", "127.0.0.1", strrchr(address, ':') + 1), "7");
  KXServerCounters all;
  CHECK(KX_GetServerCounters(server, &all));
  CHECK(all.connections_opened == 1 && all.messages_received > 2 && all.bytes_sent > 100 && !all.stop_asked);
  FAILS(FN_RuntimeDestroy(rt), "listens");
  CHECK(KX_EndServer(server));
  FAILS(KX_EndServer(server), "no such server");
  CHECK(FN_RuntimeDestroy(rt));
}

static void* count_there(void* port) {
  FNRuntime* rt = FN_RuntimeCreate(&(FNOptions){&library, 1, NULL, 0});
  OBValue* word = rt_value_of_string(rt, port);
  OBValue* answer = rtRoutineExecByName(rt, NULL, "f_count_there", &word, 1, 0);
  CHECK(answer && *(const char*)kept(rt_value_text(rt, answer))); /* an error */
  CHECK(FN_RuntimeDestroy(rt));
  return NULL;
}

/* Neither the client's script nor one of a shared object keeps the server from ending. */
static void ends_whatever_runs(void) {
  FNRuntime* rt = FN_RuntimeCreate(&(FNOptions){&library, 1, "shop", 0});
  KXServer* server = KX_Listen(rt, "0", "");
  CHECK(rtRoutineExecByName(rt, NULL, "f_count_here", NULL, 0, 0));
  pthread_t client;
  pthread_create(&client, NULL, count_there, strrchr(kept(KX_GetServerAddress(server)), ':') + 1);
  for (KXServerCounters all = {0}; all.messages_received < 3; usleep(1000)) KX_GetServerCounters(server, &all);
  CHECK(KX_EndServer(server));
  CHECK(FN_RuntimeDestroy(rt));
  pthread_join(client, NULL);
}

static void write_file(const char* name, const char* text) {
  FILE* file = fopen(name, "w");
  fputs(text, file);
  fclose(file);
}

static void hosts_components(void) {
  static const char* const folders[] = {"Repository", "Repository/Component", "Repository/Component/shop"};
  for (size_t i = 0; i < COUNT(folders); i++) mkdir(folders[i], 0700);
  write_file("users", /* the password is "word" */
             "ann:$6$salt$SHwCyEKlAiXW956/wYdMChPHWiJ90jqMsFJ.j39tpHbE8.8m44lxJYeF8u.8icflUcm4aRzrvyTUzq7M9UI0X.\n");
  write_file("Repository/Component/shop/n_stock.props",
             "com.heltrix.tamrix.component.kx.appname=shop\ncom.heltrix.tamrix.component.kx.class=n_stock\n"
             "com.heltrix.tamrix.component.kx.librarylist=app.kxl\n");
  FAILS(KX_HostComponents("127.0.0.1:0", "nowhere", ""), "isn't a folder");
  KXServer* host = KX_HostComponents("127.0.0.1:0", ".", "");
  CHECK(host);
  SAME(buy("Tamrix", kept(KX_GetServerAddress(host)), "shop"), "7");
  CHECK(KX_EndServer(host));
}

int main(void) {
  begin(sources, COUNT(sources));
  lets_clients_in();
  ends_whatever_runs();
  hosts_components();
  CHECK(KX_Listen(FN_RuntimeCreate(&(FNOptions){&library, 1, "shop", 0}), "0", "")); /* the program ends all the same */
  return end();
}
