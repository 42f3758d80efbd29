#pragma once

#include <cstring>
#include <vector>

#include "foundation/mapped_file.h"

// Reads and writes one binary file at any position. Bytes written behind its end are gathered and reach the file in
// large pieces, so it is complete after Flush or Close; all others are in the file at once. The file is never longer
// than what was written. One buffer belongs to one thread.
class CachingBuffer {
 public:
  // Writes what is left, but cannot tell whether that worked: call Close on the normal road.
  virtual ~CachingBuffer();
  CachingBuffer(const CachingBuffer&) = delete;
  CachingBuffer& operator=(const CachingBuffer&) = delete;

  // With what was written behind the end of the file.
  uint64_t GetFileSize() const { return file.Size() + tailBytes; }

  // The bytes where they are, good until the next call.
  const char* GetBytes(RunContext& ctx, uint64_t position, size_t length) {
    if (position + length <= file.Size()) return file.Data() + position;
    return GetLastBytes(ctx, position, length);
  }
  // The same for changing them. Behind the end the file grows; what nobody sets is 0.
  char* GetBytesForWriting(RunContext& ctx, uint64_t position, size_t length) {
    if (readOnly) RaiseReadOnly(ctx);
    if (position + length <= file.Size()) return file.Data() + position;
    if (position >= file.Size() && position + length <= file.Size() + tailBytes)
      return tail.data() + (position - file.Size());
    return Extend(ctx, position, length);
  }

  void Read(RunContext& ctx, uint64_t position, void* buffer, size_t length) {
    memcpy(buffer, GetBytes(ctx, position, length), length);
  }
  void Write(RunContext& ctx, uint64_t position, const void* buffer, size_t length) {
    memcpy(GetBytesForWriting(ctx, position, length), buffer, length);
  }

  void Flush(RunContext& ctx);
  // Afterwards the buffer can only be destroyed.
  void Close(RunContext& ctx) { Flush(ctx); }

 protected:
  // A file that does not exist is made, also to be read only: it is empty then.
  CachingBuffer(RunContext& ctx, const sstring& path, bool readOnly);

  // Called for bytes behind the end. Returns when the file has them, or raises.
  virtual void NeedBytes(RunContext& ctx, uint64_t position, size_t length) = 0;

  sstring pathname;
  bool readOnly;
  MappedFile file;

 private:
  const char* GetLastBytes(RunContext& ctx, uint64_t position, size_t length);
  char* Extend(RunContext& ctx, uint64_t position, size_t length);
  [[noreturn]] void RaiseReadOnly(RunContext& ctx);

  std::vector<char> tail;  // what follows the end of the file; 0 from tailBytes on
  size_t tailBytes = 0;
};

// For a table that is read front to back.
class SingleWindowCachingBuffer final : public CachingBuffer {
 public:
  SingleWindowCachingBuffer(RunContext& ctx, const sstring& path, bool readOnly) : CachingBuffer(ctx, path, readOnly) {}

 private:
  void NeedBytes(RunContext& ctx, uint64_t position, size_t length) override;
};

// For a table that is read here and there, perhaps while another process still writes it: reading behind the end waits
// up to ten seconds for the file to grow.
class PagingCachingBuffer final : public CachingBuffer {
 public:
  PagingCachingBuffer(RunContext& ctx, const sstring& path, bool readOnly) : CachingBuffer(ctx, path, readOnly) {}

 private:
  void NeedBytes(RunContext& ctx, uint64_t position, size_t length) override;
};
