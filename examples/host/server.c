/* A program that is a server for scripts on other machines, and a host of components: ADDRESS FOLDER.
 *   cc server.c $(pkg-config --cflags --libs kx) && ./a.out 127.0.0.1:4711 /srv/components */
#include <kx/run.h>
#include <kx/server.h>
#include <signal.h>
#include <stdio.h>
#include <unistd.h>

static volatile sig_atomic_t ended;
static void on_signal(int signal) { ended = signal; }

int main(int count, char** words) {
  const char* const library = "shop.kxl";
  const FNOptions options = {&library, 1, "shop", 0};
  FNRuntime* rt = FN_RuntimeCreate(&options);
  if (count < 3 || !rt) return 1;
  signal(SIGTERM, on_signal);

  KXServer* server = KX_Listen(rt, words[1], "MaxConnections=200"); /* docs/servers.md: address, settings, clients */
  if (!server) return fprintf(stderr, "%s\n", FN_GetLastError()->text), 1; /* such as a port that is taken */
  KXServer* host = KX_HostComponents("127.0.0.1:0", words[2], "");
  if (!host) return fprintf(stderr, "%s\n", FN_GetLastError()->text), 1;
  KXServerCounters all = {0};
  while (!ended && !all.stop_asked) {   /* the latter: an administrator has asked for it */
    KX_GetServerCounters(server, &all); /* connections, messages, bytes */
    sleep(1);
  }
  if (!KX_EndServer(server) || !KX_EndServer(host)) _exit(1); /* a call hangs outside of scripts */
  FN_RuntimeDestroy(rt);
  printf("%u connections\n", (unsigned)all.connections_opened);
  return 0;
}
