#include "base/files.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include "base/debug_output.h"
#include "base/descriptor.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/retry.h"
#include "base/system_facts.h"

// The system knows the path of an open file.
static std::string OpenFileName(FILE* file) {
  std::error_code unknown;
  const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(fileno(file)), unknown);
  return unknown ? "(unknown file)" : path.string();
}

FILE* OpenFile(const sstring& path, const char* mode, bool raiseOnFailure, bool retry) {
  std::string closeOnExec = std::string(mode) + "e";
  RetrySchedule schedule;
  FILE* file;
  while (!(file = fopen(path.c_str(), closeOnExec.c_str()))) {
    int error = errno;
    if (retry && schedule.WaitAfter(error, "open of " + path)) continue;
    if (!raiseOnFailure) return nullptr;
    throw PlainError("Can't open file " + path + " (mode=" + mode + ") (" + SystemErrorText(error) + ") " +
                     schedule.Summary(retry));
  }
  return file;
}

void CloseFile(FILE*& file) {
  if (!file) return;
  const std::string name = OpenFileName(file);
  if (fclose(std::exchange(file, nullptr)) != 0)
    throw PlainError("Can't close file " + name + " (" + SystemErrorText(errno) + ")");
}

ScopedFile::~ScopedFile() {
  if (file) fclose(file);
}

void ReadBytes(FILE* file, void* buffer, uint64_t n) {
  uint64_t count = fread(buffer, 1, n, file);
  if (count == n) return;
  sstring reason = feof(file) ? sstring("end of file") : SystemErrorText(errno);
  throw PlainError("Unable to read " + std::to_string(n) + " bytes from " + OpenFileName(file) + "; got only " +
                   std::to_string(count) + " bytes (" + reason + ")");
}

void WriteBytes(FILE* file, const void* data, uint64_t n) {
  if (fwrite(data, 1, n, file) == n) return;
  throw WriteError("$lang_messages.ERROR_WRITE_SHORT", {OpenFileName(file), std::to_string(n), SystemErrorText(errno)});
}

std::string ReadLine(FILE* file) {
  char* line = nullptr;
  size_t capacity = 0;
  ssize_t length = getline(&line, &capacity, file);
  int error = length < 0 && !feof(file) ? errno : 0;
  std::string text(line, std::max<ssize_t>(length, 0));
  free(line);
  if (error != 0)
    throw PlainError("Error reading line from " + OpenFileName(file) + " (" + SystemErrorText(error) + ")");
  return text;
}

bool FileExists(const sstring& path) {
  struct stat info;
  return stat(path.c_str(), &info) == 0;
}

uint64_t GetFileSize(const sstring& path) {
  struct stat info;
  if (stat(path.c_str(), &info) != 0) throw PlainError("Can't stat file '" + path + "'");
  return info.st_size;
}

int64_t GetFileAgeSeconds(const sstring& path) {
  if (path.empty()) return 0;
  struct stat info;
  if (stat(path.c_str(), &info) != 0) return -1;
  // The clock of time() lags behind the one that files get their times from.
  return static_cast<int64_t>(GetTimeMicroseconds() / 1'000'000) - info.st_mtime;
}

std::string ReadWholeFile(const sstring& path) {
  std::optional<std::string> data = ReadFileIfExists(path);
  if (!data) throw Error("$lang_messages.ERROR_READ_FILE_MSG", {path, SystemErrorText(ENOENT)});
  return std::move(*data);
}

std::optional<std::string> ReadFileIfExists(const sstring& path) {
  RetrySchedule schedule;
  int number;
  while ((number = open(path.c_str(), O_RDONLY | O_CLOEXEC)) < 0) {
    int error = errno;
    if (error == ENOENT || error == ENOTDIR) return {};
    if (!schedule.WaitAfter(error, "open of " + path))
      throw Error("$lang_messages.ERROR_READ_FILE_MSG", {path, SystemErrorText(error)});
  }
  const Descriptor file(number);

  std::string data;
  struct stat info;
  size_t length = 0;
  // One byte more than expected, so that the end shows at once. Files of /proc and pipes say nothing of their size.
  data.resize(fstat(file.Get(), &info) == 0 && info.st_size > 0 ? info.st_size + 1 : 65'536);
  for (;;) {
    if (length == data.size()) data.resize(2 * length);
    ssize_t count = read(file.Get(), data.data() + length, data.size() - length);
    if (count == 0) break;
    if (count < 0 && errno == EINTR) continue;
    if (count < 0 && errno == EISDIR) throw Error("$lang_messages.ERROR_FILE_IS_DIRECTORY", {path});
    if (count < 0) throw Error("$lang_messages.ERROR_READ_FILE_MSG", {path, SystemErrorText(errno)});
    length += count;
  }
  data.resize(length);
  return data;
}

sstring ReadFileToString(const sstring& path, bool stripFinalNewline) {
  std::string text = ReadWholeFile(path);
  std::erase(text, '\0');
  if (stripFinalNewline && text.ends_with('\n')) text.pop_back();
  return text;
}

void ReadFileToString(sstring& text, const sstring& path) {
  text = ReadFileToString(path);
}

void WriteStringToFile(std::string_view data, const sstring& path) {
  FileReplacement file(path);
  file.Write(data);
  file.Finish();
}

void WriteTemporaryFile(std::string_view data, const sstring& path) {
  FileReplacement file(path);
  file.SkipFlushToDisk();
  file.Write(data);
  file.Finish();
}

void CreateFileOfSize(const sstring& path, uint64_t size) {
  ScopedFile file(path, "w+b");
  const int error = size == 0 ? 0 : posix_fallocate(fileno(file), 0, static_cast<off_t>(size));
  if (error != 0)
    throw WriteError("$lang_messages.ERROR_WRITE_SHORT", {path, std::to_string(size), SystemErrorText(error)});
  file.Close();
}

std::string GetFileIdentity(const std::vector<std::string>& files) {
  std::string identity;
  for (const std::string& file : files) {
    struct stat info = {};
    stat(file.c_str(), &info);
    for (const int64_t part : {static_cast<int64_t>(info.st_ino), static_cast<int64_t>(info.st_size),
                               static_cast<int64_t>(info.st_ctim.tv_sec), static_cast<int64_t>(info.st_ctim.tv_nsec)}) {
      identity += std::to_string(part) + ' ';
    }
  }
  return identity;
}

bool ReadAt(int descriptor, uint64_t position, char* buffer, size_t length) {
  while (length > 0) {
    const ssize_t count = pread(descriptor, buffer, length, static_cast<off_t>(position));
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    position += count;
    buffer += count;
    length -= count;
  }
  return true;
}

Descriptor MakeFileInMemory(std::string_view bytes) {
  Descriptor file(memfd_create("korvane", MFD_CLOEXEC));
  if (!file.IsOpen() || write(file.Get(), bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size())) {
    throw PlainError("No memory for a file of " + std::to_string(bytes.size()) + " bytes: " + SystemErrorText(errno));
  }
  lseek(file.Get(), 0, SEEK_SET);
  return file;
}

void CopyFile(const sstring& source, const sstring& target, bool mustExist) {
  if (!mustExist && !FileExists(source)) return;
  ScopedFile from(source, "rb");
  FileReplacement to(target);
  to.SkipFlushToDisk();
  std::string block(262'144, '\0');
  while (size_t n = fread(block.data(), 1, block.size(), from)) to.Write({block.data(), n});
  if (ferror(from)) throw Error("$lang_messages.ERROR_READ_FILE_MSG", {source, SystemErrorText(errno)});
  to.Finish();
}
