#pragma once

#include <string>

#include "engine/tables/file_watch.h"
#include "tasks/safe_points.h"

// A new directory beside another path, for what is to take the place of that one when it is complete. What is still in
// it at the end is deleted.
class DirectoryBeside {
 public:
  // The path may lead to a directory, or to nothing.
  DirectoryBeside(const std::string& target);
  ~DirectoryBeside();
  DirectoryBeside(const DirectoryBeside&) = delete;
  DirectoryBeside& operator=(const DirectoryBeside&) = delete;

  const std::string& GetPath() const { return path; }  // with a "/" at its end
  // Puts this directory, or one that is in it, in the place of the target. At each moment the old one or the new one is
  // there, whole. The old one is deleted at the end of this object.
  void PutInPlace(const char* subdirectory = "");

  // Deletes those of processes that were killed.
  static void RemoveAbandoned(const std::string& target);

 private:
  const std::string target;  // without a "/" at its end
  const std::string path;
  const FileWatch watch;          // shows others that it is in use
  const NoForcedEnd noForcedEnd;  // who is cancelled has to clear it away
};
