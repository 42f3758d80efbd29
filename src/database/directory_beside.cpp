#include "database/directory_beside.h"

#include <fcntl.h>

#include <cstdio>

#include "base/directories.h"
#include "base/file_replacement.h"
#include "base/file_trees.h"
#include "base/files.h"

namespace {

std::string Make(const std::string& target) {
  DirectoryBeside::RemoveAbandoned(target);
  const std::string path = HiddenSiblingPath(target) + "/";
  CreateParentDirectories(path);
  return path;
}

}  // namespace

DirectoryBeside::DirectoryBeside(const std::string& itsTarget)
    : target(WithoutFinalSlash(itsTarget)), path(Make(target)), watch(path) {
  watch.Hold();
}

DirectoryBeside::~DirectoryBeside() {
  DeleteDirectoryTree(path, {.raiseOnFailure = false});
}

void DirectoryBeside::PutInPlace(const char* subdirectory) {
  const std::string source = path + subdirectory;
  if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_EXCHANGE) != 0)
    RenameFileRetry(source, target);  // there is no old one, or the file system cannot do it
}

void DirectoryBeside::RemoveAbandoned(const std::string& target) {
  const std::string plainTarget = WithoutFinalSlash(target);
  const size_t nameStart = plainTarget.rfind('/') + 1;
  const std::string name = plainTarget.substr(nameStart);
  const bool hasTarget = FileExists(plainTarget);
  for (const DirectoryEntry& entry : ListDirectoryEntries(plainTarget.substr(0, nameStart))) {
    const bool isOne = entry.isDirectory && IsHiddenSiblingName(entry.name) && entry.name.starts_with("." + name + ".");
    // Where two directories cannot change places at once, a process that was killed may have left the old one there.
    // One that was on its way into place still has it in a subdirectory.
    const bool mayBeOld = !hasTarget && !FileExists(entry.path + "/" + name);
    if (isOne && !mayBeOld && !FileWatch::IsHeld(entry.path))
      DeleteDirectoryTree(entry.path, {.raiseOnFailure = false});
  }
}
