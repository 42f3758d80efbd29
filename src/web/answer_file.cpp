/*
 * Collects an answer in a temporary file and hands over its descriptor at the end, while watching
 * the room on the disk.
 */
#include "web/answer_file.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <string>

#include "base/directories.h"
#include "base/errors.h"
#include "base/system_facts.h"
#include "config/installation.h"

static Descriptor MakeFileWithoutName() {
  std::string path = GetLogAnalysisInfoDirectory() + "TemporaryFiles/answer.XXXXXX";
  CreateParentDirectories(path);
  Descriptor file(mkostemp(path.data(), O_CLOEXEC));
  if (!file.IsOpen()) throw Error("$lang_messages.ERROR_WRITE_FILE", {path, SystemErrorText(errno)});
  unlink(path.c_str());
  return file;
}

// The stream closes its descriptor with itself, so it gets a duplicate, and "file" outlives it.
AnswerFile::AnswerFile() : file(MakeFileWithoutName()), stream(fdopen(fcntl(file.Get(), F_DUPFD_CLOEXEC, 0), "w")) {}

void AnswerFile::Write(std::string_view bytes) {
  constexpr uint64_t betweenLooks = 1 << 20;
  struct statvfs disk;
  if (length >= nextLook && fstatvfs(file.Get(), &disk) == 0) {
    // The free room no longer includes what was written: with 10 GB free at first, this throws
    // once more than 5 GB are written.
    if (length > disk.f_bavail * disk.f_frsize) throw WriteError("$lang_messages.ERROR_NO_ROOM_FOR_ANSWER");
    nextLook = length + betweenLooks;
  }
  WriteBytes(stream, bytes.data(), bytes.size());
  length += bytes.size();
}

Descriptor AnswerFile::Finish() {
  stream.Close();
  // Both descriptors share one offset, which stands at the end after the writing.
  lseek(file.Get(), 0, SEEK_SET);
  return std::move(file);
}
