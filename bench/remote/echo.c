// The floor under remote calls: echo CLIENTS prints the round trips a second of 200 bytes over TCP, a thread at each end.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <time.h>
#include <unistd.h>

static char data[200];
static long trips;
static double seconds(void) {
  struct timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec + now.tv_nsec / 1e9;
}
static void *answer(void *given) {
  char message[sizeof data];
  const int end = (int)(long)given;
  while (recv(end, message, sizeof message, MSG_WAITALL) == sizeof message) send(end, message, sizeof message, 0);
  close(end);
  return 0;
}
static void *ask(void *given) {
  char message[sizeof data];
  const int end = (int)(long)given;
  long count = 0;
  for (const double begin = seconds(); seconds() - begin < 2; count += 100)
    for (int i = 0; i < 100; ++i) send(end, data, sizeof data, 0), recv(end, message, sizeof message, MSG_WAITALL);
  __sync_fetch_and_add(&trips, count);
  close(end);
  return 0;
}

int main(int count, char **words) {
  const int clients = count > 1 ? atoi(words[1]) : 1, listener = socket(AF_INET, SOCK_STREAM, 0), yes = 1;
  struct sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {0}};
  socklen_t size = sizeof address;
  bind(listener, (struct sockaddr *)&address, size);
  listen(listener, 100);
  getsockname(listener, (struct sockaddr *)&address, &size);
  pthread_t threads[2 * 100];
  int ends[2 * 100];
  for (int i = 0; i < clients; ++i) {
    ends[2 * i] = socket(AF_INET, SOCK_STREAM, 0);
    connect(ends[2 * i], (struct sockaddr *)&address, size);
    ends[2 * i + 1] = accept(listener, 0, 0);
    for (int k = 0; k < 2; ++k) setsockopt(ends[2 * i + k], IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  }
  for (int i = 0; i < 2 * clients; ++i) pthread_create(&threads[i], 0, i % 2 ? answer : ask, (void *)(long)ends[i]);
  for (int i = 0; i < 2 * clients; ++i) pthread_join(threads[i], 0);
  printf("%ld\n", trips / 2);
}
