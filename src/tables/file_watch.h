#pragma once

#include "foundation/sstring.h"

class RunContext;

// Remembers the file or directory to which a path leads, to notice when another one has taken its place.
class FileWatch {
 public:
  FileWatch(RunContext& ctx, const sstring& path);
  ~FileWatch();
  FileWatch(const FileWatch&) = delete;
  FileWatch& operator=(const FileWatch&) = delete;

  bool IsReplaced() const;

 private:
  sstring path;
  int descriptor;  // keeps the number of the file from being used again
};
