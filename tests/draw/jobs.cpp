// Print jobs on their way into a file.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "platform/print/print.h"

namespace kx::print {
namespace {

// Wherever the disk is full: in the pages, in the fonts behind them, or at the very end.
TEST(PrintJobs, FailWhenTheDiskIsFull) {
  const std::string path = testing::TempDir() + "job" + std::to_string(getpid()) + ".pdf";
  const auto print = [&] {
    const std::shared_ptr<Job> job = Job::to_file(path);
    for (const int16_t weight : {400, 700}) {
      const draw::TextLayout text(u"The quick brown fox jumps over the lazy dog", {.weight = weight});
      job->begin_page({500, 500}).text(text, {10, 10}, {});
    }
    return job->close();
  };
  ASSERT_TRUE(print());
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  std::string printed;
  for (rlimit small{0, before.rlim_max}; small.rlim_cur < std::filesystem::file_size(path); small.rlim_cur += 512) {
    setrlimit(RLIMIT_FSIZE, &small);
    if (print()) printed += std::to_string(small.rlim_cur) + " ";
  }
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(printed, "");
  std::filesystem::remove(path);
}

}  // namespace
}  // namespace kx::print
