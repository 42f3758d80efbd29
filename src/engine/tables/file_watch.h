#pragma once

#include <string>

#include "base/descriptor.h"

// Remembers the file or directory to which a path leads, to notice when another one has taken its place.
class FileWatch {
 public:
  FileWatch(const std::string& path);

  bool IsReplaced() const;
  // Shows other processes that somebody uses a directory, until this object or its process ends.
  void Hold() const;
  static bool IsHeld(const std::string& directory);
  // Leads to the same file or directory after it was moved, too, as long as this object lives.
  std::string GetLastingPath() const { return "/proc/self/fd/" + std::to_string(descriptor.Get()); }

 private:
  const std::string path;
  const Descriptor descriptor;  // keeps the number of the file from being used again
};
