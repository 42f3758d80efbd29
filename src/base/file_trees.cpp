/*
 * Deletes, copies, moves and flushes files and whole directory trees. Paths are first sorted by
 * KindOf, which looks at a link itself and not at what it points to. A rename is tried within the
 * file system first; when source and target lie on different ones, the tree is copied beside the
 * target, renamed into place, and then deleted at the source. Failures that may pass are waited
 * out with a RetrySchedule. MoveToDeleteMe depends on the folder given to SetTrashFolder and
 * deletes at once while there is none.
 */
#include "base/file_trees.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <ctime>
#include <filesystem>

#include "base/descriptor.h"
#include "base/directories.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "base/retry.h"
#include "base/system_facts.h"
#include "base/threads.h"

namespace fs = std::filesystem;

namespace {

// File stands for whatever is neither directory nor link, so pipes and sockets count as files too.
enum class Kind { Missing, File, Directory, Link };

Kind KindOf(const sstring& path) {
  struct stat info;
  // An lstat that fails for another reason, such as a folder that may not be searched, also gives
  // Missing.
  if (path.empty() || lstat(path.c_str(), &info) != 0) return Kind::Missing;
  return S_ISDIR(info.st_mode) ? Kind::Directory : S_ISLNK(info.st_mode) ? Kind::Link : Kind::File;
}

// Deletes a file or a whole directory; remove_all never follows a link, not even one that appears meanwhile.
void DeleteTree(const sstring& path, bool retry) {
  RetrySchedule schedule;
  for (;;) {
    std::error_code error;
    fs::remove_all(path.c_str(), error);
    if (!error) return;
    // Without retry a failure is swallowed, and part of the tree may remain.
    if (!retry) return;
    if (schedule.WaitAfter(error.value(), "delete of " + path)) continue;
    throw PlainError(sstring("Can't delete ") + (KindOf(path) == Kind::Directory ? "directory " : "file ") + path +
                     " (" + SystemErrorText(error.value()) + ") " + schedule.Summary(retry));
  }
}

void CopyLink(const sstring& source, const sstring& target) {
  std::error_code error;
  // A link cannot be made under a name that is taken, so the old entry goes first. Whether that
  // worked does not matter here: the next call sets the error anew.
  fs::remove(target.c_str(), error);
  // The text of the link is copied as it stands; a relative one is then resolved from the folder
  // of the target.
  fs::copy_symlink(source.c_str(), target.c_str(), error);
  if (error) throw Error("$lang_messages.ERROR_WRITE_FILE", {target, SystemErrorText(error.value())});
}

[[noreturn]] void RaiseRenameError(const sstring& source, const sstring& target, int error) {
  throw Error("$lang_messages.ERROR_RENAME_FILE", {source, target, SystemErrorText(error)});
}

// Renames within one file system. Returns the error number, 0 when it worked.
int Rename(const sstring& source, const sstring& target) {
  if (rename(source.c_str(), target.c_str()) == 0) return 0;
  int error = errno;
  // The system replaces a file or an empty directory by itself. Only a full directory has to be
  // moved aside; for other errors the target is left alone.
  bool targetInTheWay = error == ENOTEMPTY || error == EEXIST;  // a directory with something in it
  sstring aside = HiddenSiblingPath(target);
  if (!targetInTheWay || rename(target.c_str(), aside.c_str()) != 0) return error;
  if (rename(source.c_str(), target.c_str()) != 0) {
    // Saved before the old target is put back, because that rename may change errno.
    error = errno;
    rename(aside.c_str(), target.c_str());
    return error;
  }
  std::error_code ignored;
  // The new tree is in place by now, so a failure here does not undo the success; at worst the
  // hidden sibling remains.
  fs::remove_all(aside.c_str(), ignored);
  return 0;
}

// Copies to the other file system first, beside the target, so that the target changes in one step.
void MoveAcross(const sstring& source, const sstring& target) {
  sstring copy = HiddenSiblingPath(target);
  try {
    switch (KindOf(source)) {
      case Kind::Directory:
        CopyDirectoryTree(source, copy, GetPermissions(Permissions::DatabaseDirectory));
        break;
      case Kind::Link:
        CopyLink(source, copy);
        break;
      default:
        CopyFile(source, copy);
        // A single file keeps the mode of its source, unlike files inside a copied directory,
        // which get the mode for database files.
        std::filesystem::permissions(copy, std::filesystem::status(source).permissions());
    }
    if (int error = Rename(copy, target)) RaiseRenameError(source, target, error);
  } catch (const Error&) {
    // No retry, which also means that no second error can take the place of the one being thrown
    // on.
    DeleteTree(copy, false);
    throw;
  }
  // The source goes last: until the copy has its final name, any failure leaves the source
  // untouched.
  DeleteTree(source, true);
}

}  // namespace

