// A folder of its own for each test, and the program kx to fill it.
#pragma once
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "tests/places.h"

inline const std::string binaries = KX_BINARIES;

// Widens byte by byte, which is right for ASCII alone.
inline std::u16string wide(const std::string& ascii) { return {ascii.begin(), ascii.end()}; }

class InFolder : public testing::Test {
 protected:
  void SetUp() override {
    // mkdtemp writes the unique name over the six X, so it needs the string's own buffer.
    folder = std::filesystem::temp_directory_path() / "kx-extension-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    library = folder + "/test.kxl";
  }
  void TearDown() override { std::filesystem::remove_all(folder); }

  // What it prints, and its status unless that is 0.
  std::string kx(const std::string& words) const {
    // Runs in the test's folder, so relative names are found there, and error output is mixed into
    // the result.
    FILE* const output = popen(("cd " + folder + " && " + binaries + "/kx " + words + " 2>&1").c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(output)) != EOF;) text += char(c);
    const int status = pclose(output);
    return status ? text + "status " + std::to_string(WEXITSTATUS(status)) : text;
  }
  std::string import(const std::string& module) const {
    return kx("import -o test.kxl " + binaries + "/lib" + module + ".so");
  }
  void compile(const std::string& bundle) const {
    // The temporary stream is closed at the end of this statement, so the bundle is on the disk
    // before kx reads it.
    std::ofstream(folder + "/test.kxs") << bundle;
    ASSERT_EQ(kx("compile -o test.kxl test.kxs"), "");
  }

  std::string folder, library;
};
