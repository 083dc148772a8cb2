// A folder that a test has for itself.
#pragma once
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

namespace kx {

struct TempFolder : testing::Test {
  TempFolder() {
    folder = testing::TempDir() + "kx.XXXXXX";
    if (!mkdtemp(folder.data())) ADD_FAILURE() << "no folder for the test";
  }
  ~TempFolder() override { std::filesystem::remove_all(folder); }

  static std::string file_text(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  std::string folder;
};

}  // namespace kx
