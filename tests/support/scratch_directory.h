#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// Memory, for what nearly every test makes, unless there is little room, as in many containers.
inline const char* GetFastPlace() {
  std::error_code notThere;
  const std::filesystem::space_info space = std::filesystem::space("/dev/shm", notThere);
  return !notThere && space.available > 1 << 30 ? "/dev/shm" : "/tmp";
}

// A directory of its own for one test, with a "/" at its end; deleted with what is in it.
class ScratchDirectory {
 public:
  explicit ScratchDirectory(const char* parent = "/tmp") {
    std::string pattern = std::string(parent) + "/korvane-test-XXXXXX";
    path = std::string(mkdtemp(pattern.data())) + "/";
  }
  ~ScratchDirectory() { std::filesystem::remove_all(path); }
  ScratchDirectory(const ScratchDirectory&) = delete;
  ScratchDirectory& operator=(const ScratchDirectory&) = delete;

  std::string operator+(const std::string& name) const { return path + name; }
  const std::string& Path() const { return path; }

  void Write(const std::string& name, const std::string& text) const {
    std::filesystem::create_directories(std::filesystem::path(path + name).parent_path());
    std::ofstream(path + name) << text;
  }
  std::string Read(const std::string& name) const {
    std::ifstream file(path + name);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  size_t Count() const { return std::distance(std::filesystem::directory_iterator(path), {}); }

 private:
  std::string path;
};