void DeleteFileRetry(const sstring& path, bool retry) {
  RetrySchedule schedule;
  while (remove(path.c_str()) != 0) {
    int error = errno;
    // A file that is already gone counts as deleted. Without retry every other failure is ignored
    // as well.
    if (!retry || error == ENOENT) return;
    // A directory that is full is no file that somebody still uses.
    if (error != ENOTEMPTY && schedule.WaitAfter(error, "delete of " + path)) continue;
    throw PlainError("Can't delete file " + path + " (" + SystemErrorText(error) + ") " + schedule.Summary(retry));
  }
}

void DeleteDirectory(const sstring& path, bool raiseOnFailure) {
  // rmdir takes empty directories only, so contents are never lost here.
  if (rmdir(path.c_str()) != 0 && raiseOnFailure)
    throw Error("$lang_messages.ERROR_DELETE_DIRECTORY", {path, SystemErrorText(errno)});
}

void DeleteDirectoryTree(const sstring& path, const DeleteTreeOptions& options) {
  // With a slash at the end, lstat would follow a link to a directory. Without it the link is
  // seen, and only the link is removed, not the tree behind it.
  sstring tree = WithoutFinalSlash(path);
  Kind kind = KindOf(tree);
  if (kind == Kind::Missing) return;
  if (kind != Kind::Directory) {
    if (options.deleteSelf) DeleteFileRetry(tree, options.raiseOnFailure);
    return;
  }
  if (access(tree.c_str(), R_OK | X_OK) != 0 && options.raiseOnFailure)
    throw Error("$lang_messages.ERROR_READ_DIR_CONTENTS", {tree, SystemErrorText(errno)});

  std::vector<sstring> entries;
  // The entries come with their folder, ready to be used as paths. When the whole tree goes
  // unchecked, the list is not needed.
  if (options.refuseSubdirectories || !options.deleteSelf) entries = ListDirectory(tree, true);
  if (options.refuseSubdirectories) {
    // The check goes over all entries before the first deletion, so a refused tree is still
    // complete.
    for (const sstring& entry : entries) {
      if (KindOf(entry) != Kind::Directory) continue;
      if (options.raiseOnFailure) throw Error("$lang_messages.ERROR_SUBDIRECTORIES_FOUND", {tree});
      return;
    }
  }
  if (options.deleteSelf) {
    DeleteTree(tree, options.raiseOnFailure);
  } else {
    // If failures are raised, the first one ends the loop and later entries stay; otherwise each
    // entry gets its one attempt.
    for (const sstring& entry : entries) DeleteTree(entry, options.raiseOnFailure);
  }
}

static std::string trashFolder;

void SetTrashFolder(const std::string& path) {
  trashFolder = path;
}

void MoveToDeleteMe(const sstring& path) {
  static std::atomic<unsigned> serial{0};
  sstring tree = WithoutFinalSlash(path);
  if (KindOf(tree) == Kind::Missing) return;
  if (trashFolder.empty()) return DeleteTree(tree, true);
  CreateDirectoryRecursive(trashFolder, GetPermissions(Permissions::Installation));
  // Process 41 at second 1000 makes "41_1000_0", then "41_1000_1": the serial number separates
  // calls within one second, the process number separates processes.
  sstring target = trashFolder + "/" + std::to_string(getpid()) + "_" + std::to_string(time(nullptr)) + "_" +
                   std::to_string(serial++);
  // A rename takes no longer for a big tree than for a small one. Where it is impossible, as with
  // a trash folder on another file system, the tree is deleted here and the caller waits.
  if (rename(tree.c_str(), target.c_str()) != 0) return DeleteTree(tree, true);
  // The clean-up wants to know since when it is there.
  utimensat(AT_FDCWD, target.c_str(), nullptr, AT_SYMLINK_NOFOLLOW);
}

