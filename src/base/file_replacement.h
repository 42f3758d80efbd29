#pragma once

#include <cstdint>
#include <cstdio>
#include <string_view>

#include "base/sstring.h"

// Writes a new version of a file and puts it in the place of the old one when it is complete. Whatever happens on
// the way, a full disk or a crash, readers find the old file or the new one, whole. The new version is made beside
// the old one and takes over its mode and owner. Devices and pipes are written directly, and so is, at the end, a file
// beside which none may be made. But where several users may write, a file or pipe of another one gives way, and
// nothing of it is taken over.
class FileReplacement {
 public:
  static constexpr unsigned defaultMode = 0666;

  // What becomes of a symbolic link. It may have been put there by somebody who may write into the folder, but not into
  // the file behind it: only where all who can are trusted is that file replaced. There files of other users keep their
  // mode, too. Links of the system, below /dev/, are followed.
  enum class Links : bool { Replace, Follow };

  // A file that does not exist yet gets this mode; the default one less the umask.
  FileReplacement(const sstring& path, unsigned mode = defaultMode, Links links = Links::Replace);
  // Without Finish the old file stays as it was.
  ~FileReplacement();
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  void Write(std::string_view data);
  // For files that nobody misses after a power failure: does not wait for the disk.
  void SkipFlushToDisk() { flushToDisk = false; }
  void Finish();

 private:
  void OpenBeside(unsigned mode);
  void RaiseWriteError(int error);

  sstring path;     // behind links that are followed
  sstring newPath;  // the version being written; empty for a device
  FILE* stream = nullptr;
  uint64_t written = 0;
  bool flushToDisk = true;
  bool isCopiedIntoPlace = false;  // the stream is a file without a name
};

// Gives a finished file the name of the one that it replaces, if there is one. The disk is not waited for, which takes
// milliseconds. Like rename, returns -1 and sets errno when it fails.
int PutInPlaceWithoutFlush(const sstring& newPath, const sstring& path);

// Waits until the disk has the changes of names in a directory.
void FlushDirectory(const std::string& directory);

// A path beside this one for something that is about to take its place. The name begins with a dot, which keeps
// readers of the directory away, and is new in this process.
sstring HiddenSiblingPath(const sstring& path);
// What somebody knows it by, for messages: the path beside which it lies. Others come back as they are.
sstring PathOfHiddenSibling(const sstring& path);
// Whether a file name is one of these. A process that is killed leaves such a file behind.
bool IsHiddenSiblingName(std::string_view name);
