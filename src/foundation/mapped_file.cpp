/*
 * Opens a file, gives it space if it is empty, and maps it shared, so that writes through the
 * memory reach the file. Resize changes the file first and then replaces the mapping, and the
 * destructor undoes whatever was reached.
 */
#include "foundation/mapped_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "foundation/errors.h"
#include "foundation/system_facts.h"

// Built on the constructor that cannot fail, so that the destructor cleans up after an error.
MappedFile::MappedFile(RunContext& ctx, const sstring& path, Access access, uint64_t sizeWhenMissing)
    : MappedFile(path, access) {
  descriptor = open(path.c_str(), access == ReadOnly ? O_RDONLY | O_CLOEXEC : O_RDWR | O_CREAT | O_CLOEXEC, 0666);
  struct stat info;
  if (descriptor < 0 || fstat(descriptor, &info) != 0)
    RaiseMessage(ctx, "$lang_messages.ERROR_OPENING_MAPPED_FILE", {path, SystemErrorText(errno)});
  size = info.st_size;
  if (size == 0 && access == ReadWrite && sizeWhenMissing > 0) TakeSpace(ctx, sizeWhenMissing);
  Map(ctx);
}

MappedFile::~MappedFile() {
  Unmap(size);
  if (descriptor >= 0) close(descriptor);
}

void MappedFile::Map(RunContext& ctx) {
  // mmap refuses a length of 0, so an empty file has no mapping and data stays null.
  if (size == 0) return;
  void* mapped =
      mmap(nullptr, size, access == ReadOnly ? PROT_READ : PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
  if (mapped == MAP_FAILED)
    RaiseMessage(ctx, "$lang_messages.ERROR_READING_MAPPED_FILE", {path, SystemErrorText(errno)});
  data = static_cast<char*>(mapped);
}

void MappedFile::Unmap(uint64_t mappedSize) {
  if (data) munmap(data, mappedSize);
  data = nullptr;
}

void MappedFile::TakeSpace(RunContext& ctx, uint64_t newSize) {
  // posix_fallocate returns its error and does not set errno, ftruncate sets errno; both end up in
  // one number.
  int error = newSize > size ? posix_fallocate(descriptor, size, newSize - size)
                             : (ftruncate(descriptor, newSize) == 0 ? 0 : errno);
  if (error != 0) RaiseMessage(ctx, "$lang_messages.ERROR_WRITING_MAPPED_FILE", {path, SystemErrorText(error)});
  size = newSize;
}

void MappedFile::Resize(RunContext& ctx, uint64_t newSize) {
  if (newSize == size) return;
  // TakeSpace overwrites size, but munmap needs the length that was mapped. When TakeSpace raises,
  // the old mapping stays.
  uint64_t oldSize = size;
  TakeSpace(ctx, newSize);
  Unmap(oldSize);
  Map(ctx);
}
