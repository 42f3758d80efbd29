#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <ctime>

#include "support/child_process.h"
#include "support/test_context.h"

// An installation of its own for one test, whose files can be made to look old.
class TestInstallation : public TestContext {
 public:
  TestInstallation() : files(installation) {
    for (const char* folder : {"IPC", "Locks"}) std::filesystem::create_directory(files + folder);
  }

  // Makes a file, with the directories above it, that was changed so many seconds ago.
  void WriteOldFile(const std::string& name, long age) {
    std::filesystem::create_directories(std::filesystem::path(files + name).parent_path());
    files.Write(name, "text");
    SetAge(name, age);
  }
  void SetAge(const std::string& name, long age) {
    const timespec changed = {time(nullptr) - age, 0};
    const timespec times[2] = {changed, changed};
    utimensat(AT_FDCWD, (files + name).c_str(), times, AT_SYMLINK_NOFOLLOW);
  }
  bool Exists(const std::string& name) const { return std::filesystem::exists(files + name); }

  const ScratchDirectory& files;
};
