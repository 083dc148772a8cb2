// Runs a command and prints on standard error how many kilobytes of memory were its own at most: the peak, less the
// pages of programs and libraries, which processes share. It looks when the process is about to end.
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <iostream>
#include <string>

static long kilobytes(pid_t process, const std::string& name) {
  std::ifstream status("/proc/" + std::to_string(process) + "/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(name)) return std::stol(line.substr(name.size()));
  return 0;
}

int main(int, char** words) {
  const pid_t child = fork();
  if (!child) {
    if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) == 0) execvp(words[1], words + 1);
    _exit(127);
  }
  int status = 0;
  while (waitpid(child, &status, 0) == child && WIFSTOPPED(status)) {
    ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACEEXIT);
    if (status >> 16 == PTRACE_EVENT_EXIT)
      std::cerr << kilobytes(child, "VmHWM:") - kilobytes(child, "RssFile:") << "\n";
    ptrace(PTRACE_CONT, child, nullptr, WSTOPSIG(status) == SIGTRAP ? 0 : WSTOPSIG(status));
  }
  return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}
