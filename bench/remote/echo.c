// The floor under remote calls: echo CLIENTS prints the round trips a second of 200 bytes over TCP. As with the calls,
// each client is a process, and the server has a thread for each.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

static char data[200];
static double seconds(void) {
  struct timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec + now.tv_nsec / 1e9;
}
// Sends back each full message until the client closes its end and recv returns less. The socket's
// number travels in the pointer itself, so threads share no variable.
static void* answer(void* given) {
  char message[sizeof data];
  const int end = (int)(long)given;
  while (recv(end, message, sizeof message, MSG_WAITALL) == sizeof message) send(end, message, sizeof message, 0);
  close(end);
  return 0;
}
// One message is under way at a time. The clock is read once in 100 trips, to keep its cost small,
// so a run may last slightly over two seconds.
static long ask(int end) {
  char message[sizeof data];
  long count = 0;
  for (const double begin = seconds(); seconds() - begin < 2; count += 100)
    for (int i = 0; i < 100; ++i) send(end, data, sizeof data, 0), recv(end, message, sizeof message, MSG_WAITALL);
  return count;
}

int main(int count, char** words) {
  const int clients = count > 1 ? atoi(words[1]) : 1, listener = socket(AF_INET, SOCK_STREAM, 0), yes = 1;
  struct sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {0}};
  socklen_t size = sizeof address;
  // Port 0 lets the system choose a free one; getsockname then puts it into address, before the
  // fork, so each child knows where to connect.
  bind(listener, (struct sockaddr*)&address, size);
  // Clients may connect before the parent accepts them, so the queue has room for all.
  listen(listener, clients);
  getsockname(listener, (struct sockaddr*)&address, &size);
  // Shared memory, since after a fork an ordinary variable would be separate in each process. The
  // children add to it atomically.
  volatile long* trips = mmap(0, sizeof *trips, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  for (int i = 0; i < clients; ++i) {
    if (fork()) continue;
    const int end = socket(AF_INET, SOCK_STREAM, 0);
    connect(end, (struct sockaddr*)&address, size);
    // Small messages go out at once instead of waiting to be joined with others.
    setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    __sync_fetch_and_add(trips, ask(end));
    _exit(0);
  }
  for (int i = 0; i < clients; ++i) {
    pthread_t thread;
    const int end = accept(listener, 0, 0);
    setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    pthread_create(&thread, 0, answer, (void*)(long)end);
  }
  // The total is complete only when every child has ended; each counted for two seconds, hence the
  // division.
  while (wait(0) > 0) {}
  printf("%ld\n", *trips / 2);
}
