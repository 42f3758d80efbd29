#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/sstring.h"

// A file whose bytes are used as memory. Only for files of the program's own: when somebody else shortens a mapped
// file, reading it ends the process. What one process writes, others that have the file open see at once, and it
// stays when the process is killed.
class MappedFile {
 public:
  enum Access { ReadOnly, ReadWrite };

  // A file that does not exist is made with `sizeWhenMissing` zero bytes, if the access allows it. Without a path the
  // file has no name and ends with the object.
  MappedFile(const sstring& path, Access access, uint64_t sizeWhenMissing = 0);
  ~MappedFile();
  MappedFile(const MappedFile&) = delete;
  MappedFile& operator=(const MappedFile&) = delete;

  // Changes when the file grows. Earlier pointers into the file stay good all the same, as long as the object lives.
  char* Data() const { return data; }
  uint64_t Size() const { return size; }
  // The file as elements of a plain type, as many as fit.
  template <class Element>
  std::span<Element> Elements() const {
    return {reinterpret_cast<Element*>(data), size / sizeof(Element)};
  }

  // New bytes are 0. The disk space is taken at once, so that a full disk is an error here and not a crash later.
  void Resize(uint64_t newSize);
  // Writes behind the end: all of it, or nothing when that fails.
  void Append(std::string_view bytes);
  // Copies bytes of the file, from any thread. For much that is read once, this is faster than the mapping. False when
  // they cannot be read.
  bool TryRead(uint64_t position, char* buffer, size_t length) const;
  // For a file that is used from its beginning to its end: what was used so far need not stay in the memory of this
  // process. It comes back when it is used again.
  void ReleaseMemory() const;
  int GetDescriptor() const { return descriptor; }
  // Takes notice of what others have written behind the end.
  void FollowGrowth();

  // From now on the mapping of a file that was read stays for the next object that reads it, until the process ends.
  static void KeepMappings();

 private:
  MappedFile(Access access, const sstring& path) : path(path), access(access) {}
  void Open();
  int Map(uint64_t neededLength);
  int TakeSpace(uint64_t newSize);
  void Unmap();
  [[noreturn]] void RaiseWriteError(int error);

  struct Mapping {
    char* start;
    uint64_t length;  // may go beyond the end of the file, which can grow into it
  };

  sstring path;
  Access access;
  int descriptor = -1;
  char* data = nullptr;  // null while the size is 0
  uint64_t size = 0;
  std::vector<Mapping> mappings;  // the last one is in use; the others keep earlier pointers good
};