void CopyDirectoryTree(const sstring& source, const sstring& target, unsigned directoryPermissions,
                       const sstring& excludedPath) {
  // Listed first: the target may lie below the source.
  std::vector<sstring> names = ListDirectory(source);
  CreateDirectoryRecursive(target, directoryPermissions);
  unsigned filePermissions = GetPermissions(Permissions::DatabaseFile);
  sstring from = source.ends_with('/') ? source : source + "/";
  sstring to = target.ends_with('/') ? target : target + "/";
  for (const sstring& name : names) {
    switch (KindOf(from + name)) {
      case Kind::Directory:
        // The excluded path has to be written as it is put together here: with source "/a" it is
        // "/a/b", without a final slash. It is passed down and so works at any depth, but for
        // directories only.
        if (!(from + name == excludedPath))
          CopyDirectoryTree(from + name, to + name, directoryPermissions, excludedPath);
        break;
      case Kind::Link:
        CopyLink(from + name, to + name);
        break;
      case Kind::File:
        CopyFile(from + name, to + name);
        chmod((to + name).c_str(), filePermissions);
        break;
      // The entry disappeared after the listing, which is no error.
      case Kind::Missing:
        break;
    }
  }
}

static void FindChangedFiles(const std::string& path, time_t since, std::vector<std::string>& found) {
  std::error_code ignored;
  for (const fs::directory_entry& entry : fs::directory_iterator(path, ignored)) {
    struct stat info;
    if (lstat(entry.path().c_str(), &info) != 0) continue;  // others may delete theirs meanwhile
    // Entered whatever its own time is: writing to a file does not change the time of its
    // directory.
    if (S_ISDIR(info.st_mode)) FindChangedFiles(entry.path(), since, found);
    // Times are compared in whole seconds, and the second of the start is included: with since
    // 100, a file of 100 is taken and one of 99 is not.
    if (S_ISREG(info.st_mode) && info.st_mtime >= since) found.push_back(entry.path());
  }
}

void FlushChangedFiles(const sstring& path, time_t since) {
  std::vector<std::string> files;
  FindChangedFiles(path, since, files);
  constexpr size_t mostAtOnce = 8;  // a disk is done with several files nearly as soon as with one
  std::atomic<size_t> next = 0;
  // 20 files get 8 workers, 3 files get 3. Each worker draws the next index from the shared
  // counter until the list is used up, so no file is flushed twice and a slow one does not hold up
  // the rest.
  RunSideBySide(std::min(files.size(), mostAtOnce), [&](size_t) {
    for (size_t i; (i = next++) < files.size();) {
      const Descriptor file(open(files[i].c_str(), O_RDONLY | O_CLOEXEC));
      // A file that can no longer be opened is passed over, but a failed flush is raised, since
      // its data may not have reached the disk.
      if (file.IsOpen() && fdatasync(file.Get()) != 0)
        throw WriteError("$lang_messages.ERROR_WRITE_FILE", {files[i], SystemErrorText(errno)});
    }
  });
}

void RenameFileRetry(const sstring& source, const sstring& target) {
  sstring from = WithoutFinalSlash(source);
  sstring to = WithoutFinalSlash(target);
  // Waiting does not bring back a missing source, so this is raised before the schedule begins.
  if (KindOf(from) == Kind::Missing) RaiseRenameError(source, target, ENOENT);
  RetrySchedule schedule;
  while (int error = Rename(from, to)) {
    // Two file systems stay two however long one waits, so this error leads to copying at once
    // instead of another attempt.
    if (error == EXDEV) return MoveAcross(from, to);
    if (!schedule.WaitAfter(error, "rename of " + from + " to " + to)) RaiseRenameError(source, target, error);
  }
}
