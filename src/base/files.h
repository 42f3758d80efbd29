#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/descriptor.h"
#include "base/sstring.h"

// Files and open stdio streams. Failures raise an error that names the file and the system's reason. Every file is
// opened close-on-exec.

// Opens with a mode of fopen.
FILE* OpenFile(const sstring& path, const char* mode, bool raiseOnFailure = true, bool retry = false);
// Raises when the last writes did not reach the file. Sets the pointer to null.
void CloseFile(FILE*& file);

// An open stream that is closed on every way out. After writing, call Close on the normal road: it tells whether all
// of it was written.
class ScopedFile {
 public:
  ScopedFile(FILE* file) : file(file) {}
  ScopedFile(const sstring& path, const char* mode) : file(OpenFile(path, mode)) {}
  ~ScopedFile();
  ScopedFile(const ScopedFile&) = delete;
  ScopedFile& operator=(const ScopedFile&) = delete;
  operator FILE*() const { return file; }
  void Close() { CloseFile(file); }

 private:
  FILE* file;
};

// Exactly n bytes; fewer raise an error.
void ReadBytes(FILE* file, void* buffer, uint64_t n);
void WriteBytes(FILE* file, const void* data, uint64_t n);
// Exactly `length` bytes of an open file from a position on. False when it ends before, or cannot be read.
bool ReadAt(int descriptor, uint64_t position, char* buffer, size_t length);
// The next line with its line end; empty at the end of the file.
std::string ReadLine(FILE* file);

bool FileExists(const sstring& path);  // a file or a directory
uint64_t GetFileSize(const sstring& path);
// Seconds since the last modification; 0 for an empty path, -1 when there is no such file.
int64_t GetFileAgeSeconds(const sstring& path);

// A text that changes with every change of these files and of who may read them, also when one appears or goes.
std::string GetFileIdentity(const std::vector<std::string>& files);

// The bytes of a file.
std::string ReadWholeFile(const sstring& path);
// The same for a file that others may delete at any moment: nothing when there is none.
std::optional<std::string> ReadFileIfExists(const sstring& path);
// The text of a file. NUL bytes are left out.
sstring ReadFileToString(const sstring& path, bool stripFinalNewline = false);
void ReadFileToString(sstring& text, const sstring& path);

// A file that is on no disk, to be read from its beginning.
Descriptor MakeFileInMemory(std::string_view bytes);

// Puts the data in the place of the file's contents, as FileReplacement does.
void WriteStringToFile(std::string_view data, const sstring& path);
// The same without waiting for the disk: for files that nobody misses after a power failure.
void WriteTemporaryFile(std::string_view data, const sstring& path);
// A file of zeros whose space on the disk is really taken.
void CreateFileOfSize(const sstring& path, uint64_t size);

// A source that does not exist is an error only with mustExist. The target is replaced when the copy is complete.
void CopyFile(const sstring& source, const sstring& target, bool mustExist = true);
