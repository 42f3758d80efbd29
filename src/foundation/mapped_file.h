#pragma once

#include <cstdint>
#include <span>

#include "foundation/sstring.h"

class RunContext;

// A file whose bytes are used as memory. Only for files of the program's own: when somebody else shortens a mapped
// file, reading it ends the process.
class MappedFile {
 public:
  enum Access { ReadOnly, ReadWrite };

  // A file that does not exist is made with `sizeWhenMissing` zero bytes, if the access allows it.
  MappedFile(RunContext& ctx, const sstring& path, Access access, uint64_t sizeWhenMissing = 0);
  ~MappedFile();
  MappedFile(const MappedFile&) = delete;
  MappedFile& operator=(const MappedFile&) = delete;

  char* Data() const { return data; }
  uint64_t Size() const { return size; }
  // The file as elements of a plain type, as many as fit.
  template <class Element>
  std::span<Element> Elements() const {
    return {reinterpret_cast<Element*>(data), size / sizeof(Element)};
  }

  // New bytes are 0. The disk space is taken at once, so that a full disk is an error here and not a crash later.
  // Earlier pointers into the file are no longer valid.
  void Resize(RunContext& ctx, uint64_t newSize);

 private:
  MappedFile(const sstring& path, Access access) : path(path), access(access) {}
  void Map(RunContext& ctx);
  void Unmap(uint64_t mappedSize);
  void TakeSpace(RunContext& ctx, uint64_t newSize);

  sstring path;
  Access access;
  int descriptor = -1;
  char* data = nullptr;  // null while the size is 0
  uint64_t size = 0;
};
