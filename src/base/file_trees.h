#pragma once

#include <ctime>

#include "base/sstring.h"

// Deleting, copying and moving of files and whole directories. A symbolic link is a thing of its own: it is deleted,
// copied and moved, and never followed.

// With retry, waits while the file is busy and raises an error when it stays. Without, it does what it can.
// A file that does not exist is no error.
void DeleteFileRetry(const sstring& path, bool retry = true);
// Removes an empty directory.
void DeleteDirectory(const sstring& path, bool raiseOnFailure = true);

struct DeleteTreeOptions {
  bool deleteSelf = true;             // false: only what is in the directory
  bool refuseSubdirectories = false;  // leave everything as it is when there is a directory in it
  bool raiseOnFailure = true;
};
// Deletes a file, or a directory and all that is in it. What does not exist is no error.
void DeleteDirectoryTree(const sstring& path, const DeleteTreeOptions& options = {});
// Deletes at once, however much it is: moves the tree into a folder that the clean-up empties later.
void SetTrashFolder(const std::string& path);
void MoveToDeleteMe(const sstring& path);

// Copies what is in a directory into another one, which is created when missing. `excludedPath` is a directory below
// the source that is left out. Permissions as in CreateDirectoryPath.
void CopyDirectoryTree(const sstring& source, const sstring& target, unsigned directoryPermissions,
                       const sstring& excludedPath = "");

// Waits until the disk has what was written since then to the files in a directory and below.
void FlushChangedFiles(const sstring& path, time_t since);

// Moves a file into the place of another, or a directory into that of another, to a different file system if need be.
// The source is deleted when the target is complete, so that an error never loses both.
void RenameFileRetry(const sstring& source, const sstring& target);
